import { DISPLAY_INVENTORY_CHANGED } from '#contracts/channels/project-shell-channels.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import {
  directionName,
  DIRECTION_IDS,
  MAIN_DIRECTION_ID,
  outputAudioDestination,
  type DirectionId,
  type OutputSourceMode,
} from '#contracts/output/directions.ts'
import type { OutputSummary } from '#contracts/output/output-event.ts'
import type { AudioGraphController } from '../audio/audio-graph-controller.ts'
import { OUTPUT_PRESENTATION_CHANGED } from '../program-view/native-program-presentation-client.ts'
import { sceneFrameHooks } from '../scene/scene-frame.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import { createOutputDisplayBlock } from './output-display-block.ts'
import { createOutputGeometryBlock } from './output-geometry-block.ts'
import { createOutputPageBlock } from './output-page-block.ts'
import { createOutputPreview, type OutputPreviewOptions } from './output-preview.ts'
import { createOutputResolutionBlock } from './output-resolution-block.ts'
import { offerChoices, settingNote, settingRow } from '../toolkit/setting-row.ts'
import type { OutputSettingsBlock } from './output-settings-block.ts'
import { PLAIN_GEOMETRY, type OutputSettings } from './output-settings.ts'
import { createOutputSettingsProfile, type OutputCommandPort } from './output-settings-profile.ts'
import { createOutputSoundBlock } from './output-sound-block.ts'
import { createOutputSourceBlock } from './output-source-block.ts'

export interface OutputSettingsControllerOptions {
  readonly document: Document
  readonly audioGraph: Pick<
    AudioGraphController,
    'snapshot' | 'subscribe' | 'listOutputDevices' | 'selectOutputDevice' | 'configureDestination'
  >
  readonly preferences: Pick<PreferenceClient, 'get' | 'set' | 'persist'>
  readonly output: OutputCommandPort & { subscribe(listener: (event: OutputNotice) => void): () => void }
  readonly nativePresentation: OutputPreviewOptions['nativePresentation']
  /** Into the operator's language. */
  readonly translate: (text: string) => string
}

interface OutputNotice {
  readonly type: string
  readonly outputs?: readonly OutputSummary[]
}

/** Sent on the document by every panel of settings that opens: only one is open at a time. */
const PANEL_OPENED = 'lyr-settings-panel-open'
const LONGEST_NAME = 128

const ASPECTS = ['16:9', '16:10', '4:3', '21:9', '1:1', '9:16']
const RATES = [
  { value: '60', text: 'Автоматически — до 60 кадров/с' },
  { value: '30', text: 'Принудительно — до 30 кадров/с' },
]

