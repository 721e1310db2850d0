import { DISPLAY_INVENTORY_CHANGED } from '#contracts/channels/project-shell-channels.ts'
import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import type { AudioGraphController } from '../audio/audio-graph-controller.ts'
import type { AudioOutputStatus } from '../audio/graph/kept-output.ts'
import { currentOutputText, outputDeviceChoices, SYSTEM_DEVICE } from '../audio/output-device-choices.ts'
import type { MaterialSoloPort } from '../audio/strips/material-solo.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import { offerChoices, settingNote, settingRow, showTrouble } from '../toolkit/setting-row.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'
import { createSourceLevels, type AudioInputs } from './source-levels.ts'

export interface AudioSectionOptions {
  readonly document: Document
  readonly place: SectionPlace
  readonly graph: Pick<
    AudioGraphController,
    'snapshot' | 'subscribe' | 'listOutputDevices' | 'selectOutputDevice' | 'setBusLevel' | 'setBusMuted' | 'setBusEnabled'
  >
  /** Without it there are no headphones to choose. */
  readonly materialSolo: Pick<MaterialSoloPort, 'snapshot' | 'selectDevice'> | undefined
  readonly outputEvents: { subscribe(listener: (event: { readonly type: string }) => void): () => void }
}

export interface ExternalAudio {
  /** Looks again for whatever sound comes from outside. Never fails: the panes say by themselves what is wrong. */
  refresh(): Promise<void>
}

const MISSING = 'Устройство отключено. Выберите системный или другой доступный выход.'

/** Places for the panes that other controllers fill. They look for them when they are built. */
const PANES = [
  { id: 'general', title: 'Общие', places: [] },
  { id: 'matrix', title: 'Матрица', places: ['independent-audio-matrix'] },
  {
    id: 'virtual',
    title: 'Виртуальный вход/выход',
    places: ['hardware-audio-settings', 'external-microphone-settings', 'conference-settings', 'custom-audio-outputs'],
  },
  { id: 'apps', title: 'Приложение', places: ['external-audio-settings'] },
] as const

