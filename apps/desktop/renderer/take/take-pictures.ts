import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import { sceneFrameHooks } from '../scene/scene-frame.ts'

const OLD = 'lyr-take-old-frame'
const LIES_OVER = `.${OLD}, .studio-overlay-layer`
/** A picture that comes later than this comes without an effect. */
const LONGEST_WAIT = 2000

type Drawable = HTMLVideoElement | HTMLCanvasElement

/** The picture that a film or a canvas shows right now. */
function stillOf(source: Drawable, frame: HTMLElement): HTMLCanvasElement {
  const still = frame.ownerDocument.createElement('canvas')
  const { width, height } = source instanceof HTMLVideoElement ? { width: source.videoWidth, height: source.videoHeight } : source
  still.width = Math.max(1, width || Math.round(frame.clientWidth))
  still.height = Math.max(1, height || Math.round(frame.clientHeight))
  still.className = source.className
  still.style.cssText = source.style.cssText
  try {
    still.getContext('2d')?.drawImage(source, 0, 0, still.width, still.height)
  } catch {
    // Without a picture the still stays blank.
  }
  return still
}

function copyOf(element: Element, frame: HTMLElement): Element {
  const isDrawable = (one: Element): one is Drawable => one instanceof HTMLVideoElement || one instanceof HTMLCanvasElement
  if (isDrawable(element)) return stillOf(element, frame)
  const copy = element.cloneNode(true) as Element
  // Films in a composition must not load a second time.
  const copies = copy.querySelectorAll('video, canvas')
  for (const [index, source] of element.querySelectorAll('video, canvas').entries())
    if (isDrawable(source)) copies[index]?.replaceWith(stillOf(source, frame))
  for (const picture of [copy, ...copy.querySelectorAll('img')])
    if (picture instanceof HTMLImageElement) picture.decoding = 'sync'
  return copy
}

function copyPicture(frame: HTMLElement): HTMLElement {
  const old = frame.ownerDocument.createElement('div')
  old.className = OLD
  old.ariaHidden = 'true'
  if (frame.style.background) old.style.background = frame.style.background
  old.append(...[...frame.children].filter((child) => !child.matches(LIES_OVER)).map((child) => copyOf(child, frame)))
  return old
}

async function showsNewPicture(frame: HTMLElement): Promise<boolean> {
  const { frameReady } = sceneFrameHooks(frame)
  return frameReady ?? true
}

/** Plays takes on frames that the page draws itself: the old pictures stay on top until the new ones are there, then open. */
export function createTakePictures(frames: readonly HTMLElement[]) {
  let old: ReadonlyMap<HTMLElement, HTMLElement> = new Map()
  let timer: ReturnType<typeof setTimeout> | undefined

  function clear(): void {
    clearTimeout(timer)
    old = new Map()
    for (const frame of frames) {
      frame.classList.remove('lyr-take-new-frame')
      delete frame.dataset['takeTransition']
      frame.style.removeProperty('--lyr-take-duration')
      for (const layer of frame.querySelectorAll(`:scope > .${OLD}`)) layer.remove()
    }
  }

  function run({ type, durationMs }: SceneTransition): void {
    clearTimeout(timer)
    for (const [frame, layer] of old) {
      frame.dataset['takeTransition'] = type
      frame.style.setProperty('--lyr-take-duration', `${durationMs}ms`)
      frame.classList.add('lyr-take-new-frame')
      layer.classList.add(`${OLD}-running`)
    }
    timer = setTimeout(clear, durationMs)
  }

  return {
    /** Remembers what the frames show. */
    keep(): void {
      clear()
      old = new Map(frames.map((frame) => [frame, copyPicture(frame)]))
    },
    /** Covers the frames with what they showed, and opens them once all have their new picture. */
    async change(transition: SceneTransition): Promise<void> {
      const kept = old
      if (kept.size === 0) return
      for (const [frame, layer] of kept) frame.append(layer)
      timer = setTimeout(clear, LONGEST_WAIT)
      // The new pictures are asked for by others who hear of the same take.
      await new Promise((resolve) => setTimeout(resolve))
      const shown = await Promise.all(frames.map(showsNewPicture)).catch(() => [false])
      if (old !== kept) return
      if (shown.every(Boolean)) run(transition)
      else clear()
    },
    clear,
  }
}