/** Where an output stands, what it shows, and how it places the picture: the pane for one output at a time. */
export function createOutputSettingsController({
  document,
  audioGraph,
  preferences,
  output,
  nativePresentation,
  translate,
}: OutputSettingsControllerOptions) {
  const openButton = document.querySelector<HTMLButtonElement>('#outputSettingsBtn')
  const programFrame = document.querySelector<HTMLElement>('#programFrame')
  if (!openButton || !programFrame) throw codedError('OUTPUT_SETTINGS_DOM_UNAVAILABLE', 'OUTPUT_SETTINGS_DOM_UNAVAILABLE')

  const bindings = new AbortController()
  const { signal } = bindings
  let outputs: readonly OutputSummary[] = []
  /** Where the pane stood before another panel took it in. */
  let home: Comment | undefined
  /** Has the focus again once the pane is closed. */
  let opener: Element | null = null

  const announce = (name: string, detail: object) => document.dispatchEvent(new CustomEvent(name, { detail }))
  function report(error: unknown): void {
    const code = failureCode(error) ?? 'OUTPUT_SETTINGS_FAILED'
    trouble.textContent = userFacingError(error)
    reportRuntimeError(document, { source: 'outputSettings', code, message: errorMessage(error) })
  }
  const reported = (work: Promise<unknown>) => void work.catch(report)

  const profile = createOutputSettingsProfile({ preferences, output, audioGraph, show: showSettings, report })

  function patch(change: Partial<OutputSettings>): void {
    trouble.textContent = ''
    profile.patch(change)
  }

  /* ------------------------------------------------------------ the pane */

  const title = element(document, 'h2', { id: 'outputSettingsTitle' })
  const tabs = DIRECTION_IDS.map((id) => {
    const button = element(document, 'button', { type: 'button', class: 'tab' }, directionName(id))
    button.addEventListener('click', () => chooseDirection(id))
    return { id, button }
  })
  const name = element(document, 'input', { type: 'text', maxlength: LONGEST_NAME, 'data-output-setting': 'name' })
  name.addEventListener('change', () => reported(rename(name.value)))
  /** What the outputs refused last. */
  const trouble = element(document, 'p', { class: 'is-error output-trouble', role: 'alert' })

  const preview = createOutputPreview({
    document,
    nativePresentation,
    settings: profile.settings,
    directionId: profile.directionId,
    sourceMode,
    move: patch,
    onError: report,
  })
  const source = createOutputSourceBlock(document, changeSource)
  const page = createOutputPageBlock(document, output, report)
  const display = createOutputDisplayBlock(document, output, (outputDisplayId) => patch({ outputDisplayId }))
  const resolution = createOutputResolutionBlock(document, output, report)
  const sound = createOutputSoundBlock(document, () => audioGraph.listOutputDevices(), chooseSound)
  const blocks: readonly OutputSettingsBlock[] = [
    source,
    page,
    display,
    createCalibrationBlock(),
    createAspectBlock(),
    resolution,
    createRateBlock(),
    createOutputGeometryBlock(document, patch),
  ]

  const section = (key: string, ...children: readonly HTMLElement[]) =>
    element(
      document,
      'div',
      { id: `outputSettings-${key}`, class: `output-section output-${key}`, role: 'tabpanel' },
      ...children,
    )
  const video = section('video', preview.frame, ...blocks.map(({ root }) => root))
  const sections = [
    { label: 'Видео', pane: video },
    { label: 'Звук', pane: section('sound', sound.root) },
  ].map(({ label, pane }) => {
    const button = element(document, 'button', { type: 'button', class: 'tab', role: 'tab', 'aria-controls': pane.id }, label)
    button.addEventListener('click', () => showSection(pane))
    return { button, pane }
  })

  const reset = element(document, 'button', { type: 'button', 'data-output-patch': 'reset' }, 'Сброс')
  reset.addEventListener('click', () => patch(PLAIN_GEOMETRY))
  const close = element(document, 'button', { type: 'button', 'data-output-close': true }, 'Закрыть')
  close.addEventListener('click', () => (home ? announce(PANEL_OPENED, { panel: 'none' }) : hide()))

  const pane = element(
    document,
    'section',
    {
      id: 'outputSettingsPanel',
      class: 'output-settings-panel hidden',
      'aria-labelledby': title.id,
      // The pictures of the stages give way to it.
      'data-native-occlusion': true,
    },
    title,
    element(
      document,
      'div',
      { class: 'tab-line', role: 'group', 'aria-label': 'Настройки направления' },
      ...tabs.map(({ button }) => button),
    ),
    settingRow(document, 'Название', name),
    element(document, 'div', { class: 'tab-line', role: 'tablist' }, ...sections.map(({ button }) => button)),
    ...sections.map(({ pane: own }) => own),
    trouble,
    element(document, 'div', { class: 'output-settings-actions' }, reset, close),
  )
  document.body.append(pane)

  function showSection(chosen: HTMLElement): void {
    for (const { button, pane: own } of sections) {
      own.hidden = own !== chosen
      button.setAttribute('aria-selected', String(own === chosen))
    }
  }

  function createCalibrationBlock(): OutputSettingsBlock {
    const box = element(document, 'input', { type: 'checkbox', role: 'switch', 'data-output-setting': 'showCalibration' })
    box.addEventListener('change', () => patch({ showCalibration: box.checked }))
    const root = settingRow(
      document,
      'Показывать калибровку на основном экране',
      box,
      settingNote(document, 'Отображать формат, масштаб, смещение и поворот выходного изображения'),
    )
    return { root, show: ({ settings }) => void (box.checked = settings.showCalibration) }
  }

  function createAspectBlock(): OutputSettingsBlock {
    const select = element(document, 'select', { 'data-output-setting': 'sceneAspect' })
    const choices = [{ value: 'auto', text: 'Авто по экрану' }, ...ASPECTS.map((value) => ({ value, text: value }))]
    select.addEventListener('change', () => patch({ sceneAspect: select.value as 'auto' }))
    const root = settingRow(document, 'Формат сцены', select)
    return { root, show: ({ settings }) => offerChoices(select, choices, settings.sceneAspect) }
  }

  function createRateBlock(): OutputSettingsBlock {
    const select = element(document, 'select', { 'data-output-setting': 'videoRenderFps' })
    select.addEventListener('change', () => patch({ videoRenderFps: select.value === '30' ? 30 : 60 }))
    const note = settingNote(document, 'Исходные кадры сохраняются без смешивания.')
    return {
      root: settingRow(document, 'Плавность видео', select, note),
      show({ settings, sourceMode }) {
        offerChoices(select, RATES, String(settings.videoRenderFps))
        select.disabled = sourceMode === 'main'
      },
    }
  }

  /* ------------------------------------------------------------ showing */

  function nameOf(directionId: DirectionId): string {
    return outputs.find(({ id }) => id === directionId)?.name || directionName(directionId)
  }

  /** As long as an output has no name of its own, its usual one is proposed in words that the operator reads. */
  function proposedName(directionId: DirectionId): string {
    const own = nameOf(directionId)
    return own === directionName(directionId) ? translate(own) : own
  }

  function sourceMode(): OutputSourceMode {
    return outputs.find(({ id }) => id === profile.directionId())?.sourceMode ?? 'independent'
  }

  function titleOf(directionId: DirectionId): string {
    const own = nameOf(directionId)
    if (directionId === MAIN_DIRECTION_ID) return 'Настройки основного экрана'
    return own === directionName(directionId)
      ? `Настройки физического выхода ${directionId.split('-').at(-1)}`
      : `Настройки: ${own}`
  }

  function draw(): void {
    const directionId = profile.directionId()
    const settings = profile.settings()
    title.textContent = titleOf(directionId)
    if (document.activeElement !== name) name.value = proposedName(directionId)
    for (const { id, button } of tabs) setControlActive(button, id === directionId)
    for (const { show } of [...blocks, sound]) show({ directionId, settings, sourceMode: sourceMode(), outputs })
    preview.show()
  }

  function showSettings(directionId: DirectionId, settings: OutputSettings): void {
    if (directionId === MAIN_DIRECTION_ID && programFrame) {
      sceneFrameHooks(programFrame).outputSettings = settings
      programFrame.dispatchEvent(new Event(OUTPUT_PRESENTATION_CHANGED))
    }
    announce('lyr-direction-settings-changed', { directionId, settings })
    draw()
  }

  function follow(next: readonly OutputSummary[]): void {
    outputs = next
    const directionId = profile.directionId()
    announce('lyr-direction-name-changed', { directionId, name: nameOf(directionId) })
    draw()
  }

  const refreshOutputs = async () => follow(await output.command<readonly OutputSummary[]>({ type: 'physical-list' }))

  function refreshLists(): void {
    for (const refresh of [refreshOutputs, page.refresh, sound.refresh, display.refresh]) reported(refresh())
  }

  /* ------------------------------------------------------------ changing */

  async function rename(wanted: string): Promise<void> {
    const outputId = profile.directionId()
    const usual = directionName(outputId)
    try {
      const configuration = { name: wanted === translate(usual) ? usual : wanted }
      await output.command({ type: 'physical-configure', outputId, configuration })
    } finally {
      await refreshOutputs()
      if (outputId === profile.directionId()) name.value = proposedName(outputId)
    }
  }

  async function changeSource(outputId: DirectionId, sourceMode: string): Promise<void> {
    try {
      await output.command({ type: 'physical-configure', outputId, configuration: { sourceMode } })
    } catch (error) {
      report(error)
      throw error
    } finally {
      await refreshOutputs().catch(report)
    }
  }

  async function chooseSound(directionId: DirectionId, deviceId: string): Promise<void> {
    try {
      await (directionId === MAIN_DIRECTION_ID
        ? audioGraph.selectOutputDevice(deviceId, 'air')
        : audioGraph.configureDestination(outputAudioDestination(directionId), { deviceId, enabled: deviceId !== '' }))
    } catch (error) {
      report(error)
    }
    profile.followSound()
    draw()
  }

  function chooseDirection(directionId: DirectionId): void {
    preview.endDrag()
    trouble.textContent = ''
    profile.chooseDirection(directionId)
    reported(page.refresh())
  }

  /* ------------------------------------------------------------ opening and closing */

  const isOpen = () => !pane.classList.contains('hidden')

  function hide(): void {
    const hadFocus = pane.contains(document.activeElement)
    pane.classList.add('hidden')
    preview.endDrag()
    openButton?.setAttribute('aria-expanded', 'false')
    if (hadFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  }

  function appear(): void {
    trouble.textContent = ''
    pane.classList.remove('hidden')
    preview.show()
    refreshLists()
  }

  function restoreMount(): void {
    if (!home) return
    home.replaceWith(pane)
    home = undefined
    pane.classList.remove('output-settings-embedded-v2')
    hide()
  }

  function mount(container: HTMLElement | null | undefined): void {
    if (!container) throw codedError('OUTPUT_SETTINGS_MOUNT_REQUIRED', 'OUTPUT_SETTINGS_MOUNT_REQUIRED')
    if (pane.parentElement !== container) {
      restoreMount()
      home = document.createComment('output-settings-home')
      pane.replaceWith(home)
      container.append(pane)
    }
    pane.classList.add('output-settings-embedded-v2')
    appear()
  }

  function open(): void {
    restoreMount()
    announce(PANEL_OPENED, { panel: 'output' })
    appear()
    openButton?.setAttribute('aria-expanded', 'true')
    opener = document.activeElement
    tabs.find(({ id }) => id === profile.directionId())?.button.focus()
  }

  function openDirection(directionId: DirectionId): void {
    chooseDirection(directionId)
    open()
  }

  function openPageChoice(directionId: DirectionId): void {
    showSection(video)
    openDirection(directionId)
    page.root.scrollIntoView({ block: 'nearest' })
  }

  openButton.disabled = false
  openButton.addEventListener('click', () => (isOpen() && !home ? hide() : openDirection(MAIN_DIRECTION_ID)), { signal })
  pane.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || home) return
    event.stopPropagation()
    hide()
  })
  document.addEventListener(
    PANEL_OPENED,
    (event) => {
      const { panel } = (event as CustomEvent<{ readonly panel: string }>).detail
      if (panel !== 'output' && !home) hide()
    },
    { signal },
  )
  navigator.mediaDevices?.addEventListener('devicechange', () => isOpen() && reported(sound.refresh()), { signal })
  const ends = [
    output.subscribe((event) => {
      if (event.outputs) follow(event.outputs)
      if (event.type !== DISPLAY_INVENTORY_CHANGED || !isOpen()) return
      reported(display.refresh())
      reported(sound.refresh())
    }),
    audioGraph.subscribe(() => {
      const before = profile.settings().audioDeviceId
      if (profile.followSound() !== before) draw()
    }),
  ]
  showSection(video)
  reported(resolution.refresh())
  reported(refreshOutputs())
  profile.start()

  return Object.freeze({
    open,
    close: hide,
    openDirection,
    /** Opens them where the output's page of materials is chosen. */
    openPageChoice,
    mount,
    restoreMount,
    flush: profile.flush,
    getSettings: profile.getSettings,
    getDirectionSettings: profile.getDirectionSettings,
    getProfile: profile.getProfile,
    restoreProfile: profile.restoreProfile,
    dispose(): void {
      restoreMount()
      bindings.abort()
      for (const end of ends) end()
      preview.dispose()
      profile.dispose()
      pane.remove()
      sceneFrameHooks(programFrame).outputSettings = undefined
    },
  })
}

export type OutputSettingsController = ReturnType<typeof createOutputSettingsController>
