import { codedError } from '#contracts/core/coded-error.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'

export const MAIN_OUTPUT_SIZES = Object.freeze({
  '1080p': Object.freeze({ width: 1920, height: 1080 }),
  '2160p': Object.freeze({ width: 3840, height: 2160 }),
} as const)

export type MainOutputResolution = keyof typeof MAIN_OUTPUT_SIZES
export type PictureSize = (typeof MAIN_OUTPUT_SIZES)[MainOutputResolution]

const isResolution = isOneOf(['1080p', '2160p'] as const)

/** A film whose pictures follow the size of the main output. */
export interface ResizedVideos {
  /** Takes the resizing back. */
  restore(): Promise<unknown>
}

export interface MainOutputResolutionOptions {
  readonly supported: boolean
  readonly initial: MainOutputResolution
  readonly store: (value: { readonly resolution: MainOutputResolution }) => Promise<unknown>
  readonly sessionToken: () => unknown
  /** Keeps scene refreshes away while the size changes. */
  readonly runPresentationUpdate: <Result>(update: () => Promise<Result>) => Promise<Result>
  /** Absent while there is no program picture. */
  readonly program: () => { resize(size: PictureSize, beforeCommit: () => Promise<unknown>): Promise<unknown> } | undefined
  /** Films on Preview and Program of the main direction. */
  readonly resizeVideos?: (size: PictureSize) => Promise<ResizedVideos>
  /** Larger pictures need more decoders; they are started while nobody watches. */
  readonly warmUp?: () => Promise<unknown>
  readonly onError: (error: unknown) => void
}

export function readMainOutputResolution(stored: unknown): MainOutputResolution {
  return ownField(stored, 'resolution') === '2160p' ? '2160p' : '1080p'
}

/** The size of the main output's picture. A change happens as a whole or not at all. */
export function createMainOutputResolution({
  supported,
  initial,
  store,
  sessionToken,
  runPresentationUpdate,
  program,
  resizeVideos = async () => ({ restore: async () => {} }),
  warmUp = async () => {},
  onError,
}: MainOutputResolutionOptions) {
  let current = initial
  /** The size that new pictures are made in; ahead of `current` during a change. */
  let renderSize: PictureSize = MAIN_OUTPUT_SIZES[initial]

  const state = () => ({ supported, active: current, selected: current })

  async function change(next: MainOutputResolution, compositor: NonNullable<ReturnType<typeof program>>): Promise<void> {
    const token = JSON.stringify(sessionToken())
    const assertSameProject = () => {
      if (JSON.stringify(sessionToken()) !== token) throw new Error('Проект сменился во время переключения разрешения.')
    }
    if (next === '2160p') await warmUp()
    const before = renderSize
    let videos: ResizedVideos | undefined
    let stored = false
    try {
      renderSize = MAIN_OUTPUT_SIZES[next]
      videos = await resizeVideos(renderSize)
      await compositor.resize(renderSize, async () => {
        assertSameProject()
        stored = true
        await store({ resolution: next })
        assertSameProject()
      })
      current = next
    } catch (error) {
      renderSize = before
      const steps = [videos?.restore, stored ? () => store({ resolution: current }) : undefined]
      const outcomes = await Promise.allSettled(steps.map(async (step) => step?.()))
      for (const outcome of outcomes) if (outcome.status === 'rejected') onError(outcome.reason)
      throw error
    }
  }

  async function set(resolution: unknown) {
    const compositor = program()
    if (!compositor || !isResolution(resolution))
      throw codedError('OUTPUT_RESOLUTION_INVALID', 'Недопустимое разрешение Основного выхода.')
    return runPresentationUpdate(async () => {
      if (resolution !== current) await change(resolution, compositor)
      return state()
    })
  }

  return Object.freeze({ state, set, renderSize: () => renderSize })
}

export type MainOutputResolutionService = ReturnType<typeof createMainOutputResolution>
