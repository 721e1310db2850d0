import { noticeStandstills } from './notice-standstills.ts'

/** Milliseconds until all that was captured during a standstill has come: it would pile up anew. */
const SETTLED = 60
/** Milliseconds in which a new connection may have holes. */
const UNSTEADY = 150
/** Milliseconds. So long a standstill left a hole anyway, and too much has piled up to wait any longer. */
const LONG = 80
/** Milliseconds. Less is left as it is: each new connection has to find out again how much it needs in store. */
const MOST_PILED = 40
const FADE = 0.005

function connect(stream: MediaStream, target: GainNode, level: number) {
  const { context } = target
  // The microphone of a camera may be away: then it is followed when it comes.
  const source = stream.getAudioTracks().length > 0 ? (context as AudioContext).createMediaStreamSource(stream) : undefined
  const stage = context.createGain()
  stage.gain.value = level
  source?.connect(stage)
  stage.connect(target)
  return {
    fadeTo(next: number): void {
      stage.gain.setValueAtTime(1 - next, context.currentTime)
      stage.gain.linearRampToValueAtTime(next, context.currentTime + FADE)
    },
    close(): void {
      source?.disconnect()
      stage.disconnect()
    },
  }
}

/**
 * The sound of a microphone or camera. What piles up in the browser while the graph stands still would stay as a delay: then it is
 * connected anew, and the old connection is heard until the new one is steady.
 */
export function createStreamSource(context: AudioContext, first: MediaStream, notice = noticeStandstills) {
  const node = context.createGain()
  let stream = first
  let current = connect(stream, node, 1)
  let next: typeof current | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Milliseconds by which it may be late since it was connected. */
  let piled = 0

  function forgetNext(): void {
    clearTimeout(timer)
    next?.close()
    next = undefined
  }

  function changeTo(steady: typeof current): void {
    const old = current
    current = steady
    next = undefined
    steady.fadeTo(1)
    old.fadeTo(0)
    setTimeout(old.close, UNSTEADY)
  }

  const endNotice = notice(context, (milliseconds) => {
    piled += milliseconds
    if (piled < MOST_PILED) return
    forgetNext()
    timer = setTimeout(() => {
      piled = 0
      next = connect(stream, node, 0)
      timer = setTimeout(changeTo, milliseconds > LONG ? 0 : UNSTEADY, next)
    }, SETTLED)
  })

  return {
    node,
    /** The device was opened anew. */
    follow(fresh: MediaStream): void {
      stream = fresh
      forgetNext()
      changeTo(connect(fresh, node, 0))
    },
    close(): void {
      endNotice()
      forgetNext()
      current.close()
    },
  }
}

export type StreamSource = ReturnType<typeof createStreamSource>
