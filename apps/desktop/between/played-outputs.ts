import type { RecordingFileOptions } from '#adapters/record/timestamped-recording-file.ts'
import type { RecordingFile } from '#adapters/record/timestamped-recording-session.ts'
import type { StoredStreamSettings } from '#adapters/stream/stream-settings-file.ts'
import type { StreamLineSink } from '#adapters/stream/stream-line.ts'
import type { StreamSinkOptions } from '#adapters/stream/timestamped-stream-sink.ts'
import { normalizeRecordProfile } from '#contracts/record/record-profile.ts'
import { normalizeStreamProfile } from '#contracts/stream/stream-profile.ts'
import type { MediaSource, MediaSourceRequest } from '#ports/media/media-source.ts'
import type { MainSection } from '../main/root.ts'

const WELL = { diskFull: false, diskSlow: false, filesShort: false, serversAway: [] as readonly string[] }
const FRAME_US = 40_000
const SOUND = { packet: new Uint8Array(960 * 8), frames: 960, sampleRate: 48_000, channels: 2 } as const
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** What streams and recordings meet outside of the studio: a disk, servers, encoders and the sound of the operator's page. */
function createPlayedOutputs() {
  const is = { ...WELL, pageAway: false }
  /** Some are left for the recovery, as those that the disk took no more of. */
  const files: { readonly path: string; readonly frames: string[]; state: 'open' | 'whole' | 'left' | 'too large' }[] = []
  /** Frames that a recording has taken. */
  const taken = new Set<string>()
  const sources = new Set<(error: Error) => void>()
  const lines = new Set<{ readonly id: string; readonly fail: () => void; lastAt: number }>()
  let sourceCount = 0
  let stored: StoredStreamSettings = { profile: normalizeStreamProfile(), destinations: [] }

  function mediaSource({ destination, onVideo, onAudio, onError }: MediaSourceRequest): MediaSource {
    const number = (sourceCount += 1)
    let [firstUs, frame, isKeyWanted, isOver] = [0, 0, true, false]
    let failure: Error | undefined
    let timer: NodeJS.Timeout | undefined

    function end(): void {
      isOver = true
      clearInterval(timer)
      sources.delete(fail)
    }
    function fail(error: Error): void {
      if (isOver) return
      failure = error
      end()
      onError(error)
    }
    async function give(): Promise<void> {
      const timestampUs = firstUs + frame * FRAME_US
      const name = `${number}:${(frame += 1)}`
      const packet = new TextEncoder().encode(name)
      const keyFrame = isKeyWanted || frame % 50 === 1
      isKeyWanted = false
      // Much less sound than there is tells whether it comes.
      const sound = frame % 5 === 1 && onAudio({ ...SOUND, positionFrames: frame * 960, sequence: frame, timestampUs })
      const picture = { packet, timestampUs, keyFrame, ...(keyFrame && { decoderDescription: packet }) }
      const [isTaken] = await Promise.all([onVideo(picture), sound])
      if (isTaken !== false && destination === 'record') taken.add(name)
    }
    function giveAll(): void {
      while (!isOver && firstUs + frame * FRAME_US <= performance.now() * 1000) give().catch(fail)
    }
    return {
      async start() {
        sources.add(fail)
        // A page that is away hears of nothing, also when it is back.
        const isHeard = !is.pageAway
        await after(isHeard ? 500 : 15_000)
        if (!isHeard) fail(new Error('AUDIO_SOURCE_READY_TIMEOUT'))
        if (failure) throw failure
        firstUs = Math.round(performance.now() * 1000)
        timer = setInterval(giveAll, 500)
        giveAll()
        return { ready: true }
      },
      async stop() {
        giveAll()
        end()
        if (failure) throw failure
      },
      abort: async () => end(),
      requestKeyframe: () => void (isKeyWanted = true),
      setVideoBitrateKbps: () => true,
      diagnostics: () => ({}),
    }
  }

  async function recordingFile({ epochUs, generation = 1 }: RecordingFileOptions): Promise<RecordingFile> {
    const path = `/recordings/${files.length + 1}.mkv`
    const recoveryPath = `${path}.part`
    const file: (typeof files)[number] = { path, frames: [], state: 'open' }
    function assertRoom(): true {
      if (!is.diskFull) return true
      file.state = 'too large'
      throw Object.assign(new Error('ENOSPC'), { recoveryPath })
    }
    assertRoom()
    files.push(file)
    return {
      writeVideo({ packet }) {
        const frame = new TextDecoder().decode(packet)
        // Nobody can keep what no disk takes.
        if (is.diskFull) taken.delete(frame)
        assertRoom()
        file.frames.push(frame)
        return true
      },
      writeAudio: assertRoom,
      async finalize() {
        await after(is.diskSlow ? 5000 : 500)
        assertRoom()
        file.state = 'whole'
        return { path, container: 'mkv', generation, epochUs }
      },
      async abort() {
        if (file.state === 'open') file.state = 'left'
        return { recoveryPath, failure: null }
      },
      isNearlyFull: () => is.filesShort && file.frames.length > 200,
      recoveryPath,
      outputPath: path,
      epochUs,
      generation,
    }
  }

  /** The way to a server. */
  function streamSink({ id, onError }: StreamSinkOptions): StreamLineSink {
    let failure: Error | undefined
    function fail(): void {
      lines.delete(line)
      failure = new Error('The server is away.')
      onError?.(failure as never)
    }
    const line = { id, fail, lastAt: 0 }
    lines.add(line)
    const ready = after(300).then(() => {
      if (is.serversAway.includes(id) && !failure) fail()
      if (failure) throw failure
      return { ready: true as const }
    })
    ready.catch(() => {})
    function push(): boolean {
      line.lastAt = performance.now()
      return !failure
    }
    return {
      ready: () => ready,
      pushVideo: push,
      pushAudio: push,
      async stop() {
        lines.delete(line)
        await after(50)
        if (failure) throw failure
        return { closed: true, expectedFrames: 0, finalFrameCount: 0 }
      },
      diagnostics: () => ({ pendingBytes: 0, mux: { lastVideoTimestampUs: 0 } }) as never,
    }
  }

  const recordSettings = { directory: '/recordings', profile: normalizeRecordProfile() }
  return {
    is,
    files,
    taken,
    mediaSource,
    recordingFile,
    streamSink,
    recordSettings: { read: () => after(50).then(() => recordSettings) },
    readStreamSettings: async () => stored,
    writeStreamSettings: async (_path: string, next: StoredStreamSettings) => void (stored = next),
    /** Servers that get pictures. */
    reached: () => [...lines].flatMap(({ id, lastAt }) => (performance.now() - lastAt < 2000 ? [id] : [])).sort(),
    /** All pictures and sounds that are on their way end. */
    breakOff: (reason: string) => sources.forEach((fail) => fail(new Error(reason))),
    loseServers(...ids: readonly string[]): void {
      is.serversAway = ids
      for (const { id, fail } of [...lines]) if (ids.includes(id)) fail()
    },
    allIsWell: () => void Object.assign(is, WELL),
  }
}

export type PlayedOutputs = ReturnType<typeof createPlayedOutputs>

/** Modules that reach for the machine find it here: each evening has its own. */
export const outside = { now: createPlayedOutputs(), renew: () => (outside.now = createPlayedOutputs()) }

export const playedOutputsSection: MainSection = {
  name: 'played outputs',
  steps: {
    1: (root) => root.provide('runtimeTools', { resolve: (tool: string) => tool } as never),
    46: (root) => root.provide('mediaSourceFactory', outside.now.mediaSource as never),
  },
}
