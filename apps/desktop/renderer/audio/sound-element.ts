import { codedError } from '#contracts/core/coded-error.ts'
import { playableAddress } from './playable-address.ts'

/** A hidden player for files of this machine. It is silent until the mixer or a monitor takes its sound. */
export function createSoundElement(document: Document, preload: 'auto' | 'metadata' = 'auto'): HTMLAudioElement {
  const element = document.createElement('audio')
  element.preload = preload
  element.crossOrigin = 'anonymous'
  element.muted = true
  return element
}

export interface ElementWait {
  /** Fails with its reason. */
  readonly signal: AbortSignal
  readonly timeoutMs: number
  /** What to say when the element fails or takes too long. */
  readonly refusal: () => Error
}

/** Waits for one event of the element. */
export async function elementEvent(element: HTMLMediaElement, name: string, wait: ElementWait): Promise<void> {
  const { signal, timeoutMs, refusal } = wait
  signal.throwIfAborted()
  const ending = new AbortController()
  const options = { signal: ending.signal }
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    await new Promise<void>((resolve, reject) => {
      element.addEventListener(name, () => resolve(), options)
      element.addEventListener('error', () => reject(refusal()), options)
      signal.addEventListener('abort', () => reject(signal.reason as Error), options)
      timer = setTimeout(() => reject(refusal()), timeoutMs)
    })
  } finally {
    ending.abort()
    clearTimeout(timer)
  }
}

/** Has the element read a file until its duration is known. */
export async function loadSoundFile(element: HTMLMediaElement, location: string, wait: ElementWait): Promise<void> {
  const metadata = elementEvent(element, 'loadedmetadata', wait)
  element.src = playableAddress(location)
  await metadata
}

/** Has the element read its file anew if that had broken off: its disk may be back. If it isn't, the element keeps its place. */
export async function reviveSoundFile(element: HTMLMediaElement, location: string, wait: ElementWait): Promise<void> {
  if (!element.error) return
  const { currentTime } = element
  const loaded = elementEvent(element, 'loadedmetadata', wait)
  // Of an address that it knows the browser plays what it has kept, whether the file is back or not.
  element.src = `${playableAddress(location)}?${crypto.randomUUID()}`
  // What is set before anything is read holds until a file begins there, however often it can't be read.
  element.currentTime = currentTime
  await loaded
}

/** Until a file that repeats and broke off is read again. */
export const READ_AGAIN_MS = 1000
/** In seconds. What the browser has read ahead still plays before a file breaks off. */
const SAME_PLACE = 1

/** Revives a file each time that it breaks off. One that breaks off in the same place again was cut short there, and begins anew. */
export function createRevival(element: HTMLMediaElement, location: string, wait: ElementWait): () => Promise<void> {
  /** Where the file broke off last. */
  let brokeOffAt = NaN
  return async () => {
    const { error, currentTime } = element
    if (!error) return
    await reviveSoundFile(element, location, wait)
    if (Math.abs(currentTime - brokeOffAt) < SAME_PLACE) element.currentTime = 0
    brokeOffAt = currentTime
  }
}

export const brokenOff = (name: string) =>
  codedError('AUDIO_MATERIAL_BROKEN_OFF', `Звук «${name}» прервался. Проверьте его файл.`)

/** Also when its file broke off. */
export const hasEnded = ({ ended, error }: HTMLMediaElement): boolean => ended || Boolean(error)

/** 0 for a file that doesn't know its end. */
export const knownDuration = ({ duration }: HTMLMediaElement): number => (Number.isFinite(duration) ? duration : 0)

/** Lets go of the file. A page can hold only so many. */
export function closeSoundElement(element: HTMLMediaElement): void {
  element.pause()
  element.muted = true
  element.removeAttribute('src')
  element.load()
}
