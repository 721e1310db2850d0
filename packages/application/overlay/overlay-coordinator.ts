import { codedError } from '#contracts/core/coded-error.ts'
import { isText, ownField } from '#contracts/core/shape.ts'
import { assertOverlayCommand, type OverlayCommand, type OverlayPreviewPatch } from '#contracts/overlay/overlay-command.ts'
import { normalizeOverlayDefinition, OVERLAY_SLOT_COUNT, type OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import type { OverlayLayer, OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { ProjectDocument, StoredOverlay } from '#contracts/project/project-document.ts'
import { overlayGroupLayers } from '#domain/overlay/overlay-group.ts'
import { readStoredOverlaySlots } from '#domain/overlay/stored-overlay-slots.ts'
import { publishEvent } from '../core/publish-event.ts'
import { createPublisher } from '../core/publisher.ts'
import { steadyNow, watchTimeOfDay } from '../core/steady-now.ts'
import { createSynchronousCommandExecutor } from '../core/synchronous-command-executor.ts'

export interface OverlayProject {
  snapshot(): ProjectDocument | null
  updateActive(mutator: (document: ProjectDocument) => void): unknown
  /** Names the open project; another one has another token. */
  sessionToken?(): number
  /** A copy of a part: quicker than one of the whole project. */
  read?<Part>(pick: (document: ProjectDocument | null) => Part): Part
}

export interface OverlayCoordinatorOptions {
  readonly projectCoordinator: OverlayProject
  /** "studio" for the eight slots over the program, "stream" for the four over the picture of the stream. */
  readonly scope?: 'studio' | 'stream'
  /** Keeps the definitions in place of the open project. */
  readonly definitionStore?: { get(): unknown; set(list: readonly object[]): void }
  readonly now?: () => number
  readonly schedule?: (run: () => void, milliseconds: number) => unknown
  readonly cancel?: (timer: unknown) => void
}

type Slots = readonly (OverlayDefinition | null)[]
type Change = Pick<OverlayEvent, 'sourceSlot' | 'targetSlot' | 'hiddenSlots'>

const SLOT_COUNTS = { studio: OVERLAY_SLOT_COUNT, stream: 4 } as const
const LONGEST_NAME = 512
const COPY_SUFFIX = ' — копия'

const withSlot = (slots: Slots, slot: number, definition: OverlayDefinition | null): Slots => slots.with(slot - 1, definition)
/** Milliseconds; none for a clip that was never looked into. */
const clipLength = ({ trimStart, trimEnd, duration }: OverlayDefinition) => ((trimEnd ?? duration) - trimStart) * 1000
const sorted = (slots: Iterable<number>): number[] => [...slots].toSorted((a, b) => a - b)

/**
 * The one owner of a set of overlay slots: what each slot holds, which of them are shown, and since when. Nothing here
 * waits, so showing and hiding answer at once; files are prepared before a command comes here.
 */
export function createOverlayCoordinator({
  projectCoordinator,
  scope = 'studio',
  definitionStore,
  now = steadyNow,
  schedule = (run, milliseconds) => setTimeout(run, milliseconds),
  cancel = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
}: OverlayCoordinatorOptions) {
  if (typeof projectCoordinator?.snapshot !== 'function' || typeof projectCoordinator.updateActive !== 'function')
    throw new TypeError('OVERLAY_PROJECT_COORDINATOR_REQUIRED')
  if (!Object.hasOwn(SLOT_COUNTS, scope)) throw new TypeError('OVERLAY_SCOPE_INVALID')
  const slotCount = SLOT_COUNTS[scope]

  /** In the order in which they were shown. */
  const visible = new Set<number>()
  const starts = new Map<number, number>()
  const timeOfDayJump = watchTimeOfDay()
  /** Each hides a clip when it has ended. */
  const ends = new Map<number, unknown>()
  const effectRevisions = new Map<number, number>()
  /** Changes that the operator is still making. */
  const previews = new Map<number, OverlayPreviewPatch>()
  const events = createPublisher<OverlayEvent>()
  const commands = createSynchronousCommandExecutor()
  let revision = 0
  let disposed = false
  let project = projectToken()

  function readProject<Part>(pick: (document: ProjectDocument | null) => Part): Part {
    return projectCoordinator.read ? projectCoordinator.read(pick) : pick(projectCoordinator.snapshot())
  }

  function projectToken(): unknown {
    return projectCoordinator.sessionToken?.() ?? readProject((document) => document?.projectId)
  }

  const sessionGeneration = (): number => projectCoordinator.sessionToken?.() ?? 0

  /* ------------------------------------------------------------ definitions */

  function readSlots(): Slots {
    followProject()
    const kept = definitionStore?.get()
    if (Array.isArray(kept)) return readStoredOverlaySlots(kept, slotCount)
    return readStoredOverlaySlots(
      readProject((document) => (scope === 'stream' ? document?.workspace.streamScene?.overlays : document?.workspace.overlays)),
      slotCount,
    )
  }

  function save(slots: Slots): void {
    const defined = slots.filter((definition) => definition !== null)
    if (definitionStore) {
      definitionStore.set(defined.map(({ startedAt: _startedAt, ...definition }) => definition))
      return
    }
    const stored = defined.map((definition) => ({ ...definition }) as StoredOverlay)
    projectCoordinator.updateActive(({ workspace }) => {
      if (scope === 'studio') workspace.overlays = stored
      else workspace.streamScene = { ...(workspace.streamScene ?? { materials: [] }), overlays: stored }
    })
  }

  const captureIds = (): ReadonlySet<string> =>
    new Set(
      readProject((document) => document?.workspace.materials.flatMap(({ id, kind }) => (kind === 'capture' ? [id] : [])) ?? []),
    )

  function isAvailable({ source }: OverlayDefinition, captures: ReadonlySet<string>): boolean {
    const materialId = ownField(source, 'materialId')
    return isText(materialId) && captures.has(materialId)
  }

  function assertSources(definitions: readonly OverlayDefinition[]): void {
    const shown = definitions.filter(({ kind }) => kind === 'capture')
    if (shown.length === 0) return
    const captures = captureIds()
    if (!shown.every((definition) => isAvailable(definition, captures)))
      throw codedError('OVERLAY_CAPTURE_SOURCE_MISSING', 'Источник оверлея отсутствует в этом проекте. Выберите его заново.')
  }

  /* ------------------------------------------------------------ what is live */

  function cancelEnd(slot: number): void {
    if (ends.has(slot)) cancel(ends.get(slot))
    ends.delete(slot)
  }

  function cancelEnds(): void {
    for (const slot of [...ends.keys()]) cancelEnd(slot)
  }

  function forgetLive(): void {
    cancelEnds()
    for (const state of [starts, visible, previews, effectRevisions]) state.clear()
  }

  /** What was shown over the last project is not shown over the next. */
  function followProject(): void {
    const token = projectToken()
    if (token === project) return
    project = token
    forgetLive()
    commands.clear()
  }

  function hide(slot: number): void {
    visible.delete(slot)
    cancelEnd(slot)
  }

  /** Lets a clip leave by itself when it has ended. */
  function armEnd(definition: OverlayDefinition, startAt?: number): void {
    const { slot, kind, loop } = definition
    cancelEnd(slot)
    if (startAt !== undefined) starts.set(slot, startAt)
    const length = clipLength(definition)
    if (kind !== 'video' || loop || length <= 0) return
    const start = starts.get(slot) ?? 0
    const remaining = Math.max(0, length - (now() - start))
    ends.set(
      slot,
      schedule(() => {
        if (disposed || starts.get(slot) !== start) return
        visible.delete(slot)
        ends.delete(slot)
        publish('overlay.visibility.changed.v1')
      }, remaining),
    )
  }

  /** When the present round of a repeating clip began. */
  function roundStart(clip: OverlayDefinition): number {
    const [start, length] = [starts.get(clip.slot) ?? 0, clipLength(clip)]
    return length > 0 ? start + Math.floor((now() - start) / length) * length : start
  }

  function show(definition: OverlayDefinition, slots: Slots, time: number): void {
    const { slot, kind, exclusiveGroup } = definition
    if (kind === 'video' && exclusiveGroup)
      for (const other of slots)
        if (other && other.slot !== slot && other.kind === 'video' && other.exclusiveGroup === exclusiveGroup) hide(other.slot)
    visible.add(slot)
    armEnd(definition, time)
  }

  function restart(definition: OverlayDefinition): void {
    const { slot } = definition
    effectRevisions.set(slot, (effectRevisions.get(slot) ?? 0) + 1)
    if (definition.kind === 'video' && visible.has(slot)) armEnd(definition, now())
  }

  /* ------------------------------------------------------------ events */

  function snapshot(): OverlayState {
    const definitions = readSlots()
    const captures = definitions.some((definition) => definition?.kind === 'capture') ? captureIds() : new Set<string>()
    const slots = definitions.map((stored): OverlayLayer | null => {
      if (!stored) return null
      const { slot } = stored
      const start = starts.get(slot)
      const preview = previews.get(slot)
      const definition = preview ? normalizeOverlayDefinition({ ...stored, ...preview }, slot) : stored
      return Object.freeze({
        ...definition,
        ...(definition.kind === 'capture' && { sourceAvailable: isAvailable(definition, captures) }),
        visible: visible.has(slot),
        startedAt: start === undefined ? 0 : start + (stored.kind === 'video' ? timeOfDayJump() : 0),
        effectRevision: effectRevisions.get(slot) ?? 0,
      })
    })
    return Object.freeze({ revision, sessionGeneration: sessionGeneration(), slots: Object.freeze(slots) })
  }

  function publish(type: OverlayEvent['type'], change: Change = {}): OverlayEvent {
    revision += 1
    const event: OverlayEvent = Object.freeze({ type, revision, ...change, state: snapshot() })
    events.publish(event)
    return event
  }

  /* ------------------------------------------------------------ commands */

  function showGroup(group: readonly number[], stored: Slots, prepared: ReadonlyMap<number, unknown>): OverlayEvent {
    let slots = stored
    assertSources(overlayGroupLayers(slots, group))
    if (prepared.size > 0) {
      for (const slot of group)
        if (prepared.has(slot)) slots = withSlot(slots, slot, normalizeOverlayDefinition(prepared.get(slot), slot))
      assertSources(overlayGroupLayers(slots, group))
      save(slots)
      for (const slot of prepared.keys()) previews.delete(slot)
    }
    const time = now()
    for (const definition of overlayGroupLayers(slots, group)) show(definition, slots, time)
    return publish('overlay.visibility.changed.v1')
  }

  function replaceAll(list: readonly unknown[]): OverlayEvent {
    const hiddenSlots = [...visible]
    save(readStoredOverlaySlots(list, slotCount))
    forgetLive()
    return publish('overlay.definition.changed.v1', hiddenSlots.length > 0 ? { hiddenSlots } : {})
  }

  function put(slot: number, overlay: unknown, slots: Slots): OverlayEvent {
    const definition = normalizeOverlayDefinition(overlay, slot)
    save(withSlot(slots, slot, definition))
    previews.delete(slot)
    // A new range counts from when the clip was started, another clip from now. What repeats no more plays its round to the end.
    const before = slots[slot - 1]
    const isSameFile = overlayFilePath(before) === overlayFilePath(definition)
    const lastRound = before?.loop && !definition.loop ? roundStart(before) : undefined
    if (visible.has(slot)) armEnd(definition, isSameFile ? lastRound : now())
    return publish('overlay.definition.changed.v1')
  }

  function remove(slot: number, slots: Slots): OverlayEvent {
    save(withSlot(slots, slot, null))
    hide(slot)
    previews.delete(slot)
    effectRevisions.delete(slot)
    return publish('overlay.definition.changed.v1')
  }

  function duplicate(source: OverlayDefinition | null | undefined, slots: Slots): OverlayEvent {
    const target = slots.indexOf(null) + 1
    if (!source || target === 0) return publish('overlay.command.ignored.v1')
    const name = (source.name + COPY_SUFFIX).slice(0, LONGEST_NAME)
    save(withSlot(slots, target, normalizeOverlayDefinition({ ...source, name }, target)))
    effectRevisions.delete(target)
    return publish('overlay.definition.changed.v1', { sourceSlot: source.slot, targetSlot: target })
  }

  function execute(command: OverlayCommand, prepared: ReadonlyMap<number, unknown>): OverlayEvent {
    const slots = readSlots()
    const slot = 'slot' in command ? command.slot : 0
    if (slot > slotCount) throw new Error('OVERLAY_SLOT_INVALID')
    const definition = slots[slot - 1]
    switch (command.type) {
      case 'overlay.slots.show.v1':
        return showGroup(command.slots, slots, prepared)
      case 'overlay.collection.replace.v1':
        return replaceAll(command.slots)
      case 'overlay.hide-all.v1':
        visible.clear()
        cancelEnds()
        return publish('overlay.visibility.changed.v1')
      case 'overlay.restart-visible.v1':
        for (const shown of visible) {
          const layer = slots[shown - 1]
          if (layer) restart(layer)
        }
        return publish('overlay.effect.restarted.v1')
      case 'overlay.slot.preview.v1':
        if (definition) previews.set(slot, { ...previews.get(slot), ...command.patch })
        return publish('overlay.preview.changed.v1')
      case 'overlay.slot.preview.cancel.v1':
        previews.delete(slot)
        return publish('overlay.preview.cancelled.v1')
      case 'overlay.slot.put.v1':
        return put(slot, command.overlay, slots)
      case 'overlay.slot.remove.v1':
        return remove(slot, slots)
      case 'overlay.slot.duplicate.v1':
        return duplicate(definition, slots)
      case 'overlay.slot.restart.v1':
        if (definition) restart(definition)
        return publish('overlay.effect.restarted.v1')
      case 'overlay.slot.show.v1':
        if (!definition) return publish('overlay.command.ignored.v1')
        assertSources([definition])
        show(definition, slots, now())
        return publish('overlay.visibility.changed.v1')
      case 'overlay.slot.hide.v1':
        if (!definition) return publish('overlay.command.ignored.v1')
        hide(slot)
        return publish('overlay.visibility.changed.v1')
    }
  }

  return Object.freeze({
    /** `prepared` holds what a group's overlays became when their files were prepared, by slot. */
    handle(command: unknown, prepared: ReadonlyMap<number, unknown> = new Map()): OverlayEvent {
      if (disposed) throw new Error('OVERLAY_COORDINATOR_DISPOSED')
      followProject()
      const valid = assertOverlayCommand(command)
      if (valid.sessionGeneration !== undefined && valid.sessionGeneration !== sessionGeneration())
        throw codedError('OVERLAY_PROJECT_REPLACED', 'Команда оверлея относится к закрытому проекту.')
      return commands.run(valid, () => execute(valid, prepared))
    },

    snapshot,

    /** The listener gets the present state at once, then every event. */
    subscribe(listener: (event: OverlayEvent) => unknown): () => void {
      publishEvent<OverlayEvent>(new Set([listener]), { type: 'overlay.snapshot.v1', revision, state: snapshot() })
      return events.subscribe(listener)
    },

    /** Captures have left the project: they can't be shown any more, though their overlays stay. */
    hideCaptureMaterials(materialIds: readonly string[]): OverlayEvent | undefined {
      const gone = new Set(materialIds)
      const concerned = readSlots().filter((definition) => definition?.kind === 'capture' && isAvailable(definition, gone))
      if (concerned.length === 0) return undefined
      let wasVisible = false
      for (const definition of concerned) {
        if (!definition) continue
        wasVisible ||= visible.has(definition.slot)
        hide(definition.slot)
        starts.delete(definition.slot)
      }
      return publish(wasVisible ? 'overlay.visibility.changed.v1' : 'overlay.source.unavailable.v1')
    },

    /** Another project is open: nothing of the last one stays on air. */
    resetLive(): OverlayEvent {
      forgetLive()
      commands.clear()
      return publish('overlay.visibility.reset.v1')
    },

    diagnostics: () => ({
      revision,
      definedSlots: readSlots().flatMap((definition) => (definition ? [definition.slot] : [])),
      visibleSlots: sorted(visible),
      effectRevisions: Object.fromEntries(sorted(effectRevisions.keys()).map((slot) => [slot, effectRevisions.get(slot)])),
      processedCommandCount: commands.diagnostics().remembered,
    }),

    dispose(): void {
      forgetLive()
      disposed = true
      events.dispose()
      commands.clear()
    },
  })
}

export type OverlayCoordinator = ReturnType<typeof createOverlayCoordinator>
