import { expect, test, vi } from 'vitest'
import type { VideoEvent } from '#contracts/video/video-event.ts'
import type { VideoSettingsPatch } from '#contracts/video/video-settings-patch.ts'
import type { DecoderSound } from '#ports/video/decoder-process.ts'
import { createPlayedProject } from '../image/played-images.ts'
import { createNativeVideoSourceOwner } from './native-video-source-owner.ts'
import { createPlayedDecoders } from './played-decoders.ts'
import { playedFilms as files } from './played-films.ts'
import { createVideoMaterialService } from './video-material-service.ts'

const inComposition = (presentation: object) =>
  ({ kind: 'composition', layers: [{ id: 'layer', materialId: 'film', presentation }] }) as never

async function openFilm(location = '/film.mp4', refresh: () => Promise<unknown> = async () => {}) {
  const decoders = createPlayedDecoders()
  const events: VideoEvent[] = []
  const hear = vi.fn(async (_sound: DecoderSound) => {})
  const owner = createNativeVideoSourceOwner({
    frames: decoders.frames,
    workerPool: decoders.pool(),
    audio: { prepare: async () => {}, set: hear, release: async () => {} },
    onClock: (clock) => service.observeNativeClock(clock),
    onError: (error, context) => service.observeNativeFailure(error, context),
  })
  let letGo = () => {}
  /** Plays the scene of Program: shows the film there, anew when asked. */
  async function show(surface: 'preview' | 'program' = 'program'): Promise<void> {
    const source = await service.resolveSceneSource('film', { surface: 'program', sourceSurface: surface })
    const plan = service.prepareSceneActivation({ program: source!.presentation as never })
    await plan.activate()
    plan.commit(() => {})
    // What a scene shows is sent to pages as it is.
    await service.commitScene(
      structuredClone({ type: 'scene.surface.refreshed.v1', surface: 'program', presentation: source!.presentation } as never),
    )
    letGo()
    letGo = () => void source!.resourceLease?.release()
  }
  const refreshed = vi.fn(async () => show())
  const project = createPlayedProject()
  const service = createVideoMaterialService({
    source: files,
    projectCoordinator: project,
    idFactory: () => (project.snapshot()?.workspace.materials.length ? 'film 2' : 'film'),
    nativeSources: owner,
    onMaterialChanged: () => refresh(),
    onSurfaceChanged: refreshed,
    preparePageFile: async (path) => path.replace('.mov', '.webm'),
  })
  service.subscribe((event) => void events.push(event))
  await service.importMaterial({ location, catalogScope: 'studio' })
  const program = () => events.flatMap((event) => (event.type === 'video.position.changed.v1' ? [event.state] : [])).at(-1)
  return { service, project, decoders: decoders.all, events, show, refreshed, program, hear }
}

test('a film that goes forth and back is saved and shown by its own time', async () => {
  const { service, show, program } = await openFilm()
  await service.updateSettings({ materialId: 'film', patch: { pingPong: true, trimStart: 2, trimEnd: 4 } })
  await show('preview')
  await service.seek({ materialId: 'film', surface: 'program', positionSeconds: 3, purpose: 'playback' })
  expect(program()).toMatchObject({ position: 1, sourcePosition: 3 })
  expect(service.snapshotPositions()['film']).toMatchObject({ program: { position: 3, direction: 'forward' } })
})

test.each([
  ['/stick/film.mov', '/stick/film.webm', '/stick/film.webm'],
  // The save has copied it beside the project: its old place may be gone the next minute.
  ['/stick/film.mp4', '/stick/film.mp4', '/show/film.mp4'],
])(
  'of the film that frames a composition, %s, pages get what they can play, also after a save',
  async (location, before, after) => {
    const { service, project } = await openFilm(location)
    const compositionLayer = { role: 'frame', key: 'frame', playing: true, gainDb: -90 } as never
    const given = async () => {
      const source = await service.resolveSceneSource('film', { surface: 'program', compositionLayer })
      const { searchParams } = new URL(source?.presentation.url ?? '')
      return () => service.getLocation('film', searchParams.get('variant') ?? undefined)
    }
    const locate = await given()
    expect(locate()).toBe(before)
    const place = location.replace('stick', 'show')
    project.updateActive(({ workspace }) => void (workspace.materials[0]!.source.lastKnownPath = place))
    await project.save('/show')
    expect([locate(), (await given())()]).toEqual([after, after])

    await service.updateSettings({ materialId: 'film', patch: { pingPong: true } })
    expect((await given())()).toBe('/there-and-back.mp4')
  },
)

