import { setTimeout } from 'node:timers/promises'
import type { Rectangle } from '../shell.ts'
import { DESK_CLASS } from '../windows/desk-class.ts'
import { AS_TOOL, windowManagerOf } from './tell-window-manager.ts'
import { connectX, words } from './x-connection.ts'
import { createXProperties } from './x-properties.ts'
import { createXWindow } from './x-window.ts'

const Request = {
  CreateWindow: 1,
  ChangeAttributes: 2,
  ReparentWindow: 7,
  MapWindow: 8,
  UnmapWindow: 10,
  ConfigureWindow: 12,
  ChangeProperty: 18,
  SendEvent: 25,
  GrabButton: 28,
  AllowEvents: 35,
  SetInputFocus: 42,
} as const
const Event = {
  ButtonPress: 4,
  FocusIn: 9,
  DestroyNotify: 17,
  UnmapNotify: 18,
  MapNotify: 19,
  ConfigureNotify: 22,
  PropertyNotify: 28,
  ClientMessage: 33,
} as const

const BACKGROUND_PICTURE = 1 << 0
const BACKGROUND = 1 << 1
const OVERRIDE_REDIRECT = 1 << 9
const EVENTS = 1 << 11
const OWN_NEWS = (1 << 17) | (1 << 21) | (1 << 22)
const INPUT_OUTPUT = 1
const PLACE_AND_SIZE = 15
const TO_PARENT = 2
const REPLAY_POINTER = 2
const ANY_MODIFIER = 0x8000
const BUTTON_PRESS = 4
const FROM_INFERIOR = 2
/** Far beside every screen. */
const NOWHERE = -16_000
const RELEASE_LIMIT = 2_000

/** What is below the head keeps the shape of a program picture. */
const ASPECT_AND_BASE = (1 << 7) | (1 << 8)
const TAKES_KEYBOARD = 1

/** Names, on the whole window, its stage: that part alone is worth capturing. */
export const CAPTURED_WINDOW = '_LYR_CAPTURED_WINDOW'

export interface XBoxOptions {
  readonly display: string
  readonly scaleFactor: number
  readonly title: string
  /** Tells these windows from the studio's own, with which the desktop groups them. */
  readonly className: string
  /** Of the content, as all lengths here in the browser's units. */
  readonly size: { readonly width: number; readonly height: number }
  readonly headHeight: number
  /** Where the stage stands in a content of this size. */
  readonly stageIn: (content: Rectangle) => Rectangle
  readonly changed: () => void
  readonly closeWished: () => void
}

function placeOf({ x, y, width, height }: Rectangle): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeInt16LE(x, 0)
  bytes.writeInt16LE(y, 2)
  bytes.writeUInt16LE(width, 4)
  bytes.writeUInt16LE(height, 6)
  return bytes
}

/**
 * A window that holds windows of the browser: one as its head, and on a stage below it one of many. The stage can be
 * captured as a window of its own and goes on being painted while the whole is minimised.
 */
