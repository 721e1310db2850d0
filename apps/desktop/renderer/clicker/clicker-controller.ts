import { CLICKER_ACTIONS, type ClickerAction } from '#contracts/clicker/clicker-binding.ts'
import type { ClickerDevice, ClickerOwnerEvent, ClickerPermission, ClickerStatus } from '#contracts/clicker/clicker-device.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { ACTION_NAMES, bindingLabel, clickerStatusText } from './clicker-labels.ts'
import { loadClickerSetup, saveClickerSetup } from './clicker-setup.ts'

export interface ClickerControllerOptions {
  readonly document: Document
  readonly storage: Storage
  readonly clicker: {
    configure<Answer>(request: unknown): Promise<Answer>
    setContext(context: unknown): Promise<unknown>
    subscribe(listener: (event: unknown) => void): () => void
  }
  readonly sceneEvents: { subscribe(listener: (event: unknown) => void): () => void }
}

interface Outcome {
  readonly ok: boolean
  readonly error?: string
}
interface ClickerAnswer {
  readonly devices?: readonly ClickerDevice[]
  readonly permission?: ClickerPermission
  readonly status?: ClickerStatus
  readonly next?: Outcome
  readonly previous?: Outcome
}

const LOOK_MS = 2000
const CLICKER_NAMES = /present|clicker|кликер/i
const isAction = isOneOf(CLICKER_ACTIONS)

