/*
 * Checks in a real operator's page which video frames a consumer shows and that it answers for
 * each of them. A script puts the consumer and a small probe into the page; the test calls the
 * probe from outside, sends frames in plain colours and reads back the picture, the answers and
 * the outcome of each wait. The steps build on one another, as a frame sent too early is shown by
 * a later step.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { coloursOf } from './colours.ts'
import { openOperatorPage } from './operator-page.ts'

const SCRIPT = `
import { createFinalFrameConsumer } from './apps/desktop/renderer/frame/final-frame-consumer.ts'
const consumer = createFinalFrameConsumer({ window, frame: document.querySelector('#programFrame') })
const answers = []
addEventListener('message', ({ data }) => data.type === 'lyr2-gpu-frame-consumed' && answers.push([data.frameToken, data.ok]))
const send = (frameToken, colour, meta) => {
  const canvas = new OffscreenCanvas(64, 36)
  const context = canvas.getContext('2d')
  context.fillStyle = colour
  context.fillRect(0, 0, 64, 36)
  const frame = new VideoFrame(canvas, { timestamp: 0 })
  postMessage({ type: 'lyr2-final-frame', frame, frameToken, meta: { token: frameToken, ...meta } }, '*', [frame])
}
const shown = []
const present = (revision, materialId) => void consumer.present({ revision, materialId }).then((one) => shown.push([revision, one]))
globalThis.probe = { send, present, answers, shown, dispose: consumer.dispose }`

interface Probe {
  send(token: string, colour: string, meta: object): void
  present(revision: number, materialId: string): void
  dispose(): void
  readonly answers: readonly (readonly [token: string, ok: boolean])[]
  readonly shown: readonly (readonly [revision: number, shown: boolean])[]
}

let desk: Awaited<ReturnType<typeof openOperatorPage>>
beforeAll(async () => {
  desk = await openOperatorPage(SCRIPT)
  await desk.page.waitForFunction(() => 'probe' in globalThis)
})
afterAll(() => desk?.dispose())

test('a view shows the frames of the scene that it waits for, and gives every frame back once', async () => {
  const { page } = desk
  // Only data can cross into the page, so the name and the arguments travel and the function is
  // looked up there.
  const call = <Name extends 'send' | 'present' | 'dispose'>(name: Name, ...args: Parameters<Probe[Name]>) =>
    page.evaluate(([one, all]) => Reflect.apply((globalThis as never as { probe: Probe }).probe[one], null, all), [
      name,
      args,
    ] as const)
  const read = (name: 'answers' | 'shown') => page.evaluate((one) => (globalThis as never as { probe: Probe }).probe[one], name)
  const colour = () => coloursOf(page, '#programFrame', [[50, 50]])

  await call('present', 7, 'a')
  // The right material but revision 6, while 7 is awaited; the next frame has the right revision
  // but another material. White marks frames that must not be seen.
  await call('send', 'old', 'white', { sceneRevision: 6, materialId: 'a', generation: 1 })
  await call('send', 'other', 'white', { sceneRevision: 7, materialId: 'b', generation: 2 })
  await call('send', 'right', 'red', { sceneRevision: 7, materialId: 'a', generation: 3 })
  await expect.poll(colour).toEqual(['255,0,0'])
  // Nobody waits for revision 8 yet. Of its two frames for this view the later, blue one is kept,
  // and this one is given back.
  await call('send', 'replaced', 'white', { sceneRevision: 8, materialId: 'c', generation: 4 })
  await call('send', 'early', 'blue', { sceneRevision: 8, materialId: 'c', generation: 5 })
  await call('send', 'elsewhere', 'white', { sceneRevision: 8, materialId: 'c', generation: 6, consumerView: 'stream-program' })
  // Five of the six: the blue frame is still held for its scene.
  await expect.poll(() => read('answers')).toHaveLength(5)
  expect(await colour()).toEqual(['255,0,0'])

  await call('present', 8, 'c')
  await expect.poll(colour).toEqual(['0,0,255'])
  await call('present', 9, 'd')
  // No frame of revision 9 was sent, so dispose has to end that wait, with false.
  await call('dispose')
  await expect.poll(() => read('answers')).toHaveLength(6)
  // Six answers under six different tokens leave no room for one that was answered twice.
  expect(Object.fromEntries(await read('answers'))).toEqual(
    Object.fromEntries(['old', 'other', 'right', 'replaced', 'elsewhere', 'early'].map((token) => [token, true])),
  )
  expect(await read('shown')).toEqual([
    [7, true],
    [8, true],
    [9, false],
  ])
})
