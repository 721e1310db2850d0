import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import { createMaterialSettingsUpdateCommand } from '#contracts/material/material-settings-command.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { createVideoSeekCommand, createVideoSettingsCommand } from '#contracts/video/create-video-command.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { CaptureInputState } from '../../capture/capture-input-stats.ts'
import { applyMidiRange } from '../../midi/apply-midi-range.ts'
import { MIDI_MATERIAL_FIELDS } from '../../midi/midi-setting-fields.ts'
import { element } from '../../toolkit/element.ts'
import { createCaptureModeBlock } from './capture-mode-block.ts'
import { createCommonChanges } from './common-changes.ts'
import { createCommonControls } from './common-controls.ts'
import { createExtraSection, type ExtraSectionOptions } from './extra-section.ts'
import { createFilmChanges } from './film-changes.ts'
import { createMaterialRecords, pictureSettingsOf, type MaterialRecord } from './material-records.ts'
import type { MaterialPatch } from './patch-queue.ts'
import { createPlaybackSection } from './playback-section.ts'
import { createPreviewBox } from './preview-box.ts'
import { createQuickMenu } from './quick-menu.ts'
import { createScreenSection } from './screen-section.ts'
import { labelledLine } from './setting-fields.ts'
import { createSettingOutcomes, type CommandPort } from './setting-outcomes.ts'
import { createSettingsPanel } from './settings-panel.ts'
import type { MaterialSection, SendTiming, SettingsDesk } from './settings-section.ts'
import { createSoundSection, hearFilm, type SoundSectionOptions } from './sound-section.ts'
import { createTrimPreview } from './trim-preview.ts'
import { createVideoTrim } from './video-trim.ts'

interface EventSource {
  subscribe(listener: (event: DomainEvent) => void): () => void
}

export interface MaterialSettingsOptions {
  readonly document: Document
  /** What every kind of material has; the others belong to one kind each. */
  readonly commandPort: CommandPort
  readonly pdfCommandPort: CommandPort
  readonly presentationCommandPort: CommandPort
  readonly imageFolderCommandPort: CommandPort
  readonly videoCommandPort: CommandPort
  readonly audioMaterialCommandPort: CommandPort
  readonly captureCommandPort: CommandPort
  readonly settingsEvents: EventSource
  readonly imageEvents: EventSource
  readonly pdfEvents: EventSource
  readonly presentationEvents: EventSource
  readonly imageFolderEvents: EventSource
  readonly videoEvents: EventSource
  readonly audioMaterialEvents: EventSource
  readonly captureEvents: EventSource
  readonly sceneEvents: EventSource
  readonly audioGraph: ExtraSectionOptions['audioGraph']
  readonly subscribeCaptureStats?: ((materialId: string, listener: (state: CaptureInputState) => void) => () => void) | undefined
  readonly listDeckLink?: SoundSectionOptions['listDeckLink'] | undefined
  readonly overlayController?: ExtraSectionOptions['overlayController']
  readonly independentAudio?: ExtraSectionOptions['independentAudio']
  readonly idFactory: () => string
  readonly now: () => string
}

const PLAYBACK_NEWS = /\.(?:settings|playback)\.changed\.v1$/

/**
 * The settings of one material at a time. A change is seen at once, on the stages too, and then told to the material's owner; what
 * he refuses is taken back.
 */
