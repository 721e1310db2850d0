/*
 * Lets one thing at a time be heard on the chosen headphones: the mix of a material or an audition
 * of a file. Starting either first stops what runs, and an abort signal or an identity check keeps
 * late results of the old one from touching the new. The device choice, the output list and the
 * project events can end it too. Changes go out to listeners as snapshots, one kind for solos and
 * one for editors.
 */
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { compositionAudioParts, hasFileSound, type CompositionAudioPart } from '#domain/audio/composition-audio-parts.ts'
import type { PreferenceClient } from '../../toolkit/preference-client.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { StereoPeaks } from '../graph/level-meters.ts'
import { loadSoundFile } from '../sound-element.ts'
import type { MaterialSoloPort, PreviewVideo, SoloSnapshot } from '../strips/material-solo.ts'
import {
  createEditorAudition,
  isEditorRange,
  type AuditionPhase,
  type EditorAudition,
  type EditorRange,
} from './editor-audition.ts'
import { createPreviewShadow } from './preview-shadow.ts'
import { openSoloMix, type ObserveLiveAudio, type SoloMix } from './solo-mix.ts'

export interface MaterialSoloControllerOptions {
  readonly document: Document
  readonly runtime: AudioGraphRuntime
  readonly preferences: Pick<PreferenceClient, 'get' | 'persist'>
  /** The path of a file that the page can play, for a material with sound. */
  readonly prepareFile: (materialId: string) => Promise<string>
  /** Which captures can be heard while they run, and how. */
  readonly canObserve: (material: Material) => boolean
  readonly observeLiveAudio: ObserveLiveAudio
  readonly projectEvents: { subscribe(listener: (event: DomainEvent) => void): () => void }
  /** Whether a file is one that the music player may play. */
  readonly verifyEditorFile: (location: string) => Promise<boolean>
}

export interface EditorSnapshot {
  readonly deviceId: string | null
  readonly trackId: string | null
  readonly phase: 'idle' | AuditionPhase
  /** Seconds, like everything here. */
  readonly position: number
  readonly duration: number
  readonly end: number | null
  readonly error?: string
}

interface Solo {
  readonly material: Material
  /**
   * The material itself and its audible parts; when one of them leaves the project, the solo
   * stops.
   */
  readonly materialIds: readonly string[]
  readonly ending: AbortController
  phase: 'loading' | 'playing'
  mix?: SoloMix
}

const LOAD_MS = 15_000
const NO_HEADPHONES = 'Выберите выход «Наушники» в настройках звука.'
const HEADPHONES_GONE = 'Выбранный выход «Наушники» недоступен.'
const refusal = () => new Error('Не удалось подготовить звук материала.')

