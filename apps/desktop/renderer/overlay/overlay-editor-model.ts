import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isFilledText, isText, isWholeNumberFrom, isWritten, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { toText } from '#contracts/core/to-text.ts'
import {
  normalizeOverlayDefinition,
  OVERLAY_SLOT_COUNT,
  type OverlayDefinition,
  type OverlayKind,
} from '#contracts/overlay/overlay-definition.ts'
import { overlayFrameScalePatch } from '#contracts/overlay/overlay-frame-scale.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import {
  createOverlayCommandClient,
  type OverlayAnswer,
  type OverlayCommandClientOptions,
  type OverlayStateFlags,
} from './overlay-command-client.ts'

/** A slot as the panes show it. */
export interface OverlayEditorSlot extends OverlayDefinition {
  readonly type: OverlayKind
  /** Where its file was last found; empty for none. */
  readonly path: string
  readonly visible: boolean
  readonly effectRevision: number
  /** Of a capture. */
  readonly sourceAvailable?: boolean
}

export interface OverlayEditorState {
  readonly slots: readonly (OverlayEditorSlot | null)[]
}

type Listener = (state: OverlayEditorState, flags?: OverlayStateFlags) => void

export interface OverlayEditorModelOptions extends Pick<OverlayCommandClientOptions, 'port' | 'idFactory' | 'now'> {
  readonly events: { subscribe(listener: (event: unknown) => void): () => void }
  readonly slotCount?: number
  readonly onError?: (error: unknown) => void
  /** Into the operator's language: the audience may read what a new overlay says. */
  readonly translate?: (text: string) => string
}

const isSlotCount = isWholeNumberFrom(1, OVERLAY_SLOT_COUNT)

/** What a new overlay is called and says, and where it stands if not in the middle. */
interface NewOverlay {
  readonly name: string
  readonly text: string
  readonly subtitle?: string
  readonly y?: number
}
const NEW: Readonly<Partial<Record<OverlayKind, NewOverlay>>> = {
  'lower-third': { name: 'Нижняя треть', text: 'Имя спикера', subtitle: 'Должность', y: 82 },
  image: { name: 'Изображение', text: '' },
  text: { name: 'Текст', text: 'Текст' },
}
const NEW_OTHER: NewOverlay = { name: 'Текст', text: '' }

function editorSlot(record: unknown, slot: number): OverlayEditorSlot {
  const kind = ownField(record, 'kind') ?? ownField(record, 'type')
  const source = ownField(record, 'source') ?? ownField(record, 'path')
  const definition = normalizeOverlayDefinition({ ...(record as object), kind, source }, slot)
  return {
    ...definition,
    type: definition.kind,
    path: toText(ownField(definition.source, 'lastKnownPath')),
    visible: ownField(record, 'visible') === true,
    effectRevision: toNumber(ownField(record, 'effectRevision')) || 0,
    ...(definition.kind === 'capture' && {
      sourceAvailable: definition.source !== null && ownField(record, 'sourceAvailable') !== false,
    }),
  }
}

function pageCountOf(material: unknown): number {
  const [settings, metadata] = [ownField(material, 'settings'), ownField(material, 'metadata')]
  const counts = [
    ownField(settings, 'pageCount'),
    ownField(material, 'pageCount'),
    ownField(material, 'totalPages'),
    ownField(metadata, 'pageCount'),
    ownField(metadata, 'totalPages'),
  ]
  return counts.map(toNumber).find((count) => count > 0) ?? 0
}

/** Where an overlay finds the picture of a material; nothing when it can't show one. */
function sourceOf(material: unknown, kind: string): Pick<PlainRecord, 'source' | 'sourceUrl'> | null {
  if (kind === 'capture') return { source: { materialId: ownField(material, 'id') }, sourceUrl: '' }
  if (kind === 'pdf') {
    const url = toText(ownField(material, 'previewUrl')) || toText(ownField(ownField(material, 'frame'), 'url'))
    return url === '' ? null : { source: null, sourceUrl: url }
  }
  const places = [
    ownField(ownField(material, 'source'), 'lastKnownPath'),
    ownField(material, 'lastKnownPath'),
    ownField(material, 'path'),
    ownField(material, 'file'),
  ]
  const path = places.find(isFilledText)
  return path === undefined ? null : { source: path, sourceUrl: '' }
}

