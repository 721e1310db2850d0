import { LOOP_PCM_CHANNELS, LOOP_PCM_MOST_FRAMES, type LoopPcm } from '#contracts/audio/loop-pcm.ts'

export interface PhysicalFileAudioLoopOptions {
  readonly context: AudioContext
  readonly window: Pick<Window, 'setInterval' | 'clearInterval' | 'performance'>
  readonly descriptor: LoopPcm
  readonly read: (id: string, start: number, frames: number) => Promise<Uint8Array>
  readonly onError: (error: unknown) => void
}

/** What is repeated, and from where, in seconds. */
export interface LoopRange {
  readonly start: number
  readonly end: number
  readonly position: number
  /** Silence follows its end. */
  readonly isLast?: boolean
}

/** Seconds. */
const ATTACK = 0.012
/** The audio thread works in steps, and hears of everything before the next one. */
const LEAST_LEAD = 0.003
const AHEAD = 2
const REFILL_MS = 150
/** Somewhat longer than a release, since a timer knows nothing of the audio thread. */
const RELEASE_WAIT_MS = 16
/** Frames by which a block that plays at another speed is over sooner: rounding must not make it longer by a whole one. */
const SHORTER = 0.01

/** Where the next block of a range is taken from. */
interface Cursor {
  readonly first: number
  readonly end: number
  readonly isLast: boolean
  at: number
  /** Of a range that is shorter than a block. */
  whole?: Float32Array
}

interface Run {
  readonly cursor: Cursor
  /** Of its first frame in the file. */
  readonly from: number
  readonly stage: GainNode
  readonly players: Set<AudioBufferSourceNode>
  /** When its first frame is due, in the time of the graph: before it is heard, where it joins what plays already. */
  epoch?: number
  /** From when on it is heard. */
  heard: number
  scheduled: number
  /** Frames of the file that were scheduled beyond those, since it played faster. */
  gained: number
  /** Sounds until this one is heard. */
  before?: Run | undefined
  filling: boolean
  timer?: number
}

/**
 * Repeats the sound of a file without a seam. Each block begins at the sample at which the one before it ends, counted from the
 * first; no timer decides when anything is heard.
 */
