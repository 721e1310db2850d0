import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { ProgramRequest } from '#contracts/scene/program-compositor.ts'
import type { StreamStageRecord } from '#contracts/stream/stream-views.ts'
import type { Page } from '#platform/shell.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import type { ConsumeFrame, NativeFrame, PageConsumerOptions } from '../frame/frame-distribution.ts'
import { createStreamComposition } from './stream-composition.ts'
import { createStreamViewBindings } from './stream-view-bindings.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Somebody whose frames are encoded: the test lets them come. */
function createSource(name: string) {
  const consumers = new Set<ConsumeFrame<FinalFrameMetadata>>()
  const views = new Set<PageConsumerOptions<FinalFrameMetadata>>()
  return {
    attach(_id: string, _target: Page, options: PageConsumerOptions<FinalFrameMetadata> = {}) {
      views.add(options)
      return () => void views.delete(options)
    },
    /** What a frame says of itself where it is looked at. */
    seenAs: (metadata: Partial<FinalFrameMetadata>) =>
      [...views].map(({ projectMetadata }) => projectMetadata?.(metadata as FinalFrameMetadata)),
    attachNative(_id: string, consume: ConsumeFrame<FinalFrameMetadata>) {
      consumers.add(consume)
      return () => void consumers.delete(consume)
    },
    consumers: () => consumers.size,
    show(overlayRevision = 0): void {
      const frame = { textureInfo: { name }, metadata: { overlayRevision } } as unknown as NativeFrame<FinalFrameMetadata>
      for (const consume of [...consumers]) consume(frame)
    },
  }
}

function createPage(name: string) {
  let lose = () => {}
  const source = createSource(name)
  const page = {
    start: async () => {},
    lost: new Promise<void>((resolve) => (lose = resolve)),
    prepare: vi.fn(async ({ materialId }: ProgramRequest) => {
      if (materialId === 'broken') throw new Error('no picture')
      return { token: name, materialId }
    }),
    commit: async () => ({ token: name, result: undefined }),
    stageCommit: async () => ({
      done: Promise.resolve(),
      assertReady() {},
      commit: () => ({ token: name, result: undefined }),
      finalize: async () => {},
      rollback: async () => {},
    }),
    paintOverlays: async () => true,
    setFrameRate() {},
    dispose: vi.fn(async () => {}),
  }
  return { ...source, lose, page: { ...page, ...source } as unknown as PageCompositor }
}

const MIRROR: StreamStageRecord = {
  mode: 'mirror',
  mixId: null,
  materialId: null,
  presentation: null,
  revision: 2,
  transition: null,
}

/** The Live stage over a main program, with an encoder that writes down whose frames it gets. */
async function openLive() {
  const program = createSource('program')
  const pages: ReturnType<typeof createPage>[] = []
  const rates: number[] = []
  const encoded: string[] = []
  let overlays = { revision: 1, sessionGeneration: 1, slots: [] as (OverlayLayer | null)[] }
  const live = createStreamComposition({
    createCompositor() {
      const made = createPage(`page ${pages.length + 1}`)
      pages.push(made)
      return made.page
    },
    getOverlays: () => overlays,
    getProgram: () => program,
    onEncodingRate: (rate) => rates.push(rate),
  })
  await live.ready()
  const encode: ConsumeFrame<FinalFrameMetadata> = ({ textureInfo, metadata }) =>
    void encoded.push(`${(textureInfo as unknown as { name: string }).name} ${metadata.frameSequence}`)
  return {
    live,
    program,
    pages,
    rates,
    encoded,
    encode,
    async overlay(isVisible: boolean) {
      const slots = isVisible ? [{ visible: true, transitionDuration: 0.5 } as OverlayLayer] : []
      overlays = { ...overlays, revision: overlays.revision + 1, slots }
      await live.paintOverlays()
    },
  }
}

