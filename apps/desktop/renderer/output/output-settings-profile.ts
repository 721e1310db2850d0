import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import {
  isAdditionalDirection,
  isDirection,
  MAIN_DIRECTION_ID,
  outputAudioDestination,
  type DirectionId,
} from '#contracts/output/directions.ts'
import { isShowing, type OutputSnapshot } from '#contracts/output/output-snapshot.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { normalizeOutputSettings, type OutputSettings } from './output-settings.ts'

export interface OutputCommandPort {
  command<Answer = unknown>(request: { readonly type: string; readonly [field: string]: unknown }): Promise<Answer>
}

export interface OutputSettingsProfileOptions {
  readonly preferences: Pick<PreferenceClient, 'get' | 'set' | 'persist'>
  readonly output: OutputCommandPort
  readonly audioGraph: {
    snapshot(): { readonly routes: Readonly<Record<string, { readonly deviceId: string }>> }
    selectOutputDevice(deviceId: string, destinationId: 'air'): Promise<unknown>
    listOutputDevices(): Promise<readonly { readonly id: string }[]>
  }
  /** Shows the settings of the chosen direction, whoever changed them. */
  readonly show: (directionId: DirectionId, settings: OutputSettings) => void
  readonly report: (error: unknown) => void
}

const DOCUMENT = 'output'

/**
 * The settings of all outputs, of which the operator edits one at a time. Every change shows and is stored at once; one at a
 * time goes to the outputs, and what they refuse returns to what they took last.
 */
