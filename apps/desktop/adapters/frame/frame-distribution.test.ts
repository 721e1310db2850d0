/*
 * Puts the distributor together with the real acknowledgements, between a faked texture import and
 * faked pages. Each picture is a number: `prepare` counts it as held, `send` notes which page got
 * it, and `answer` passes replies to the captured channel listener, which settles the waiting
 * deliveries. `publish` and `answer` each end by moving the faked clock on by a millisecond, so
 * that settled promises take effect before a test looks at the results.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ImportedTexture, Page, Sender, SharedTextures } from '#platform/shell.ts'
import type { FrameMetadata } from './frame-distribution.ts'
import { createGpuConsumptionAcks } from './gpu-consumption-acks.ts'
import { createSharedGpuFrameDistributor, type SharedGpuFrameDistributorOptions } from './shared-gpu-frame-distributor.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

interface Numbered extends FrameMetadata {
  readonly number: number
}

/** A distributor between a producer that counts its pictures and pages that answer when they are told to. */
function setUp(options: Partial<SharedGpuFrameDistributorOptions> = {}) {
  /** How often each picture has yet to be given back. */
  const held = new Map<number, number>()
  const got: string[] = []
  const deliveries: { readonly page: Page; readonly deliveryId: string }[] = []
  const errors = vi.fn()
  const recovered = vi.fn()
  // Does nothing until `createGpuConsumptionAcks` subscribes, which happens while it is being
  // created; from then on this is its own listener.
  let acknowledge: (sender: Sender, answer: unknown) => void = () => {}
  const { wait } = createGpuConsumptionAcks({
    channels: { on: (_channel, listener) => ((acknowledge = listener), () => {}) },
    onRecovered: recovered,
  })
  const sharedTexture: SharedTextures = {
    import: (_info, allReleased): ImportedTexture => ({ release: allReleased }),
    // Resolves at once, since being sent is not being handled: the delivery stays open until its
    // id is acknowledged.
    async send(_texture, page, metadata) {
      const { number, gpuDeliveryId: deliveryId } = metadata as Numbered & { readonly gpuDeliveryId: string }
      got.push(`${page.id}:${number}`)
      deliveries.push({ page, deliveryId })
    },
  }
  const distributor = createSharedGpuFrameDistributor<Numbered>({
    sharedTexture,
    waitForConsumption: wait,
    deferNativeImport: true,
    onError: errors,
    ...options,
  })

  function prepare(number: number) {
    held.set(number, 1)
    const release = () => void held.set(number, (held.get(number) ?? 0) - 1)
    const codedSize = { width: 2, height: 2 }
    const textureInfo = { pixelFormat: 'bgra', codedSize, handle: { provider: 'p', slot: 0, content: number } } as const
    return distributor.prepare({ textureInfo, release }, { kind: 'final-frame', number })
  }
  return {
    distributor,
    prepare,
    got,
    errors,
    recovered,
    async publish(...numbers: readonly number[]) {
      // All numbers are committed before any promise can settle, so a consumer busy with an
      // earlier picture meets them as a pile-up.
      for (const number of numbers) prepare(number)?.commit()
      await vi.advanceTimersByTimeAsync(1)
    },
    /** The pages handle what they have, all but the frozen one. */
    async answer(frozen?: Page) {
      // Empties the list before the loop, so that a delivery put back for the frozen page waits
      // for the next call.
      for (const delivery of deliveries.splice(0)) {
        const { page, deliveryId } = delivery
        // A page can't answer for another one.
        if (frozen) acknowledge({ page: frozen, mainFrame: true }, { deliveryId: page === frozen ? '' : deliveryId })
        if (page === frozen) deliveries.push(delivery)
        else acknowledge({ page, mainFrame: true }, { deliveryId, ok: true })
      }
      await vi.advanceTimersByTimeAsync(1)
    },
    // Lists whatever isn't exactly 0, so a picture released twice (-1) shows up just like one
    // never released.
    notGivenBack: () => [...held].flatMap(([number, count]) => (count === 0 ? [] : [number])),
  }
}

const page = (id: number) => ({ id }) as Page

