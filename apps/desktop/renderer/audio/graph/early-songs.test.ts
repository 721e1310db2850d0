import { expect, test, vi } from 'vitest'
import { isRoadOrder, type RoadOrder, SONG_DELAY } from '#contracts/audio/sound-road.ts'
import type { PageSound } from '#platform/sound/page-sound.ts'
import type { EarlyDevice } from './early-roads.ts'
import { createEarlySongs } from './early-songs.ts'

class FakeNode {
  connect = (next: unknown) => next
  disconnect = () => undefined
}
vi.stubGlobal('AudioWorkletNode', FakeNode)

const hall: EarlyDevice = { output: { title: 'Hall', twin: 0 }, liveHeardAt: () => 0 }

/** A page whose songs are played elsewhere, as soon as that is asked for. */
async function openSongs() {
  const said: RoadOrder[] = []
  const place = { path: '/sound', mark: 'mark', lane: 1, claim: 2 }
  const lane = { place, begin() {}, close() {} }
  const openPort = async () => {
    const { port1, port2 } = new MessageChannel()
    port2.onmessage = ({ data }) => {
      if (!isRoadOrder(data)) return
      said.push(data)
      if (data.type === 'road-open') port2.postMessage({ type: 'road', road: data.road, plays: true })
    }
    ports.push(port2)
    return port1
  }
  const ports: MessagePort[] = []
  const songs = createEarlySongs({
    mixer: { audioWorklet: { addModule: async () => undefined } } as unknown as AudioContext,
    openSound: async () => ({ openLeavingLane: () => lane }) as unknown as PageSound,
    openPort,
  })
  songs.setDevices([hall])
  await vi.waitFor(() => expect(said.map(({ type }) => type)).toContain('road-open'))
  return { songs, said, ports }
}

test('a song goes on from its first moment after a pause, and by the live way when nobody plays it elsewhere', async () => {
  const { songs, said, ports } = await openSongs()
  const element = Object.assign(new EventTarget(), { paused: true })
  const told: boolean[] = []
  const road = songs.open(new FakeNode() as unknown as AudioNode, element as HTMLMediaElement).openRoad(hall)
  road.follow((plays) => {
    told.push(plays)
    road.setAudible(plays, 0)
  })
  road.set(1)
  await vi.waitFor(() => expect(told.at(-1)).toBe(true))
  element.paused = false
  element.dispatchEvent(new Event('playing'))
  const newest = () => said.findLast((order) => order.type === 'road-gain')
  // What was in store before is not heard any more.
  await vi.waitFor(() => expect(newest()).toMatchObject({ gain: 1, after: expect.closeTo(SONG_DELAY - 30, -1) }))
  road.setAudible(false, 0)
  await vi.waitFor(() => expect(newest()).toMatchObject({ gain: 0, after: 0 }))
  element.paused = true
  element.dispatchEvent(new Event('pause'))
  await vi.waitFor(() => expect(newest()).toMatchObject({ gain: 1 }))
  // Its last moment may still be on its way from a mixer that stood still.
  expect(newest()?.after).toBeGreaterThan(SONG_DELAY + 500)
  element.paused = false
  element.dispatchEvent(new Event('playing'))

  ports[0]?.close()
  // It is heard later there: a song that plays stays where it is when it could go back.
  await vi.waitFor(() => expect(told.slice(-2)).toEqual([false, false]), { timeout: 5000 })
  element.paused = true
  element.dispatchEvent(new Event('pause'))
  await vi.waitFor(() => expect(told.at(-1)).toBe(true))
  ports[1]?.close()
})

test('what is linked to a song goes its way and has gains of its own', async () => {
  const { songs, said, ports } = await openSongs()
  const element = Object.assign(new EventTarget(), { paused: true })
  const song = songs.open(new FakeNode() as unknown as AudioNode, element as HTMLMediaElement)
  function join(level: number) {
    const road = song.openRoad(hall)
    road.follow((plays) => road.setAudible(plays, 0))
    road.set(level)
    return road
  }
  const gains = () =>
    Object.values(Object.fromEntries(said.flatMap((one) => (one.type === 'road-gain' ? [[one.road, one.gain]] : []))))
  join(1)
  await vi.waitFor(() => expect(gains()).toEqual([1]))
  element.paused = false
  element.dispatchEvent(new Event('playing'))

  const link = join(0.5)
  await vi.waitFor(() => expect(gains()).toEqual([1, 0.5]))
  link.set(0)
  await vi.waitFor(() => expect(gains()).toEqual([1, 0]))
  link.close()
  await vi.waitFor(() => expect(said.filter(({ type }) => type === 'road-close')).toHaveLength(1))
  expect(gains()).toEqual([1, 0])
  ports[0]?.close()
})
