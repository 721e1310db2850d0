import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { FILE_SILENCE } from '#contracts/material/file-silence.ts'
import {
  createNativeVideoSourceOwner,
  type NativeVideoSourceOwnerOptions,
  type VideoFailureContext,
} from './native-video-source-owner.ts'
import { createPlayedDecoders, playedRequest } from './played-decoders.ts'

type DeskOptions = Parameters<typeof createPlayedDecoders>[0] &
  Pick<Partial<NativeVideoSourceOwnerOptions>, 'audio' | 'maxSources' | 'maxBytes' | 'assertReadable'>

function desk({ audio, maxSources = 14, maxBytes = 2 ** 30, assertReadable = async () => {}, ...options }: DeskOptions = {}) {
  const decoders = createPlayedDecoders(options)
  const reports: VideoFailureContext[] = []
  const owner = createNativeVideoSourceOwner({
    frames: decoders.frames,
    workerPool: decoders.pool(),
    audio,
    maxSources,
    maxBytes,
    assertReadable,
    onError: (_, context) => void reports.push(context),
  })
  return { owner, reports, decoders: decoders.all }
}

test('in a take the decoder of Preview itself goes on air and plays on', async () => {
  const { owner, decoders } = desk()
  const settings = { pauseOnHide: true }
  const preview = await owner.prepare(playedRequest({ keepWarm: true }))
  await owner.activate([{ sourceId: preview.sourceId, surface: 'preview', playing: true, settings }])
  decoders[0]?.orders.splice(0)

  const program = await owner.prepare(playedRequest({ surface: 'program', forceNew: true, reuseSourceId: preview.sourceId }))
  expect(program.sourceId).toBe(preview.sourceId)
  const taken = owner.activate([{ sourceId: program.sourceId, surface: 'program', playing: true, settings }])
  // A pause of Preview that comes too late leaves the program alone.
  await Promise.all([taken, owner.control(preview.sourceId, { playing: false })])
  await preview.resourceLease.release()
  expect(decoders).toHaveLength(1)
  expect(decoders[0]?.orders).toEqual([expect.objectContaining({ values: { pause: false } })])

  // What has been on air ends with its last reader, and its process waits for the next film.
  await program.resourceLease.release()
  await vi.waitFor(() => expect(owner.diagnostics()).toMatchObject({ sources: 0, allocated: 0, workerPool: { ready: 1 } }))
  await owner.prepare(playedRequest({ location: '/other.mp4' }))
  expect(decoders).toHaveLength(1)
})

test('a film that a transition takes off the program moves until that has ended', async () => {
  const { owner, decoders } = desk()
  const { sourceId } = await owner.prepare(playedRequest({ surface: 'program' }))
  const picture = owner.retainForComposition(sourceId)
  await owner.activate([{ sourceId, surface: 'program', playing: true }])
  decoders[0]?.orders.splice(0)
  const pause = expect.objectContaining({ values: { pause: true } })
  // The stream's Preview is drawn by a page, which holds the film as well.
  owner.retainForPreview(sourceId)
  // Its clock has told by the second time that it still plays.
  for (const playing of [false, true]) await owner.activate([{ sourceId, surface: 'preview', playing }])
  expect(decoders[0]?.orders).not.toContainEqual(pause)
  void picture.release()
  await vi.waitFor(() => expect(decoders[0]?.orders).toContainEqual(pause))
})

test('a composition that is taken again on air plays the films anew that had come to their end', async () => {
  const { owner, decoders } = desk()
  const layer = playedRequest({ surface: 'program', compositionKey: 'window', resetPosition: true, playing: true })
  const take = async () => {
    const { sourceId } = await owner.prepare(layer)
    await owner.activate([{ sourceId, surface: 'program', playing: true }])
  }
  await take()
  decoders[0]?.say({ type: 'clock', state: { ready: true, paused: true, eofReached: true, 'time-pos': 10 } })
  decoders[0]?.orders.splice(0)
  await take()
  expect(decoders).toHaveLength(1)
  expect(decoders[0]?.orders[0]).toMatchObject({ type: 'seek', position: 0 })
  expect(decoders[0]?.orders.at(-1)).toMatchObject({ values: { pause: false } })
})