export async function openXBox(options: XBoxOptions) {
  const { display, scaleFactor, size, headHeight, stageIn, changed, closeWished } = options
  const x = await connectX(display)
  const properties = createXProperties(x)
  const { atom, readNumbers, writeNumbers } = properties
  const pixels = (length: number) => Math.round(length * scaleFactor)
  const inPixels = ({ x: left, y: top, width, height }: Rectangle): Rectangle => ({
    x: pixels(left),
    y: pixels(top),
    width: Math.max(1, pixels(width)),
    height: Math.max(1, pixels(height)),
  })

  let lastResource = x.firstResource
  function createWindow(parent: number, place: Rectangle, values: readonly (readonly [bit: number, value: number])[]): number {
    const id = ++lastResource
    const kind = Buffer.alloc(4)
    kind.writeUInt16LE(INPUT_OUTPUT, 2)
    const mask = values.reduce((all, [bit]) => all | bit, 0)
    const list = words(0, mask, ...values.map(([, value]) => value))
    x.send(Request.CreateWindow, 0, Buffer.concat([words(id, parent), placeOf(place), kind, list]))
    return id
  }

  const content = { x: 0, y: 0, ...size }
  const box = createWindow(x.root, inPixels({ ...content, x: 80, y: 80 }), [
    [BACKGROUND, 0],
    [EVENTS, OWN_NEWS],
  ])
  const nowhere = createWindow(x.root, { x: NOWHERE, y: 0, width: 1, height: 1 }, [
    [BACKGROUND, 0],
    [OVERRIDE_REDIRECT, 1],
  ])
  // Black until a page stands there: through a window without a colour the audience would see the desk behind it.
  const stage = createWindow(box, inPixels(stageIn(content)), [[BACKGROUND, 0]])
  const { frame } = createXWindow(box, { x, display, properties, scaleFactor, lastActive: () => [] })

  let head = 0
  let front = 0
  /** Who gets the keys when the whole window does. */
  let typist = 0
  const maximizedStates = await Promise.all(['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ'].map(atom))
  const tellManager = windowManagerOf(x, properties)

  async function read() {
    const [place, states] = await Promise.all([frame.read(), readNumbers(box, '_NET_WM_STATE')])
    return { ...place, maximized: maximizedStates.every((state) => states.includes(state)) }
  }
  let now = await read()
  let isAway = false

  const configure = (window: number, place: Rectangle) => {
    const mask = Buffer.alloc(4)
    mask.writeUInt16LE(PLACE_AND_SIZE)
    const { x: left, y: top, width, height } = inPixels(place)
    x.send(Request.ConfigureWindow, 0, Buffer.concat([words(window), mask, words(left, top, width, height)]))
  }

  function reparent(window: number, parent: number, place: Rectangle): void {
    x.send(Request.ReparentWindow, 0, Buffer.concat([words(window, parent), placeOf(inPixels(place)).subarray(0, 4)]))
  }

  /** The browser opens its lists where it believes to stand on the screen. */
  function tellPlace(window: number, place: Rectangle): void {
    if (window === 0) return
    const event = Buffer.concat([words(Event.ConfigureNotify, window, window, 0), placeOf(inPixels(place)), Buffer.alloc(8)])
    x.send(Request.SendEvent, 0, Buffer.concat([words(window, 1 << 17), event]))
  }

  function arrange(): void {
    const { contentBounds } = now
    const place = stageIn({ ...contentBounds, x: 0, y: 0 })
    const inside = { x: 0, y: 0, width: place.width, height: place.height }
    const headPlace = { x: 0, y: 0, width: contentBounds.width, height: headHeight }
    if (head !== 0) configure(head, headPlace)
    configure(stage, isAway ? inside : place)
    if (isAway) configure(nowhere, { ...inside, x: NOWHERE / scaleFactor })
    if (front !== 0) configure(front, inside)
    tellPlace(head, { ...headPlace, x: contentBounds.x, y: contentBounds.y })
    tellPlace(front, { ...inside, x: contentBounds.x + place.x, y: contentBounds.y + place.y })
  }

  let looking = false
  let lookAgain = false
  async function look(): Promise<void> {
    lookAgain = true
    if (looking) return
    looking = true
    while (lookAgain) {
      lookAgain = false
      const next = await read().catch(() => undefined)
      if (!next) break
      const isNews = JSON.stringify(next) !== JSON.stringify(now)
      now = next
      if (!isNews) continue
      arrange()
      changed()
    }
    looking = false
  }

  /** Nothing of a window is painted that isn't on the screen. Beside the screen the stage is. */
  function setAway(away: boolean): void {
    if (away === isAway) return
    isAway = away
    const place = stageIn({ ...now.contentBounds, x: 0, y: 0 })
    if (away) x.send(Request.MapWindow, 0, words(nowhere))
    reparent(stage, away ? nowhere : box, away ? { ...place, x: 0, y: 0 } : place)
    if (!away) x.send(Request.UnmapWindow, 0, words(nowhere))
    arrange()
  }

  function giveKeyboard(window: number, time: number): void {
    if (window !== 0) x.send(Request.SetInputFocus, TO_PARENT, words(window, time))
  }

  const [protocols, deletion] = await Promise.all([atom('WM_PROTOCOLS'), atom('WM_DELETE_WINDOW')])
  x.onEvent((event) => {
    const kind = (event[0] ?? 0) & 0x7f
    const [first, second, third] = [4, 8, 12].map((offset) => event.readUInt32LE(offset))
    if (kind === Event.ButtonPress) {
      // The press goes on to the page once its window has the keyboard.
      typist = third === head ? head : front
      giveKeyboard(typist, first ?? 0)
      x.send(Request.AllowEvents, REPLAY_POINTER, words(first ?? 0))
    } else if (first !== box) return
    else if (kind === Event.FocusIn && event[1] !== FROM_INFERIOR && event[8] === 0) giveKeyboard(typist || front, 0)
    else if (kind === Event.UnmapNotify) setAway(true)
    else if (kind === Event.MapNotify) setAway(false)
    else if (kind === Event.DestroyNotify) closeWished()
    else if (kind === Event.ClientMessage && second === protocols && third === deletion) closeWished()
    if (kind === Event.ConfigureNotify || kind === Event.PropertyNotify) void look()
  })

  /** A press there waits until its window has got the keyboard. */
  function watchPresses(window: number): void {
    const grab = Buffer.alloc(20)
    grab.writeUInt32LE(window, 0)
    grab.writeUInt16LE(BUTTON_PRESS, 4)
    // The pointer waits, the keyboard does not.
    grab.set([0, 1], 6)
    grab.writeUInt16LE(ANY_MODIFIER, 18)
    x.send(Request.GrabButton, 1, grab)
  }

  /** Takes a window out of the hands of the window manager. */
  async function adopt(window: number, parent: number, place: Rectangle): Promise<void> {
    x.send(Request.UnmapWindow, 0, words(window))
    for (const deadline = performance.now() + RELEASE_LIMIT; performance.now() < deadline; await setTimeout(10)) {
      const [state = 0] = await readNumbers(window, 'WM_STATE')
      if (state === 0) break
    }
    reparent(window, parent, place)
    configure(window, place)
  }

  async function writeText(window: number, name: string, text: string, type: string): Promise<void> {
    const data = Buffer.from(text)
    const start = words(window, await atom(name), await atom(type), 8, data.length)
    x.send(Request.ChangeProperty, 0, Buffer.concat([start, data]))
  }

  async function describe(window: number): Promise<void> {
    await writeText(window, 'WM_CLASS', `${DESK_CLASS}\0${options.className}\0`, 'STRING')
    await writeNumbers(window, '_NET_WM_PID', 'CARDINAL', [process.pid])
  }

  async function setTitle(title: string): Promise<void> {
    for (const window of [box, stage]) await writeText(window, '_NET_WM_NAME', title, 'UTF8_STRING')
    await writeText(box, 'WM_NAME', title, 'UTF8_STRING')
  }

  await Promise.all([describe(box), describe(stage), setTitle(options.title)])
  await writeNumbers(box, 'WM_PROTOCOLS', 'ATOM', [deletion])
  await writeNumbers(box, 'WM_HINTS', 'WM_HINTS', [TAKES_KEYBOARD, 1, 0, 0, 0, 0, 0, 0, 0])
  const hints = new Uint32Array(18)
  hints[0] = ASPECT_AND_BASE
  hints.set([16, 9, 16, 9, 0, pixels(headHeight)], 11)
  await writeNumbers(box, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
  await frame.setMinimumSize(320, 180 + headHeight)
  // Nobody loses the keyboard to it when it appears.
  await writeNumbers(box, '_NET_WM_USER_TIME', 'CARDINAL', [0])
  await writeNumbers(box, CAPTURED_WINDOW, 'WINDOW', [stage])
  x.send(Request.MapWindow, 0, words(stage))
  watchPresses(stage)

  return Object.freeze({
    stage,
    frame,
    place: () => now,
    setTitle,
    async adoptHead(window: number): Promise<void> {
      head = window
      await adopt(window, box, { x: 0, y: 0, width: now.contentBounds.width, height: headHeight })
      watchPresses(window)
      x.send(Request.MapWindow, 0, words(window))
    },
    async adoptPage(window: number): Promise<void> {
      const { width, height } = stageIn({ ...now.contentBounds, x: 0, y: 0 })
      // Without a colour of its own it covers the page before it only with what it has painted.
      x.send(Request.ChangeAttributes, 0, words(window, BACKGROUND_PICTURE, 0))
      await adopt(window, stage, { x: 0, y: 0, width, height })
    },
    /** Shows one of the pages alone. */
    bringForward(window: number): void {
      if (window === front) return
      const before = front
      front = window
      if (typist === before) typist = window
      arrange()
      x.send(Request.MapWindow, 0, words(window))
      // From now on whoever captures the stage keeps the last picture of a page whose browser is gone.
      x.send(Request.ChangeAttributes, 0, words(stage, BACKGROUND_PICTURE, 0))
      if (before !== 0) x.send(Request.UnmapWindow, 0, words(before))
      if (now.focused && typist === window) giveKeyboard(window, 0)
    },
    forget(window: number): void {
      if (front === window) front = 0
      if (typist === window) typist = 0
    },
    setMaximized: (on: boolean) => tellManager(box, '_NET_WM_STATE', on ? 1 : 0, ...maximizedStates, AS_TOOL),
    appear: () => x.send(Request.MapWindow, 0, words(box)),
    close: () => x.close(),
  })
}
