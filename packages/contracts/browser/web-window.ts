export interface Rectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A visited page of the web. It is given nothing of this machine: no files, no devices, no other windows. */
export interface WebPage {
  /**
   * Resolves when the page has loaded, or stands there still loading after a while. Rejects with the reason it can't be reached.
   * Until it has told its arrival, the page before it is still seen.
   */
  load(address: string, tellArrival?: () => void): Promise<void>
  title(): string
  address(): string
  /** Goes through the pages visited before, where there are any. */
  travel(steps: -1 | 1): Promise<void>
  reload(): Promise<void>
  press(key: 'PageDown' | 'PageUp'): Promise<void>
  /** At once, whatever the page has to say. */
  close(): void
}

export interface WebPageNews {
  /** Another title or address. */
  changed(): void
  /** An element of the page fills it, or does no longer. */
  fullScreen(active: boolean): void
  /** It is gone, whoever closed it. */
  closed(): void
}

export interface WebWindowNews {
  /** The strip above the pages says something. */
  heard(channel: string, message: unknown): void
  /** A page wants another window. It gets none. */
  windowRefused(address: string): void
  /** The window has another size or place. */
  moved(): void
  /** Somebody closed the window, or its browser ended. */
  closed(): void
}

/** One window with a strip of the studio's own above pages of the web, of which one is seen at a time. */
export interface WebWindow {
  /** Names what the pages show, and nothing around them, to whoever captures windows. */
  readonly sourceId: string
  bounds(): Rectangle
  contentBounds(): Rectangle
  isMaximized(): boolean
  openPage(news: WebPageNews): Promise<WebPage>
  show(page: WebPage): void
  /** Speaks to the strip. */
  tell(channel: string, message: unknown): void
  setTitle(title: string): void
  setMaximized(on: boolean): void
  /** Stands on the screen from now on, without taking the keyboard from anybody. */
  appear(): void
  close(): Promise<void>
}
