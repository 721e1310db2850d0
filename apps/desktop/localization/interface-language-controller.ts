import type { LoadInterfaceTranslator } from './interface-translators.ts'
import { rememberAttribute, rememberText, sourceOfAttribute, sourceOfText } from './page-source-texts.ts'
import { isTranslatable, sourceTranslator, type Translator } from './translator.ts'

export interface InterfaceLanguageControllerOptions {
  readonly document: Document
  readonly loadTranslator: LoadInterfaceTranslator
}

const ATTRIBUTES = [
  'alt',
  'aria-description',
  'aria-label',
  'aria-valuetext',
  'data-app-tooltip',
  'data-lyr-health-label',
  'label',
  'placeholder',
  'title',
  'value',
] as const

/** Fields that hold a name of the studio's own making until somebody types another one. */
const NAMED_FIELD = 'input[data-localize-value]'

const SKIPPED = 'script, style, [translate="no"]'

/** Cards by the thousand, of which nobody sees any: they follow in pauses, so that the page changes at once and stays awake. */
const UNSEEN = '.media-item.out-of-sight'
const PAUSE_WORK_MS = 8

/** What the operator wrote, and names of files, materials and windows. */
const PROTECTED_TEXTS = [
  SKIPPED,
  '[contenteditable]:not([contenteditable="false"])',
  'textarea, pre, code',
  '.media-title-name:not([data-localize-display-name])',
  '.music-track-name',
  '.music-group-toggle b, .music-group-toggle strong',
  '[data-catalog-renaming]',
  '.source-choice-card > span:not([data-localize-display-name])',
  '[data-custom-page-name] span',
].join()

const PROTECTED_TITLES = [
  '.media-item[data-material-id]:not([data-localize-display-name])',
  '.music-track-select',
  '.source-choice-card',
  '.capture-source-card',
  '[data-material-name-title]',
  '[data-custom-page-name]',
  '[data-own-title]',
].join()

/** They are called by a name, also for the ear. */
const PROTECTED_LABELS = '[data-material-name-title]'

type Translate = (text: string) => string

const byParts =
  (separator: string) =>
  (value: string, translate: Translate): string =>
    value.split(separator).map(translate).join(separator)

/** Attributes that hold several texts, each translated by itself. */
const JOINED: readonly {
  readonly name: string
  readonly selector: string
  readonly apply: (value: string, translate: Translate) => string
}[] = [
  { name: 'title', selector: '[data-lyr-health-label], .system-monitor-mac > *, [data-material-error]', apply: byParts(' · ') },
  { name: 'aria-label', selector: '[data-send-source]', apply: byParts(' → ') },
  {
    name: 'aria-label',
    selector: '[data-mac-audio-route]',
    apply(value, translate) {
      const end = value.lastIndexOf(': ') + 2
      return end < 2 ? value : value.slice(0, end) + translate(value.slice(end))
    },
  },
]

const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE
const isTextNode = (node: Node): node is Text => node.nodeType === node.TEXT_NODE

/** Shows a whole page in another language, also what its code writes later. The code itself knows one language only. */
export function createInterfaceLanguageController({ document, loadTranslator }: InterfaceLanguageControllerOptions) {
  const root = document.documentElement
  let translator: Translator = sourceTranslator
  let generation = 0
  let disposed = false
  let isChanging = false
  let unseen: Element[] = []

  function renderText(node: Text): void {
    const source = sourceOfText(node)
    // Most texts of a long page are numbers and signs.
    if (source === node.data && !isTranslatable(source)) return
    const rendered = translator.text(source)
    if (rendered !== node.data) {
      // Its text is the value of an option that has no other.
      const parent = node.parentElement
      if (parent instanceof HTMLOptionElement && !parent.hasAttribute('value')) parent.setAttribute('value', parent.value)
      node.data = rendered
    }
    rememberText(node, source, rendered)
  }

  function renderAttribute(element: Element, name: string): void {
    const current = element.getAttribute(name)
    if (current === null || (name === 'value' && !element.matches(NAMED_FIELD))) return
    const source = sourceOfAttribute(element, name, current)
    if (source === current && !isTranslatable(source)) return
    if (name === 'title' && element.matches(PROTECTED_TITLES)) return
    if (name === 'aria-label' && element.matches(PROTECTED_LABELS)) return
    const joined = JOINED.find((rule) => rule.name === name && element.matches(rule.selector))
    const rendered = joined ? joined.apply(source, translator.text) : translator.text(source)
    if (rendered !== current) element.setAttribute(name, rendered)
    rememberAttribute(element, name, source, rendered)
  }

  /** Asks each element once whether it keeps its texts: with thousands of cards asking the way up from each text is too slow. */
  function walk(node: Node, keepsTexts: boolean): void {
    if (isTextNode(node) && !keepsTexts) renderText(node)
    if (!isElement(node)) return
    if (isChanging && node.matches(UNSEEN)) return void unseen.push(node)
    const isKeeper = node.matches(PROTECTED_TEXTS)
    if (isKeeper && node.matches(SKIPPED)) return
    for (const name of ATTRIBUTES) renderAttribute(node, name)
    for (let child = node.firstChild; child; child = child.nextSibling) walk(child, keepsTexts || isKeeper)
  }

  const isWithin = (node: Node, selector: string): boolean => Boolean(node.parentElement?.closest(selector))

  function renderChange({ type, target, attributeName, addedNodes }: MutationRecord): void {
    if (!root.contains(target)) return
    if (type === 'attributes') {
      if (!(target as Element).closest(SKIPPED)) renderAttribute(target as Element, attributeName ?? '')
    } else if (type === 'characterData') {
      if (!isWithin(target, PROTECTED_TEXTS)) renderText(target as Text)
    } else
      for (const node of addedNodes)
        if (root.contains(node) && !isWithin(node, SKIPPED)) walk(node, isWithin(node, PROTECTED_TEXTS))
  }

  const observer = new MutationObserver((changes) => {
    observer.disconnect()
    changes.forEach(renderChange)
    observe()
  })

  async function followUnseen(cards: Element[]): Promise<void> {
    while (cards.length > 0) {
      await new Promise((resolve) => setTimeout(resolve))
      // Another language has them by now.
      if (disposed || cards !== unseen) return
      observer.disconnect()
      const end = performance.now() + PAUSE_WORK_MS
      while (cards.length > 0 && performance.now() < end) for (const card of cards.splice(0, 10)) walk(card, false)
      observe()
    }
  }

  function observe(): void {
    if (disposed || translator === sourceTranslator) return
    observer.observe(root, { subtree: true, childList: true, characterData: true, attributeFilter: [...ATTRIBUTES] })
  }

  return Object.freeze({
    get language() {
      return translator.language
    },
    /** For words that go over to the operator as soon as they are shown: what a new title says, the name a file is offered. */
    text: (source: string): string => translator.text(source),
    /** True when this call changed the language of the page. */
    async setLanguage(code: unknown): Promise<boolean> {
      const own = ++generation
      const loaded = await loadTranslator(code)
      if (disposed || own !== generation || loaded === translator) return false
      translator = loaded
      observer.disconnect()
      root.lang = translator.language
      root.style.setProperty('--lyr-live-frame-label', JSON.stringify(translator.text('ЭФИРНЫЙ КАДР')))
      unseen = []
      isChanging = true
      walk(root, false)
      isChanging = false
      observe()
      void followUnseen(unseen)
      return true
    },
    dispose(): void {
      disposed = true
      observer.disconnect()
    },
  })
}

export type InterfaceLanguageController = ReturnType<typeof createInterfaceLanguageController>