/** The speaker's clicker: which receiver, which of its buttons, and what its steps do to the program. */
export function createClickerController({ document, storage, clicker, sceneEvents }: ClickerControllerOptions) {
  const ending = new AbortController()
  const { signal } = ending
  const requests = createSerialQueue()
  let { device, enabled, bindings } = loadClickerSetup(storage)
  let devices: readonly ClickerDevice[] = []
  let permission: ClickerPermission = 'unsupported'
  let status: ClickerStatus | undefined
  let awaited: ClickerAction | undefined
  let isSaving = false
  /** Counts openings; even while closed. */
  let opening = 0
  let isOpen = false
  let before: Element | null = null

  /* ------------------------------------------------------------ the dialog */

  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    attributes: Parameters<typeof element>[2] = {},
    ...children: (Node | string | null)[]
  ) => element(document, tag, attributes, ...children)
  const button = (text: string, attributes = {}) => make('button', { type: 'button', ...attributes }, text)

  const opener = pageElement<HTMLButtonElement>(document, '#clickerBtn')
  const closer = button('×', { class: 'icon-button', 'aria-label': 'Закрыть', title: 'Закрыть' })
  const receivers = make('select', { 'aria-label': 'Приёмник кликера' })
  const capture = make('input', { type: 'checkbox', role: 'switch' })
  const refreshButton = button('Обновить')
  const allow = button('Разрешить захват кликера')
  const state = make('p', { role: 'status', class: 'field-note' })
  const footer = make('p', { role: 'status', class: 'field-note' })
  const save = button('Сохранить', { class: 'main-button' })
  const rows = CLICKER_ACTIONS.map((action) => {
    const shown = make('output', { class: 'clicker-binding' })
    const learn = button('Назначить', { 'aria-label': `Назначить: ${ACTION_NAMES[action]}` })
    learn.addEventListener('click', () => {
      awaited = action
      render()
    })
    return {
      action,
      shown,
      learn,
      row: make('div', { class: 'clicker-row' }, make('span', {}, ACTION_NAMES[action]), shown, learn),
    }
  })
  const dialog = make(
    'dialog',
    { class: 'studio-dialog clicker-dialog', 'aria-labelledby': 'clickerTitle' },
    make('header', { class: 'app-confirm-header' }, make('h2', { id: 'clickerTitle' }, 'Кликер'), closer),
    make('div', { class: 'clicker-row' }, receivers, refreshButton),
    make('label', { class: 'clicker-row' }, make('span', {}, 'Захват кликера'), capture),
    state,
    allow,
    ...rows.map(({ row }) => row),
    footer,
    make('div', { class: 'studio-dialog-actions' }, save),
  )
  document.body.append(dialog)
  opener.disabled = false

  const isReady = () => device !== null && enabled && status?.held === true && status.connectedCount > 0

  function renderReceivers(): void {
    const known = device && !devices.some(({ id }) => id === device?.id) ? [...devices, device] : devices
    const wanted = JSON.stringify(known.map(({ id, name }) => [id, name]))
    if (receivers.dataset['shown'] !== wanted)
      receivers.replaceChildren(
        make('option', { value: '' }, 'Выберите приёмник кликера'),
        ...known.map(({ id, name }) => make('option', { value: id, translate: 'no' }, name || id)),
      )
    receivers.dataset['shown'] = wanted
    receivers.value = device?.id ?? ''
  }

  function render(message?: string): void {
    renderReceivers()
    capture.checked = enabled
    for (const { action, shown, learn } of rows) {
      shown.value = bindingLabel(bindings[action])
      learn.disabled = isSaving || !isReady()
    }
    allow.hidden = !device || permission === 'granted' || permission === 'unsupported'
    const text = clickerStatusText(device, enabled, status)
    if (state.textContent !== text) state.textContent = text
    opener.title = text
    setControlActive(opener, isOpen)
    save.disabled = isSaving || !device || (enabled && !isReady())
    receivers.disabled = capture.disabled = isSaving
    if (awaited) footer.textContent = `Нажмите кнопку для действия «${ACTION_NAMES[awaited]}».`
    else if (message !== undefined) footer.textContent = message
  }

  /* ------------------------------------------------------------ talking to the main process */

  async function ask(request: object): Promise<ClickerAnswer> {
    const answer = await requests.run(() => clicker.configure<ClickerAnswer>(request))
    status = answer.status ?? status
    permission = answer.permission ?? permission
    return answer
  }

  async function refresh({ chooses = false } = {}): Promise<void> {
    const answer = await ask({ type: 'devices' })
    devices = answer.devices ?? []
    const [only, another] = devices.filter(({ name }) => CLICKER_NAMES.test(name))
    if (chooses && !device && only && !another) device = only
    render()
  }

  async function send(): Promise<void> {
    const { next, previous } = await ask({ type: 'configure', device, enabled, bindings: deepCopy(bindings), learning: isOpen })
    // A refusal that was shown before may be over.
    render('')
    const refusal = [next, previous].find((outcome) => outcome?.ok === false)
    if (refusal) throw new Error(refusal.error || 'Не удалось назначить кнопку.')
  }

  async function act(work: () => Promise<unknown>): Promise<void> {
    try {
      await work()
    } catch (error) {
      if (!signal.aborted) render(userFacingError(error))
    }
  }

  /* ------------------------------------------------------------ opening and closing */

  async function prepare(own: number): Promise<void> {
    await refresh()
    if (own !== opening || signal.aborted) return
    await send()
    if (own === opening) render('Выберите действие и нажмите нужную кнопку кликера.')
  }

  function open(): void {
    if (isOpen || signal.aborted) return
    before = document.activeElement
    isOpen = true
    awaited = undefined
    opening++
    dialog.showModal()
    closer.focus()
    render('Подготавливаем настройку кликера…')
    void act(() => prepare(opening))
  }

  /** A refused setup would leave the main process learning, and the speaker with a clicker that does nothing. */
  async function leave(): Promise<void> {
    try {
      await send()
    } catch (error) {
      if (isOpen || !status?.learning) throw error
      ;({ device, enabled, bindings } = status)
      await send()
    }
  }

  function close(): void {
    if (!isOpen) return
    isOpen = false
    awaited = undefined
    opening++
    dialog.close()
    const target = before instanceof HTMLElement && before.isConnected ? before : opener
    target.focus({ preventScroll: true })
    render('')
    void act(leave)
  }

  async function store(): Promise<void> {
    if (!isOpen || !device || isSaving || (enabled && !isReady())) return
    isSaving = true
    awaited = undefined
    render()
    try {
      await send()
      saveClickerSetup(storage, { device, enabled, bindings })
      isSaving = false
      render('Настройки сохранены и применены.')
    } finally {
      isSaving = false
      render()
    }
  }

  const on = (target: EventTarget, type: string, run: (event: Event) => void) => target.addEventListener(type, run, { signal })
  on(opener, 'click', open)
  on(closer, 'click', close)
  on(dialog, 'cancel', (event) => {
    event.preventDefault()
    close()
  })
  on(dialog, 'close', close)
  on(save, 'click', () => void act(store))
  on(receivers, 'change', () => {
    device = devices.find(({ id }) => id === receivers.value) ?? null
    awaited = undefined
    void act(send)
  })
  on(capture, 'change', () => {
    enabled = capture.checked
    awaited = undefined
    render()
    void act(send)
  })
  on(
    refreshButton,
    'click',
    () =>
      void act(async () => {
        await refresh()
        await send()
      }),
  )
  on(
    allow,
    'click',
    () =>
      void act(async () => {
        await ask({ type: 'permission', request: true })
        await send()
      }),
  )
  const looking = setInterval(() => isOpen && void act(refresh), LOOK_MS)

  /* ------------------------------------------------------------ steps */

  function step(direction: ClickerAction): void {
    if (isOpen) return
    const selector = `[data-transport-surface="program"] [data-transport-action="${direction}"]`
    const control = document.querySelector<HTMLButtonElement>(selector)
    if (control && !control.disabled) control.click()
    else render('Для материала в Основном экране это действие сейчас недоступно.')
  }

  function follow(event: unknown): void {
    const direction = ownField(event, 'direction')
    if (isAction(direction)) return step(direction)
    const news = event as ClickerOwnerEvent
    if (news.type === 'status') {
      status = news.status
      render()
    } else if (news.type === 'input' && isOpen && awaited && !isSaving && isReady() && news.deviceId === device?.id) {
      bindings = { ...bindings, [awaited]: news.control }
      awaited = undefined
      render('Кнопка выбрана. Нажмите «Сохранить».')
    }
  }

  /** A web page on the program turns its pages itself. */
  function followScene(event: unknown): void {
    const isRefreshed = ownField(event, 'type') === 'scene.surface.refreshed.v1' && ownField(event, 'surface') === 'program'
    const presentation = isRefreshed ? ownField(event, 'presentation') : ownField(event, 'programPresentation')
    if (!isRefreshed && presentation === undefined) return
    const isBrowser = ownField(presentation, 'captureKind') === 'browser'
    const context = isBrowser ? { kind: 'browser', browserSlot: ownField(presentation, 'browserSlot') } : { kind: 'studio' }
    void act(() => clicker.setContext(context))
  }

  const endings = [clicker.subscribe(follow), sceneEvents.subscribe(followScene)]
  render()
  void act(async () => {
    await refresh({ chooses: true })
    await send()
  })

  return Object.freeze({
    async dispose(): Promise<void> {
      if (signal.aborted) return
      ending.abort()
      clearInterval(looking)
      for (const end of endings) end()
      dialog.remove()
      setControlActive(opener, false)
      await requests.whenIdle()
    },
  })
}
