const FADE_IN = 0.012
const FADE_OUT = 0.015
const END_MARGIN = 0.025
const APART = 0.0001
/** Somewhat longer than a fade, since a timer knows nothing of the audio thread. */
const RELEASE_WAIT_MS = 19

interface Span {
  readonly start: number
  readonly end: number
}

/**
 * Opens and closes the sound of a file wherever its playing begins, jumps or ends, so that no cut through a wave is heard.
 * Nothing for an element that plays something live.
 */
export function createFilePlaybackEnvelope(mixer: AudioContext, element: HTMLMediaElement, endMargin = END_MARGIN) {
  if (element.srcObject || !Number.isFinite(element.currentTime)) return undefined
  const stage = mixer.createGain()
  const { gain } = stage
  gain.value = 0
  const output = mixer.createGain()
  stage.connect(output)
  let isReplaced = false
  let explicitEnd: number | undefined
  let fadeIn: Span = { start: 0, end: 0 }
  let fadeOut: Span | undefined
  let releasing: { readonly level: number; readonly end: number } | undefined
  let isOpen = false
  let jumping = false
  let listening: AbortController | undefined

  const isPlaying = () => !element.paused && !element.ended
  const canFade = () => isPlaying() && mixer.state === 'running'

  function levelAt(time: number): number {
    if (releasing) return releasing.level * Math.max(0, (releasing.end - time) / FADE_OUT)
    if (!isOpen) return 0
    if (time < fadeIn.end) return Math.max(0, (time - fadeIn.start) / FADE_IN)
    if (fadeOut && time >= fadeOut.start) return Math.max(0, (fadeOut.end - time) / (fadeOut.end - fadeOut.start))
    return 1
  }

  function open(): void {
    if (isReplaced) return
    const now = mixer.currentTime
    gain.cancelScheduledValues(now)
    gain.setValueAtTime(0, now)
    gain.linearRampToValueAtTime(1, now + FADE_IN)
    fadeIn = { start: now, end: now + FADE_IN }
    fadeOut = releasing = undefined
    isOpen = true
    scheduleEnd()
  }

  function close(): void {
    const now = mixer.currentTime
    gain.cancelScheduledValues(now)
    gain.setValueAtTime(0, now)
    fadeOut = releasing = undefined
    isOpen = false
  }

  function mediaEnd(): number | undefined {
    if (explicitEnd !== undefined) return explicitEnd
    return element.loop ? undefined : Number(element.dataset['trimEnd']) || element.duration
  }

  function withdrawEnd(): void {
    if (!fadeOut) return
    gain.cancelScheduledValues(fadeOut.start)
    fadeOut = undefined
  }

  function scheduleEnd(): void {
    const now = mixer.currentTime
    if (!isOpen || releasing || element.paused || (fadeOut && now >= fadeOut.start)) return
    const rest = ((mediaEnd() ?? NaN) - element.currentTime) / element.playbackRate
    if (!(rest > 0 && Number.isFinite(rest))) {
      withdrawEnd()
      return
    }
    const end = now + rest - Math.min(endMargin, rest / 4)
    // What is scheduled for the end must stay apart from the end of the fade-in: it may be withdrawn.
    const start = Math.max(end - FADE_OUT, fadeIn.end + APART)
    if (start >= end) {
      withdrawEnd()
      return
    }
    gain.cancelScheduledValues(Math.min(fadeOut?.start ?? start, start))
    gain.setValueAtTime(1, start)
    gain.linearRampToValueAtTime(0, end)
    fadeOut = { start, end }
  }

  async function release(at = mixer.currentTime): Promise<void> {
    const level = levelAt(at)
    gain.cancelScheduledValues(at)
    gain.setValueAtTime(level, at)
    gain.linearRampToValueAtTime(0, at + FADE_OUT)
    releasing = { level, end: at + FADE_OUT }
    fadeOut = undefined
    await new Promise((resolve) => setTimeout(resolve, RELEASE_WAIT_MS))
  }

  function begun(): void {
    if (jumping || !isPlaying() || element.seeking) return
    if (!isOpen || mixer.currentTime >= fadeIn.end) open()
  }

  return {
    output,
    /** Nothing comes out, not even the end of a fade. */
    isClosed: () => !isOpen && !isReplaced,
    connect(source: AudioNode): void {
      source.connect(stage)
      listening = new AbortController()
      const { signal } = listening
      for (const name of ['playing', 'seeked']) element.addEventListener(name, begun, { signal })
      for (const name of ['seeking', 'pause', 'ended', 'emptied']) element.addEventListener(name, close, { signal })
      for (const name of ['timeupdate', 'ratechange', 'durationchange']) element.addEventListener(name, scheduleEnd, { signal })
      if (isPlaying()) open()
    },
    disconnect(source: AudioNode): void {
      listening?.abort()
      listening = undefined
      source.disconnect(stage)
      close()
    },
    /** From now on, or from a later time of the mixer, something else is heard in its place; without a node, the file again. */
    replace(node: AudioNode | undefined, at?: number): void {
      node?.connect(output)
      if (isReplaced === (node !== undefined)) return
      isReplaced = node !== undefined
      if (isReplaced) void release(at)
      else if (isPlaying() && !element.seeking) open()
    },
    setEnd(end: number | null | undefined): void {
      explicitEnd = typeof end === 'number' && Number.isFinite(end) ? end : undefined
      if (fadeOut && mixer.currentTime >= fadeOut.start) return
      withdrawEnd()
      scheduleEnd()
    },
    async pause(stillWanted: () => boolean): Promise<void> {
      if (canFade()) await release()
      if (stillWanted()) {
        element.pause()
        close()
      } else if (isPlaying()) open()
    },
    async seek(jump: () => unknown): Promise<void> {
      jumping = true
      try {
        if (canFade()) await release()
        close()
        await jump()
      } finally {
        jumping = false
        if (element.readyState >= element.HAVE_FUTURE_DATA && isPlaying()) open()
      }
    },
  }
}

export type FilePlaybackEnvelope = NonNullable<ReturnType<typeof createFilePlaybackEnvelope>>
