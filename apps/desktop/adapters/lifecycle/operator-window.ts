import { setTimeout as sleep } from 'node:timers/promises'
import type { Display, Displays, Rectangle, StudioWindow } from '#platform/shell.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'

export function clampStudioWindowBounds(bounds: Rectangle, area: Rectangle): Rectangle {
  const width = Math.min(bounds.width, area.width)
  const height = Math.min(bounds.height, area.height)
  return {
    x: Math.max(area.x, Math.min(bounds.x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(bounds.y, area.y + area.height - height)),
    width,
    height,
  }
}

export interface OperatorWindowRulesOptions {
  readonly window: StudioWindow
  readonly displays: Pick<Displays, 'all' | 'matching' | 'primary' | 'cursorPosition' | 'on'>
  readonly log: (line: string, detail: unknown) => void
}

const POINTER_LOOK_MS = 40
/** Once the pointer has rested for a second. The page hears by itself when it moves there. */
const RESTING_LOOK_MS = 250
/** A page that has just been loaded knows nothing yet. */
const LONGEST_SILENCE_MS = 1000

const sameBounds = (a: Rectangle, b: Rectangle) => a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/** Keeps the operator window inside its display and switches its full screen, one switch at a time. */
export function installOperatorWindowRules({ window, displays, log }: OperatorWindowRulesOptions) {
  let switching = false
  /** The displays that show a program. */
  let taken: readonly string[] = []
  /** Where the operator works: the main display as long as no program stood on it. */
  let deskId: number | undefined

  const isTaken = ({ id }: Display) => taken.includes(String(id))
  /** He closed his laptop, or switched his monitor off. */
  const isDeskGone = () => !displays.all().some(({ id }) => id === deskId)

  function fitInto(area: Rectangle): void {
    const bounds = window.bounds()
    const fitted = clampStudioWindowBounds(bounds, area)
    if (!sameBounds(bounds, fitted)) window.setBounds(fitted)
  }

  function fitToWorkArea(): void {
    if (window.isDestroyed() || switching || window.isFullScreen()) return
    const display = displays.matching(window.bounds())
    // Under the program nobody sees it: it keeps its size for the way back.
    if (!isTaken(display) || !isDeskGone()) fitInto(display.workArea)
  }

  /**
   * The program lies over whatever stands on its display. The operator gets his window back on the main one, or on any that is free
   * once his own is gone. Otherwise the audience might see it there.
   */
  function leaveDisplays(showing: readonly string[]): void {
    if (window.isDestroyed()) return
    taken = showing
    const primary = displays.primary()
    const wasGone = isDeskGone()
    if (isTaken(displays.matching(window.bounds()))) {
      const free = [primary, ...(wasGone ? displays.all() : [])].find((display) => !isTaken(display))
      if (free) fitInto(free.workArea)
    } else if (wasGone && !isTaken(primary)) fitToWorkArea()
    if (!isTaken(primary)) deskId = primary.id
  }

  function focusPage(): void {
    if (!window.isDestroyed() && window.isFocused() && !window.page.isDestroyed()) window.page.focus()
  }

  function setFullscreen(on: boolean): void {
    if (window.isDestroyed() || switching || window.isFullScreen() === on) return
    switching = true
    const settle = () => {
      switching = false
      for (const unsubscribe of waiting) unsubscribe()
    }
    const waiting = [
      window.on(on ? 'enter-full-screen' : 'leave-full-screen', () => {
        settle()
        if (!on) fitToWorkArea()
        focusPage()
      }),
      window.on('closed', settle),
    ]
    try {
      window.setFullScreen(on)
    } catch (error) {
      settle()
      log('[LYR2 WINDOW FULLSCREEN FAILED]', errorMessage(error))
    }
  }

  async function lookForPointer() {
    const isUsed = !window.isDestroyed() && window.isFocused() && window.isVisible() && !window.isMinimized()
    const cursor = isUsed ? await displays.cursorPosition() : undefined
    if (!cursor) return null
    const { x, y, width, height } = window.contentBounds()
    return { x: cursor.x - x, y: cursor.y - y, width, height }
  }

  let told: string | undefined
  let movedAt = 0
  /**
   * Where the pointer is over the window's page, and how large that is. Nothing while the operator is elsewhere. The page asks
   * all the time, and each answer wakes half of the browser: one that is no news waits for some.
   */
  async function pointerPosition() {
    for (const askedAt = performance.now(); ;) {
      const position = await lookForPointer()
      const news = JSON.stringify(position)
      const now = performance.now()
      if (news !== told) movedAt = now
      if (news !== told || now - askedAt >= LONGEST_SILENCE_MS) {
        told = news
        return position
      }
      await sleep(now - movedAt < LONGEST_SILENCE_MS ? POINTER_LOOK_MS : RESTING_LOOK_MS, undefined, { ref: false })
    }
  }

  const registrations = [
    window.on('resize', fitToWorkArea),
    window.on('enter-full-screen', focusPage),
    window.on('leave-full-screen', focusPage),
    displays.on('display-metrics-changed', fitToWorkArea),
  ]
  fitToWorkArea()

  return Object.freeze({
    fitToWorkArea,
    leaveDisplays,
    pointerPosition,
    toggleFullscreen: () => setFullscreen(!window.isFullScreen()),
    dispose: () => {
      for (const unsubscribe of registrations) unsubscribe()
    },
  })
}

export type OperatorWindowRules = ReturnType<typeof installOperatorWindowRules>
