import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { codedError } from '#contracts/core/coded-error.ts'
import type { VideoProbe } from '#contracts/video/video-probe.ts'
import { untilAborted } from '#application/core/until-aborted.ts'
import { videoFrameRate } from '#domain/video/video-frame-rate.ts'
import { lookAt } from '../files/media-files.ts'
import { temporaryCache } from '../files/private-folder.ts'
import type { RunMediaTool } from '../media/bounded-video-process-runner.ts'
import { createFootageCache, FOOTAGE_VERSION, type FootageRecord } from './footage-cache.ts'
import { countFrames, createFootageRenderer, cycleLength } from './footage-renderer.ts'
import type { ProbeMediaFile } from './probe-media-file.ts'

const MIB = 1024 * 1024
// A range given in seconds rarely hits a frame exactly.
const FRAME_TOLERANCE = 1e-7

export interface FootageProxyBuilderOptions {
  readonly run: RunMediaTool
  readonly probe: ProbeMediaFile
  readonly directory?: string
  /** Memory allowed for one reversed chunk. */
  readonly memoryBytes?: number
  readonly maxCacheBytes?: number
}

export interface FootageSelection {
  /** Source seconds. */
  readonly start: number
  readonly end: number
  readonly signal?: AbortSignal
}

export interface FootageSource extends Pick<VideoProbe, 'frameRate' | 'width' | 'height'> {
  /** A copy to read the frames from, for a source that cannot be entered exactly at a frame. */
  readonly seekableCopy?: string
}

/** A proxy file that stays on disk until it is released. */
export interface FootageProxy extends FootageRecord {
  readonly location: string
  /** Whether an earlier build had made it. */
  readonly cached: boolean
  release(): void
}

type BuiltFootage = Omit<FootageProxy, 'release'>

interface Build {
  readonly cancellation: AbortController
  readonly result: Promise<BuiltFootage>
  readers: number
  settled: boolean
}

export function footageSuperseded(message = 'Подготовка футажа отменена.'): Error {
  return Object.assign(codedError('VIDEO_PINGPONG_SUPERSEDED', message), { name: 'AbortError' })
}

/**
 * Makes the files that play a range forward and backward in an endless loop, and keeps them for the next time. All who
 * ask for the same range share one build, which stops when nobody waits for it any longer.
 */
