import { createPacedTask } from '#application/core/paced-task.ts'
import type { SamplerEvent } from '#application/sampler/sampler-event.ts'
import { createSamplerService } from '#application/sampler/sampler-service.ts'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isOneOf, isRecord, ownEntry } from '#contracts/core/shape.ts'
import { AUDIO_EXTENSIONS, fileExtension } from '#contracts/material/file-extensions.ts'
import type { SamplerMode, SamplerSet } from '#contracts/sampler/sampler-set.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import type { PlayerControllerOptions } from '../player/player-controller.ts'
import { busVolume } from '../player/player-volume.ts'
import { closeContextMenu, openContextMenu } from '../toolkit/context-menu.ts'
import { element, setControlTitle } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { createBankMenu } from './bank-menu.ts'
import { bindSamplerHoldActions } from './hold-actions.ts'
import { createPadEditor } from './pad-editor.ts'
import { createPadGrid, PAD } from './pad-grid.ts'
import { createSamplerPadDecoder } from './sampler-pad-decoder.ts'

export interface SamplerSettings {
  readonly mode?: SamplerMode
  readonly volume?: number
}

const NO_MIDI = 'МИДИ не подключён'
/** Quick fingers change the set many times a second; it is written less often. */
const STORE_PAUSE_MS = 500
const MODES: readonly (readonly [SamplerMode, string])[] = [
  ['toggle', 'Вкл./выкл.'],
  ['hold', 'Удержание'],
  ['one-shot', 'Один раз'],
]

const isSoundFile = (path: string) => isOneOf(AUDIO_EXTENSIONS)(fileExtension(path))

