import { LOOP_PCM_CHANNELS, LOOP_PCM_MOST_FRAMES, type LoopPcm } from '#contracts/audio/loop-pcm.ts'

export interface PhysicalFileAudioLoopOptions {
  readonly context: AudioContext
  readonly window: Pick<Window, 'setInterval' | 'clearInterval' | 'performance'>
  readonly descriptor: LoopPcm
  readonly read: (id: string, start: number, frames: number) => Promise<Uint8Array>
  readonly onError: (error: unknown) => void
  /**
   * For what belongs to pictures: when those are due, by the page's clock, that are seen as the beginning of the graph's time is
   * heard. Nothing while nobody knows.
   */
  readonly whenDue?: (() => number | undefined) | undefined
}

/** What is repeated, and from where, in seconds. */
export interface LoopRange {
  readonly start: number
  readonly end: number
  readonly position: number
}

export interface LoopStart extends LoopRange {
  /** When the position was true, in milliseconds since 1970. */
  readonly positionTime?: number | undefined
  /** Falls silent at the very sample at which this one begins. */
  readonly handoverFrom?: PhysicalFileAudioLoop | undefined
}

/** Seconds. */
const ATTACK = 0.012
const HANDOVER = 0.00075
const LONGEST_LEAD = 0.04
const AHEAD = 2
const REFILL_MS = 150
const START_LIMIT_MS = 250
/** Seconds by which sound and picture may differ before the sound is made to follow, and by how much of its pace it does. */
const LARGEST_DRIFT = 0.004
const LARGEST_BEND = 0.003
/** Somewhat longer than a release, since a timer knows nothing of the audio thread. */
const RELEASE_WAIT_MS = 16

/** Where the next block of a range is taken from. */
interface Cursor {
  readonly first: number
  readonly end: number
  at: number
  /** Of a range that is shorter than a block. */
  whole?: Float32Array
}

interface Run {
  readonly cursor: Cursor
  readonly stage: GainNode
  readonly players: Set<AudioBufferSourceNode>
  attack: number
  /** In the time of the graph, as is the handover. */
  epoch?: number
  handover?: number | undefined
  scheduled: number
  /** How many frames the pictures are ahead of the sound that is heard at a time of the graph. */
  drift: (time: number) => number
  filling: boolean
  timer?: number
}

const modulo = (value: number, length: number) => ((value % length) + length) % length

/**
 * Repeats the sound of a file without a seam. Each block begins at the sample at which the one before it ends, counted from the
 * first; no timer decides when anything is heard.
 */