/** Where the studio's sound goes, and how loud each kind of it is. */
export function createAudioSection({ document, place, graph, materialSolo, outputEvents }: AudioSectionOptions) {
  const window = document.defaultView ?? globalThis.window
  const ending = new AbortController()
  const { signal } = ending
  let inputs: AudioInputs | undefined
  let externalAudio: ExternalAudio | undefined
  let devices: readonly AudioOutputDevice[] = []
  let air: AudioOutputStatus | undefined
  let refreshes = 0

  /* ------------------------------------------------------------ outputs */

  const status = () => element(document, 'p', { class: 'field-note', role: 'status' })
  const airSelect = element(document, 'select', { id: 'studioPrimaryAudioDevice', 'data-primary-audio-device': true })
  const airCurrent = settingNote(document)
  airCurrent.dataset['primaryAudioCurrent'] = ''
  const airStatus = status()
  airStatus.dataset['primaryAudioStatus'] = ''
  const airRow = settingRow(document, 'Куда выводить звук', airSelect, airCurrent, airStatus)
  airSelect.setAttribute('aria-label', 'Аудиовыход студии')

  function showAir(): void {
    const deviceId = graph.snapshot().routes.air.deviceId || SYSTEM_DEVICE
    offerChoices(airSelect, outputDeviceChoices(devices, deviceId), deviceId)
    airCurrent.textContent = currentOutputText(devices, deviceId, MISSING)
    if (air?.requestedDeviceId !== deviceId) return
    const trouble = air.status === 'error' ? userFacingError(air.message, 'проверьте подключение') : ''
    showTrouble(airStatus, trouble && `Выход недоступен: ${trouble}`)
  }

  async function chooseAir(deviceId: string): Promise<void> {
    showTrouble(airStatus, '')
    let trouble = ''
    await place.run(
      () => graph.selectOutputDevice(deviceId, 'air'),
      (error) => (trouble = `Не удалось выбрать выход: ${userFacingError(error)}`),
    )
    if (place.isDisposed()) return
    // The output in use has no trouble, and says so: what went wrong comes after it.
    showAir()
    if (trouble !== '') showTrouble(airStatus, trouble)
  }

  const soloSelect = element(document, 'select', { id: 'studioMaterialSoloDevice', 'data-solo-device': true })
  const soloStatus = status()
  soloStatus.dataset['soloDeviceStatus'] = ''
  const soloRow = materialSolo && settingRow(document, 'Наушники', soloSelect, soloStatus)
  soloSelect.setAttribute('aria-label', 'Выход для прослушивания материалов')

  function showSolo(): void {
    const deviceId = materialSolo?.snapshot().deviceId ?? ''
    const choices = [{ value: '', text: 'Выберите устройство' }, ...outputDeviceChoices(devices, deviceId)]
    offerChoices(soloSelect, choices, deviceId)
  }

  async function chooseSolo(deviceId: string): Promise<void> {
    showTrouble(soloStatus, '')
    await place.run(
      () => materialSolo?.selectDevice(deviceId),
      (error) => showTrouble(soloStatus, userFacingError(error)),
    )
    if (!place.isDisposed()) showSolo()
  }

  /* ------------------------------------------------------------ the page */

  const levels = createSourceLevels({ document, window, place, graph, inputs: () => inputs, signal })

  function render(): void {
    showAir()
    showSolo()
    levels.render()
  }

  async function refresh({ refreshSources = true } = {}): Promise<void> {
    if (place.isDisposed()) return
    const own = (refreshes += 1)
    if (refreshSources) {
      render()
      // What takes its time there keeps no output from the list.
      void externalAudio?.refresh()
    }
    const found = await graph.listOutputDevices().catch(() => [])
    if (own !== refreshes || place.isDisposed()) return
    devices = found
    render()
  }
  const refreshed = (options?: { readonly refreshSources: boolean }) => void refresh(options)

  const group = (title: string, ...children: readonly (HTMLElement | undefined)[]) =>
    element(
      document,
      'div',
      { class: 'settings-group' },
      element(document, 'h3', {}, title),
      ...children.filter((child) => child !== undefined),
    )
  const panes = PANES.map(({ id, title, places }) => ({
    id,
    button: element(document, 'button', { type: 'button', class: 'tab', 'data-audio-section': id }, title),
    pane: element(
      document,
      'div',
      { 'data-audio-pane': id, 'aria-label': title, role: 'group' },
      ...places.map((name) => element(document, 'div', { [`data-${name}`]: true })),
    ),
  }))

  function showPane(wanted: string | undefined): void {
    for (const { id, button, pane } of panes) {
      pane.hidden = id !== wanted
      setControlActive(button, id === wanted)
    }
  }
  showPane('general')
  const [general, matrix] = panes
  general?.pane.append(group('Аудиовыход', airRow, soloRow), group('Уровни источников', levels.root))
  matrix?.pane.prepend(element(document, 'h3', { class: 'pane-title' }, 'Куда отправлять звук'))

  /* ------------------------------------------------------------ what changes elsewhere */

  function renderWhenActive(): void {
    if (place.isActive()) render()
  }
  window.addEventListener('lyr-audio-inputs-changed', renderWhenActive, { signal })
  document.addEventListener(
    'lyr-audio-output-state',
    (event) => {
      air = (event as CustomEvent<{ readonly air?: AudioOutputStatus } | null>).detail?.air
      showAir()
    },
    { signal },
  )
  navigator.mediaDevices?.addEventListener('devicechange', () => place.isShown() && refreshed(), { signal })
  const ends = [
    graph.subscribe(renderWhenActive),
    // Outputs of displays are called after them.
    outputEvents.subscribe(({ type }) => {
      if (type === DISPLAY_INVENTORY_CHANGED && place.isShown()) refreshed({ refreshSources: false })
    }),
  ]

  const section: SettingsSection = {
    page: [
      element(
        document,
        'div',
        { class: 'tab-line', role: 'group', 'aria-label': 'Разделы звука' },
        ...panes.map(({ button }) => button),
      ),
      ...panes.map(({ pane }) => pane),
    ],
    clicks: { 'data-audio-section': ({ dataset }) => showPane(dataset['audioSection']) },
    changes: {
      'data-primary-audio-device': ({ value }, isCommitted) => void (isCommitted && chooseAir(value)),
      'data-solo-device': ({ value }, isCommitted) => void (isCommitted && chooseSolo(value)),
    },
    activate: refreshed,
    deactivate: levels.release,
    showFailure(error) {
      render()
      showTrouble(airStatus, userFacingError(error))
    },
    dispose() {
      refreshes += 1
      ending.abort()
      for (const end of ends) end()
    },
  }
  return {
    section,
    attachAudioInputs(attached: AudioInputs): void {
      inputs = attached
      if (place.isActive()) render()
    },
    attachExternalAudio(attached: ExternalAudio): void {
      externalAudio = attached
    },
  }
}