test('a film whose decoder falls is not said to play, and goes on from there when asked to', async () => {
  const { service, show, decoders, refreshed, program, events } = await openFilm()
  await show('preview')
  const state = { ready: true, paused: false, seekPending: false, 'time-pos': 4, 'estimated-vf-fps': 25, eofReached: false }
  decoders[0]?.say({ type: 'clock', state })
  expect(program()).toMatchObject({ position: 4, playing: true })
  decoders[0]?.end(null)
  // Whoever plays its sound apart follows pauses, but no clock.
  expect(events.at(-1)).toMatchObject({ type: 'video.playback.changed.v1', state: { position: 4, playing: false } })
  expect(events.filter(({ type }) => type === 'video.runtime.failed.v1')).toHaveLength(1)

  await service.playback({ materialId: 'film', surface: 'program', action: 'play' })
  expect(refreshed).toHaveBeenCalledOnce()
  expect(decoders[1]?.orders).toContainEqual(expect.objectContaining({ type: 'start', position: 4 }))
})

test.each(['decoder', 'saved project'])('a film at its end, as its %s tells, is played from its beginning', async (witness) => {
  const { service, show, decoders, events, project } = await openFilm()
  await service.updateSettings({ materialId: 'film', patch: { trimStart: 2 } })
  await show('preview')
  if (witness === 'decoder') {
    const state = { ready: true, paused: true, seekPending: false, 'time-pos': 10, 'estimated-vf-fps': 25, eofReached: true }
    decoders[0]?.say({ type: 'clock', state })
  } else {
    const saved = structuredClone(project.snapshot()!)
    saved.workspace.materials[0]!.positions = { preview: 9.98, program: 9.98 }
    saved.workspace.scene.programMaterialId = 'film'
    project.activateNew(saved)
    await service.synchronizeProject(saved)
  }
  const { presentation } = (await service.resolveSceneSource('film', { surface: 'preview', sourceSurface: 'program' }))!
  expect(presentation).toMatchObject({ ended: true, playing: false })
  await service.commitScene({ type: 'scene.preview.changed.v1', presentation } as never)
  const taken = await service.resolveSceneSource('film', { surface: 'program', sourceSurface: 'preview' })
  expect(taken?.presentation).toMatchObject({ position: 2, playing: true, ended: false })
  await service.playback({ materialId: 'film', surface: 'program', action: 'play' })
  expect(events.at(-1)).toMatchObject({ state: { position: 2, playing: true } })
})

test('the opening of a project, and every other film of it, waits for no footage that has to be made first', async () => {
  const { service, project, events } = await openFilm()
  await service.updateSettings({ materialId: 'film', patch: { pingPong: true } })
  await service.importMaterial({ location: '/other.mp4', catalogScope: 'studio' })
  const saved = structuredClone(project.snapshot()!)
  saved.workspace.scene.programMaterialId = 'film'
  const ready = () => events.flatMap((event) => (event.type === 'video.ready.v1' ? [event.material.id] : []))
  const { preparePingPong, hasPingPong } = files
  let finish = () => {}
  const made = new Promise<void>((resolve) => (finish = resolve))
  files.hasPingPong = async () => false
  files.preparePingPong = async (...wanted) => made.then(() => preparePingPong(...wanted))
  try {
    events.length = 0
    project.activateNew(saved)
    await service.synchronizeProject(saved)
    await vi.waitFor(() => expect(ready()).toEqual(['film 2']))
    finish()
    await vi.waitFor(() => expect(ready()).toEqual(['film 2', 'film']))
  } finally {
    Object.assign(files, { preparePingPong, hasPingPong })
  }
})