test('a mirror is encoded from the program itself; an overlay of the stream comes in and fades out without a gap', async () => {
  const { live, program, pages, encoded, encode, overlay } = await openLive()
  live.attachNative('record-encoder', encode, { fps: 30 })
  program.show()
  expect(pages).toHaveLength(0)

  await overlay(true)
  const [page] = pages
  program.show()
  // It shows the program already, but not yet the overlay.
  page?.show(1)
  page?.show(2)
  expect(program.consumers()).toBe(0)
  page?.show(2)

  await overlay(false)
  page?.show(3)
  await vi.advanceTimersByTimeAsync(499)
  program.show()
  page?.show(3)
  await vi.advanceTimersByTimeAsync(1)
  program.show()
  page?.show(3)
  expect(encoded).toEqual(
    ['program', 'program', 'page 1', 'page 1', 'page 1', 'page 1', 'program'].map((name, index) => `${name} ${index + 1}`),
  )
})

test('a recording that begins under an overlay gets its pictures although the overlay could not be painted at first', async () => {
  const { live, pages, encode, overlay } = await openLive()
  await overlay(true)
  live.attachNative('record-encoder', encode)
  const paint = vi.fn(async () => true).mockRejectedValueOnce(new Error('late'))
  Object.assign(pages[0]?.page ?? {}, { paintOverlays: paint })
  await vi.advanceTimersByTimeAsync(1000)
  expect(paint).toHaveBeenCalledTimes(2)
})

test('a program that is repeated is seen as its own frames, and a resting page is drawn anew before it is seen again', async () => {
  const { live, program, pages, overlay } = await openLive()
  live.attach('operator', {} as Page, { projectMetadata: (metadata) => ({ ...metadata, consumerView: 'live' }) })
  const frame = { sceneRevision: 40, materialId: 'film', generation: 900 }
  const named = { sceneRevision: 1, materialId: 'stream-mirror', consumerView: 'live' }
  expect(program.seenAs(frame)).toEqual([{ ...named, generation: 1 }])

  for (const drawings of [1, 2]) {
    await overlay(true)
    expect([program.seenAs(frame), pages[0]?.seenAs({})]).toMatchObject([[], [named]])
    expect(pages[0]?.page.prepare).toHaveBeenCalledTimes(drawings)
    await overlay(false)
    await vi.advanceTimersByTimeAsync(500)
    expect([program.seenAs(frame), pages[0]?.seenAs({})]).toMatchObject([[named], []])
  }
})

test('a page that nobody needs any more is closed while the recording goes on, and comes back with the next look', async () => {
  const { live, pages, encode } = await openLive()
  live.attachNative('record-encoder', encode)
  const looks = () => live.attach('operator', {} as Page)
  looks()()
  await vi.advanceTimersByTimeAsync(10_000)
  const leave = looks()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(pages.map(({ page }) => vi.mocked(page.dispose).mock.calls.length)).toEqual([0])
  leave()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(pages.map(({ page }) => vi.mocked(page.dispose).mock.calls.length)).toEqual([1])
  looks()()
  expect(pages).toHaveLength(2)
  // A change that nobody sees must not keep it open.
  await live.commit({ ...MIRROR, revision: 3 })
  await vi.advanceTimersByTimeAsync(30_000)
  expect(pages.map(({ page }) => vi.mocked(page.dispose).mock.calls.length)).toEqual([1, 1])
})

test.each([25, 60])('the stage is painted 60 times a second while an encoder wants %i pictures', async (own) => {
  const { live, rates, encode } = await openLive()
  const ends = [30, own].map((fps) => live.attachNative(`${fps}`, encode, { fps }))
  ends[1]?.()
  ends[0]?.()
  expect(rates).toEqual([60, 30])
})

test('a page that is lost on air is replaced, and the encoder goes on with the new one', async () => {
  const { live, pages, encoded, encode } = await openLive()
  live.attachNative('stream-encoder', encode)
  await live.commit({ ...MIRROR, mode: 'custom', materialId: 'm', presentation: { kind: 'image' } })
  pages[0]?.show()
  pages[0]?.lose()
  await vi.advanceTimersByTimeAsync(0)
  pages[0]?.show()
  pages[1]?.show()
  expect(encoded).toEqual(['page 1 1', 'page 2 2'])
})