test('a film goes on while its window in a composition on air gets another size', async () => {
  const { owner, decoders } = desk()
  const layer = playedRequest({ surface: 'program', compositionKey: 'window', playing: true })
  const { sourceId } = await owner.prepare({ ...layer, renderBounds: { width: 960, height: 540 } })
  await owner.activate([{ sourceId, surface: 'program', playing: true }])
  decoders[0]?.orders.splice(0)
  expect(await owner.prepare(layer)).toMatchObject({ sourceId, width: 1920, height: 1080 })
  expect(decoders[0]?.orders).toMatchObject([{ type: 'resize' }])
})

test('one film more than there is room for is refused in words, and harms no other', async () => {
  const { owner } = desk({ maxSources: 3 })
  const film = (name: string) => owner.prepare(playedRequest({ materialId: name, location: name, keepWarm: true }))
  const [one, two, idle] = [await film('one'), await film('two'), await film('idle')]
  await idle.resourceLease.release()
  const three = await film('three')
  expect(owner.has(idle.sourceId)).toBe(false)
  await expect(film('four')).rejects.toMatchObject({
    code: 'NATIVE_VIDEO_MEMORY_BUDGET',
    message: 'Для следующего видеодекодера недостаточно выделенного бюджета памяти.',
  })
  expect([one, two, three].map(({ sourceId }) => owner.has(sourceId))).toEqual([true, true, true])
  await three.resourceLease.release()
  await expect(film('four')).resolves.toBeDefined()
})

test('films that only wait make room where the main output gets another size', async () => {
  const { owner } = desk({ maxBytes: 150_000_000 })
  const { sourceId } = await owner.prepare(playedRequest())
  const idle = await owner.prewarm(playedRequest({ materialId: 'idle', keepWarm: true }))
  await owner.resizeMainSources([sourceId], { width: 1280, height: 720 })
  expect([owner.has(sourceId), owner.has(idle.sourceId)]).toEqual([true, false])
})

test('a decoder that dies on air is reported once, and the next take gets another one', async () => {
  const { owner, reports, decoders } = desk()
  const first = await owner.prepare(playedRequest({ surface: 'program' }))
  await owner.activate([{ sourceId: first.sourceId, surface: 'program', playing: true }])
  decoders[0]?.end(null)
  await vi.waitFor(() => expect(owner.diagnostics()).toMatchObject({ sources: 0, allocated: 0 }))
  expect(reports).toEqual([{ sourceId: first.sourceId, materialId: 'film', surface: 'program' }])
  await first.resourceLease.release()

  const second = await owner.prepare(playedRequest({ surface: 'program' }))
  expect(second.sourceId).not.toBe(first.sourceId)
  expect(reports).toHaveLength(1)
})

test('a film that can not be opened leaves no sound in the mix', async () => {
  const sounds = new Set<string>()
  const audio = {
    prepare: async ({ sourceId }: { readonly sourceId: string }) => sounds.add(sourceId),
    set: async () => {},
    release: async (sourceId: string) => sounds.delete(sourceId),
  }
  let isBroken = false
  const { owner } = desk({ audio, refuses: ({ type }) => isBroken && type === 'start' })
  const film = await owner.prepare(playedRequest({ hasAudio: true }))
  expect([...sounds]).toEqual([film.sourceId])
  await film.resourceLease.release()
  await vi.waitFor(() => expect(owner.diagnostics()).toMatchObject({ sources: 0, workerPool: { ready: 1 } }))
  isBroken = true
  await expect(owner.prepare(playedRequest({ hasAudio: true }))).rejects.toThrow('REFUSED')
  expect([...sounds]).toEqual([])
})

async function takeFilms(options: DeskOptions = {}) {
  const heard = new Set<string>()
  const audio = {
    prepare: async () => {},
    async set({ sourceId, enabled }: { readonly sourceId: string; readonly enabled: boolean }) {
      if (enabled) heard.add(sourceId)
      else heard.delete(sourceId)
    },
    release: async (sourceId: string) => void heard.delete(sourceId),
  }
  const { owner, ...rest } = desk({ ...options, audio })
  const film = (name: string) => owner.prepare(playedRequest({ materialId: name, location: name, hasAudio: true }))
  const [old, next] = [await film('old'), await film('next')]
  for (const { sourceId } of [old, next]) await owner.activate([{ sourceId, surface: 'program', playing: true }])
  return { ...rest, owner, heard, old, next }
}

test('a film is heard until the next one is, and the take does not wait for that', async () => {
  const { owner, reports, decoders, heard, old, next } = await takeFilms()
  await old.resourceLease.release()
  expect([...heard]).toEqual([old.sourceId, next.sourceId])
  expect(decoders[0]?.orders.at(-1)).toMatchObject({ values: { pause: false } })
  await vi.waitFor(() => expect([...heard]).toEqual([next.sourceId]))
  await vi.waitFor(() => expect(owner.diagnostics().sources).toBe(1))
  expect(reports).toEqual([])
})

