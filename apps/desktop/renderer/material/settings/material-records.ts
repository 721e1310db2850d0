import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isText, ownEntry, ownField, textOf } from '#contracts/core/shape.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { audioCard } from '#application/audio/audio-card.ts'
import type { MaterialPatch } from './patch-queue.ts'

interface ShownFrame {
  readonly url?: string
  readonly thumbnailUrl?: string
}

/** What the page knows of a material. */
export interface MaterialRecord {
  /** With the changes that are still on their way. */
  readonly material: Material
  /** As its owner told it last. */
  readonly confirmed: Material
  /** Empty when there is no picture. */
  readonly previewUrl: string
  readonly frame: ShownFrame | undefined
}

const EMPTIED_KINDS: Readonly<Record<string, string>> = {
  'image.library.reset.v1': 'image',
  'pdf.library.reset.v1': 'pdf',
  'image-folder.library.reset.v1': 'image-folder',
  'pptx.library.reset.v1': 'presentation',
  'video.library.reset.v1': 'video',
  'audio-material.library.reset.v1': 'audio',
  'capture.library.reset.v1': 'capture',
}

/** Events after which a material is known, with its picture. */
const INTRODUCTIONS: ReadonlySet<string> = new Set([
  'image.ready.v1',
  'pptx.ready.v1',
  'pptx.opened.v1',
  'pptx.slide.changed.v1',
  'pptx.settings.changed.v1',
  'pdf.ready.v1',
  'pdf.page.changed.v1',
  'image-folder.ready.v1',
  'image-folder.item.changed.v1',
  'video.ready.v1',
  'video.thumbnail.ready.v1',
  'video.settings.changed.v1',
  'audio-material.ready.v1',
  'audio-material.settings.changed.v1',
  'capture.ready.v1',
  'capture.settings.changed.v1',
  'material.settings.changed.v1',
])

/** Events that only say something new of a material that is known. */
const NEWS: ReadonlySet<string> = new Set([
  'pptx.playback.changed.v1',
  'pdf.settings.changed.v1',
  'pdf.playback.changed.v1',
  'image-folder.settings.changed.v1',
  'image-folder.playback.changed.v1',
])

const SOUND_PICTURE = audioCard()

function pictureOf({ kind }: Material, frame: ShownFrame | undefined, former = ''): string {
  if (kind === 'audio') return SOUND_PICTURE
  const own = kind === 'video' ? frame?.url : frame?.thumbnailUrl
  return own || frame?.url || former
}

/** Where a picture lies, as every material has it. */
export const pictureSettingsOf = ({ settings }: Material) => ({ ...DEFAULT_PICTURE_SETTINGS, ...settings })

/** The name belongs to the material itself, everything else to its settings. */
export function withPatch(material: Material, { name, ...settings }: MaterialPatch): Material {
  return { ...material, ...(isText(name) && { name }), settings: { ...material.settings, ...settings } }
}

/** All materials that can be set up, as the events of their owners tell them. */
export function createMaterialRecords(unsettled: (materialId: string) => MaterialPatch | undefined) {
  const records = new Map<string, MaterialRecord>()

  /** Whatever an event tells, it can't know of changes that are still on their way. */
  const withChanges = (material: Material) => withPatch(material, unsettled(material.id) ?? {})

  function change(materialId: string, next: (record: MaterialRecord) => Material): void {
    const record = records.get(materialId)
    if (record) records.set(materialId, { ...record, material: next(record) })
  }

  return Object.freeze({
    get: (materialId: string | undefined) => (materialId === undefined ? undefined : records.get(materialId)),
    /** Takes what an event tells of a material and answers its id. */
    take(event: DomainEvent): string | undefined {
      const material = ownField(event, 'material') as Material | undefined
      if (!material || !(INTRODUCTIONS.has(event.type) || NEWS.has(event.type))) return undefined
      const known = records.get(material.id)
      if (!known && NEWS.has(event.type)) return undefined
      const told = INTRODUCTIONS.has(event.type) ? (ownField(event, 'frame') as ShownFrame | undefined) : undefined
      records.set(material.id, {
        material: withChanges(material),
        confirmed: material,
        previewUrl: pictureOf(material, told, known?.previewUrl),
        frame: told ?? known?.frame,
      })
      return material.id
    },
    /** Forgets the materials that an event takes away, and answers which. */
    drop(event: DomainEvent): readonly string[] {
      const { type } = event
      if (type.endsWith('.removed.v1')) return [textOf(ownField(event, 'materialId'))].filter((id) => records.delete(id))
      const emptied = ownEntry(EMPTIED_KINDS, type)
      if (emptied === undefined) return []
      const gone = [...records.values()].flatMap(({ material: { id, kind } }) => (kind === emptied ? [id] : []))
      return gone.filter((id) => records.delete(id))
    },
    patch: (materialId: string, patch: MaterialPatch) => change(materialId, ({ material }) => withPatch(material, patch)),
    /** What was refused never was. */
    restore: (materialId: string) => change(materialId, ({ confirmed }) => withChanges(confirmed)),
  })
}

export type MaterialRecords = ReturnType<typeof createMaterialRecords>