export function createPhysicalFileAudioLoop({ context, window, descriptor, read, onError }: PhysicalFileAudioLoopOptions) {
  const { id, frames, sampleRate } = descriptor
  const block = Math.min(sampleRate, LOOP_PCM_MOST_FRAMES)
  const fade = ATTACK * sampleRate
  const output = context.createGain()
  let current: Run | undefined
  let rate = 1
  let closed = false

  const frameAt = (seconds: number) => Math.min(frames, Math.max(0, Math.round(seconds * sampleRate)))

  /** Frames from its beginning; what lies before that stays there. */
  function withinRange({ first, end, isLast }: Omit<Cursor, 'at'>, ahead: number): number {
    if (ahead < 0) return ahead
    return isLast ? Math.min(ahead, end - first) : ahead % (end - first)
  }

  function cursorOf({ start, end, position, isLast = false }: LoopRange, joins: boolean): Cursor {
    if (closed) throw new Error('PCM_LOOP_CLOSED')
    const [first, last] = [frameAt(start), frameAt(end)]
    if (!(last > first)) throw new Error('PCM_LOOP_RANGE_INVALID')
    const ahead = frameAt(position) - first
    const cursor = { first, end: last, isLast }
    return { ...cursor, at: first + withinRange(cursor, joins ? ahead : Math.max(0, ahead)) }
  }

  async function readFrames(start: number, count: number): Promise<Float32Array> {
    const { buffer, byteOffset, byteLength } = await read(id, start, count)
    if (byteLength !== count * LOOP_PCM_CHANNELS * 4) throw new Error('PCM_READ_INCOMPLETE')
    return new Float32Array(
      byteOffset % 4 === 0 ? buffer : buffer.slice(byteOffset),
      byteOffset % 4 === 0 ? byteOffset : 0,
      count * 2,
    )
  }

  async function nextBlock(cursor: Cursor): Promise<AudioBuffer> {
    const { first, end, isLast } = cursor
    const length = end - first
    if (length < block) cursor.whole ??= await readFrames(first, length)
    const { whole } = cursor
    const buffer = context.createBuffer(LOOP_PCM_CHANNELS, block, sampleRate)
    const [left, right] = [buffer.getChannelData(0), buffer.getChannelData(1)]
    for (let filled = 0; filled < block && cursor.at < end;) {
      const count = Math.min(block - filled, end - cursor.at)
      const samples = whole && cursor.at >= first ? whole.subarray((cursor.at - first) * 2) : await readFrames(cursor.at, count)
      for (let frame = 0; frame < count; ++frame) {
        const level = isLast ? Math.min(1, (end - cursor.at - frame) / fade) : 1
        left[filled + frame] = level * (samples[frame * 2] ?? 0)
        right[filled + frame] = level * (samples[frame * 2 + 1] ?? 0)
      }
      filled += count
      cursor.at = cursor.at + count === end && !isLast ? first : cursor.at + count
    }
    return buffer
  }

  const onFrame = (time: number) => Math.ceil(time * context.sampleRate) / context.sampleRate

  /** Where the sound ends that has been scheduled so far, in the time of the graph. */
  const endOf = ({ epoch = 0, scheduled }: Run) => epoch + scheduled / sampleRate

  function schedule(run: Run, buffer: AudioBuffer): void {
    const due = endOf(run)
    const missed = Math.max(0, run.heard - due)
    // It ends with a sample at every speed, so that the next one follows without a seam.
    const length = missed > 0 ? block : Math.round(block / rate)
    run.scheduled += length
    run.gained += block - length
    if (missed >= buffer.duration) return
    const player = new AudioBufferSourceNode(context, { buffer, playbackRate: length === block ? 1 : block / (length - SHORTER) })
    player.connect(run.stage)
    player.start(due + missed, missed)
    run.players.add(player)
    player.onended = () => {
      player.disconnect()
      run.players.delete(player)
      if (run !== current && run.players.size === 0) run.stage.disconnect()
    }
  }

  function release(run: Run, at = context.currentTime): void {
    window.clearInterval(run.timer)
    const { gain } = run.stage
    gain.cancelScheduledValues(at)
    gain.setValueAtTime(Math.min(1, Math.max(0, (at - run.heard) / ATTACK)), at)
    gain.linearRampToValueAtTime(0, at + ATTACK)
    for (const player of run.players) player.stop(at + ATTACK)
    if (run.players.size === 0) run.stage.disconnect()
  }

  function pause(): void {
    const run = current
    if (!run) return
    current = undefined
    release(run)
    if (run.before) release(run.before)
  }

  /** After a hold-up it is heard again from where it would be by now. */
  function goOn({ cursor: { first, end, isLast } }: Run): void {
    play({ start: first / sampleRate, end: end / sampleRate, position: position(), isLast }).catch(onError)
  }

  async function refill(run: Run): Promise<void> {
    if (run !== current || run.filling || run.epoch === undefined) return
    if (endOf(run) - context.currentTime >= AHEAD) return
    run.filling = true
    try {
      const buffer = await nextBlock(run.cursor)
      if (run !== current) return
      if (endOf(run) < context.currentTime) goOn(run)
      else schedule(run, buffer)
    } catch (error) {
      if (run !== current) return
      pause()
      onError(error)
    } finally {
      run.filling = false
    }
  }

  /** Seconds of the file at which it is. */
  function position(): number {
    if (!current) return 0
    const { cursor, from, gained, epoch = Infinity } = current
    const played = Math.max(0, context.currentTime - epoch) * sampleRate + gained
    return (cursor.first + withinRange(cursor, from - cursor.first + played)) / sampleRate
  }

  /**
   * What is asked for too late begins late, and the next block would fall upon its end. On a busy machine the page may need
   * several times as long as usual until all is said.
   */
  function begin(run: Run, blocks: readonly AudioBuffer[], joined: number | undefined): void {
    for (let lead = ATTACK; ; lead *= 2) {
      const heard = onFrame(context.currentTime + lead)
      Object.assign(run, { epoch: joined ?? heard, heard, scheduled: 0, gained: 0 })
      for (const buffer of blocks) schedule(run, buffer)
      if (endOf(run) < heard + ATTACK) throw new Error('PCM_LOOP_UNDERRUN')
      if (context.currentTime + LEAST_LEAD < heard) {
        run.stage.gain.setValueAtTime(0, heard)
        run.stage.gain.linearRampToValueAtTime(1, heard + ATTACK)
        if (run.before) release(run.before, heard)
        run.before = undefined
        return
      }
      for (const player of run.players) player.stop()
      run.players.clear()
    }
  }

  /**
   * `joins`: it goes on from what has come to this place by now and sounds until then; the place may lie before the range.
   * Answers when it is heard, in the time of the graph; nothing if it was not wanted any more.
   */
  async function play(range: LoopRange, { joins = false } = {}): Promise<number | undefined> {
    if (closed) throw new Error('PCM_LOOP_CLOSED')
    const joined = joins ? onFrame(context.currentTime) : undefined
    const before = joins ? current : undefined
    if (!joins) pause()
    const stage = new GainNode(context, { gain: 0 })
    stage.connect(output)
    const cursor = cursorOf(range, joins)
    const run: Run = {
      cursor,
      from: cursor.at,
      stage,
      players: new Set(),
      scheduled: 0,
      gained: 0,
      filling: false,
      heard: Infinity,
      before,
      ...(joined !== undefined && { epoch: joined }),
    }
    current = run
    try {
      const blocks = [await nextBlock(run.cursor), await nextBlock(run.cursor)]
      if (run !== current) return undefined
      begin(run, blocks, joined)
      run.timer = window.setInterval(() => void refill(run), REFILL_MS)
      return run.heard
    } catch (error) {
      if (run !== current) return undefined
      pause()
      throw error
    }
  }

  return Object.freeze({
    output: output as AudioNode,
    play,
    pause,
    isPlaying: (): boolean => current !== undefined,
    /** How fast it goes on, from the next block on. */
    setRate: (next: number): void => void (rate = next),
    position,
    /** Settles when nothing of it is heard any more: only then its output may be cut off. */
    async dispose(): Promise<void> {
      const wasPlaying = current !== undefined && context.state === 'running'
      closed = true
      pause()
      if (wasPlaying) await new Promise((resolve) => setTimeout(resolve, RELEASE_WAIT_MS))
    },
  })
}

export type PhysicalFileAudioLoop = ReturnType<typeof createPhysicalFileAudioLoop>
