import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { MaterialRecord } from './material-records.ts'
import type { MaterialPatch } from './patch-queue.ts'

/** The sections of the panel in their order. */
export const SECTIONS = Object.freeze([
  ['main', 'Основное'],
  ['screen', 'Настройки экрана'],
  ['playback', 'Воспроизведение'],
  ['sound', 'Звук'],
  ['extra', 'Дополнительно'],
] as const)

export type SectionId = (typeof SECTIONS)[number][0]

/** One page of the panel. It keeps no settings: it shows what the material has and hands every change on. */
export interface MaterialSection {
  readonly page: readonly Node[]
  readonly fill: (record: MaterialRecord) => void
  /** Shows the defaults and answers how to tell them to the material's owner; nothing when there is nothing to reset. */
  readonly reset?: (material: Material) => (() => Promise<unknown>) | undefined
}

/** When a change of a setting goes out: at once, after a pause, or with the next frame. */
export interface SendTiming {
  readonly final?: boolean
  readonly deferMs?: number
}

/** What a section may ask of the panel around it. */
export interface SettingsDesk {
  readonly document: Document
  /** The material that the panel shows. */
  readonly opened: () => MaterialRecord | undefined
  /** Changes what every kind of material has. It is seen at once. */
  readonly send: (patch: MaterialPatch, timing?: SendTiming) => void
  readonly stamp: () => Required<CommandStamp>
}