test('a page that is lost as soon as it has drawn is followed by one that draws, too', async () => {
  const { live, pages, overlay } = await openLive()
  await overlay(true)
  live.attach('operator', {} as Page)
  const [lost] = pages
  const staged = await lost!.page.stageCommit({} as never)
  const finalize = () => new Promise((resolve) => (lost!.lose(), setTimeout(resolve, 100)))
  Object.assign(lost!.page, { stageCommit: async () => ({ ...staged, finalize }) })
  await vi.advanceTimersByTimeAsync(100)
  expect(pages[1]?.page.prepare).toHaveBeenCalledOnce()
})

test('a page that could not draw at first stays when the next take is on air with it', async () => {
  const { live, pages, overlay } = await openLive()
  await overlay(true)
  live.attach('operator', {} as Page)
  vi.mocked(pages[0]!.page.prepare).mockRejectedValueOnce(new Error('late'))
  await vi.advanceTimersByTimeAsync(500)
  await live.commit({ ...MIRROR, mode: 'custom', materialId: 'm', presentation: { kind: 'image' } })
  await vi.advanceTimersByTimeAsync(1000)
  expect(pages).toHaveLength(1)
})

test('a recording that begins while a take is on its way gets its pictures at once', async () => {
  const { live, pages, encoded, encode, overlay } = await openLive()
  await overlay(true)
  await live.ready()
  await live.stage({ ...MIRROR, mode: 'custom', materialId: 'm', presentation: { kind: 'image' } })
  live.attachNative('record-encoder', encode)
  await vi.advanceTimersByTimeAsync(0)
  pages[0]?.show(2)
  expect(encoded).toEqual(['page 1 1'])
})

test('an overlay that comes while a take is on its way is painted again until it is there', async () => {
  const { live, pages, encode, overlay } = await openLive()
  live.attachNative('record-encoder', encode)
  const take = await live.stage({ ...MIRROR, mode: 'custom', materialId: 'm', presentation: { kind: 'image' } })
  const paint = vi.fn().mockRejectedValue(new Error('late'))
  Object.assign(pages[0]?.page ?? {}, { paintOverlays: paint })
  const coming = overlay(true).catch(() => undefined)
  take.commit()
  await take.finalize()
  await coming
  paint.mockReset().mockResolvedValue(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(paint).toHaveBeenCalled()
})

test('a picture that can not be made changes nothing, and the next attempt begins afresh', async () => {
  const { live, program, pages, encoded, encode } = await openLive()
  live.attachNative('stream-encoder', encode)
  const before = live.frameReference()
  const own = { ...MIRROR, mode: 'custom', materialId: 'm', presentation: { kind: 'image' } } as const
  await expect(live.stage({ ...own, materialId: 'broken' })).rejects.toThrow('no picture')
  program.show()
  expect([live.frameReference(), encoded]).toEqual([before, ['program 1']])
  await live.commit(own)
  pages[1]?.show()
  expect(encoded.at(-1)).toBe('page 2 2')
  expect(live.frameReference()).toMatchObject({ materialId: 'm', revision: 2 })
})

test('a stage that a busy machine could not draw in time is drawn again for whoever looks at it', async () => {
  const attached: number[] = []
  let pages = 0
  const stage = createStreamComposition({
    createCompositor() {
      const number = ++pages
      const late = { prepare: () => Promise.reject(new Error('late')) }
      return Object.assign(createPage('').page, number === 1 && late, {
        attach() {
          attached.push(number)
          return () => {}
        },
      })
    },
  })
  const views = createStreamViewBindings({ preview: stage, live: stage })
  await views.connect({} as Page)
  await vi.advanceTimersByTimeAsync(1000)
  expect(attached).toEqual([2, 2])
})

test('what is staged when the studio closes is taken back, and nothing can be staged any more', async () => {
  const { live, pages } = await openLive()
  const own = { ...MIRROR, mode: 'custom', materialId: 'm', presentation: { kind: 'image' } } as const
  const staged = await live.stage(own)
  await live.dispose()
  expect(() => staged.commit()).toThrow('STREAM_COMPOSITION_CANCELLED')
  expect(pages[0]?.page.dispose).toHaveBeenCalled()
  await expect(live.stage(own)).rejects.toThrow('STREAM_COMPOSITION_DISPOSED')
})