/** The pane of the sampler, and the sampler itself for everybody else in the page. */
export function createSamplerController(options: PlayerControllerOptions) {
  const { document, bridge, audioGraph, audioRuntime, materialSolo, preferences, idFactory, now } = options
  const files = bridge.playerFiles
  const listening = new AbortController()
  const { signal } = listening

  /* ------------------------------------------------------------ the pane */

  function tool(id: string, sign: string, title: string): HTMLButtonElement {
    const created = element(document, 'button', { type: 'button', id, class: 'icon-button' }, sign)
    setControlTitle(created, title)
    return created
  }
  const expand = tool('samplerExpand', '⤢', 'Развернуть рабочую область')
  const previous = tool('samplerPrevBank', '‹', 'Предыдущий банк')
  const next = tool('samplerNextBank', '›', 'Следующий банк')
  const stopEverything = tool('samplerStopAll', '■', 'Остановить все сэмплы')
  stopEverything.hidden = true
  const bankTitle = element(document, 'button', { type: 'button', id: 'samplerBank', 'aria-haspopup': 'menu' }, 'Банк 1')
  const mode = element(
    document,
    'select',
    { id: 'samplerMode', 'aria-label': 'Режим' },
    ...MODES.map(([value, text]) => element(document, 'option', { value }, text)),
  )
  const volume = element(document, 'input', {
    type: 'range',
    id: 'samplerVolume',
    min: 0,
    max: 100,
    step: 1,
    value: 100,
    'aria-label': 'Громкость',
  })
  const volumeText = element(document, 'output', {}, '100%')
  const midiLabel = element(document, 'span', { class: 'one-line field-label' }, NO_MIDI)
  const banks = createBankMenu({
    document,
    opener: bankTitle,
    select: (bankId) => act('sampler.bank.select.v1', { bankId }),
    rename: (bankId, name) => act('sampler.bank.rename.v1', { bankId, name }),
    reorder: (bankIds) => act('sampler.bank.reorder.v1', { bankIds }),
    add: () => act('sampler.bank.add.v1', { name: `Банк ${service.snapshot().banks.length + 1}` }),
    signal,
  })
  const pads = createPadGrid(document, (bankId, slotId) => service.getPadProgress(bankId, slotId))
  const label = (text: string) => element(document, 'span', { class: 'field-label', 'aria-hidden': 'true' }, text)
  const head = element(
    document,
    'header',
    { class: 'module-head' },
    ...[expand, previous, bankTitle, next, label('Режим'), mode, stopEverything],
    element(document, 'span', { class: 'to-end' }),
    ...[label('Громкость'), volume, volumeText, midiLabel, banks.menu],
  )
  const pane = element(
    document,
    'section',
    { id: 'samplerWorkspacePane', class: 'module', 'aria-label': 'Сэмплер', hidden: true },
    head,
    pads.grid,
  )
  pageElement(document, '#lowerWorkspace').append(pane)

  /* ------------------------------------------------------------ the sampler */

  const decoder = createSamplerPadDecoder({
    document,
    audioRuntime,
    onEnded(trackId) {
      const split = trackId.lastIndexOf(':')
      const [bankId, slotId] = [trackId.slice(0, split), trackId.slice(split + 1)]
      if (slotId === '__editor__') act('sampler.preview.stop.v1')
      else service.ended({ bankId, slotId }).catch(complain).finally(render)
    },
  })
  const stored = preferences.get('sampler')
  const savedVolume = busVolume(preferences.get('audio'), 'sampler')
  const service = createSamplerService({
    decoder,
    audioGraph: audioGraph.graph,
    pathResolver: { resolve: (location) => location, exists: files.exists },
    idFactory,
    now,
    initialState: savedVolume === undefined ? stored : { ...(isRecord(stored) && stored), volume: savedVolume },
  })
  const storing = createPacedTask(() => void preferences.set('sampler', service.snapshot()), STORE_PAUSE_MS)

  async function send(type: string, fields: object = {}): Promise<SamplerEvent> {
    const event = await service.handle({ type, commandId: idFactory(), createdAt: now(), ...fields })
    storing.ask()
    return event
  }

  async function change(type: string, fields: object = {}): Promise<SamplerEvent> {
    const event = await send(type, fields)
    render()
    return event
  }

  function complain(error: unknown): void {
    if (signal.aborted) return
    console.error('[SAMPLER WORKSPACE]', error)
    reportRuntimeError(document, { source: 'sampler', code: errorCode(error) ?? '', message: errorMessage(error) })
  }

  /** For what the operator does in the pane: he sees whether it worked. */
  function act(type: string, fields: object = {}): void {
    send(type, fields).catch(complain).finally(render)
  }

  function showVolume(percent: number, text = `${Math.round(percent)}%`): void {
    volume.value = String(percent)
    volumeText.textContent = text
  }

  const activeBank = ({ banks: all, activeBankId }: SamplerSet) => all.find(({ id }) => id === activeBankId)

  function render(): void {
    if (signal.aborted || pane.hidden) return
    const set = service.snapshot()
    const name = activeBank(set)?.name || 'Банк'
    bankTitle.textContent = name
    bankTitle.translate = isStudioMadeName(name)
    mode.value = set.mode
    showVolume(set.volume)
    banks.draw(set)
    pads.draw(set)
  }

  const editor = createPadEditor({
    document,
    service,
    send,
    analyse: (location) => files.analyzeWaveform(location, 280),
    solo: materialSolo,
    complain,
    onClose: () => render(),
  })
  pane.append(editor.panel)

  /* ------------------------------------------------------------ what the operator does */

  const slotAt = (target: EventTarget | null) => {
    const slotId = (target instanceof Element ? target.closest<HTMLElement>(PAD) : null)?.dataset['pad']
    if (slotId === undefined) return undefined
    const set = service.snapshot()
    return { slotId, bankId: set.activeBankId, slot: ownEntry(activeBank(set)?.slots, slotId), isHeld: set.mode === 'hold' }
  }

  async function chooseFile(bankId: string, slotId: string): Promise<void> {
    const [location] = await files.open()
    if (location !== undefined && isSoundFile(location)) act('sampler.slot.assign.v1', { bankId, slotId, location })
  }

  function openPadMenu(event: MouseEvent): void {
    const pad = slotAt(event.target)
    if (!pad) return
    event.preventDefault()
    const { bankId, slotId, slot } = pad
    const items = slot
      ? [
          { label: 'Настройка пэда', act: () => void editor.open({ bankId, slotId }) },
          { label: 'Освободить пэд', danger: true, act: () => act('sampler.slot.clear.v1', { bankId, slotId }) },
        ]
      : [{ label: 'Выбрать файл', act: () => void chooseFile(bankId, slotId).catch(complain) }]
    openContextMenu(document, { label: 'Действия пэда', at: event, items })
  }

  function moveBank(delta: number): Promise<SamplerEvent> {
    const { banks: all, activeBankId } = service.snapshot()
    const present = all.findIndex(({ id }) => id === activeBankId)
    return change('sampler.bank.select.v1', { bankId: all.at((present + delta) % all.length)?.id ?? activeBankId })
  }

  const updateSettings = (patch: SamplerSettings) => change('sampler.settings.update.v1', { patch })
  function stopAll(): Promise<SamplerEvent> {
    editor.stopSolo()
    return change('sampler.stop-all.v1')
  }

  const on = <Name extends keyof HTMLElementEventMap>(
    target: HTMLElement,
    name: Name,
    follow: (event: HTMLElementEventMap[Name]) => void,
  ) => target.addEventListener(name, follow, { signal })
  on(previous, 'click', () => void moveBank(-1).catch(complain))
  on(next, 'click', () => void moveBank(1).catch(complain))
  on(stopEverything, 'click', () => void stopAll().catch(complain))
  on(mode, 'change', () => act('sampler.settings.update.v1', { patch: { mode: mode.value } }))
  on(volume, 'input', () => {
    volumeText.textContent = `${volume.value}%`
    send('sampler.settings.update.v1', { patch: { volume: Number(volume.value) } }).catch(complain)
  })
  on(pads.grid, 'click', ({ target }) => {
    const pad = slotAt(target)
    if (pad?.slot && !pad.isHeld) act('sampler.trigger.v1', { bankId: pad.bankId, slotId: pad.slotId })
  })
  on(pads.grid, 'dblclick', ({ target }) => {
    const pad = slotAt(target)
    if (pad && !pad.slot) chooseFile(pad.bankId, pad.slotId).catch(complain)
  })
  on(pads.grid, 'contextmenu', openPadMenu)
  bindPadDrops(pads.grid, signal, (target, dropped) => {
    const pad = slotAt(target)
    const file = dropped.find(({ type, name }) => type.startsWith('audio/') || isSoundFile(name))
    const location = file && files.pathFromFile(file)
    if (pad && location && isSoundFile(location))
      act('sampler.slot.assign.v1', { bankId: pad.bankId, slotId: pad.slotId, location })
  })
  const endHolds = bindSamplerHoldActions({
    grid: pads.grid,
    padAt(target) {
      const pad = slotAt(target)
      return pad?.slot && pad.isHeld ? { bankId: pad.bankId, slotId: pad.slotId } : undefined
    },
    press: ({ bankId, slotId }) => act('sampler.trigger.v1', { bankId, slotId }),
    release: ({ bankId, slotId }) => act('sampler.stop.v1', { bankId, slotId }),
  })

  /* ------------------------------------------------------------ from start to end */

  let isInStep = false
  service.initialize().then(() => (isInStep = true), complain)
  const endings = [
    audioGraph.graph.subscribe(({ state }) => {
      const percent = busVolume(state, 'sampler')
      if (!isInStep || percent === undefined) return
      service.syncBusLevel(percent / 100)
      showVolume(percent)
    }),
    endHolds,
    getStudioWorkspaceNavigation(document).register('sampler', {
      pane,
      button: document.querySelector<HTMLButtonElement>('#samplerModeBtn'),
      expandButton: expand,
      onEnter: render,
      onLeave() {
        closeContextMenu(document)
        pads.rest()
        editor.leave()
      },
    }),
  ]

  const padFields = (slot: string | number, bankId?: string) => ({ slotId: String(slot), ...(bankId && { bankId }) })

  return Object.freeze({
    triggerPad: (slot: string | number, bankId?: string) => change('sampler.trigger.v1', padFields(slot, bankId)),
    stopPad: (slot: string | number, bankId?: string) => change('sampler.stop.v1', padFields(slot, bankId)),
    selectBank: (bankId: string) => change('sampler.bank.select.v1', { bankId }),
    moveBank,
    stopAll,
    updateSettings,
    clearBank: (bankId: string) => change('sampler.bank.clear.v1', { bankId }),
    async restoreProfile(set: unknown): Promise<void> {
      editor.stopSolo()
      await service.restoreProfile(set)
      void preferences.set('sampler', service.snapshot())
      render()
    },
    getSettingsSnapshot: service.snapshot,
    subscribe: service.subscribe,
    /** Playing pads blink together with those of the controller. */
    setPadBlinkLit: pads.blink,
    setMidiDeviceLabel(text: string): void {
      midiLabel.textContent = text || NO_MIDI
    },
    async dispose(): Promise<void> {
      if (signal.aborted) return
      for (const end of endings) end()
      listening.abort()
      closeContextMenu(document)
      pads.rest()
      editor.dispose()
      storing.hurry()
      storing.dispose()
      await service.dispose()
      decoder.dispose()
      pane.remove()
    },
  })
}