test('a frozen page is given up after five seconds and comes back by itself, while the others miss nothing', async () => {
  const { distributor, publish, answer, notGivenBack, got, errors, recovered } = setUp()
  const frozen = page(2)
  for (const one of [page(1), frozen, page(3)]) distributor.attach(`view-${one.id}`, one)
  await publish(1)
  for (let number = 2; number <= 9; number++) {
    await answer(frozen)
    await publish(number)
  }
  const seenBy = (id: number) => got.filter((one) => one.startsWith(`${id}:`))
  expect([1, 2, 3].map((id) => seenBy(id).length)).toEqual([9, 1, 9])
  await answer(frozen)
  // Picture 1 is held for the frozen page and 9 as the current one; 2 to 8 went back once pages 1
  // and 3 had answered.
  expect(notGivenBack()).toEqual([1, 9])

  // Picture 1 was sent about 18 ms ago, so 5000 more pass its time limit. The other pages have
  // answered everything, which leaves a single failure.
  await vi.advanceTimersByTimeAsync(5000)
  const failure = { operation: 'deliver', consumerId: 'view-2', sequence: 1 }
  expect(errors.mock.calls).toMatchObject([[{ code: 'GPU_FRAME_CONSUMPTION_TIMEOUT' }, failure]])
  expect(notGivenBack()).toEqual([9])
  expect(distributor.diagnostics()).toMatchObject({ failedConsumers: ['view-2'], inFlight: 0 })

  // It thaws and answers for its old frame, so that its owner binds it again.
  await answer()
  expect(recovered).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ number: 1 }))
  distributor.attach('view-2', frozen)
  expect(seenBy(2)).toEqual(['2:1', '2:9'])
  await answer()
  distributor.dispose()
  expect(notGivenBack()).toEqual([])
})

// Pictures 2 to 5 arrive while 1 is still being handled. Unordered, only the newest, 5, is kept;
// ordered, the queue keeps 4 and 5, and 2 and 3 count as skipped.
test.each([
  { ordered: false, seen: [1, 5], orderedSkipped: 0 },
  { ordered: true, seen: [1, 4, 5], orderedSkipped: 2 },
])('a consumer that is busy meanwhile gets $seen (ordered: $ordered)', async ({ ordered, seen, orderedSkipped }) => {
  const { distributor, publish, notGivenBack } = setUp()
  const numbers: number[] = []
  let finish = () => {}
  const consume = ({ metadata }: { readonly metadata: Numbered }) => {
    numbers.push(metadata.number)
    return new Promise<void>((resolve) => (finish = resolve))
  }
  distributor.attachNative('encoder', consume, { ordered })
  await publish(1)
  await publish(2, 3, 4, 5)
  // Settling one picture brings the next call of `consume`, which replaces `finish`. It therefore
  // takes one round for each picture seen until nothing is in flight.
  for (const _ of seen) {
    finish()
    await vi.advanceTimersByTimeAsync(1)
  }
  expect(numbers).toEqual(seen)
  expect(distributor.diagnostics()).toMatchObject({ orderedSkipped, inFlight: 0 })
  distributor.dispose()
  expect(notGivenBack()).toEqual([])
  expect(distributor.publish({ textureInfo: {} as never, release: finish }, { kind: 'final-frame', number: 6 })).toBe(false)
})

test('a staged frame is shown to nobody before its commit, and never after a reset', async () => {
  const { distributor, prepare, publish, answer, notGivenBack, got } = setUp({ maxImportedFrames: 1 })
  distributor.attach('view', page(1))
  const [first, second] = [prepare(1), prepare(2)]
  expect(got).toEqual([])
  expect([first?.commit(), first?.commit()]).toEqual([true, false])
  distributor.reset()
  expect(second?.commit()).toBe(false)
  // The reset gave back the staged picture 2, but 1 stays held because its page hasn't answered
  // for it yet.
  expect(notGivenBack()).toEqual([1])

  // Only one picture may be on its way to pages: the next one waits until the first page has let go.
  distributor.attach('other', page(2))
  await publish(3)
  expect(got).toEqual(['1:1'])
  await answer()
  expect(got).toEqual(['1:1', '1:3', '2:3'])
})