export function createMaterialSettingsController(options: MaterialSettingsOptions) {
  const { document, commandPort, captureCommandPort, listDeckLink = async () => [], idFactory, now } = options
  const window = document.defaultView ?? globalThis.window
  const ending = new AbortController()
  const { signal } = ending

  let openId: string | undefined
  /** Has the focus again once the panel is closed. */
  let opener: HTMLElement | undefined
  let previewId: string | undefined

  const stamp = () => {
    const commandId = idFactory()
    return { commandId, correlationId: commandId, createdAt: now() }
  }

  /* ------------------------------------------------------------ what is known and what is on its way */

  const outcomes = createSettingOutcomes(document, (materialId) => records.get(materialId)?.material.name)
  const ports = {
    common: outcomes.observe(commandPort),
    pdf: outcomes.observe(options.pdfCommandPort),
    presentation: outcomes.observe(options.presentationCommandPort),
    imageFolder: outcomes.observe(options.imageFolderCommandPort),
    video: outcomes.observe(options.videoCommandPort),
    audio: outcomes.observe(options.audioMaterialCommandPort),
    capture: outcomes.observe(captureCommandPort),
  }

  const common = createCommonChanges({
    window,
    signal,
    send: async (materialId, patch) =>
      records.get(materialId) && ports.common.handle(createMaterialSettingsUpdateCommand({ ...stamp(), materialId, patch })),
    onFailure: refuse,
  })
  const films = createFilmChanges({
    signal,
    filmOf(materialId) {
      const material = records.get(materialId)?.material
      return material?.kind === 'video' ? material : undefined
    },
    async send(materialId, patch) {
      await ports.video.handle(createVideoSettingsCommand({ ...stamp(), materialId, patch }))
      if ('trimStart' in patch) trimPreview.lookAgain(materialId)
    },
    onFailure: refuse,
    onFootage: tellFootage,
  })
  const records = createMaterialRecords((materialId) => ({ ...common.unsettled(materialId), ...films.unsettled(materialId) }))
  const opened = () => records.get(openId)

  /** What was refused must not stay in sight or in the ear, least of all on Program. */
  function takeBack(materialId: string): void {
    records.restore(materialId)
    const record = records.get(materialId)
    if (!record) return
    announce(record.material)
    if (record.material.kind === 'video') hearFilm(document, record.material)
    showNames(record.material)
    if (materialId === openId) fill(record)
  }

  function refuse(materialId: string, error: unknown, refused: MaterialPatch): void {
    outcomes.report(error, materialId)
    takeBack(materialId)
    controls.takeBackTyped(materialId, refused)
  }

  function announce(material: Material): void {
    const detail = { materialId: material.id, settings: pictureSettingsOf(material) }
    document.dispatchEvent(new CustomEvent('lyr-material-presentation-preview', { detail }))
  }

  function showNames({ id, name }: Material): void {
    if (id === openId) panel.showName(name)
    for (const title of document.querySelectorAll(`[data-material-id="${CSS.escape(id)}"] .media-title-name`))
      if (title.textContent !== name) title.textContent = name
  }

  /* ------------------------------------------------------------ the way of a change */

  function send(patch: MaterialPatch, timing?: SendTiming): void {
    if (openId === undefined) return
    records.patch(openId, patch)
    const record = opened()
    if (!record) return
    const { material } = record
    if ('name' in patch) showNames(material)
    controls.show(material)
    screen.fill(record)
    preview.place(pictureSettingsOf(material))
    announce(material)
    common.add(material.id, patch, timing)
  }

  function changeVideo(patch: MaterialPatch): void {
    const material = opened()?.material
    if (material?.kind !== 'video') return
    films.add(material.id, patch)
    records.patch(material.id, patch)
  }

  /* ------------------------------------------------------------ the panel */

  const desk: SettingsDesk = { document, opened, send, stamp }
  const preview = createPreviewBox(desk)
  const trimPreview = createTrimPreview({
    window,
    opened: () => opened()?.material,
    show: preview.showMoment,
    tell: preview.tellPosition,
    isOnPreview: (materialId) => previewId === materialId && records.get(materialId)?.material.kind === 'video',
    seek: (materialId, positionSeconds, purpose) =>
      ports.video.handle(createVideoSeekCommand({ ...stamp(), materialId, surface: 'preview', positionSeconds, purpose })),
  })
  const trim = createVideoTrim(document, { opened: () => opened()?.material, look: trimPreview.look, commit: changeVideo })
  const captureMode = createCaptureModeBlock({
    desk,
    port: captureCommandPort,
    follow: outcomes.follow,
    isShown: () => panel.isOpen() && panel.activeSection() === 'main',
    subscribeStats: options.subscribeCaptureStats,
  })
  const screen = createScreenSection(document)
  const name = element(document, 'input', { type: 'text', 'data-setting': 'name', dir: 'auto' })
  const main: MaterialSection = {
    page: [labelledLine(document, 'Название материала', name), captureMode.root],
    fill: () => captureMode.fill(),
    reset() {
      captureMode.resetMode()
      return undefined
    },
  }
  const shared = { desk, ports, changeVideo, assume: records.patch }
  const sections = {
    main,
    screen: {
      ...screen,
      reset() {
        send(DEFAULT_PICTURE_SETTINGS, { final: true })
        return undefined
      },
    },
    playback: createPlaybackSection({ ...shared, trim }),
    sound: createSoundSection({ ...shared, mediaDevices: window.navigator.mediaDevices, listDeckLink }),
    extra: createExtraSection({
      desk,
      ports,
      audioGraph: options.audioGraph,
      independentAudio: options.independentAudio,
      overlayController: options.overlayController,
      tellFailure: outcomes.tell,
      close,
    }),
  }
  const panel = createSettingsPanel(document, { preview: preview.elements, sections })
  const menu = createQuickMenu(document, (anchor, section) => {
    const record = records.get(anchor.dataset['materialSettings'])
    if (record) open(record, section, anchor)
  })
  const controls = createCommonControls(panel.root, { desk, unsettled: common.unsettled, signal })

  function fill(record: MaterialRecord): void {
    panel.showName(record.material.name)
    controls.show(record.material)
    preview.paint(record)
    for (const section of Object.values(sections)) section.fill(record)
    tellFootage()
  }

  function tellFootage(): void {
    sections.playback.tellFootage(films.isMakingFootage(openId))
  }

  function open(record: MaterialRecord, section: string, from?: HTMLElement): void {
    trim.flushWheel()
    trim.forgetHandle()
    endTrimPreview()
    openId = record.material.id
    opener = from
    fill(record)
    panel.showSection(section)
    panel.appear(true)
    captureMode.followStats()
    panel.focusTab()
  }

  function close(): void {
    trim.flushWheel()
    trim.forgetHandle()
    endTrimPreview()
    const hadFocus = panel.root.contains(document.activeElement)
    panel.appear(false)
    openId = undefined
    captureMode.forget()
    captureMode.followStats()
    preview.clear()
    if (hadFocus) opener?.focus({ preventScroll: true })
  }

  /** A film on Preview goes back into its range, also when it never left it. */
  function endTrimPreview(): void {
    const material = opened()?.material
    if (material?.kind === 'video' && material.id === previewId) trimPreview.end(material.id, films.settle)
  }

  async function reset(): Promise<void> {
    const materialId = openId
    const section = panel.activeSection()
    if (materialId === undefined) return
    await common.settle()
    const material = opened()?.material
    if (!material || openId !== materialId || panel.activeSection() !== section) return
    const own: MaterialSection = sections[section]
    const tell = own.reset?.(material)
    if (!tell) return
    try {
      await common.inTurn(tell)
    } catch {
      // The owner's refusal has been told already.
      takeBack(materialId)
    }
  }

  /* ------------------------------------------------------------ what the operator does */

  function press({ target }: MouseEvent): void {
    const find = (mark: string) => (target instanceof Element ? target.closest<HTMLElement>(`[data-${mark}]`) : null)
    const tab = find('settings-tab')
    const group = find('screen-settings-group')
    const [field, value] = find('patch')?.dataset['patch']?.split(':') ?? []
    if (find('settings-close')) close()
    else if (tab) {
      panel.showSection(tab.dataset['settingsTab'] ?? '', 'smooth')
      captureMode.followStats()
    } else if (group) screen.showGroup(group.dataset['screenSettingsGroup'] ?? '')
    else if (field !== undefined) send({ [field]: Number(value) })
    else if (find('settings-reset')) void reset()
  }

  /** Every button of the page that carries the id of a material leads to its settings. */
  function pressAnywhere(event: MouseEvent): void {
    const { target } = event
    if (!(target instanceof Element) || menu.contains(target)) return
    const anchor = target.closest<HTMLElement>('[data-material-settings]')
    if (!anchor) return menu.close()
    event.preventDefault()
    event.stopPropagation()
    if (records.get(anchor.dataset['materialSettings'])) menu.toggle(anchor)
  }

  /** It may be TAKE: the range that was typed last must be known before the film is on air. */
  function pressOutside({ target }: MouseEvent): void {
    if (target instanceof Node && !panel.root.contains(target)) void films.settle()
  }

  document.addEventListener('click', pressOutside, { signal, capture: true })
  document.addEventListener('click', pressAnywhere, { signal, capture: true })
  panel.root.addEventListener('click', press, { signal })
  panel.root.addEventListener(
    'keydown',
    (event) => {
      // An open list takes the key for itself.
      if (event.key !== 'Escape' || event.defaultPrevented || panel.root.querySelector('select:open')) return
      event.stopPropagation()
      close()
    },
    { signal },
  )

  /* ------------------------------------------------------------ what the owners tell */

  function remember(event: DomainEvent): void {
    for (const id of records.drop(event)) {
      outcomes.forget(id)
      common.forget(id)
      films.forget(id)
      if (id === openId) close()
    }
    const id = records.take(event)
    const record = records.get(id)
    if (id === undefined || !record) return
    const isCommon = event.type === 'material.settings.changed.v1'
    if (isCommon) showNames(record.material)
    if (id !== openId) return
    if (isCommon) {
      if (!common.unsettled(id)) fill(record)
      // Its input is changed beside the queue.
      else sections.extra.fill(record)
    } else if (PLAYBACK_NEWS.test(event.type)) {
      captureMode.fill()
      sections.playback.fill(record)
      sections.sound.fill(record)
    }
  }

  function followScene(event: DomainEvent): void {
    const scene = ownField(event, 'scene')
    if (scene) previewId = textOf(ownField(scene, 'previewMaterialId')) || undefined
  }

  const subscriptions = [
    ...[
      options.settingsEvents,
      options.imageEvents,
      options.pdfEvents,
      options.presentationEvents,
      options.imageFolderEvents,
      options.videoEvents,
      options.audioMaterialEvents,
      options.captureEvents,
    ].map((events) => events.subscribe(remember)),
    options.sceneEvents.subscribe(followScene),
  ]

  return Object.freeze({
    /** Offers the sections of a material beside a button, which leads there from then on. */
    openMenu(materialId: string, anchor: HTMLElement | null | undefined): void {
      if (!anchor || !records.get(materialId)) return
      anchor.dataset['materialSettings'] = materialId
      menu.toggle(anchor)
    },
    /** Settles when every change is answered, and fails with one that was refused and not set right since. */
    async flush(): Promise<void> {
      trim.flushWheel()
      await common.settle()
      await films.settle()
      await outcomes.settle()
    },
    /** Moves a slider of the open material from a controller. */
    applyMidiSetting(field: string, value: unknown): boolean {
      if (openId === undefined || !MIDI_MATERIAL_FIELDS.some(([own]) => own === field)) return false
      return applyMidiRange(document, panel.root, `input[type="range"][data-setting="${field}"]`, value)
    },
    dispose(): void {
      if (signal.aborted) return
      ending.abort()
      for (const end of subscriptions) end()
      trimPreview.dispose()
      trim.dispose()
      captureMode.dispose()
      preview.clear()
      menu.dispose()
      panel.dispose()
    },
  })
}

export type MaterialSettingsController = ReturnType<typeof createMaterialSettingsController>
