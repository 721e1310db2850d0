/** What the studio hears of a visited page, beside its address. */
export interface PageReport {
  readonly title?: string
  readonly fullScreen?: boolean
  /** The operator wants another tab. */
  readonly newTab?: true
}

/** The name under which a page reports, in a world of its own that its scripts can't see. */
export const PAGE_REPORT = { name: '__studioPageReport', executionContextName: 'studio' } as const

/**
 * Runs inside visited pages, among their own scripts. The browser would ask in a window over the page, where the audience sees
 * it: every question is answered as if that had been closed at once.
 */
export function closeQuestions(): void {
  Object.assign(window, { alert: () => undefined, confirm: () => false, prompt: () => null })
  const refuse = () => Promise.reject(new DOMException('Refused', 'NotAllowedError'))
  // The browser says how the pointer comes back.
  Element.prototype.requestPointerLock = refuse
  // A small window over all others, on whatever display it likes.
  HTMLVideoElement.prototype.requestPictureInPicture = refuse
  // It asks for a key or an account. Only pages that came safely have this.
  if ('CredentialsContainer' in window) Object.assign(CredentialsContainer.prototype, { get: refuse, create: refuse })
  Reflect.deleteProperty(window, 'PaymentRequest')
}

/** Runs inside visited pages, beside their scripts, and may use nothing from outside itself. */
export function watchPage(binding: string): void {
  /** Under this name a tab keeps how large the operator has made a site. */
  const ZOOM = '__studioZoom'
  const tell = (report: PageReport) =>
    (globalThis as unknown as Record<string, (text: string) => void>)[binding]?.(JSON.stringify(report))

  // Keys of the browser, by their place on an English keyboard, that open windows, menus or files.
  window.addEventListener('keydown', (event) => {
    const { key, ctrlKey, altKey, shiftKey } = event
    // The browser goes by the letter, if it is a Latin one: a Turkish F keyboard has "a" where others have "f".
    const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : event.code
    const isOwn = ctrlKey && !altKey && (shiftKey ? /^Key[BCDEGHIJKLNOPSTU]$/ : /^Key[BDEFGHJKLNOPSTU]$/).test(code)
    if (!isOwn && !/^F(1|3|6|7|10|12)$/.test(code)) return
    event.preventDefault()
    if (code === 'KeyT') tell({ newTab: true })
  })

  // The browser would tell the audience, in a box over the page, how large it has made it.
  function setZoom(zoom: string): void {
    document.documentElement.style.zoom = zoom
    // What frames hold is enlarged with the page around them.
    if (window === window.top) sessionStorage.setItem(ZOOM, zoom)
  }
  function enlarge(steps: number): void {
    const zoom = Number(document.documentElement.style.zoom) || 1
    setZoom(String(Math.min(5, Math.max(0.25, zoom * 1.1 ** steps))))
  }
  window.addEventListener('keydown', (event) => {
    // Plus and minus lie elsewhere on a German keyboard, and on many others.
    const steps =
      { '+': 1, '=': 1, '-': -1, _: -1 }[event.key] ??
      { Equal: 1, NumpadAdd: 1, Minus: -1, NumpadSubtract: -1, Digit0: 0, Numpad0: 0 }[event.code]
    if (!event.ctrlKey || event.altKey || event.defaultPrevented || steps === undefined) return
    event.preventDefault()
    if (steps === 0) setZoom('')
    else enlarge(steps)
  })
  const enlargeByWheel = (event: WheelEvent) => {
    // Maps and boards zoom by themselves.
    if (!event.ctrlKey || event.defaultPrevented) return
    event.preventDefault()
    enlarge(-Math.min(1, Math.max(-1, event.deltaY / 100)))
  }
  window.addEventListener('wheel', enlargeByWheel, { passive: false })

  // Links for other programs of this machine: the question whether to open one would stand on the program.
  navigation.addEventListener('navigate', (event) => {
    if (!/^(https?|blob|data|about|file|chrome):/.test(event.destination.url)) event.preventDefault()
  })

  // The controls of a film can do it too.
  document.addEventListener('enterpictureinpicture', () => void document.exitPictureInPicture())

  // A frame that fills the screen is an element of the page around it.
  if (window !== window.top) return
  const tellTitle = () => tell({ title: document.title })
  const followTitle = () => {
    tellTitle()
    new MutationObserver(tellTitle).observe(document.head, { childList: true, subtree: true, characterData: true })
  }
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', followTitle, { once: true })
  else followTitle()
  document.addEventListener('fullscreenchange', () => tell({ fullScreen: document.fullscreenElement !== null }))

  // Scoreboards and timetables load anew by themselves, and must not shrink before the audience. This stands last: a page that
  // may keep nothing ends it here.
  const kept = sessionStorage.getItem(ZOOM)
  if (!kept) return
  const restoreZoom = () => document.documentElement?.style.setProperty('zoom', kept)
  // At first there is no element yet.
  new MutationObserver(restoreZoom).observe(document, { childList: true })
  restoreZoom()
}