/** The page's own picture of a set of overlays: an edit shows at once, and what the main process publishes corrects it. */
export function createOverlayEditorModel({
  port,
  events,
  idFactory,
  now,
  slotCount = OVERLAY_SLOT_COUNT,
  onError = () => {},
  translate = (text) => text,
}: OverlayEditorModelOptions) {
  if (!isSlotCount(slotCount)) throw new RangeError('OVERLAY_EDITOR_SLOT_COUNT_INVALID')
  const isSlot = isWholeNumberFrom(1, slotCount)
  const listeners = new Set<Listener>()
  /** Changes on their way that no published state shows yet. */
  const previews = new Map<number, PlainRecord>()
  let slots: readonly (OverlayEditorSlot | null)[] = Array<null>(slotCount).fill(null)
  let session: number | undefined

  const client = createOverlayCommandClient({
    port,
    idFactory,
    now,
    onState: acceptState,
    onError(error) {
      previews.clear()
      onError(error)
    },
  })
  const unsubscribe = events.subscribe((event) =>
    client.receive(ownField(event, 'state') as OverlayState, {
      transient: ownField(event, 'type') === 'overlay.preview.changed.v1',
    }),
  )

  const snapshot = (): OverlayEditorState => ({ slots: deepCopy(slots) })
  const slotAt = (slot: number): OverlayEditorSlot | null => (isSlot(slot) ? (slots[slot - 1] ?? null) : null)
  const firstFree = () => slots.indexOf(null) + 1

  function tell(listener: Listener, flags?: OverlayStateFlags): void {
    try {
      listener(snapshot(), flags)
    } catch (error) {
      console.error('Ошибка отображения оверлеев.', error)
    }
  }

  function change(next: readonly (OverlayEditorSlot | null)[], flags?: OverlayStateFlags): void {
    slots = next
    for (const listener of [...listeners]) tell(listener, flags)
  }

  /** Shows a slot as the operator wants it, before the main process has answered. */
  function setSlot(slot: number, record: unknown): OverlayEditorSlot {
    const next = editorSlot(record, slot)
    change(slots.with(slot - 1, next))
    return deepCopy(next)
  }

  function layPreview(incoming: OverlayEditorSlot): OverlayEditorSlot {
    const { slot } = incoming
    const pending = Object.entries(previews.get(slot) ?? {}).filter(
      ([field, value]) => !deepEqual(ownField(incoming, field), value),
    )
    if (pending.length === 0) {
      previews.delete(slot)
      return incoming
    }
    const rest = Object.fromEntries(pending)
    previews.set(slot, rest)
    return editorSlot({ ...incoming, ...rest }, slot)
  }

  function acceptState(state: OverlayState, flags: OverlayStateFlags): void {
    if (session !== undefined && state.sessionGeneration !== session) previews.clear()
    session = state.sessionGeneration
    const incoming = Array.from({ length: slotCount }, (_, index) => {
      const layer = state.slots[index]
      return layer ? layPreview(editorSlot(layer, index + 1)) : null
    })
    change(incoming, flags)
  }

  const send = (type: string, data?: PlainRecord): Promise<OverlayAnswer> => client.send(type, data)
  const put = (overlay: OverlayEditorSlot): OverlayEditorSlot => {
    void send('overlay.slot.put.v1', { slot: overlay.slot, overlay })
    return overlay
  }

  const store = Object.freeze({
    getState: snapshot,
    subscribe(listener: Listener): () => void {
      listeners.add(listener)
      tell(listener)
      return () => void listeners.delete(listener)
    },

    /** Puts a new overlay into the slot, or into the first free one when that is taken. */
    add(kind: OverlayKind, slot: number, fields: object = {}): OverlayEditorSlot | null {
      const target = isSlot(slot) && !slotAt(slot) ? slot : firstFree()
      if (target === 0) return null
      const { text, subtitle, ...rest } = NEW[kind] ?? NEW_OTHER
      const words = { text: translate(text), ...(subtitle !== undefined && { subtitle: translate(subtitle) }) }
      return put(setSlot(target, { kind, ...rest, ...words, ...fields }))
    },

    update(slot: number, changes: object): boolean {
      previews.delete(slot)
      const known = slotAt(slot)
      if (!known) return false
      const path = ownField(changes, 'path')
      // The length of the last file, and what was used of it, say nothing about another one.
      const file = path !== undefined && { source: path, sourceUrl: '', duration: 0, trimStart: 0, trimEnd: null }
      put(setSlot(slot, { ...known, ...changes, ...file }))
      return true
    },

    toggle: (slot: number): boolean => (slotAt(slot)?.visible ? store.hide(slot) : store.show(slot)),

    show(slot: number): boolean {
      const known = slotAt(slot)
      if (!known || known.sourceAvailable === false) return false
      setSlot(slot, { ...known, visible: true })
      void send('overlay.slot.show.v1', { slot })
      return true
    },

    showSlots: (group: readonly number[]): Promise<OverlayAnswer> => send('overlay.slots.show.v1', { slots: group }),

    hide(slot: number): boolean {
      const known = slotAt(slot)
      if (!known) return false
      setSlot(slot, { ...known, visible: false })
      void send('overlay.slot.hide.v1', { slot })
      return true
    },

    restartEffect(slot: number): boolean {
      void send('overlay.slot.restart.v1', { slot })
      return true
    },

    hideAll(): boolean {
      change(slots.map((slot) => slot && { ...slot, visible: false }))
      void send('overlay.hide-all.v1')
      return true
    },

    restartVisible(): boolean {
      void send('overlay.restart-visible.v1')
      return true
    },

    duplicate(slot: number): OverlayEditorSlot | null {
      const known = slotAt(slot)
      const target = firstFree()
      if (!known || target === 0) return null
      const copy = setSlot(target, { ...known, name: `${known.name} — копия`, visible: false })
      void send('overlay.slot.duplicate.v1', { slot })
      return copy
    },

    remove(slot: number): boolean {
      if (!isSlot(slot)) return false
      previews.delete(slot)
      change(slots.with(slot - 1, null))
      void send('overlay.slot.remove.v1', { slot })
      return true
    },

    /** Makes an overlay of a material of the project, with the look of what was in the slot. Null when it can't be one. */
    assignMaterial(slot: number, material: object = {}): OverlayEditorSlot | null {
      const kind = toText(ownField(material, 'kind') ?? ownField(material, 'type'))
      const known = slotAt(slot)
      if (!isSlot(slot)) return null
      if (kind === 'capture' && (!isWritten(ownField(material, 'id')) || known?.visible)) return null
      const isShowable = ['image', 'video', 'capture'].includes(kind) || (kind === 'pdf' && pageCountOf(material) === 1)
      const source = isShowable ? sourceOf(material, kind) : null
      if (!source) return null
      previews.delete(slot)
      const [settings, metadata] = [ownField(material, 'settings'), ownField(material, 'metadata')]
      const name = ownField(material, 'name')
      const ownKind = kind === 'pdf' ? 'image' : (kind as OverlayKind)
      return put(
        setSlot(slot, {
          ...known,
          type: ownKind,
          kind: ownKind,
          name: isText(name) && name !== '' ? name : 'Материал',
          ...source,
          duration: ownField(metadata, 'duration') ?? 0,
          hasAudio: ownField(metadata, 'hasAudio') === true,
          trimStart: ownField(settings, 'trimStart') ?? 0,
          trimEnd: ownField(settings, 'trimEnd') ?? null,
          loop: ownField(settings, 'loop') === true,
          muted: ownField(settings, 'muted') === true,
          volume: ownField(settings, 'volume') ?? 100,
          audioRoutes: ownField(settings, 'audioRoutes'),
          visible: false,
          ...(kind === 'capture' && {
            ...overlayFrameScalePatch(normalizeOverlayDefinition({ kind }, slot), 100),
            sourceAvailable: true,
          }),
        }),
      )
    },
  })

  return Object.freeze({
    store,
    snapshot,
    /** Tells all other pages of a change under way. Whoever makes it shows it here himself. */
    preview(slot: number, patch: PlainRecord): Promise<OverlayAnswer> {
      previews.set(slot, { ...previews.get(slot), ...patch })
      return send('overlay.slot.preview.v1', { slot, patch })
    },
    flush: client.flush,
    async dispose(): Promise<void> {
      await client.flush()
      unsubscribe()
      client.dispose()
      listeners.clear()
      previews.clear()
    },
  })
}

export type OverlayEditorModel = ReturnType<typeof createOverlayEditorModel>
export type OverlayStore = OverlayEditorModel['store']
