import type { AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord, ownEntry, ownField } from '#contracts/core/shape.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createNextRun } from '#application/core/next-run.ts'
import { createSerialQueue, type SerialQueue } from '#application/core/serial-queue.ts'
import {
  audioApplicationState,
  capturedEntry,
  effectiveApplicationRoutes,
  hasOtherRoutes,
  manualClaimId,
  type CapturedApplication,
} from '#domain/audio/audio-application-state.ts'
import {
  applicationRouteSelection,
  presentAudioApplications,
  selectionOf,
  type ApplicationPolicies,
  type ApplicationPolicy,
  type ApplicationSelection,
  type ListedApplication,
  type PresentedApplication,
} from '#domain/audio/audio-applications.ts'
import { isApplicationSendEnabled } from '#domain/audio/audio-sends.ts'
import { inputGainDb, restoreHardwareInputs } from '#domain/audio/hardware-audio-inputs.ts'
import type { InputDevice } from '#domain/audio/microphone-devices.ts'
import type { PreferenceClient } from '../../toolkit/preference-client.ts'
import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import { createTroubleNotice } from '../../toolkit/trouble-notice.ts'
import { userFacingError } from '../../toolkit/user-facing-error.ts'
import { createApplicationsPane } from './applications-pane.ts'
import { createMicrophoneInput, type MicrophoneInputOptions, type MicrophoneSettings } from './microphone-input.ts'
import { createMicrophonePane } from './microphone-pane.ts'

export interface ExternalAudioSettingsOptions extends Pick<MicrophoneInputOptions, 'runtime'> {
  readonly document: Document
  readonly window: Window
  readonly bridge: {
    list<Answer>(): Promise<Answer>
    snapshot<Answer>(): Promise<Answer>
    configure(claim: object): Promise<unknown>
    recover(sourceId: string): Promise<unknown>
  }
  readonly graph: Pick<AudioGraphCoordinator, 'handle' | 'snapshot' | 'subscribe'>
  readonly preferences: Pick<PreferenceClient, 'get' | 'set' | 'persist'>
  /** Tells that something which this page records has lost its device. */
  readonly onInputLost?: (listener: () => void) => () => void
  readonly onError: (error: unknown) => void
}

interface ExternalAudioDocument {
  readonly apps: ApplicationPolicies
  readonly microphone: MicrophoneSettings
}

const LOOK_MS = 2500
const TAKEN_TWICE =
  'Для микрофона используйте аудиовходы пульта выше или сначала выключите их. Одновременный двойной захват исключён.'
const MICROPHONE_GONE = 'Микрофон отключён.'
/** The program ended, or has not opened its sound yet. */
const NOT_THERE = /AUDIO_PROCESS_(?:NOT_READY|REPLACED|EXITED)/

const readPolicy = (policy: unknown): ApplicationSelection =>
  selectionOf((id) => ownField(policy, 'enabled') !== false && ownField(ownField(policy, 'routes'), id) === true)

/** What is broken in a stored document is left out, never fatal. */
function readDocument(stored: unknown): ExternalAudioDocument {
  const apps = ownField(stored, 'apps')
  const microphone = ownField(stored, 'microphone')
  const deviceId = ownField(microphone, 'deviceId')
  return {
    apps: isRecord(apps) ? Object.fromEntries(Object.entries(apps).map(([key, policy]) => [key, readPolicy(policy)])) : {},
    microphone: {
      ...(isRecord(microphone) ? microphone : {}),
      enabled: ownField(microphone, 'enabled') === true,
      deviceId: typeof deviceId === 'string' && deviceId !== '' ? deviceId : 'default',
    },
  }
}