export function createOutputSettingsProfile({ preferences, output, audioGraph, show, report }: OutputSettingsProfileOptions) {
  let directionId: DirectionId = MAIN_DIRECTION_ID
  let settings = withOwnSound(getDirectionSettings(directionId), directionId)
  /** What each output has taken. */
  const confirmed = new Map<DirectionId, OutputSettings>([[directionId, settings]])
  /** The newest change of each output that is still to be told. */
  const pending = new Map<DirectionId, OutputSettings>()
  let sending: Promise<void> | undefined
  let underWay: DirectionId | undefined
  let failure: { readonly error: unknown } | undefined
  let disposed = false

  function getProfile(): PlainRecord {
    const stored = preferences.get(DOCUMENT)
    return isRecord(stored) ? stored : {}
  }

  function getDirectionSettings(id: DirectionId): OutputSettings {
    const profile = getProfile()
    return normalizeOutputSettings(id === MAIN_DIRECTION_ID ? profile : ownField(profile['directions'], id))
  }

  /** Which device plays a direction is the mixer's business. */
  function audioDeviceOf(id: DirectionId): string {
    const deviceId = audioGraph.snapshot().routes[outputAudioDestination(id)]?.deviceId
    return deviceId || (id === MAIN_DIRECTION_ID ? 'default' : '')
  }

  function withOwnSound(stored: OutputSettings, id: DirectionId): OutputSettings {
    return Object.freeze({ ...stored, audioDeviceId: audioDeviceOf(id) })
  }

  function store(): void {
    const profile = getProfile()
    const { directions } = profile
    const next =
      directionId === MAIN_DIRECTION_ID
        ? { ...profile, ...settings }
        : { ...profile, directions: { ...(isRecord(directions) && directions), [directionId]: settings } }
    void preferences.set(DOCUMENT, next)
  }

  function apply(next: OutputSettings): void {
    settings = next
    show(directionId, settings)
    store()
  }

  /* ------------------------------------------------------------ to the outputs */

  const sendTransform = (outputId: DirectionId, chosen: OutputSettings) =>
    output.command({ type: 'transform', outputId, transform: { ...chosen, directionId: outputId } })

  async function sendDisplay(outputId: DirectionId, displayId: string): Promise<void> {
    const { state } = await output.command<OutputSnapshot>({ type: 'list', outputId })
    await output.command(
      isShowing(state)
        ? { type: 'attach', outputId, displayId }
        : { type: 'physical-configure', outputId, configuration: { displayId } },
    )
  }

  async function send(outputId: DirectionId, wanted: OutputSettings): Promise<void> {
    const before = confirmed.get(outputId) ?? getDirectionSettings(outputId)
    try {
      await sendTransform(outputId, wanted)
      if (wanted.outputDisplayId !== before.outputDisplayId) await sendDisplay(outputId, wanted.outputDisplayId)
      confirmed.set(outputId, wanted)
      failure = undefined
    } catch (error) {
      failure = { error }
      report(error)
      // A newer change speaks for itself.
      if (!pending.has(outputId) && outputId === directionId) apply(confirmed.get(outputId) ?? before)
    }
  }

  async function sendAll(): Promise<void> {
    for (const [outputId, wanted] of pending) {
      if (disposed) break
      pending.delete(outputId)
      underWay = outputId
      await send(outputId, wanted)
      underWay = undefined
    }
    sending = undefined
  }

  function queue(): void {
    if (disposed) return
    pending.set(directionId, settings)
    sending ??= sendAll()
  }

  async function flush(): Promise<void> {
    while (sending) await sending
    if (failure) throw failure.error
  }

  /* ------------------------------------------------------------ the operator's changes */

  function chooseDirection(id: DirectionId): void {
    if (!isDirection(id)) throw codedError('OUTPUT_ID_INVALID', 'OUTPUT_ID_INVALID')
    directionId = id
    const chosen = withOwnSound(getDirectionSettings(id), id)
    // What is still on its way may be refused.
    if (!pending.has(id) && underWay !== id) confirmed.set(id, chosen)
    failure = undefined
    apply(chosen)
  }

  function patch(change: Partial<OutputSettings>): void {
    const { audioDeviceId } = settings
    apply(Object.freeze({ ...normalizeOutputSettings({ ...settings, ...change }), audioDeviceId }))
    queue()
  }

  /** Takes over which device the mixer plays the direction on. */
  function followSound(): string {
    const audioDeviceId = audioDeviceOf(directionId)
    if (audioDeviceId === settings.audioDeviceId) return audioDeviceId
    settings = { ...settings, audioDeviceId }
    const taken = confirmed.get(directionId)
    if (taken) confirmed.set(directionId, { ...taken, audioDeviceId })
    if (pending.has(directionId)) pending.set(directionId, settings)
    store()
    return audioDeviceId
  }

  /* ------------------------------------------------------------ a whole profile */

  /** Shows the restored settings on every view, and ends where the operator was. */
  function reflect(): void {
    const chosen = directionId
    chooseDirection(MAIN_DIRECTION_ID)
    if (chosen !== MAIN_DIRECTION_ID) chooseDirection(chosen)
  }

  /** All outputs take the settings of a profile, or everything is as it was. Live outputs stay on their displays. */
  async function restoreProfile(profile: unknown = {}): Promise<void> {
    // What an output refused before has been told, and says nothing about these settings.
    await flush().catch(() => undefined)
    const before = getProfile()
    const given = ownField(profile, 'directions')
    const listed = isRecord(given) ? Object.keys(given).filter(isAdditionalDirection) : []
    const wanted = new Map<DirectionId, OutputSettings>([
      [MAIN_DIRECTION_ID, normalizeOutputSettings(profile)],
      ...listed.toSorted().map((id) => [id, normalizeOutputSettings(ownField(given, id))] as const),
    ])
    const previous = new Map([...wanted.keys()].map((id) => [id, getDirectionSettings(id)] as const))
    const main = wanted.get(MAIN_DIRECTION_ID)
    const next = {
      ...main,
      directions: {
        ...(isRecord(before['directions']) && before['directions']),
        ...Object.fromEntries(listed.map((id) => [id, wanted.get(id)])),
      },
    }

    /** What has to be taken back, the last first. */
    const undo: (() => Promise<unknown>)[] = []
    try {
      for (const [id, chosen] of wanted) {
        undo.unshift(() => sendTransform(id, previous.get(id) ?? chosen))
        await sendTransform(id, chosen)
      }
      const { audioDeviceId } = normalizeOutputSettings(main)
      // Another studio's id says nothing here: the mixer's own profile tells which device is meant.
      if ((await audioGraph.listOutputDevices()).some(({ id }) => id === audioDeviceId)) {
        undo.push(() => audioGraph.selectOutputDevice(normalizeOutputSettings(before).audioDeviceId, 'air'))
        await audioGraph.selectOutputDevice(audioDeviceId, 'air')
      }
      await preferences.persist(DOCUMENT, next)
      for (const [id, chosen] of wanted) confirmed.set(id, chosen)
      reflect()
    } catch (error) {
      const failures: string[] = []
      for (const takeBack of undo) await takeBack().catch((reason: unknown) => failures.push(errorMessage(reason)))
      await preferences.persist(DOCUMENT, before).catch((reason: unknown) => failures.push(errorMessage(reason)))
      reflect()
      throw failures.length > 0 && error instanceof Error ? Object.assign(error, { rollbackErrors: failures }) : error
    }
  }

  return Object.freeze({
    directionId: () => directionId,
    settings: () => settings,
    getProfile,
    getSettings: () => getDirectionSettings(MAIN_DIRECTION_ID),
    getDirectionSettings,
    /** Tells the main output what was stored for it. The others keep their own place of the picture. */
    start(): void {
      apply(settings)
      queue()
    },
    chooseDirection,
    patch,
    followSound,
    flush,
    restoreProfile,
    dispose(): void {
      disposed = true
      pending.clear()
    },
  })
}

export type OutputSettingsProfile = ReturnType<typeof createOutputSettingsProfile>