test('a film that was just changed on Preview is taken as it is by then', async () => {
  let taken: unknown
  const { service, decoders } = await openFilm('/film.mp4', async () => (taken = await resolve('program')))
  const change = (patch: VideoSettingsPatch) => service.updateSettings({ materialId: 'film', patch })
  const resolve = async (surface: 'preview' | 'program') =>
    (await service.resolveSceneSource('film', { surface, sourceSurface: 'preview' }))!.presentation
  const choose = async () =>
    service.commitScene({ type: 'scene.preview.changed.v1', presentation: await resolve('preview') } as never)
  await choose()
  // It stands behind its new end: Preview will need another decoder, too.
  decoders[0]?.say({ type: 'clock', state: { ready: true, paused: true, seekPending: false, 'time-pos': 8 } })
  await change({ trimEnd: 5 })
  expect(taken).toMatchObject({ settings: { trimEnd: 5 } })

  await change({ pingPong: true })
  await choose()
  const { preparePingPong } = files
  files.preparePingPong = () => new Promise(() => {})
  void change({ trimEnd: 3 })
  files.preparePingPong = preparePingPong
  const [shown, program] = [await resolve('preview'), await resolve('program')]
  expect(program).toMatchObject({ duration: 9.92, nativeSourceId: shown['nativeSourceId'] })
  const revision = new URL(program.url ?? '').searchParams.get('revision')
  expect(service.getLocation('film', 'pingpong', revision)).toBe('/there-and-back.mp4')
})

test.each([
  [{ pingPong: true }, { position: 0, duration: 3.92 }],
  [{ loop: true }, { position: 2, duration: 10 }],
])('with %j a film whose range is being chosen is taken, and chosen again, at its beginning', async (repeating, beginning) => {
  const { service } = await openFilm()
  const choose = async () => {
    const { presentation } = (await service.resolveSceneSource('film', { surface: 'preview' }))!
    await service.commitScene({ type: 'scene.preview.changed.v1', presentation } as never)
    return presentation
  }
  await service.updateSettings({ materialId: 'film', patch: { ...repeating, trimStart: 2, trimEnd: 4 } })
  await choose()
  await service.seek({ materialId: 'film', surface: 'preview', positionSeconds: 4, purpose: 'trim-preview' })
  const taken = await service.resolveSceneSource('film', { surface: 'program', sourceSurface: 'preview' })
  expect(taken?.presentation).toMatchObject(beginning)
  await service.commitScene({ type: 'scene.preview.changed.v1', presentation: { kind: 'image' } } as never)
  expect(await choose()).toMatchObject({ ...beginning, trimPreview: false })
})

test.each(['by itself', 'in a composition'])(
  'a film on air %s goes on with its decoder when its range is changed',
  async (way) => {
    const refresh = async () => (decoders.length > 0 && way === 'by itself' ? show() : undefined)
    const { service, decoders, show } = await openFilm('/film.mp4', refresh)
    await service.updateSettings({ materialId: 'film', patch: { loop: true, pauseOnHide: false } })
    const compositionLayer = { role: 'background', key: 'layer', playing: true } as never
    const layer = async () => (await service.resolveSceneSource('film', { surface: 'program', compositionLayer }))!.presentation
    if (way === 'by itself') await show()
    else {
      const plan = service.prepareSceneActivation({ program: inComposition(await layer()) })
      await plan.activate()
      plan.commit(() => {})
    }
    const state = { ready: true, paused: false, seekPending: false, 'time-pos': 4, 'estimated-vf-fps': 25, eofReached: false }
    decoders[0]?.say({ type: 'clock', state })
    await service.updateSettings({ materialId: 'film', patch: { trimEnd: 6 } })
    const order = { values: expect.objectContaining({ 'ab-loop-b': 6 }), range: { trimStart: 0, trimEnd: 6 } }
    expect(decoders[0]?.orders).toContainEqual(expect.objectContaining(order))
    if (way !== 'by itself') await layer()
    expect(decoders).toHaveLength(1)
    if (way !== 'by itself') return
    // One that lies behind its new end begins again.
    await service.updateSettings({ materialId: 'film', patch: { trimStart: 1, trimEnd: 3 } })
    expect(decoders[1]?.orders).toContainEqual(expect.objectContaining({ type: 'start', position: 1, trimEnd: 3 }))
    // Although it may play on while it is hidden, nobody wants it as it was.
    await vi.waitFor(() => expect(decoders[0]?.orders.at(-1)?.type).toBe('park'))
  },
)

