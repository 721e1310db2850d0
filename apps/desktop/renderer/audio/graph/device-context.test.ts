import { expect, test } from 'vitest'
import { runOn } from './device-context.ts'

test('whoever waits for a graph goes on as soon as its way to the device breaks', async () => {
  const context = Object.assign(new EventTarget(), { state: 'suspended', resume: () => new Promise(() => undefined) })
  const running = runOn(context as unknown as AudioContext)
  context.dispatchEvent(new Event('error'))
  await expect(running).resolves.toBeUndefined()
}, 9000)
