import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'

interface CardState {
  /** Luma and the two differences of colour, 0 to 255. */
  readonly colour?: readonly [y: number, u: number, v: number]
  /** Whether a signal comes. */
  readonly signal?: boolean
  /** Whether it is there at all. */
  readonly plugged?: boolean
}

/**
 * Reads one card whose signal the test decides: a plain picture and a tone. The picture is small, because the browser hands
 * each one to whoever drives the page, too: on a busy machine a test would wait minutes for its answers behind large ones.
 */
const READER = `
const { readFileSync } = require('node:fs')
const [width, height] = [160, 90]
const begun = performance.now()
let received = 0
let heard = 0
const state = () => JSON.parse(readFileSync(__filename + '.json', 'utf8'))
exports.list = () => state().plugged ? [{ id: 'decklink:7', name: 'DeckLink Mini Recorder', embeddedAudio: true }] : []
exports.start = () => { heard = (performance.now() - begun) * 48 }
exports.stop = () => {}
exports.read = (id, wantVideo, wantAudio) => {
  const now = performance.now() - begun
  const { colour, signal } = state()
  const signalFields = { mode: '90p30', noSignal: !signal, repairEnabled: false, repairedFrames: 0 }
  if (!signal) return { received, ...signalFields }
  const due = Math.floor(now / 33)
  const isNew = due !== received
  received = due
  const [y, u, v] = colour
  const data = Buffer.alloc(width * height * 2, y)
  data.fill(u, width * height, width * height * 1.5).fill(v, width * height * 1.5)
  const video = wantVideo && isNew ? { data, width, height, timestamp: now * 1000, duration: 33333, rec601: false } : null
  const frames = Math.floor(now * 48 - heard)
  if (!wantAudio || frames < 480) return { received, video, ...signalFields }
  const samples = new Int16Array(frames * 2)
  for (let at = 0; at < frames; at++) samples.fill(9000 * Math.sin(((heard + at) * 440 * 2 * Math.PI) / 48000), at * 2, at * 2 + 2)
  const packet = { data: new Uint8Array(samples.buffer), frames, timestamp: heard / 0.048 }
  heard += frames
  return { received, video, audio: [packet], ...signalFields }
}
`

/** A DeckLink card for a studio that is started with `LYR_DECKLINK_INPUT` set to this path. */
export async function playCard(folder: string) {
  const path = join(folder, 'played-card.cjs')
  let state: CardState = { colour: [235, 128, 128], signal: true, plugged: true }
  async function set(change: CardState): Promise<void> {
    state = { ...state, ...change }
    await writeFile(`${path}.json`, JSON.stringify(state))
  }
  await writeFile(path, READER)
  await set({})
  return { path, set }
}
