/*
 * Records a picture that flashes and a page that beeps, then measures in the finished file how far
 * flash and beep lie apart. Stills are published as shared GPU frames with their own time stamps,
 * go through an encoded media source, and end as packets in a file in memory. Reading that file
 * back gives the green of the top row as the sign of a flash and loud milliseconds as the sign of
 * a beep. One desk and one operator page serve the whole run, and one clock stamps both the frames
 * and the source.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createOutputMediaClock } from '#adapters/media/output-media-clock.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { createEncodedMediaSource, type EncodedMediaSourceOptions } from '#desktop/adapters/encoder/encoded-media-source.ts'
import type { EncodedComposition } from '#desktop/adapters/encoder/video-encoder-host.ts'
import { createGpuConsumptionAcks } from '#desktop/adapters/frame/gpu-consumption-acks.ts'
import { createSharedGpuFrameDistributor } from '#desktop/adapters/frame/shared-gpu-frame-distributor.ts'
import { loadOutputClock } from '#native/output-clock/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { type Colour, pngOf } from '#native/tests/pictures.ts'
import { loadVideoEncoder } from '#native/video-encoder/index.ts'
import type { StudioWindow } from '#platform/shell.ts'
import { createEncodedFile, readFrames } from './encoded-file.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'
import { SOUNDING_PAGE } from './sounding-page.ts'

const [WIDTH, HEIGHT] = [640, 360]
/**
 * The textures are 362 rows high, but the visible rectangle ends at 360. The extra rows are white
 * so that they would lighten the blue at the bottom if they got into the picture.
 */
const TAG_ROWS = 2
const profile = { width: WIDTH, height: HEIGHT, fps: 30, videoBitrateKbps: 2000 }
const clock = createOutputMediaClock({ loadOutputClock })
const view = loadOutputView()

let desk: FrameDesk
let operator: StudioWindow
beforeAll(async () => {
  desk = await openFrameDesk({ operator: SOUNDING_PAGE, encoder: 'built' })
  operator = await desk.open({ page: 'operator' })
})
afterAll(() => desk?.dispose())

const RED: Colour = [255, 0, 0, 255]
const BLUE: Colour = [0, 0, 255, 255]
const WHITE: Colour = [255, 255, 255, 255]

/** Red above, blue below, and under the picture the rows that nobody may see. */
const stillOf = (upper: Colour, lower: Colour) =>
  view.createStaticImageFrameProvider(
    pngOf(WIDTH, HEIGHT + TAG_ROWS, (_, y) => (y < HEIGHT / 2 ? upper : y < HEIGHT ? lower : WHITE)),
    WIDTH,
    HEIGHT + TAG_ROWS,
  )

/** Sixty frames a second, white for the first tenth of every second of the wall clock by their own time stamps. */
function playFlashes() {
  const { channels, textures } = desk.shell
  const frames = createSharedGpuFrameDistributor<FinalFrameMetadata>({
    sharedTexture: textures,
    waitForConsumption: createGpuConsumptionAcks({ channels }).wait,
  })
  const [picture, flash] = [stillOf(RED, BLUE), stillOf(WHITE, WHITE)]
  const visibleRect = { x: 0, y: 0, width: WIDTH, height: HEIGHT }
  const timer = setInterval(() => {
    const { tickUs: timestamp, wallUs } = clock()
    // At a wall clock of 5,050,000 µs the remainder is 50,000, so the flash is shown; at 5,100,000
    // it is 100,000 and the plain picture is back.
    const texture = view.acquireFrameProviderSharedTexture(wallUs % 1_000_000 < 100_000 ? flash : picture)
    // Without a texture this tick publishes nothing, and the next one tries again.
    if (!texture) return
    frames.publish(
      { ...texture, textureInfo: { ...texture.textureInfo, visibleRect, timestamp } },
      {
        kind: 'final-frame',
        sceneRevision: 1,
        token: '1',
        generation: texture.generation,
        timestamp,
        frameSize: { width: WIDTH, height: HEIGHT },
        visibleRect,
        materialId: null,
        overlayRevision: 0,
      },
    )
  }, 1000 / 60)
  return {
    attach: frames.attach,
    attachNative: (id, consume) => frames.attachNative(id, consume, { ordered: true }),
    stop() {
      // The timer goes first, so that no tick publishes into a distributor that is already
      // disposed.
      clearInterval(timer)
      frames.dispose()
    },
  } satisfies EncodedComposition & { stop(): void }
}