/** Lets the operator hear one thing alone, on headphones: a material, or a part of a file that he edits. One at a time. */
export function createMaterialSoloController(options: MaterialSoloControllerOptions) {
  const { document, runtime, preferences, prepareFile, canObserve, observeLiveAudio, projectEvents, verifyEditorFile } = options
  const mediaDevices = document.defaultView?.navigator.mediaDevices
  const soloListeners = new Set<(snapshot: SoloSnapshot) => void>()
  const editorListeners = new Set<(snapshot: EditorSnapshot) => void>()
  const choices = createSerialQueue()
  const savedDevice = ownField(preferences.get('materialSolo'), 'deviceId')
  // Null means that no headphones are chosen, and both kinds of listening then refuse to start.
  let deviceId = isFilledText(savedDevice) ? savedDevice : null
  let materials: ReadonlyMap<string, Material> = new Map()
  let projectId: unknown
  let solo: Solo | undefined
  let audition: EditorAudition | undefined
  let disposed = false

  async function loadMaterial(element: HTMLMediaElement, materialId: string, signal: AbortSignal): Promise<void> {
    const path = await prepareFile(materialId)
    // `prepareFile` gets no signal, so a solo stopped during that wait is caught here, before the
    // element loads anything.
    signal.throwIfAborted()
    await loadSoundFile(element, path, { signal, timeoutMs: LOAD_MS, refusal })
  }
  const shadow = createPreviewShadow({ document, runtime, load: loadMaterial })

  /* ------------------------------------------------------------ what others see */

  const snapshot = (): SoloSnapshot => ({ deviceId, materialId: solo?.material.id ?? null, phase: solo?.phase ?? 'idle' })

  function editorSnapshot(trackId?: string): EditorSnapshot {
    // Asked about a track other than the current one, it answers idle, so an editor does not see
    // the state of another.
    if (!audition || (trackId !== undefined && audition.trackId !== trackId))
      return { deviceId, trackId: null, phase: 'idle', position: 0, duration: 0, end: null }
    return { deviceId, trackId: audition.trackId, ...audition.snapshot() }
  }

  const publishEditor = () => editorListeners.forEach((listener) => listener(editorSnapshot()))
  function publish(): void {
    for (const listener of soloListeners) listener(snapshot())
    publishEditor()
  }

  /* ------------------------------------------------------------ one at a time */

  function stopAll(): void {
    // With nothing to stop, nothing is published.
    if (!solo && !audition) return
    const ending = solo
    const editing = audition
    // Both are cleared before anything is ended. Callbacks that come during the teardown compare
    // themselves with these variables and find that they are no longer current, so they neither
    // stop nor publish a second time.
    solo = audition = undefined
    ending?.ending.abort()
    editing?.release()
    publish()
  }

  function stop(materialId?: string): void {
    // Without an id this ends an audition as well; with one it ends just the solo of that
    // material.
    if (materialId === undefined || solo?.material.id === materialId) stopAll()
  }

  async function isAvailable(id: string): Promise<boolean> {
    // 'default' is accepted without asking for the list; any other id has to be in it at this
    // moment.
    return id === 'default' || (await runtime.listOutputDevices()).some((device) => device.id === id)
  }

  const canBeHeard = (material: Material) => hasFileSound(material) || canObserve(material)

  /** A composition at its own levels; anything else as loud as it is. */
  function partsOf(material: Material): readonly CompositionAudioPart[] {
    const parts = material.composition ? compositionAudioParts(material, materials) : [{ material, level: 1, loop: false }]
    // Parts that cannot be heard drop out: a composition of three with one silent picture gives
    // two. If none is left, the material is not supported.
    return parts.filter((part) => canBeHeard(part.material))
  }

  const supports = (material: Material): boolean => partsOf(material).length > 0

  async function toggle(material: Material): Promise<void> {
    if (disposed) return
    if (solo?.material.id === material.id) {
      stopAll()
      return
    }
    // Checked before `stopAll`, so a material without sound leaves the present listening alone.
    if (!supports(material)) return
    stopAll()
    // Taken once, before the waits: the check and the playback below use the same device. Choosing
    // another one stops this solo anyway.
    const device = deviceId
    if (device === null) throw new Error(NO_HEADPHONES)
    const parts = partsOf(material)
    const ending = new AbortController()
    const { signal } = ending
    const materialIds = [material.id, ...parts.map((part) => part.material.id)]
    const own: Solo = { material, materialIds, ending, phase: 'loading' }
    // Set before the first wait, so that a second toggle of the same material during loading stops
    // it rather than starting it twice.
    solo = own
    publish()
    const end = () => {
      // A mix that ends late must not stop the solo that took its place.
      if (solo === own) stopAll()
    }
    try {
      if (!(await isAvailable(device))) throw new Error(HEADPHONES_GONE)
      // The solo may have been stopped while the devices were listed; then no mix is opened.
      signal.throwIfAborted()
      // `stopAll` does not call the mix itself: the signal is how it learns that it has to end.
      own.mix = await openSoloMix({ document, runtime, parts, load: loadMaterial, observeLiveAudio, onEnd: end, signal })
      await own.mix.play(device)
      own.phase = 'playing'
      publish()
    } catch (error) {
      // Stopped on purpose, so the caller is told of no failure. Any other error clears the solo
      // first and then goes to the caller.
      if (signal.aborted) return
      end()
      throw error
    }
  }

  /* ------------------------------------------------------------ editors */

  async function startEditor(request: { readonly trackId: string; readonly location: string } & EditorRange): Promise<void> {
    if (disposed) return
    const { trackId, location, position = 0, end } = request
    const isSound =
      isFilledText(trackId) && isFilledText(location) && location.startsWith('/') && isEditorRange({ position, end })
    // A bad request is refused before `stopAll`, so what is being heard goes on.
    if (!isSound) throw new Error('Трек или диапазон прослушивания недоступен.')
    const device = deviceId
    if (device === null) throw new Error(NO_HEADPHONES)
    stopAll()
    const own = createEditorAudition({
      document,
      runtime,
      trackId,
      range: { position, end },
      load: (element, signal) => loadSoundFile(element, location, { signal, timeoutMs: LOAD_MS, refusal }),
      // An audition that was replaced no longer publishes, since the snapshot would show its
      // successor.
      onChange: () => audition === own && publishEditor(),
    })
    audition = own
    publish()
    try {
      if (!(await isAvailable(device))) throw new Error(HEADPHONES_GONE)
      if (!(await verifyEditorFile(location))) throw new Error('Файл трека недоступен.')
      // Two waits have passed. If it was stopped or replaced meanwhile, it was also released and
      // must not begin.
      if (audition === own) await own.begin(device)
    } catch (error) {
      // Releasing an audition makes its pending `begin` fail, which is no error for the editor. A
      // failure of the current one ends it, and the snapshot returns to idle. Errors after `begin`
      // has succeeded stay visible as the phase 'error'.
      if (audition !== own) return
      stopAll()
      throw error
    }
  }

  const withAudition = (trackId: string, act: (audition: EditorAudition) => boolean): boolean =>
    audition?.trackId === trackId && act(audition)

  /* ------------------------------------------------------------ what changes around it */

  /** An empty id means none. */
  const selectDevice = (wanted: string | null): Promise<void> =>
    choices.run(async () => {
      const next = isFilledText(wanted) ? wanted : null
      if (disposed || next === deviceId) return
      if (next !== null && !(await isAvailable(next))) throw new Error(HEADPHONES_GONE)
      // Saved before it takes effect: if saving fails, the old device stays and the sound goes on.
      // The sound is stopped before the switch, so nothing moves from one output to another while
      // it plays.
      await preferences.persist('materialSolo', { deviceId: next })
      stopAll()
      deviceId = next
      publish()
    })

  async function followDevices(): Promise<void> {
    // Both are remembered for the comparison after the wait. If another solo or device came while
    // the list was fetched, the answer is not about it and nothing is stopped.
    const [listening, device] = [solo ?? audition, deviceId]
    if (!listening || device === null || device === 'default') return
    const devices = await runtime.listOutputDevices()
    // Without any device it is the sound server that is away. What is listened to goes on with the next one.
    if (devices.length === 0 || devices.some(({ id }) => id === device)) return
    if (listening === (solo ?? audition) && device === deviceId) stopAll()
  }
  // When the list cannot be read, listening goes on as it was.
  const onDevices = () => void followDevices().catch(() => undefined)
  mediaDevices?.addEventListener('devicechange', onDevices)

  const endProject = projectEvents.subscribe((event) => {
    const project = ownField(event, 'project') as ProjectDocument | undefined
    // The first project counts as another one too, since no id is known yet. An event without a
    // project leaves the id and the materials as they are.
    const isAnother = event.type === 'project-shell.activated.v1' || (project && project.projectId !== projectId)
    if (project) {
      projectId = project.projectId
      materials = new Map(project.workspace.materials.map((material) => [material.id, material]))
    }
    // Judged by the new map, so it has to follow the update above. An audition plays a file by its
    // path and is stopped here just when the project changes, unless a solo runs.
    if (isAnother || solo?.materialIds.some((id) => !materials.has(id))) stopAll()
    // What `supports` answers depends on the map, so listeners hear of a new one even when nothing
    // was stopped.
    if (project) publish()
  })

  function listen<Snapshot>(listeners: Set<(snapshot: Snapshot) => void>, listener: (snapshot: Snapshot) => void): () => void {
    // A set holds the same function once: added twice, it is called once, and the first
    // unsubscribing removes it.
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  return Object.freeze({
    snapshot,
    subscribe: (listener: (snapshot: SoloSnapshot) => void) => listen(soloListeners, listener),
    supports,
    toggle,
    stop,
    // Null for a material that is not the solo, and also while its mix is still loading.
    readMeter: (materialId: string): StereoPeaks | null =>
      solo?.material.id === materialId && solo.phase === 'playing' ? (solo.mix?.readMeter() ?? null) : null,
    selectDevice,
    // After disposal it answers silence without calling the shadow, which has been cleared by
    // then.
    observeVideoPreview: (state: PreviewVideo): StereoPeaks => (disposed ? [0, 0] : shadow.observe(state)),
    clearPreview: shadow.clear,
    startEditor,
    seekEditor: ({ trackId, ...range }: { readonly trackId: string } & EditorRange): boolean =>
      withAudition(trackId, (own) => own.seek(range)),
    pauseEditor: (trackId: string): boolean => withAudition(trackId, (own) => own.pause()),
    resumeEditor: ({ trackId, ...range }: { readonly trackId: string } & EditorRange): boolean =>
      withAudition(trackId, (own) => own.resume(range)),
    stopEditor(trackId: string): void {
      if (audition?.trackId === trackId) stopAll()
    },
    editorSnapshot,
    subscribeEditor: (listener: (snapshot: EditorSnapshot) => void) => listen(editorListeners, listener),
    dispose(): void {
      if (disposed) return
      // Set first, so that new toggles, editors and device choices do nothing from here on.
      disposed = true
      mediaDevices?.removeEventListener('devicechange', onDevices)
      endProject()
      // Before the listeners are cleared, so they still receive the idle state.
      stopAll()
      shadow.clear()
      soloListeners.clear()
      editorListeners.clear()
    },
  }) satisfies MaterialSoloPort & Readonly<Record<string, unknown>>
}

export type MaterialSoloController = ReturnType<typeof createMaterialSoloController>
