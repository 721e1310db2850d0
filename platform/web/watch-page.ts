/** What the studio hears of a visited page, beside its address. */
export interface PageReport {
  readonly title?: string
  readonly fullScreen?: boolean
  /** The operator wants another tab. */
  readonly newTab?: true
}

/** Runs inside visited pages, in a world of its own that their scripts can't see, and may use nothing from outside itself. */
export function watchPage(binding: string): void {
  const tell = (report: PageReport) =>
    (globalThis as unknown as Record<string, (text: string) => void>)[binding]?.(JSON.stringify(report))

  // Keys of the browser, by their place on the keyboard, that open windows, menus or files.
  window.addEventListener('keydown', (event) => {
    const { code, ctrlKey, altKey, shiftKey } = event
    const isOwn = ctrlKey && !altKey && (shiftKey ? /^Key[BCDEHIJKLNOPSTU]$/ : /^Key[BDEHJKLNOPSTU]$/).test(code)
    if (!isOwn && !/^F(1|6|10|12)$/.test(code)) return
    event.preventDefault()
    if (code === 'KeyT') tell({ newTab: true })
  })

  // Links for other programs of this machine: the question whether to open one would stand on the program.
  navigation.addEventListener('navigate', (event) => {
    if (!/^(https?|blob|data|about|file|chrome):/.test(event.destination.url)) event.preventDefault()
  })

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
}