export type SamplerController = ReturnType<typeof createSamplerController>

/** Marks the pad that a file would fall on, and takes the files there. */
function bindPadDrops(
  grid: HTMLElement,
  signal: AbortSignal,
  receive: (target: EventTarget | null, files: readonly File[]) => void,
): void {
  let marked: Element | null = null
  function mark(pad: Element | null): void {
    marked?.classList.remove('drop-inside')
    marked = pad
    marked?.classList.add('drop-inside')
  }
  const isOverPad = ({ target, dataTransfer }: DragEvent) =>
    target instanceof Element && dataTransfer?.types.includes('Files') ? target.closest(PAD) : null
  for (const name of ['dragenter', 'dragover'] as const)
    grid.addEventListener(
      name,
      (event) => {
        mark(isOverPad(event))
        if (!marked || !event.dataTransfer) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'copy'
      },
      { signal },
    )
  grid.addEventListener('dragleave', ({ relatedTarget }) => marked?.contains(relatedTarget as Node | null) || mark(null), {
    signal,
  })
  grid.addEventListener(
    'drop',
    (event) => {
      const pad = isOverPad(event)
      mark(null)
      if (!pad) return
      event.preventDefault()
      event.stopPropagation()
      receive(pad, [...(event.dataTransfer?.files ?? [])])
    },
    { signal },
  )
}