export function createFootageProxyBuilder({
  run,
  probe,
  directory = temporaryCache('lyr-studio-2-footage-v6'),
  memoryBytes = 256 * MIB,
  maxCacheBytes = 1024 * MIB,
}: FootageProxyBuilderOptions) {
  const builds = new Map<string, Build>()
  const pins = new Map<string, number>()
  let closed = false

  const isInUse = (key: string) => pins.has(key) || builds.has(key)
  const cache = createFootageCache({ directory, maxBytes: maxCacheBytes, isInUse })
  const renderFootage = createFootageRenderer({ run, probe, memoryBytes, maxFileBytes: maxCacheBytes })

  function assertWanted(signal?: AbortSignal): void {
    if (closed || signal?.aborted) throw footageSuperseded()
  }

  /** A changed file, range or frame rate names another proxy. */
  async function keyOf(source: string, { frameRate }: FootageSource, { start, end }: FootageSelection): Promise<string> {
    const { size, mtimeMs } = await lookAt(source)
    const identity = [FOOTAGE_VERSION, source, size, mtimeMs, start, end, frameRate]
    return createHash('sha256').update(JSON.stringify(identity)).digest('hex')
  }

  async function prepare(source: string, video: FootageSource, selection: FootageSelection): Promise<FootageProxy> {
    const { start, end, signal } = selection
    assertWanted(signal)
    const key = await keyOf(source, video, selection)
    assertWanted(signal)

    let build = builds.get(key)
    while (build?.cancellation.signal.aborted) {
      await build.result.catch(() => {})
      assertWanted(signal)
      build = builds.get(key)
    }
    build ??= startBuild(key, (cancelled) => buildProxy(key, source, video, start, end, cancelled))

    build.readers += 1
    try {
      const footage = await untilAborted(build.result, signal, footageSuperseded)
      assertWanted(signal)
      return lease(footage)
    } finally {
      build.readers -= 1
      if (build.readers === 0 && build.settled) builds.delete(key)
      else if (build.readers === 0) build.cancellation.abort(footageSuperseded())
    }
  }

  function startBuild(key: string, work: (signal: AbortSignal) => Promise<BuiltFootage>): Build {
    const cancellation = new AbortController()
    const result = work(cancellation.signal).catch((error: unknown) => {
      cancellation.signal.throwIfAborted()
      throw error
    })
    const build: Build = { cancellation, result, readers: 0, settled: false }
    const settle = () => {
      build.settled = true
      if (build.readers === 0) builds.delete(key)
    }
    result.then(settle, settle)
    builds.set(key, build)
    return build
  }

  async function buildProxy(
    key: string,
    source: string,
    video: FootageSource,
    requestedStart: number,
    requestedEnd: number,
    signal: AbortSignal,
  ): Promise<BuiltFootage> {
    await cache.trim()
    const stored = await findStored(key, requestedStart, requestedEnd, signal)
    if (stored) return { ...stored, location: cache.location(key), cached: true }

    const rate = videoFrameRate(video.frameRate)
    const step = rate.denominator / rate.numerator
    const firstFrame = Math.floor(requestedStart / step + FRAME_TOLERANCE)
    // Not bounded by the file's own frame count: frames that stand long are repeated at the proxy's even rate.
    const endFrame = Math.ceil(requestedEnd / step - FRAME_TOLERANCE)
    const range = {
      source: video.seekableCopy ?? source,
      rate,
      firstFrame,
      frames: Math.max(1, endFrame - firstFrame),
      width: video.width,
      height: video.height,
    }

    return cache.withWorkFolder(async (folder) => {
      const { path, forwardFrameCount } = await renderFootage(range, folder, signal)
      const cycleFrameCount = cycleLength(forwardFrameCount)
      const sourceStart = firstFrame * step
      const record: FootageRecord = {
        version: FOOTAGE_VERSION,
        key,
        bytes: (await stat(path)).size,
        duration: cycleFrameCount * step,
        frameRate: rate,
        forwardFrameCount,
        cycleFrameCount,
        requestedStart,
        requestedEnd,
        sourceStart,
        sourceEnd: requestedEnd,
        sourceLast: sourceStart + (forwardFrameCount - 1) * step,
      }
      await cache.publish(path, record, signal)
      return { ...record, location: cache.location(key), cached: false }
    })
  }

  /** A stored proxy is trusted only while its file still holds every frame. */
  async function findStored(key: string, start: number, end: number, signal: AbortSignal): Promise<FootageRecord | undefined> {
    const record = await cache.find(key)
    if (!record || record.requestedStart !== start || record.requestedEnd !== end) return undefined
    try {
      return (await countFrames(probe, cache.location(key), signal)) === record.cycleFrameCount ? record : undefined
    } catch (error) {
      if (error instanceof Error && error.name === 'AbortError') throw error
      return undefined
    }
  }

  function lease(footage: BuiltFootage): FootageProxy {
    const { key } = footage
    pins.set(key, (pins.get(key) ?? 0) + 1)
    let held = true
    return Object.freeze({
      ...footage,
      release() {
        if (!held) return
        held = false
        const others = (pins.get(key) ?? 1) - 1
        if (others > 0) pins.set(key, others)
        else pins.delete(key)
      },
    })
  }

  async function cancelAll(): Promise<void> {
    const ending = [...builds.values()]
    for (const { cancellation } of ending) cancellation.abort(footageSuperseded())
    await Promise.allSettled(ending.map(({ result }) => result))
  }

  async function dispose(): Promise<void> {
    closed = true
    await cancelAll()
    pins.clear()
  }

  return Object.freeze({
    prepare,
    has: async (...wanted: Parameters<typeof keyOf>) => (await cache.find(await keyOf(...wanted))) !== undefined,
    cancelAll,
    dispose,
    diagnostics: () => ({ jobs: builds.size, pinned: pins.size, closed }),
  })
}

export type FootageProxyBuilder = ReturnType<typeof createFootageProxyBuilder>
