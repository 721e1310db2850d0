import { normalizeDestination } from '../audio/audio-destination.ts'
import { accept, isBoolean, isRecord, isText, ownField } from '../core/shape.ts'
import { isOverlayCollection } from '../overlay/overlay-command.ts'
import type { ProjectDocument } from '../project/project-document.ts'
import { validateProjectDocument } from '../project/validate-project-document.ts'
import { normalizeRecordProfile } from '../record/record-profile.ts'
import { normalizeStreamProfile } from '../stream/stream-profile.ts'
import { identifiedList, refuse } from './identified-list.ts'
import { validatePlayerSet } from './player-set.ts'
import { validateSamplerSet } from './sampler-set.ts'

/** What a studio bundle carries from one machine or project to another: any of the parts, at least one. */
export interface StudioParts {
  readonly materials?: ProjectDocument | null
  readonly player?: object | null
  readonly sampler?: object | null
  readonly overlays?: { readonly slots: readonly object[] } | null
  readonly settings?: StudioSettings | null
}

/** The preference documents of these names, and what is set for streaming and recording, keys never included. */
export interface StudioSettings {
  readonly audio?: { readonly routes?: Readonly<Record<string, unknown>> } | null
  readonly midi?: unknown
  readonly output?: unknown
  readonly audioInputs?: unknown
  readonly externalAudio?: unknown
  readonly physicalOutputs?: unknown
  readonly broadcast?: { readonly profile?: unknown; readonly destinations: readonly object[] } | null
  readonly recording?: { readonly directory: string; readonly profile?: unknown } | null
}

type Check = (value: unknown) => unknown

/** Whatever the document of this name says is put right by its reader. */
const anything: Check = () => {}

function checkOverlays(overlays: unknown): void {
  // What an overlay says beyond its slot is put right by its reader as well.
  if (!isOverlayCollection(ownField(overlays, 'slots'))) throw new Error('Набор оверлеев повреждён.')
}

function checkAudio(audio: unknown): void {
  const routes = ownField(audio, 'routes')
  if (isRecord(routes)) for (const [id, destination] of Object.entries(routes)) normalizeDestination(destination, id)
}

/** Not even an empty key may be there: a stream key never leaves the machine on which it was typed. */
const isPortableDestination = (value: unknown): value is { readonly id: string } =>
  isRecord(value) &&
  isText(value['id']) &&
  /^[\w-]{1,100}$/.test(value['id']) &&
  (value['name'] === undefined || isText(value['name'])) &&
  isBoolean(value['enabled']) &&
  isText(value['endpoint']) &&
  !Object.hasOwn(value, 'secret') &&
  !Object.hasOwn(value, 'secretEncrypted')

const damagedBroadcast = refuse('Настройки трансляции повреждены или содержат непереносимый ключ.')
const readDestinations = identifiedList(accept(isPortableDestination, damagedBroadcast), damagedBroadcast)

function checkBroadcast(broadcast: unknown): void {
  normalizeStreamProfile(ownField(broadcast, 'profile'))
  readDestinations(ownField(broadcast, 'destinations'))
}

function checkRecording(recording: unknown): void {
  if (!isText(ownField(recording, 'directory'))) throw new Error('Не указана папка записи.')
  normalizeRecordProfile(ownField(recording, 'profile'))
}

/** Refuses names that the table does not have, then checks what is there in the order of the table. */
function checkTable<Key extends string>(value: unknown, checks: Readonly<Record<Key, Check>>, unknownKey: string): void {
  if (!isRecord(value) || !Object.keys(value).every((key) => Object.hasOwn(checks, key))) throw new Error(unknownKey)
  // An empty value stands for a part that was not packed.
  for (const [key, check] of Object.entries<Check>(checks)) if (value[key]) check(value[key])
}

const SETTINGS: Readonly<Record<keyof StudioSettings, Check>> = {
  audio: checkAudio,
  midi: anything,
  output: anything,
  audioInputs: anything,
  externalAudio: anything,
  physicalOutputs: anything,
  broadcast: checkBroadcast,
  recording: checkRecording,
}

const PARTS: Readonly<Record<keyof StudioParts, Check>> = {
  materials: validateProjectDocument,
  player: validatePlayerSet,
  sampler: validateSamplerSet,
  overlays: checkOverlays,
  settings: (settings) => checkTable(settings, SETTINGS, 'Неизвестный раздел настроек.'),
}

/** Gives back the very parts it was given; the project among them is put into its normal form in place. */
export function validateStudioParts(parts: unknown): StudioParts {
  const wrongParts = 'Неверный состав набора Студии.'
  if (isRecord(parts) && Object.keys(parts).length === 0) throw new Error(wrongParts)
  checkTable(parts, PARTS, wrongParts)
  return parts as StudioParts
}
