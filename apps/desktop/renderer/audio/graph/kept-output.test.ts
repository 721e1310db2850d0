import { expect, test, vi } from 'vitest'
import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import type { DeviceOutput } from './device-output.ts'
import { createKeptOutput, type AudioOutputStatus } from './kept-output.ts'

const routeTo = (deviceId: string, enabled = true) => ({ enabled, deviceId }) as AudioDestination

/** Devices that are there, of which some refuse. */
function openKept({ hasStandIn = (wasHeard: boolean) => !wasHeard } = {}) {
  const [present, refusing] = [new Set(['default', 'hall', 'phones']), new Set<string>()]
  let playing: string | undefined
  let status: AudioOutputStatus | undefined
  const kept = createKeptOutput({
    open: () => ({ close: () => (playing = undefined), deviceId: () => playing }) as DeviceOutput,
    play(_, { enabled, deviceId }) {
      if (enabled && (!present.has(deviceId) || refusing.has(deviceId))) throw new Error(`${deviceId} refuses`)
      playing = enabled ? deviceId : undefined
    },
    hasStandIn,
    tell: (next) => (status = next),
  })
  async function look(): Promise<void> {
    kept.look()(new Set(present))
    await kept.tryAgain()
  }
  return { kept, present, refusing, look, now: () => [playing, status?.status] }
}

test('what is wished on a device is heard there whenever it can be, and elsewhere only before it was', async () => {
  const { kept, present, refusing, look, now } = openKept()
  present.delete('hall')
  kept.follow(routeTo('hall'))
  await look()
  expect(now()).toEqual(['default', 'fallback'])
  present.add('hall')
  refusing.add('hall')
  await look()
  expect(now()).toEqual(['default', 'fallback'])
  refusing.clear()
  await look()
  expect(now()).toEqual(['hall', 'ready'])
  present.delete('hall')
  await look()
  expect(now()).toEqual([undefined, 'unavailable'])
  present.add('hall')
  refusing.add('hall')
  await look()
  expect(now()).toEqual([undefined, 'error'])
  refusing.clear()
  await kept.tryAgain()
  expect(now()).toEqual(['hall', 'ready'])
})

test('an output whose device is missing can be switched off and on again, and still waits for it', async () => {
  const { kept, present, look, now } = openKept()
  present.delete('hall')
  kept.follow(routeTo('hall'))
  await look()
  await kept.choose(routeTo('hall', false))
  expect(now()).toEqual([undefined, 'disabled'])
  await kept.choose(routeTo('hall'))
  expect(now()).toEqual(['default', 'fallback'])
  present.delete('phones')
  await expect(kept.choose(routeTo('phones'))).rejects.toThrow('phones refuses')
  present.add('hall')
  await look()
  expect(now()).toEqual(['hall', 'ready'])
})

test('a choice that is refused changes nothing and is not made up for', async () => {
  const { kept, refusing, look, now } = openKept()
  await kept.choose(routeTo('hall'))
  refusing.add('phones')
  await expect(kept.choose(routeTo('phones'))).rejects.toThrow('phones refuses')
  refusing.clear()
  await look()
  expect(now()).toEqual(['hall', 'ready'])
})

test('a list of devices that is older than the choice closes nothing', async () => {
  const { kept, now } = openKept()
  await kept.choose(routeTo('hall'))
  const hearOldList = kept.look()
  await kept.choose(routeTo('phones'))
  hearOldList(new Set(['default', 'hall']))
  await vi.waitFor(() => expect(now()).toEqual(['phones', 'ready']))
})