async function record(seconds: number, compositor: EncodedComposition, options: Partial<EncodedMediaSourceOptions> = {}) {
  const file = createEncodedFile(profile)
  const source = createEncodedMediaSource({
    ...desk.shell,
    destination: 'record',
    profile,
    compositor,
    onVideo: file.gate.pushVideo,
    onAudio: file.gate.pushAudio,
    onError: file.gate.abort,
    getRenderer: () => operator.page,
    clock,
    sampleClock: clock,
    ...options,
  })
  // The source starts before the file opens, because opening waits for the epoch of the gate and
  // the gate gets its packets from this source. The time to record is counted after that, so a
  // slow start does not shorten it.
  await source.start()
  await file.open()
  await sleep(seconds * 1000)
  await source.stop()
  await file.gate.close()
  return file.content()
}

/** Holds up everything else here, so nothing may be recorded meanwhile. */
const read = (file: Buffer) => readFrames(file, [1, HEIGHT / 4])
/**
 * One pixel wide and 90 high: each row stands for four lines of the picture.
 */
type Recording = ReturnType<typeof read>

/** When something begins that was not there before. */
const onsets = (moments: readonly { readonly time: number; readonly is: boolean }[]) =>
  moments.filter(({ is }, index) => is && moments[index - 1]?.is === false).map(({ time }) => time)

/** How far each flash is from its beep, in seconds. */
function distances({ frames, sound: { start, samples } }: Recording): readonly number[] {
  // Byte 1 is the green of the top row. It is 255 in white and 0 in red, while the red byte would
  // be 255 in both and tell nothing.
  const flashes = onsets(frames.map(({ time, pixels }) => ({ time, is: pixels[1]! > 128 })))
  // The tone crosses zero a thousand times a second: a millisecond of it tells whether it is there.
  const loudness = Array.from({ length: Math.floor(samples.length / 48) }, (_, ms) => ({
    time: start + ms / 1000,
    is: samples.subarray(ms * 48, ms * 48 + 48).some((value) => value > 0.5),
  }))
  const beeps = onsets(loudness)
  // Without a single beep the minimum is Infinity, which fails every tolerance instead of passing
  // unnoticed.
  return flashes.map((flash) => Math.min(...beeps.map((beep) => Math.abs(flash - beep))))
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

function expectEveryFrame({ frames }: Recording): void {
  const seconds = frames.at(-1)!.time - frames[0]!.time
  // Frames are counted as gaps: 121 frames over 4 seconds give 120 - 4 * 30 = 0. One missing frame
  // still passes, two do not.
  expect(Math.abs(frames.length - 1 - seconds * profile.fps)).toBeLessThan(1.5)
}

test.each([
  ['native code', 0.04],
  // It stamps pictures when they arrive, and a busy machine brings them late.
  ['a page', 0.4],
] as const)('flash and beep come together out of %s, and the picture is whole', async (road, tolerance) => {
  const { stop, attach, attachNative } = playFlashes()
  const { createVideoEncoder } = loadVideoEncoder()
  // For the page the source gets neither the native way to the frames nor an encoder; for native
  // code it gets both.
  const file = await (road === 'a page' ? record(4, { attach }) : record(4, { attach, attachNative }, { createVideoEncoder }))
  stop()
  const recording = read(file)
  // A flash that is already on in the first frame has no onset, so four seconds are asked for
  // three flashes and not four.
  expect(distances(recording).length).toBeGreaterThanOrEqual(3)
  expect(median(distances(recording))).toBeLessThan(tolerance)
  if (road === 'native code') expectEveryFrame(recording)

  // A frame between flashes, since a white one would hide which half is which.
  const dark = recording.frames.find(({ pixels }) => pixels[1]! < 64)!
  const colourOf = (row: number) => [...dark.pixels.subarray(row * 3, row * 3 + 3)].map((value) => Math.round(value / 255))
  expect([colourOf(0), colourOf(HEIGHT / 4 - 1)]).toEqual([
    [1, 0, 0],
    [0, 0, 1],
  ])
})

test('a studio that hangs for seconds goes on streaming and recording, and stays in step', async () => {
  const { stop, ...composition } = playFlashes()
  const { createVideoEncoder } = loadVideoEncoder()
  const outputs = (['stream', 'record'] as const).map((destination) =>
    record(7, composition, { destination, createVideoEncoder }),
  )
  // Lets both recordings get going before the hang.
  await sleep(2000)
  // Spins on purpose instead of sleeping: for three seconds no timer or callback of this thread
  // runs, the one that publishes the flashes included. The files must show no gap for it.
  for (const end = performance.now() + 3000; performance.now() < end;);
  // Reading blocks this thread too, so it waits until both recordings are finished.
  for (const recording of (await Promise.all(outputs)).map(read)) {
    expectEveryFrame(recording)
    expect(recording.sound.samples.length / 48_000).toBeGreaterThan(6.5)
    // Looks at the end of the recording, after the hang: one of the last two flashes has to lie
    // within 40 ms of a beep.
    expect(Math.min(...distances(recording).slice(-2))).toBeLessThan(0.04)
  }
  stop()
})
