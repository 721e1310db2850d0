import type { Rectangle } from './web-window.ts'

/** The height of tabs and address field above the page. */
export const BROWSER_CHROME_HEIGHT = 88
export const DEFAULT_PAGE_SIZE = { width: 1280, height: 720 } as const

export const BROWSER_SLOTS = [1, 2] as const
export type BrowserSlot = (typeof BROWSER_SLOTS)[number]

export const browserNameOf = (slot: number): string => `Браузер ${slot}`

export interface BrowserTab {
  readonly id: string
  readonly title: string
  readonly url: string
  readonly active: boolean
}

export interface ManagedBrowserState {
  readonly slotId: number
  readonly interfaceLanguage: string
  readonly activeTabId: string
  readonly tabs: readonly BrowserTab[]
  readonly maximized: boolean
  /** The window or an element of the page was enlarged. */
  readonly expandedCapture: boolean
  /** Rises with every state. */
  readonly geometryRevision: number
  readonly geometryReason: 'state' | 'window-geometry'
  readonly captureTopInset: number
  readonly captureViewport: Rectangle
  readonly windowBounds: Rectangle
  readonly contentBounds: Rectangle
}

/** What the studio tells a browser process. */
export type BrowserRequest =
  | { readonly type: 'initial-navigation' | 'shutdown' | 'back' | 'forward' | 'reload' | 'state-request' }
  | { readonly type: 'interface-language'; readonly language: string }
  | { readonly type: 'navigate' | 'tab-add'; readonly url: string }
  | { readonly type: 'tab-select' | 'tab-close'; readonly tabId: string }
  | { readonly type: 'clicker-step'; readonly direction?: number }

/** What a browser process tells the studio. */
export type BrowserReport =
  | {
      readonly type: 'ready'
      readonly sourceId: string
      readonly slotId: number
      readonly captureTopInset: number
      readonly captureViewport: Rectangle
    }
  | ({ readonly type: 'state' } & ManagedBrowserState)
  /** What it was sent to takes the place of the page before, and is there as a whole; or can't be reached. */
  | { readonly type: 'arrived' | 'loaded'; readonly url: string }
  | { readonly type: 'error'; readonly error: string }

/** Between the browser process and the strip above its pages. */
export const BROWSER_SHELL = {
  ready: 'lyr-browser-shell-ready',
  command: 'lyr-browser-shell-command',
  state: 'lyr-browser-shell-state',
  language: 'lyr-browser-shell-language',
} as const

/** Halves upward, also below zero. */
const nearest = (value: number): number => Math.floor(value + 0.5)

/** Where the page stands in a window: the largest rectangle of a program picture below the strip. */
export function browserPageViewport({ width, height }: { readonly width: number; readonly height: number }): Rectangle {
  const room = { width: Math.max(1, nearest(width)), height: Math.max(1, nearest(height - BROWSER_CHROME_HEIGHT)) }
  const pageWidth = Math.max(1, Math.min(room.width, nearest((room.height * 16) / 9)))
  const pageHeight = Math.max(1, Math.min(room.height, nearest((pageWidth * 9) / 16)))
  return {
    x: Math.max(0, nearest((room.width - pageWidth) / 2)),
    y: BROWSER_CHROME_HEIGHT + Math.max(0, nearest((room.height - pageHeight) / 2)),
    width: pageWidth,
    height: pageHeight,
  }
}