test('a film on air keeps its decoder when its end is moved, also if another scene shows it anew first', async () => {
  const { service, decoders, show } = await openFilm('/film.mp4', async () => {
    await service.prepareSceneActivation({ preview: null }).activate()
    await show()
  })
  await show()
  await service.updateSettings({ materialId: 'film', patch: { trimEnd: 6 } })
  expect(decoders).toHaveLength(1)
})

test('a film whose beginning is cut off goes on behind that, whatever its former decoder still tells', async () => {
  const { service, decoders, show } = await openFilm('/film.mp4', async () => {
    decoders[0]?.say({ type: 'clock', state: { ready: true, paused: true, seekPending: false, 'time-pos': 1 } })
    await show()
  })
  await show('preview')
  await service.updateSettings({ materialId: 'film', patch: { trimStart: 4 } })
  expect(decoders[1]?.orders).toContainEqual(expect.objectContaining({ type: 'start', position: 4 }))
})

test('of buttons pressed while a film still jumps the last one counts', async () => {
  const { service, show, decoders, events } = await openFilm()
  await show('preview')
  const press = (action: 'next' | 'pause' | 'restart' | 'play') =>
    service.playback({ materialId: 'film', surface: 'program', action })
  const pauses = () => decoders[0]?.orders.flatMap((order) => (order.type === 'properties' ? [order.values['pause']] : []))
  for (const [move, last, isPlaying] of [
    ['next', 'pause', false],
    ['restart', 'play', true],
  ] as const) {
    await Promise.all([press(move), press(last)])
    expect(pauses()?.at(-1)).toBe(!isPlaying)
    expect(events.at(-1)).toMatchObject({ state: { playing: isPlaying } })
  }
})

test('a film on air is as loud as its fader says, from its take on and whatever changes then', async () => {
  const { service, hear } = await openFilm()
  const change = (patch: VideoSettingsPatch) => service.updateSettings({ materialId: 'film', patch })
  const source = await service.resolveSceneSource('film', { surface: 'program', sourceSurface: 'preview' })
  await change({ volume: 20 })
  const take = service.prepareSceneActivation({ program: source!.presentation as never })
  await take.activate()
  await change({ volume: 25 })
  take.commit(() => {})
  await change({ volume: 30 })
  await change({ trimEnd: 5 })
  await service.prepareSceneActivation({ preview: null }).activate()
  expect([...new Set(hear.mock.calls.map(([{ settings }]) => settings['volume']))]).toEqual([20, 25, 30])
})

test('a film within a composition is muted also while a camera of that is away', async () => {
  const { service, hear } = await openFilm('/film.mp4', () => Promise.reject(new Error('away')))
  const compositionLayer = { role: 'window', key: 'layer', playing: true } as never
  const layer = (await service.resolveSceneSource('film', { surface: 'program', compositionLayer }))!.presentation
  const plan = service.prepareSceneActivation({ program: inComposition(layer) })
  await plan.activate()
  plan.commit(() => {})
  await service.updateSettings({ materialId: 'film', patch: { muted: true } })
  expect(hear.mock.lastCall).toMatchObject([{ settings: { muted: true, compositionGainDb: 0 } }])
})