export function createPhysicalFileAudioLoop({
  context,
  window,
  descriptor,
  read,
  onError,
  whenDue = () => undefined,
}: PhysicalFileAudioLoopOptions): PhysicalFileAudioLoop {
  const { id, frames, sampleRate } = descriptor
  const block = Math.min(sampleRate, LOOP_PCM_MOST_FRAMES)
  const output = context.createGain()
  let current: Run | undefined
  let prepared:
    { readonly first: number; readonly cursor: Cursor; readonly blocks: readonly [AudioBuffer, AudioBuffer] } | undefined
  let closed = false

  const frameAt = (seconds: number) => Math.min(frames, Math.max(0, Math.round(seconds * sampleRate)))

  function cursorOf({ start, end, position }: LoopRange): Cursor {
    if (closed) throw new Error('PCM_LOOP_CLOSED')
    const [first, last] = [frameAt(start), frameAt(end)]
    if (!(last > first)) throw new Error('PCM_LOOP_RANGE_INVALID')
    return { first, end: last, at: first + (Math.max(0, frameAt(position) - first) % (last - first)) }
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
    const { first, end } = cursor
    const length = end - first
    if (length < block) cursor.whole ??= await readFrames(first, length)
    const { whole } = cursor
    const buffer = context.createBuffer(LOOP_PCM_CHANNELS, block, sampleRate)
    const [left, right] = [buffer.getChannelData(0), buffer.getChannelData(1)]
    for (let filled = 0; filled < block;) {
      const count = Math.min(block - filled, end - cursor.at)
      const samples = whole ? whole.subarray((cursor.at - first) * 2) : await readFrames(cursor.at, count)
      for (let frame = 0; frame < count; ++frame) {
        left[filled + frame] = samples[frame * 2] ?? 0
        right[filled + frame] = samples[frame * 2 + 1] ?? 0
      }
      filled += count
      cursor.at = cursor.at + count === end ? first : cursor.at + count
    }
    return buffer
  }

  function schedule(run: Run, buffer: AudioBuffer, offset = 0): void {
    if (run !== current || run.epoch === undefined) return
    const at = run.epoch + run.scheduled / sampleRate
    if (at < context.currentTime) throw new Error('PCM_LOOP_UNDERRUN')
    const frames = block - offset
    const drift = run.drift(at)
    const isOff = Math.abs(drift) > LARGEST_DRIFT * sampleRate
    const playbackRate = isOff ? 1 + Math.min(LARGEST_BEND, Math.max(-LARGEST_BEND, drift / frames)) : 1
    const player = new AudioBufferSourceNode(context, { buffer, playbackRate })
    player.connect(run.stage)
    player.start(at, offset / sampleRate)
    run.scheduled += frames
    // What is played faster is over sooner: the next block follows it all the same.
    run.epoch += (frames / playbackRate - frames) / sampleRate
    run.players.add(player)
    player.onended = () => {
      player.disconnect()
      run.players.delete(player)
      if (run !== current && run.players.size === 0) run.stage.disconnect()
    }
  }

  function levelAt({ epoch, attack, handover }: Run, time: number): number {
    if (epoch === undefined) return 0
    const rising = Math.min(1, Math.max(0, (time - epoch) / attack))
    return handover === undefined ? rising : rising * Math.min(1, Math.max(0, (handover - time) / HANDOVER))
  }

  function rampFrom(run: Run, now: number, level: number, seconds: number): void {
    const { gain } = run.stage
    const before = levelAt(run, now)
    gain.cancelScheduledValues(now)
    gain.setValueAtTime(before, now)
    gain.linearRampToValueAtTime(level, now + seconds)
  }

  function pause(): void {
    const run = current
    if (!run) return
    current = undefined
    window.clearInterval(run.timer)
    const now = context.currentTime
    rampFrom(run, now, 0, ATTACK)
    for (const player of run.players) player.stop(now + ATTACK)
    if (run.players.size === 0) run.stage.disconnect()
  }

  async function refill(run: Run): Promise<void> {
    if (run !== current || run.filling || run.epoch === undefined) return
    if (run.epoch + run.scheduled / sampleRate - context.currentTime >= AHEAD) return
    run.filling = true
    try {
      schedule(run, await nextBlock(run.cursor))
    } catch (error) {
      if (run !== current) return
      pause()
      onError(error)
    } finally {
      run.filling = false
    }
  }

  /** What is ready already, when it is for this place or one soon after it. */
  function takePrepared(wanted: Cursor) {
    const ready = prepared
    prepared = undefined
    if (ready?.cursor.first !== wanted.first || ready.cursor.end !== wanted.end) return undefined
    const lag = modulo(wanted.at - ready.first, wanted.end - wanted.first)
    return lag < block / 2 ? { ...ready, lag } : undefined
  }

  /** What has passed of a film since it was at a position, as this time of the graph is heard. */
  function framesSince(positionTime: number | undefined, time: number): number {
    if (positionTime === undefined) return 0
    const { timeOrigin } = window.performance
    const beginning = whenDue() ?? timeOrigin + window.performance.now() - context.currentTime * 1000
    return ((beginning + time * 1000 - positionTime) / 1000) * sampleRate
  }

  async function play({ positionTime, handoverFrom, ...range }: LoopStart) {
    if (closed) throw new Error('PCM_LOOP_CLOSED')
    pause()
    const wanted = cursorOf(range)
    const ready = takePrepared(wanted)
    const stage = new GainNode(context, { gain: 0 })
    stage.connect(output)
    const run: Run = {
      cursor: ready?.cursor ?? wanted,
      stage,
      players: new Set(),
      attack: ATTACK,
      scheduled: 0,
      drift: () => 0,
      filling: false,
    }
    current = run
    let paired = false
    try {
      const [first, second] = ready?.blocks ?? [await nextBlock(run.cursor), await nextBlock(run.cursor)]
      if (run !== current) return undefined
      const lead = handoverFrom ? Math.max(ATTACK, Math.min(LONGEST_LEAD, context.baseLatency)) : ATTACK
      const earliest = Math.ceil((context.currentTime + lead) * context.sampleRate) / context.sampleRate
      const lag = ready?.lag ?? 0
      const ahead = lag + Math.round(framesSince(positionTime, earliest))
      // A picture that is still on its way keeps its sound waiting.
      const offset = Math.max(0, ahead)
      if (offset >= block) throw new Error('PCM_LOOP_START_DEADLINE')
      const epoch = earliest + (offset - ahead) / sampleRate
      run.epoch = epoch
      if (positionTime !== undefined)
        run.drift = (time) => (whenDue() === undefined ? 0 : lag + framesSince(positionTime, time) - offset - run.scheduled)
      paired = handoverFrom?.scheduleHandover(epoch) === true
      if (paired) run.attack = HANDOVER
      stage.gain.setValueAtTime(0, epoch)
      stage.gain.linearRampToValueAtTime(1, epoch + run.attack)
      schedule(run, first, offset)
      schedule(run, second)
      run.timer = window.setInterval(() => void refill(run), REFILL_MS)
      return { paired, startAt: epoch }
    } catch (error) {
      if (paired) handoverFrom?.cancelHandover()
      if (run !== current) return undefined
      pause()
      throw error
    }
  }

  return Object.freeze({
    output: output as AudioNode,
    /** Reads what `play` will need first. */
    async prepare(range: LoopRange): Promise<void> {
      const cursor = cursorOf(range)
      const first = cursor.at
      const blocks = [await nextBlock(cursor), await nextBlock(cursor)] as const
      if (closed) throw new Error('PCM_LOOP_CLOSED')
      prepared = { first, cursor, blocks }
    },
    /** Nothing when something newer took its place. */
    play,
    pause,
    async waitForStart(): Promise<void> {
      const run = current
      if (run?.epoch === undefined) throw new Error('PCM_LOOP_NOT_SCHEDULED')
      const target = run.epoch + run.attack / 3
      const limit = window.performance.now() + START_LIMIT_MS
      for (let rest = target - context.currentTime; rest > 0; rest = target - context.currentTime) {
        await new Promise((resolve) => setTimeout(resolve, Math.max(4, rest * 1000)))
        if (run !== current) throw new Error('PCM_LOOP_START_REPLACED')
        if (window.performance.now() > limit) throw new Error('PCM_LOOP_START_DEADLINE')
      }
    },
    /** Whether this player will fall silent exactly at that time of the graph. */
    scheduleHandover(time: number): boolean {
      const run = current
      const from = time - HANDOVER
      if (run?.epoch === undefined || run.handover !== undefined) return false
      if (from <= context.currentTime || from < run.epoch + run.attack) return false
      run.stage.gain.setValueAtTime(1, from)
      run.stage.gain.linearRampToValueAtTime(0, time)
      run.handover = time
      return true
    },
    cancelHandover(): void {
      const run = current
      if (run?.handover === undefined) return
      rampFrom(run, context.currentTime, 1, HANDOVER)
      run.handover = undefined
    },
    isPlaying: (): boolean => current !== undefined,
    /** Settles when nothing of it is heard any more: only then its output may be cut off. */
    async dispose(): Promise<void> {
      const wasPlaying = current !== undefined && context.state === 'running'
      closed = true
      prepared = undefined
      pause()
      if (wasPlaying) await new Promise((resolve) => setTimeout(resolve, RELEASE_WAIT_MS))
    },
  })
}

/** Written out, since players name each other. */
export interface PhysicalFileAudioLoop {
  readonly output: AudioNode
  prepare(range: LoopRange): Promise<void>
  play(start: LoopStart): Promise<{ readonly paired: boolean; readonly startAt: number } | undefined>
  pause(): void
  waitForStart(): Promise<void>
  scheduleHandover(time: number): boolean
  cancelHandover(): void
  isPlaying(): boolean
  dispose(): Promise<void>
}