test('a film is heard also while the next one still waits for the song that it begins with', async () => {
  const { owner, heard, next } = await takeFilms()
  const last = await owner.prepare(playedRequest({ materialId: 'last', location: 'last', hasAudio: true }))
  await owner.activate([{ sourceId: last.sourceId, surface: 'program', playing: false, beginsIn: 200 }])
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect([...heard]).toContain(next.sourceId)
  await vi.waitFor(() => expect([...heard]).toEqual([last.sourceId]))
})

test('a film that does not stop after a take is heard no more, and somebody hears of it', async () => {
  const { reports, heard, next } = await takeFilms({
    refuses: (order) => order.type === 'properties' && order.values['pause'] === true,
  })
  await vi.waitFor(() => expect(reports).toHaveLength(1))
  expect([...heard]).toEqual([next.sourceId])
})

test('a switch of scenes that fails leaves every film as it was', async () => {
  let isStubborn = false
  const { owner, decoders } = desk({
    refuses: (order) => isStubborn && order.type === 'properties' && order.values['pause'] === false,
  })
  const old = await owner.prepare(playedRequest({ materialId: 'old', surface: 'program' }))
  const next = await owner.prepare(playedRequest({ materialId: 'next', location: '/next.mp4' }))
  await owner.activate([{ sourceId: old.sourceId, surface: 'program', playing: true }])
  decoders[0]?.orders.splice(0)
  isStubborn = true
  const take = owner.activate([{ sourceId: next.sourceId, surface: 'program', playing: true }])
  await expect(take).rejects.toThrow()
  const wasStopped = decoders[0]?.orders.some((order) => order.type === 'properties' && order.values['pause'] === true)
  expect(wasStopped).toBe(false)
  expect(owner.diagnostics().activeSources).toBe(1)
})

test('a seek in a film whose share has fallen silent holds up no scene, and fails in words', async () => {
  let fallSilent: (error: Error) => void = () => {}
  let isHeard = true
  const assertReadable = () => (isHeard ? Promise.resolve() : new Promise<void>((_, reject) => (fallSilent = reject)))
  const { owner, decoders, reports } = desk({ assertReadable })
  const film = await owner.prepare(playedRequest())
  const other = await owner.prepare(playedRequest({ materialId: 'other', location: '/other.mp4' }))
  await owner.activate([{ sourceId: film.sourceId, surface: 'preview', playing: true }])
  isHeard = false
  const seeking = owner.control(film.sourceId, { position: 3 })
  await owner.activate([{ sourceId: other.sourceId, surface: 'program', playing: true }])
  await film.resourceLease.release()
  fallSilent(codedError(FILE_SILENCE, 'Диск или сетевая папка не отвечает.'))
  await expect(seeking).rejects.toMatchObject({ code: FILE_SILENCE })
  expect(decoders[0]?.orders.map(({ type }) => type)).not.toContain('seek')
  // It was let go, and has not failed.
  await vi.waitFor(() => expect(owner.diagnostics().sources).toBe(1))
  expect(reports).toEqual([])
})

test('a take leaves a film behind whose share falls silent in the middle of a seek', async () => {
  const set = vi.fn(async () => {})
  const { owner, decoders } = desk({
    audio: { prepare: async () => {}, set, release: async () => {} },
    ignores: ({ type }) => type === 'seek',
  })
  const film = await owner.prepare(playedRequest({ surface: 'program', hasAudio: true }))
  const other = await owner.prepare(playedRequest({ materialId: 'other', location: '/other.mp4' }))
  await owner.activate([{ sourceId: film.sourceId, surface: 'program', playing: true }])
  const seeking = owner.control(film.sourceId, { position: 3 })
  const pausing = owner.control(film.sourceId, { playing: false })
  await vi.waitFor(() => expect(decoders[0]?.orders.at(-1)?.type).toBe('seek'))
  await owner.activate([
    { sourceId: other.sourceId, surface: 'program', playing: true },
    { sourceId: film.sourceId, surface: 'preview', playing: false },
  ])
  expect(set).toHaveBeenLastCalledWith(expect.objectContaining({ sourceId: film.sourceId, enabled: false }))
  decoders[0]?.end(null)
  await Promise.allSettled([seeking, pausing])
})
