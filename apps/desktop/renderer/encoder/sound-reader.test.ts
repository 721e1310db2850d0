import { expect, test } from 'vitest'
import { readTap } from './sound-reader.ts'

const pcm = (frame: number) => ({ type: 'pcm', frame, frames: 960, packet: new Uint8Array(7680) })

test('a tap is asked for several packets at once, and whatever came before its end or failure is read', async () => {
  for (const last of [{ type: 'end' }, { type: 'error', code: 'OUTPUT_PCM_QUEUE_FULL' }]) {
    const { port1, port2 } = new MessageChannel()
    const asked: unknown[] = []
    port2.onmessage = ({ data }) => {
      if (asked.push(data) === 1) for (const reply of [pcm(0), pcm(960), last]) port2.postMessage(reply)
    }
    const reader = readTap(port1)
    expect([(await reader.read())?.frame, (await reader.read())?.frame]).toEqual([0, 960])
    if ('code' in last) await expect(reader.read()).rejects.toThrow(last.code)
    else expect(await reader.read()).toBeUndefined()
    expect(asked[0]).toEqual({ type: 'pull', packets: 8, used: [] })
    await reader.cancel()
    port2.close()
  }
})

test('the tap gets the memory of its packets back, but not of those that were handed on', async () => {
  const { port1, port2 } = new MessageChannel()
  const asked: { readonly used: readonly ArrayBuffer[] }[] = []
  port2.onmessage = ({ data }) => {
    asked.push(data)
    port2.postMessage(pcm(960 * asked.length))
  }
  const reader = readTap(port1)
  await reader.read()
  const second = await reader.read()
  structuredClone(second, { transfer: [second?.packet.buffer as ArrayBuffer] })
  await reader.read()
  expect(asked.map(({ used }) => used.map(({ byteLength }) => byteLength))).toEqual([[], [7680], []])
  await reader.cancel()
  port2.close()
})