test('a film that begins with a song waits until that is heard, also after its end, and plays on while their composition is changed', async () => {
  const { service, decoders } = await openFilm()
  const compositionLayer = { role: 'window', key: 'layer', playing: true } as never
  const song = { kind: 'audio', playing: true, audioSourceToken: 'song' }
  const isPaused = () => decoders[0]?.orders.findLast((order) => order.type === 'properties' && 'pause' in order.values)
  for (const [sourceSurface, pause] of [
    ['preview', true],
    ['program', false],
    ['preview', true],
  ] as const) {
    const film = await service.resolveSceneSource('film', { surface: 'program', sourceSurface, compositionLayer })
    const layers = [film!.presentation, song].map((presentation) => ({ presentation }))
    const plan = service.prepareSceneActivation({ program: { kind: 'composition', layers } as never })
    await plan.activate()
    plan.commit(() => {})
    // What comes next is put on Preview at once.
    await service.prepareSceneActivation({ preview: null }).activate()
    expect(isPaused()).toMatchObject({ values: { pause } })
    await vi.waitFor(() => expect(isPaused()).toMatchObject({ values: { pause: false } }))
    // By the last take it is over.
    const eofReached = sourceSurface === 'program'
    decoders[0]?.say({ type: 'clock', state: { ready: true, paused: false, 'time-pos': 9, eofReached } })
  }
  expect(decoders).toHaveLength(1)
})

test('a film that begins with a song begins also on a display of its own that showed a picture before', async () => {
  const { service, decoders } = await openFilm()
  const compositionLayer = { role: 'window', key: 'layer', playing: true } as never
  const film = await service.resolveSceneSource('film', {
    surface: 'physical-1',
    sourceSurface: 'physical-1-preview',
    compositionLayer,
  })
  const layers = [film!.presentation, { kind: 'audio', playing: true, audioSourceToken: 'song' }].map((presentation) => ({
    presentation,
  }))
  const shown = { kind: 'composition', materialId: 'dance', layers } as never
  const plan = service.prepareSceneActivation({ 'physical-1': shown }, { surfaces: ['physical-1'] })
  await plan.activate()
  plan.commit(() => service.releasePhysicalSurface('physical-1', 'logo', { kind: 'image', materialId: 'logo' } as never))
  await vi.waitFor(() => expect(decoders[0]?.orders.at(-1)).toMatchObject({ values: { pause: false } }))
})

test('a film that was replaced by another version is shown as it is now, by its older card too', async () => {
  const { service, project, events } = await openFilm()
  const { prepare } = files
  files.prepare = async (location) => ({
    ...(await prepare(location)),
    version: 'second',
    width: 1080,
    height: 1920,
    duration: 6,
  })
  try {
    await service.importMaterial({ location: '/film.mp4', catalogScope: 'studio' })
  } finally {
    files.prepare = prepare
  }
  const now = { width: 1080, height: 1920, duration: 6 }
  expect(project.snapshot()?.workspace.materials.map(({ metadata }) => metadata)).toEqual(
    Array(2).fill(expect.objectContaining(now)),
  )
  const source = await service.resolveSceneSource('film', { surface: 'program', sourceSurface: 'preview' })
  expect(source?.presentation).toMatchObject(now)
  const shown = events.flatMap((event) => (event.type === 'video.ready.v1' ? [event.material.id] : []))
  expect(shown).toEqual(['film', 'film', 'film 2'])
})

test.each([
  ['up to its end, as the former one did', { trimStart: 2, trimEnd: 10 }, 16, { trimStart: 2, trimEnd: null }],
  ['in the range that was chosen', { trimStart: 1, trimEnd: 5 }, 16, { trimStart: 1, trimEnd: 5 }],
  ['whole where that range lies behind its end', { trimStart: 6, trimEnd: 8 }, 4, { trimStart: 0, trimEnd: null }],
])('a film that came in place of another plays %s', async (_rule, chosen, duration, played) => {
  const { service, project } = await openFilm()
  await service.updateSettings({ materialId: 'film', patch: chosen })
  const { prepare } = files
  files.prepare = async (location) => ({ ...(await prepare(location)), version: 'second', duration })
  await service.resolveSceneSource('film', { surface: 'preview' }).finally(() => (files.prepare = prepare))
  expect(project.snapshot()?.workspace.materials[0]?.settings).toMatchObject(played)
})

