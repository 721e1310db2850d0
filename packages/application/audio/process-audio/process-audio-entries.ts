import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import type { ProcessAudioRecord } from '#contracts/audio/process-audio-state.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import type { PcmPort } from '#ports/audio/process-audio.ts'
import type { PageStates } from './page-states.ts'
import { hasMaterialClaim, isOnAir, type ProcessAudioEntry, wantsSuppression } from './process-audio-claim.ts'
import { processAudioRecord } from './process-audio-record.ts'
import { uniqueProcesses } from './process-family.ts'
import type { SoundProcessLink } from './sound-process-link.ts'

export interface ProcessAudioEntriesOptions {
  readonly link: SoundProcessLink
  readonly states: PageStates
  readonly createMessageChannel: () => { readonly port1: PcmPort; readonly port2: PcmPort }
  readonly report: (error: unknown) => void
}

/** Every captured source, its capture in the sound process and its place in the page's mixer. To be used by one job at a time. */
export function createProcessAudioEntries(options: ProcessAudioEntriesOptions) {
  const { link, states, createMessageChannel, report } = options
  const entries = new Map<string, ProcessAudioEntry>()
  let liveSceneMode: StreamSceneMode = 'mirror'
  let callers: readonly number[] = []

  const all = () => [...entries.values()]
  const recordOf = (entry: ProcessAudioEntry): ProcessAudioRecord =>
    processAudioRecord(entry, { entries: all(), liveSceneMode, callers })

  function fail(entry: ProcessAudioEntry, error: unknown): void {
    entry.started = false
    entry.error = errorMessage(error)
  }

  async function setSuppressed(entry: ProcessAudioEntry, suppressed: boolean): Promise<void> {
    await link.call('set-suppressed', { sourceId: entry.id, suppressed })
    entry.suppressed = suppressed
  }

  /** The application falls silent before the page plays it, and is heard again only after the page has stopped. */
  async function sendState(entry: ProcessAudioEntry, port?: PcmPort): Promise<void> {
    if (entry.screenCapture && entry.connectionId === '' && !port) return
    const switches = entry.started && !entry.screenCapture && entry.suppressed !== undefined
    if (switches && !entry.suppressed && wantsSuppression(entry)) await setSuppressed(entry, true)
    await states.deliver(recordOf(entry), { ports: port ? [port] : [] })
    if (switches && entry.suppressed && !wantsSuppression(entry)) await setSuppressed(entry, false)
  }

  const sendRemoval = (entry: ProcessAudioEntry) => states.deliver(recordOf(entry), { remove: true })

  /** What the studio routes by itself must not come along with the sound of the screen. */
  const excludedFrom = (entry: ProcessAudioEntry): readonly AudioProcessRow[] =>
    uniqueProcesses(all().flatMap((one) => (one !== entry && hasMaterialClaim(one) ? one.processes : [])))

  async function startCapture(entry: ProcessAudioEntry, ownerRootPid: number): Promise<void> {
    const { id: sourceId, keepSuppression, processes, prearmPowerPoint } = entry
    const suppressed = wantsSuppression(entry)
    if (entry.screenCapture)
      await link.call('start-screen', { sourceId, excludedProcesses: excludedFrom(entry), keepSuppression })
    else {
      const passive = !suppressed
      await link.call('start', { sourceId, processes, ownerRootPid, prearmPowerPoint, keepSuppression, passive })
    }
    entry.suppressed = suppressed
  }

  /** The page and the sound process get an end each of a new pipe; both must take it. */
  async function connect(entry: ProcessAudioEntry): Promise<void> {
    const { port1, port2 } = createMessageChannel()
    entry.connectionId = crypto.randomUUID()
    const { id: sourceId, connectionId } = entry
    await Promise.all([link.call('connect', { sourceId, connectionId }, [port1]), sendState(entry, port2)])
    if (entry.error !== null) throw new Error(entry.error)
  }

  /** A slide show is silent by itself, whatever fails: it plays into an output of its own, and its capture never gives it another. */
  async function protect(entry: ProcessAudioEntry): Promise<void> {
    if (entry.keepSuppression || ![...entry.claims.keys()].some((id) => id.startsWith('pptx:'))) return
    if (entry.started) await link.call('retain-suppression', { sourceId: entry.id })
    entry.keepSuppression = true
  }

  async function start(entry: ProcessAudioEntry, ownerRootPid = 0): Promise<void> {
    if (entry.screenCapture && !isOnAir(entry)) return
    try {
      if (entry.retainedSuppression) await link.call('reconnect', { sourceId: entry.id })
      else {
        await link.call('stop', { sourceId: entry.id })
        await startCapture(entry, ownerRootPid)
      }
      await finishStart(entry)
    } catch (error) {
      fail(entry, error)
      throw error
    }
  }

  async function finishStart(entry: ProcessAudioEntry): Promise<void> {
    entry.started = true
    entry.error = null
    // They lose the destinations that the screen now carries before it is heard there.
    if (entry.screenCapture) await publish(all().filter((one) => one !== entry))
    await connect(entry)
    entry.retainedSuppression = false
  }

  /** A destination passes from one source to another without being heard twice: whoever falls silent goes first. */
  async function publish(changed: readonly ProcessAudioEntry[]): Promise<void> {
    for (const entry of changed)
      if (entry.screenCapture && !entry.started && entry.error === null && isOnAir(entry)) await start(entry)
    const followers = changed.some(({ screenCapture }) => screenCapture) ? all().filter((entry) => !hasMaterialClaim(entry)) : []
    const touched = [...new Set([...changed, ...followers])].filter(({ id }) => entries.has(id))
    const silentFirst = touched.toSorted((a, b) => Number(recordOf(a).enabled) - Number(recordOf(b).enabled))
    for (const entry of silentFirst) await sendState(entry)
    for (const entry of touched) {
      if (!entry.screenCapture || !entry.started || isOnAir(entry)) continue
      await link.call('stop', { sourceId: entry.id })
      entry.started = false
    }
  }

  async function refreshScreen(entry: ProcessAudioEntry): Promise<void> {
    try {
      await link.call('update-screen', { sourceId: entry.id, excludedProcesses: excludedFrom(entry) })
    } catch (error) {
      fail(entry, error)
      await link.call('stop', { sourceId: entry.id })
      await publish([entry])
      report(error)
    }
  }

  /** Ends a source that nobody wants any more, in the page and in the sound process, and gives the application its sound back. */
  async function drop(entry: ProcessAudioEntry): Promise<void> {
    entries.delete(entry.id)
    const endCapture = async () => {
      if (link.isRunning()) await link.call('stop', { sourceId: entry.id })
    }
    // One after the other: who is heard by himself again must not come out of the mixer as well.
    const [removal] = await Promise.allSettled([sendRemoval(entry)])
    const [end] = await Promise.allSettled([endCapture()])
    const failures = [removal, end].flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as unknown] : []))
    if (failures.length > 0) throw new AggregateError(failures, 'Не удалось полностью отключить звук приложения.')
  }

  /** After a claim change that failed: the page hears what holds now, and the caller why. */
  async function undo(entry: ProcessAudioEntry, failure: unknown): Promise<never> {
    try {
      await sendState(entry)
    } catch (error) {
      const text = 'Не удалось вернуть прежнее состояние звукового маршрута.'
      throw Object.assign(new AggregateError([failure, error], text), { code: 'PROCESS_AUDIO_ROLLBACK_FAILED' })
    }
    throw failure
  }

  function add(wish: Pick<ProcessAudioEntry, 'name' | 'screenCapture' | 'processes' | 'prearmPowerPoint'>): ProcessAudioEntry {
    const entry: ProcessAudioEntry = {
      id: `process:${crypto.randomUUID()}`,
      ...wish,
      claims: new Map(),
      started: false,
      error: null,
      suppressed: undefined,
      connectionId: '',
      keepSuppression: false,
      retainedSuppression: false,
      recoveringReceiver: false,
    }
    entries.set(entry.id, entry)
    return entry
  }

  return Object.freeze({
    all,
    get: (id: string) => entries.get(id),
    /** The entry that holds this claim. */
    ofClaim: (claimId: string) => all().find(({ claims }) => claims.has(claimId)),
    require(id: string): ProcessAudioEntry {
      const entry = entries.get(id)
      if (!entry) throw codedError('PROCESS_AUDIO_SOURCE_GONE', 'Источник уже отключён.')
      return entry
    },
    add,
    forget: (entry: ProcessAudioEntry) => void entries.delete(entry.id),
    clear: () => entries.clear(),
    recordOf,
    fail,
    start,
    startCapture,
    finishStart,
    connect,
    protect,
    sendState,
    sendRemoval,
    publish,
    undo,
    drop,
    refreshScreen,
    async refreshScreens(): Promise<void> {
      for (const entry of all()) if (entry.screenCapture && entry.started) await refreshScreen(entry)
    },
    /** Programs come into a video call and leave it while they are heard. */
    async setCallers(next: readonly number[]): Promise<void> {
      if (deepEqual(callers, next)) return
      callers = next
      await Promise.all(all().map((entry) => sendState(entry)))
    },
    liveSceneMode: () => liveSceneMode,
    setLiveSceneMode: (mode: StreamSceneMode) => void (liveSceneMode = mode),
  })
}

export type ProcessAudioEntries = ReturnType<typeof createProcessAudioEntries>
