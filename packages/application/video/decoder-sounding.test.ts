/*
 * Checks which sound is heard of a film: the one from its decoder or the file loop that the page
 * plays. openSounds replaces both outlets with maps and runs the source owner on played decoders,
 * so the tests read the maps after each step. The last cases check that no loop is prepared where
 * the page could not stand in for the decoder.
 */
import { expect, test, vi } from 'vitest'
import type { DecoderSounds, FilmLoopState } from '#ports/video/decoder-process.ts'
import { createNativeVideoSourceOwner } from './native-video-source-owner.ts'
import { createPlayedDecoders, playedRequest } from './played-decoders.ts'

const settings = { pauseOnHide: true }
const repeated = playedRequest({ loop: true, hasAudio: true, settings })

/** Tells what is heard of every film: its decoder's own sound, or the loop that the page plays. */
function openSounds({ makeLoop = async () => {} }: { readonly makeLoop?: () => Promise<void> } = {}) {
  const decoders = createPlayedDecoders()
  const own = new Map<string, boolean>()
  const loops = new Map<string, FilmLoopState>()
  const audio: DecoderSounds = {
    prepare: async ({ sourceId }) => own.set(sourceId, false),
    set: async ({ sourceId, enabled }) => own.set(sourceId, enabled),
    release: async (sourceId) => own.delete(sourceId),
    fileLoop: {
      prepare: makeLoop,
      set: async (state) => loops.set(state.sourceId, state),
      release: async (sourceId) => loops.delete(sourceId),
    },
  }
  const onLoopAudioError = vi.fn()
  const owner = createNativeVideoSourceOwner({ frames: decoders.frames, workerPool: decoders.pool(), audio, onLoopAudioError })
  // A loop counts as heard when it is both active and playing; a state that is merely stored does
  // not.
  const heard = (id: string) => ({ own: own.get(id), loop: Boolean(loops.get(id)?.active && loops.get(id)?.playing) })
  const take = (sourceId: string) => owner.activate([{ sourceId, surface: 'program', playing: true, settings }])
  return { owner, heard, take, loops, onLoopAudioError }
}

test('a film that repeats as a whole is heard from the page, and from its decoder once the page has lost it', async () => {
  const { owner, heard, take, onLoopAudioError } = openSounds()
  const { sourceId } = await owner.prepare(repeated)
  await take(sourceId)
  expect(heard(sourceId)).toEqual({ own: false, loop: true })
  await owner.control(sourceId, { settings: { ...settings, loop: false } })
  expect(heard(sourceId)).toEqual({ own: true, loop: false })
  await owner.control(sourceId, { settings: { ...settings, loop: true } })
  expect(heard(sourceId)).toEqual({ own: false, loop: true })

  await owner.recoverLoopAudio(sourceId, new Error('lost'))
  // The second report of the same loss changes nothing, so the callback fires once.
  await owner.recoverLoopAudio(sourceId, new Error('lost'))
  expect(heard(sourceId)).toEqual({ own: true, loop: false })
  expect(onLoopAudioError).toHaveBeenCalledOnce()
})

test('a take does not wait for a loop that is still being made', async () => {
  let finish = () => {}
  // The preparation of the loop hangs until finish is called, which becomes its resolve.
  const { owner, heard, take } = openSounds({ makeLoop: () => new Promise((resolve) => (finish = resolve)) })
  const { sourceId } = await owner.prepare(repeated)
  await take(sourceId)
  // Until the loop exists the decoder's own sound fills in, so the take is not silent.
  expect(heard(sourceId)).toEqual({ own: true, loop: false })
  finish()
  // The change follows finish without another call to the owner, hence the polling.
  await vi.waitFor(() => expect(heard(sourceId)).toEqual({ own: false, loop: true }))
})

test('the loop of a film goes on from the old decoder to the new one', async () => {
  const { owner, heard, take, loops } = openSounds()
  // The second request forces a new decoder for the same film, so both sources exist before either
  // is taken.
  const [old, next] = [await owner.prepare(repeated), await owner.prepare({ ...repeated, surface: 'program', forceNew: true })]
  await take(old.sourceId)
  await take(next.sourceId)
  // The new loop names the source that it takes over from, while the old loop falls silent.
  expect(loops.get(next.sourceId)?.handoverSourceId).toBe(old.sourceId)
  expect([heard(old.sourceId).loop, heard(next.sourceId).loop]).toEqual([false, true])
})

test.each([
  ['a part of it repeats', { trimEnd: 5 }],
  ['it goes forth and back', { settings: { ...settings, pingPong: true } }],
  ['nobody hears it in its composition', { settings: { ...settings, compositionGainDb: -90 } }],
])('a film sounds as its decoder plays it when %s', async (_, change) => {
  // Counts the loops that are asked for: there are none in these three cases, although the request
  // still says loop.
  const makeLoop = vi.fn(async () => {})
  const { owner } = openSounds({ makeLoop })
  await owner.prepare({ ...repeated, ...change })
  expect(makeLoop).not.toHaveBeenCalled()
})