test.each([
  ['a film', { duration: 10 }],
  ['a film of unknown length', undefined],
])('%s keeps the chosen range while it is copied anew, also in a studio that is started anew', async (_film, metadata) => {
  const { service, project } = await openFilm()
  const chosen = { trimStart: 2, trimEnd: 8 }
  await service.updateSettings({ materialId: 'film', patch: chosen })
  project.updateActive(({ workspace }) => void Object.assign(workspace.materials[0]!, { metadata }))
  const { prepare } = files
  for (const duration of [1, 5, 10]) {
    project.activateNew(JSON.parse(JSON.stringify(project.snapshot())))
    files.prepare = async (location) => ({ ...(await prepare(location)), version: `${duration}`, duration })
    const another = createVideoMaterialService({ source: files, projectCoordinator: project, idFactory: String })
    await another.synchronizeProject(project.snapshot()!).finally(() => (files.prepare = prepare))
  }
  expect(project.snapshot()?.workspace.materials[0]?.settings).toMatchObject(chosen)
})

test('a film that was saved anew is the new one once it is chosen again, also where its former version comes from the air', async () => {
  const { service, show } = await openFilm()
  await show('preview')
  const decodersOnPreview = async () => {
    const chosen = await service.resolveSceneSource('film', { surface: 'preview' })
    const taken = await service.resolveSceneSource('film', { surface: 'preview', sourceSurface: 'program' })
    return [chosen, taken].map((source) => source?.presentation.nativeSourceId)
  }
  const former = await decodersOnPreview()
  expect(await decodersOnPreview()).toEqual(former)
  const { prepare } = files
  files.prepare = async (location) => ({ ...(await prepare(location)), version: 'second' })
  const next = await decodersOnPreview().finally(() => (files.prepare = prepare))
  expect(former).not.toContain(next[0])
  expect(former).not.toContain(next[1])
})

test('a film that was sought is told to be there, whatever its clock said before it arrived', async () => {
  const { service, show, decoders, program } = await openFilm()
  await show('preview')
  const seeking = service.seek({ materialId: 'film', surface: 'program', positionSeconds: 6, purpose: 'playback' })
  decoders[0]?.say({ type: 'clock', state: { ready: true, paused: true, seekPending: false, 'time-pos': 1 } })
  expect(await seeking).toMatchObject({ state: { position: 6 } })
  expect(program()).toMatchObject({ position: 6 })
})

test('a film trimmed to nothing plays two pictures, and tells its end once', async () => {
  const { service, show, decoders, events } = await openFilm()
  await service.updateSettings({ materialId: 'film', patch: { trimStart: 10 } })
  await show('preview')
  expect(decoders[0]?.orders).toContainEqual(expect.objectContaining({ type: 'start', trimStart: 9.92, trimEnd: 10 }))
  const state = { ready: true, paused: false, seekPending: false, 'time-pos': 9.92, 'estimated-vf-fps': 25, eofReached: false }
  decoders[0]?.say({ type: 'clock', state })
  for (const position of [9.96, 9.96, 10])
    decoders[0]?.say({ type: 'clock', state: { ...state, paused: true, eofReached: true, 'time-pos': position } })
  expect(events.filter(({ type }) => type === 'video.playback.ended.v1')).toHaveLength(1)
})

test.each([
  ['before', 'another change of the scene'],
  ['after', 'another change of the scene'],
  ['before', 'its own picture anew'],
  ['after', 'its own picture anew'],
])('a film paused %s the decoders follow %s stays paused', async (moment, change) => {
  const { service, show, decoders } = await openFilm()
  await show('preview')
  const press = (action: 'play' | 'pause') => service.playback({ materialId: 'film', surface: 'program', action })
  await press('play')
  const program = (await service.resolveSceneSource('film', { surface: 'program' }))!.presentation as never
  const plan = service.prepareSceneActivation(change === 'its own picture anew' ? { program } : { preview: null })
  if (moment === 'before') await press('pause')
  await plan.activate()
  if (moment === 'after') await press('pause')
  plan.commit(() => {})
  // Scenes tell of a film as it was when its picture was prepared.
  service.commitPhysicalSurface('program', 'film', program)
  await service.prepareSceneActivation({ preview: null }).activate()
  const pauses = decoders[0]?.orders.flatMap((order) => (order.type === 'properties' ? [order.values['pause']] : []))
  expect(pauses?.at(-1)).toBe(true)
})
