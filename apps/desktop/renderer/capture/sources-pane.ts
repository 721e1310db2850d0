import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { arrangeChildren, element } from '../toolkit/element.ts'
import type { StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { SOURCE_GROUPS, type CaptureSourceGroups } from './read-capture-source-groups.ts'
import { createSourceCard, type SourceCardOptions } from './source-card.ts'

export interface SourcesPaneOptions extends Pick<SourceCardOptions, 'readThumbnail' | 'freshPicture'> {
  readonly document: Document
  readonly navigation: StudioWorkspaceNavigation
  readonly readGroups: () => Promise<CaptureSourceGroups>
  /** Whether the desktop lets its screens be captured. */
  readonly seesScreens: boolean
  /** The operator chose a source: for a slot, or to have it among the materials. */
  readonly accept: (entry: CaptureSourceEntry, pick: OverlayPick | undefined) => Promise<unknown>
  readonly assign: NonNullable<SourceCardOptions['overlays']>['assign']
  /** Absent where there are no overlays. */
  readonly overlaySlots?: NonNullable<SourceCardOptions['overlays']>['slots']
  readonly showOverlays: () => unknown
  /** Opens a page of the web as a source. */
  readonly openPage: (address: string, pick: OverlayPick | undefined) => Promise<boolean>
}

const HIDDEN_SCREENS =
  'Рабочий стол Wayland не отдаёт программам свои экраны и часть окон: чтобы захватывать их, войдите в сеанс X11.'

/** The operator is choosing a source for a slot. */
export interface OverlayPick {
  readonly slot: number
  pending: boolean
}

function createMarkup(document: Document) {
  const button = (text: string, className?: string) => element(document, 'button', { type: 'button', class: className }, text)
  const status = element(document, 'span', { class: 'field-label', role: 'status', 'aria-live': 'polite' })
  const browser = button('＋ Браузер', 'to-end')
  const refresh = button('Обновить')
  const pickText = element(document, 'span', { class: 'field-label' })
  const cancelPick = button('Отмена')
  const strip = element(document, 'div', { class: 'source-pick', hidden: true }, pickText, cancelPick)
  const address = element(document, 'input', {
    type: 'text',
    inputmode: 'url',
    autocomplete: 'url',
    spellcheck: false,
    'aria-label': 'Адрес страницы',
    placeholder: 'Адрес страницы',
  })
  const open = element(document, 'button', { type: 'submit', class: 'main-button' }, 'Открыть браузер')
  const cancelOpen = button('Отмена')
  const problem = element(document, 'p', { class: 'problem', role: 'alert' })
  const form = element(document, 'form', { class: 'browser-form', hidden: true }, address, open, cancelOpen, problem)
  const grid = element(document, 'div', { class: 'source-grid' })
  const pane = element(
    document,
    'section',
    { id: 'sourcesWorkspacePane', class: 'module', 'aria-label': 'Источники', hidden: true, 'data-card-motion-suspended': true },
    element(document, 'header', { class: 'module-head' }, status, browser, refresh),
    element(document, 'div', { class: 'source-list' }, form, strip, grid),
  )
  return { pane, status, refresh, strip, pickText, cancelPick, grid, browser, form, address, open, cancelOpen, problem }
}

type Markup = ReturnType<typeof createMarkup>

/** The address of a page that becomes a source. */
function installBrowserForm(
  { browser, form, address, open, cancelOpen, problem }: Markup,
  openPage: (address: string) => Promise<boolean>,
  signal: AbortSignal,
): void {
  function show(on: boolean): void {
    form.hidden = !on
    problem.textContent = ''
    browser.setAttribute('aria-expanded', String(on))
    if (on) address.focus()
    if (on) address.select()
  }
  browser.addEventListener('click', () => show(form.hidden !== false), { signal })
  cancelOpen.addEventListener('click', () => show(false), { signal })
  form.addEventListener(
    'submit',
    (event) => {
      event.preventDefault()
      open.disabled = true
      problem.textContent = ''
      openPage(address.value)
        .then((isWanted) => isWanted && show(false))
        .catch((error: unknown) => (problem.textContent = userFacingError(error)))
        .finally(() => (open.disabled = false))
    },
    { signal },
  )
}

/** All that can be captured now, with moving pictures. */
export function createSourcesPane(options: SourcesPaneOptions) {
  const { document, navigation, readGroups, accept, assign, overlaySlots, showOverlays } = options
  const markup = createMarkup(document)
  const { pane, status, refresh, strip, pickText, cancelPick, grid } = markup
  const cards = new Map<string, { readonly signature: string; readonly card: HTMLElement }>()
  const headings = new Map<string, HTMLElement>()
  const hiddenScreens = element(document, 'p', { class: 'field-label' }, HIDDEN_SCREENS)
  let isShown = false
  let refreshes = 0
  let pick: OverlayPick | undefined
  let closed = false

  const say = (text: string) => (status.textContent = text)
  const tell = (error: unknown) => say(userFacingError(error))

  function cardOf(entry: CaptureSourceEntry): HTMLElement {
    const key = `${entry.kind}:${entry.id}`
    const { thumbnailUrl: _picture, iconUrl: _icon, ...lasting } = entry
    const signature = JSON.stringify(lasting)
    const known = cards.get(key)
    if (known?.signature === signature) return known.card
    const card = createSourceCard({
      document,
      entry,
      isCurrent: () => isShown && cards.get(key)?.card === card,
      readThumbnail: options.readThumbnail,
      freshPicture: options.freshPicture,
      choose(selected) {
        say('')
        return accept(selected, pick)
      },
      ...(overlaySlots && {
        overlays: {
          slots: overlaySlots,
          async assign(selected: CaptureSourceEntry, slot: number) {
            say('')
            if ((await assign(selected, slot)) !== false) await showOverlays()
          },
        },
      }),
      onError: tell,
    })
    cards.set(key, { signature, card })
    return card
  }

  function headingOf(text: string): HTMLElement {
    const heading = headings.get(text) ?? element(document, 'h3', {}, text)
    headings.set(text, heading)
    return heading
  }

  function render({ devices, desktop }: CaptureSourceGroups): void {
    const listed = new Set<string>()
    const unique = (entries: readonly CaptureSourceEntry[]) =>
      entries.filter(({ kind, id }) => !listed.has(`${kind}:${id}`) && listed.add(`${kind}:${id}`))
    const groups = [
      [SOURCE_GROUPS.devices, unique(devices)],
      [SOURCE_GROUPS.desktop, unique(desktop)],
    ] as const
    const children = groups.flatMap(([name, entries]) => {
      const notes = name === SOURCE_GROUPS.desktop && !options.seesScreens ? [hiddenScreens] : []
      return entries.length + notes.length > 0 ? [headingOf(name), ...notes, ...entries.map(cardOf)] : []
    })
    for (const key of cards.keys()) if (!listed.has(key)) cards.delete(key)
    if (children.length === 0) grid.replaceChildren('Доступные источники не найдены.')
    else {
      for (const node of [...grid.childNodes]) if (!(node instanceof Element)) node.remove()
      arrangeChildren(grid, children)
    }
  }

  async function update(): Promise<void> {
    if (!isShown || closed) return
    const own = ++refreshes
    const isLatest = () => own === refreshes && isShown && !closed
    say('Обновляем источники…')
    try {
      const groups = await readGroups()
      if (!isLatest()) return
      say(groups.failures.map(({ group, message }) => `${group}: ${message}`).join('; '))
      render(groups)
    } catch (error) {
      if (isLatest()) say(`Не удалось получить источники: ${errorMessage(error)}`)
    }
  }

  function endPick(): void {
    pick = undefined
    strip.hidden = true
    delete pane.dataset['sourceOverlayPick']
  }

  const clicks = new AbortController()
  refresh.addEventListener('click', () => void update(), { signal: clicks.signal })
  cancelPick.addEventListener(
    'click',
    () => {
      endPick()
      showOverlays()
    },
    { signal: clicks.signal },
  )
  installBrowserForm(markup, (address) => options.openPage(address, pick), clicks.signal)
  document.getElementById('lowerWorkspace')?.append(pane)
  const unregister = navigation.register('sources', {
    pane,
    button: document.querySelector<HTMLButtonElement>('#sourcesModeBtn'),
    toggle: false,
    onEnter() {
      isShown = true
      delete pane.dataset['cardMotionSuspended']
      void update()
    },
    onLeave() {
      isShown = false
      refreshes++
      endPick()
      pane.dataset['cardMotionSuspended'] = ''
    },
  })

  return Object.freeze({
    update,
    isShown: () => isShown,
    pick: () => pick,
    endPick,
    /** Lets the operator choose a source for a slot. */
    async beginPick(slot: number, isCurrent: () => boolean): Promise<boolean> {
      const state = await navigation.show('sources')
      if (state === false || !isShown || !isCurrent()) return false
      pick = { slot, pending: false }
      pickText.textContent = `Выберите источник для оверлея ${slot}`
      strip.hidden = false
      pane.dataset['sourceOverlayPick'] = String(slot)
      cancelPick.focus()
      return true
    },
    tell,
    dispose(): void {
      closed = true
      clicks.abort()
      unregister()
      pane.remove()
    },
  })
}

export type SourcesPane = ReturnType<typeof createSourcesPane>