/** Sound from outside the studio's own materials: one microphone, and the programs on this machine. */
export function createExternalAudioSettingsController(options: ExternalAudioSettingsOptions) {
  const { document, window, bridge, graph, runtime, preferences, onInputLost = () => () => {}, onError } = options
  /** A microphone may take its time, and a program may refuse its sound: neither waits for the other. */
  const [microphoneLine, programLine] = [createSerialQueue(), createSerialQueue()]
  const ending = new AbortController()
  const { signal } = ending
  let settings = readDocument(preferences.get('externalAudio'))
  let applications: readonly PresentedApplication[] = []
  let captured: readonly CapturedApplication[] = []
  let devices: readonly InputDevice[] = []
  /** Why the last thing that was asked for in a line failed. */
  const troubles = new Map<SerialQueue, string>()
  let refreshing: Promise<void> | undefined
  let lastReading = 0
  /** The microphone is wanted and can't be had; it is on as soon as it can. */
  let isMicrophoneGone = false
  /** Nobody at the desk hears that the speaker is missing in the recording and on the stream. */
  const loss = createTroubleNotice({ document, title: 'Звук' })

  const microphone = createMicrophoneInput({
    window,
    graph,
    runtime,
    onEnd: checkMicrophone,
  })
  const showMicrophone = createMicrophonePane(document, document.querySelector('[data-external-microphone-settings]'), {
    choose: chooseMicrophone,
    setGain(gainDb) {
      settings = { ...settings, microphone: { ...settings.microphone, gainDb } }
      microphone.setGain(gainDb)
      void preferences.set('externalAudio', settings)
      render()
    },
  })
  const pane = createApplicationsPane(document, document.querySelector('[data-external-audio-settings]'), {
    refresh: () => void refresh().catch(() => undefined),
    setRoute: (key, destination, on) => operate(programLine, () => setRoute(key, destination, on)),
  })

  function render(): void {
    if (signal.aborted) return
    // Inputs of a sound desk may have taken its place.
    if (!isMicrophoneGone || areInputsOn()) loss.hide()
    const state = graph.snapshot()
    showMicrophone({
      settings: settings.microphone,
      devices,
      isConnected: microphone.isConnected(),
      isGone: isMicrophoneGone,
      label: microphone.label(),
      trouble: troubles.get(microphoneLine) ?? '',
    })
    const rows = applications.map((application) => ({
      key: application.key,
      title: application.name,
      ...audioApplicationState(application, captured, ownEntry(settings.apps, application.key), state),
    }))
    pane.show(rows, state, refreshing !== undefined, troubles.get(programLine) ?? '')
  }

  /** One thing after another; the next one goes on whatever became of this one. */
  function run(line: SerialQueue, work: () => Promise<unknown>): Promise<void> {
    return line.run(async () => {
      if (signal.aborted) return
      try {
        await work()
      } catch (error) {
        troubles.set(line, userFacingError(error))
        onError(error)
        throw error
      } finally {
        render()
      }
    })
  }
  const operate = (line: SerialQueue, work: () => Promise<unknown>) => void run(line, work).catch(() => undefined)

  function keep(next: ExternalAudioDocument): void {
    settings = next
    void preferences.set('externalAudio', next)
  }

  const tellJournal = (error: unknown) => reportRuntimeError(document, { source: 'audioGraph', message: errorMessage(error) })

  /* ------------------------------------------------------------ the microphone */

  const isListed = (id: string) => devices.some(({ deviceId }) => id === 'default' || deviceId === id)
  const labelOf = (id: string) => devices.find(({ deviceId }) => deviceId === id)?.label ?? ''
  const areInputsOn = () => restoreHardwareInputs(preferences.get('audioInputs')).some(({ enabled }) => enabled)

  async function connectMicrophone(wanted: MicrophoneSettings, isWished: () => boolean): Promise<void> {
    if (areInputsOn()) throw new Error(TAKEN_TWICE)
    await microphone.connect(wanted, isWished)
    isMicrophoneGone = false
    // The operator may have moved it while the device took its time.
    microphone.setGain(inputGainDb(settings.microphone.gainDb))
  }

  async function loseMicrophone(): Promise<void> {
    isMicrophoneGone = true
    loss.show(MICROPHONE_GONE)
    await microphone.disconnect()
    throw new Error(MICROPHONE_GONE)
  }

  /**
   * Nobody can tell whose recording lost its device, and the operator may have chosen another one meanwhile: a microphone that
   * opens anew is still there.
   */
  function checkMicrophone(): void {
    const isWished = microphone.lastWish()
    run(microphoneLine, async () => {
      if (microphone.isConnected() && isWished()) await connectMicrophone(settings.microphone, isWished).catch(loseMicrophone)
    }).catch(tellJournal)
  }

  /** Switches it on if the settings say so. */
  async function startMicrophone(isWished: () => boolean): Promise<void> {
    const { enabled, deviceId } = settings.microphone
    if (!enabled || microphone.isConnected()) return
    isMicrophoneGone = !areInputsOn()
    // A busy machine may not have said what is there.
    if (isMicrophoneGone && devices.length > 0 && !isListed(deviceId)) throw new Error(MICROPHONE_GONE)
    await connectMicrophone(settings.microphone, isWished)
  }

  async function bringMicrophoneBack(): Promise<void> {
    // The operator may have chosen another one meanwhile.
    if (!isMicrophoneGone || !isListed(settings.microphone.deviceId) || areInputsOn() || signal.aborted) return
    await connectMicrophone(settings.microphone, microphone.lastWish()).catch(() => undefined)
    if (!isMicrophoneGone) troubles.delete(microphoneLine)
    render()
  }

  const findMicrophone = createNextRun(microphoneLine, bringMicrophoneBack)

  function chooseMicrophone(choice: Pick<MicrophoneSettings, 'enabled' | 'deviceId'>): void {
    const isWished = microphone.wish()
    operate(microphoneLine, async () => {
      if (!isWished()) return
      const wanted = { ...settings.microphone, ...choice }
      if (wanted.enabled) await connectMicrophone(wanted, isWished)
      else await microphone.disconnect()
      if (!isWished()) return
      isMicrophoneGone = false
      keep({ ...settings, microphone: { ...settings.microphone, ...choice, label: labelOf(choice.deviceId) } })
      troubles.delete(microphoneLine)
    })
  }

  /* ------------------------------------------------------------ applications */

  const readCaptured = async () => {
    captured = await bridge.snapshot<readonly CapturedApplication[]>().catch(() => [])
  }

  async function apply(application: PresentedApplication, policy: ApplicationPolicy | undefined): Promise<void> {
    const { pid, startedAt } = application
    if (startedAt === undefined) return
    try {
      await bridge.configure({ pid, startedAt, ...effectiveApplicationRoutes(policy, graph.snapshot()) })
    } catch (error) {
      if (!NOT_THERE.test(`${errorCode(error) ?? ''} ${errorMessage(error)}`)) throw error
    }
  }

  /** Makes what is captured agree with what the operator wants and the matrix allows. */
  async function reconcile(): Promise<void> {
    await readCaptured()
    const failures: unknown[] = []
    for (const application of applications.filter(({ startedAt }) => startedAt !== undefined)) {
      const policy = ownEntry(settings.apps, application.key)
      const wanted = effectiveApplicationRoutes(policy, graph.snapshot())
      const entry = capturedEntry(application, captured)
      try {
        if (hasOtherRoutes(entry, manualClaimId(application), wanted)) await apply(application, policy)
        else if (wanted.enabled && entry?.error && !entry.suppressionHeld) await bridge.recover(entry.sourceId)
      } catch (error) {
        failures.push(error)
      }
    }
    await readCaptured()
    if (failures.length > 0) throw failures[0]
  }

  async function refreshApplications(): Promise<void> {
    applications = presentAudioApplications(await bridge.list<readonly ListedApplication[]>(), { policies: settings.apps })
    await reconcile()
  }

  async function setRoute(key: string, destination: AudioDestinationId, on: boolean): Promise<void> {
    const application = applications.find((one) => one.key === key)
    if (!application) throw new Error('Приложение сейчас недоступно.')
    const before = ownEntry(settings.apps, key)
    if (!audioApplicationState(application, captured, before, graph.snapshot()).isEditable)
      throw new Error('Маршрутом звука управляет материал захвата.')
    const { routes } = applicationRouteSelection(before)
    const policy = selectionOf((id) => (id === destination ? on : routes[id]))
    const withPolicy = () => ({ ...settings, apps: { ...settings.apps, [key]: policy } })
    await apply(application, policy)
    try {
      await preferences.persist('externalAudio', withPolicy())
    } catch (error) {
      await apply(application, before)
      throw error
    }
    // The microphone's gain may have been moved and stored meanwhile.
    keep(withPolicy())
    await readCaptured()
    troubles.delete(programLine)
  }

  /* ------------------------------------------------------------ what comes and goes */

  async function readMicrophones(): Promise<void> {
    const own = (lastReading += 1)
    const found = await window.navigator.mediaDevices.enumerateDevices()
    if (own !== lastReading) return
    devices = found.filter(({ kind }) => kind === 'audioinput')
    render()
    // With every look as long as it is missing.
    if (isMicrophoneGone) void findMicrophone()
  }

  /** Who asks while programs are looked for gets that answer. */
  function readPrograms(): Promise<void> {
    refreshing ??= run(programLine, refreshApplications).finally(() => {
      refreshing = undefined
      render()
    })
    return refreshing
  }

  async function refresh({ devices: withDevices = true } = {}): Promise<void> {
    const microphones = withDevices ? readMicrophones() : undefined
    await Promise.all([readPrograms(), microphones])
  }
  const look = (withDevices: boolean) => void refresh({ devices: withDevices }).catch(() => undefined)

  /** Which destinations take the sound of applications at all. */
  const openSends = (state: AudioGraphState) => JSON.stringify(selectionOf((id) => isApplicationSendEnabled(state, id)).routes)
  let sends = openSends(graph.snapshot())
  const endInputs = onInputLost(checkMicrophone)
  const unsubscribe = graph.subscribe(({ state }) => {
    const now = openSends(state)
    if (now !== sends) operate(programLine, reconcile)
    else if (pane.isVisible()) render()
    sends = now
  })
  const looking = setInterval(() => {
    const isWanted = Object.values(settings.apps).some((policy) => applicationRouteSelection(policy).enabled)
    if (pane.isVisible() || isWanted || isMicrophoneGone) look(isMicrophoneGone)
  }, LOOK_MS)
  window.navigator.mediaDevices?.addEventListener('devicechange', () => look(true), { signal })
  render()

  /** One from another studio has another id here. */
  function withOwnMicrophone({ apps, microphone: { ...wanted } }: ExternalAudioDocument): ExternalAudioDocument {
    const own = !isListed(wanted.deviceId) && wanted.label && devices.find(({ label }) => label === wanted.label)
    return { apps, microphone: { ...wanted, ...(own && { deviceId: own.deviceId }) } }
  }

  async function replaceDocument(profile: unknown): Promise<void> {
    if (!isRecord(profile)) throw new Error('Некорректные настройки микрофона и приложений.')
    const before = settings
    const isWished = microphone.wish()
    await microphone.disconnect()
    // Whether one is wanted is for the new settings to say.
    isMicrophoneGone = false
    await readMicrophones().catch(onError)
    settings = withOwnMicrophone(readDocument(structuredClone(profile)))
    try {
      await startMicrophone(isWished).catch((error: unknown) => {
        // What is only missing comes later.
        if (!isMicrophoneGone) throw error
        tellJournal(error)
      })
      await refreshApplications()
      keep(settings)
    } catch (error) {
      settings = before
      await reconcile().catch(onError)
      await startMicrophone(isWished).catch(onError)
      throw error
    }
  }

  return Object.freeze({
    async start(): Promise<void> {
      const isWished = microphone.wish()
      look(false)
      await readMicrophones().catch(onError)
      await run(microphoneLine, () => startMicrophone(isWished))
    },
    refresh,
    isMicrophoneOn: microphone.isConnected,
    restoreProfile: (profile: unknown) => microphoneLine.run(() => run(programLine, () => replaceDocument(profile))),
    async dispose(): Promise<void> {
      if (signal.aborted) return
      ending.abort()
      microphone.wish()
      clearInterval(looking)
      unsubscribe()
      endInputs()
      loss.dispose()
      pane.dispose()
      await Promise.all([microphoneLine.whenIdle(), programLine.whenIdle()])
      await microphone.disconnect()
    },
  })
}

export type ExternalAudioSettingsController = ReturnType<typeof createExternalAudioSettingsController>
