import { expect, test } from 'vitest'
import { createVolumeCommands } from './volume-commands.ts'

/** Commands that answer when the test says so, and frames that come when it says so. */
function open() {
  const sent: number[] = []
  const failures: unknown[] = []
  const answers: { readonly resolve: () => void; readonly reject: (error: unknown) => void }[] = []
  let frame: (() => void) | undefined
  const volumes = createVolumeCommands({
    window: { requestAnimationFrame: (callback) => ((frame = () => callback(0)), 1), cancelAnimationFrame: () => undefined },
    send(_, volume) {
      sent.push(volume)
      return new Promise<void>((resolve, reject) => answers.push({ resolve, reject }))
    },
    onSettled: () => undefined,
    onFailure: (_, error) => failures.push(error),
  })
  const draw = () => {
    const due = frame
    frame = undefined
    due?.()
  }
  const settle = async (failure?: unknown) => {
    const answer = answers.shift()
    if (failure) answer?.reject(failure)
    else answer?.resolve()
    await new Promise(setImmediate)
  }
  return { volumes, sent, failures, draw, settle }
}

test('a quick hand sends its first value, and after each answer only the latest', async () => {
  const { volumes, sent, draw, settle } = open()
  for (const volume of [90, 80, 70]) {
    volumes.set('film', volume)
    draw()
  }
  expect(sent).toEqual([90])
  await settle()
  draw()
  expect(sent).toEqual([90, 70])
  await settle()
  draw()
  expect(sent).toEqual([90, 70])
})

test('after a failure nothing of the movement is sent any more', async () => {
  const { volumes, sent, failures, draw, settle } = open()
  volumes.set('film', 90)
  draw()
  volumes.set('film', 20)
  await settle('refused')
  draw()
  expect([sent, failures, volumes.pending('film')]).toEqual([[90], ['refused'], undefined])
})
