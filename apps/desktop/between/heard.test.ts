import fc from 'fast-check'
import { test, vi } from 'vitest'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { playbackOn } from '../main/playbacks.ts'
import { createPlayedDesk } from './played-desk.ts'
import { createPlayedPage, SOUND_SECTIONS } from './played-page.ts'
import { type Heard, PLAYED_NODES } from './played-sound.ts'
import { createPace, expectNoFault, PATIENCE_MS, sequenceOf, settled } from './sequences.ts'

const FILES = ['/film.mp4', '/jingle.mp3', '/clip.mp4', '/song.mp3'] as const
/** The first two files are its parts. */
const COMPOSITION = 'composition'
const CARDS = [...FILES, '/logo.png', COMPOSITION] as const
/** Neither stands on a card, and both are kept to be heard at once. */
const MUSIC = '/tune.mp3'
const OVERLAY = '/sting.mp4'
const READY = [MUSIC, `player:${MUSIC}`, OVERLAY, 'overlay:1']

/** What stands there at first, and what comes next. */
const BEGINNING = {
  main: ['/song.mp3', '/film.mp4'],
  display: ['/film.mp4', '/jingle.mp3'],
  stream: [COMPOSITION, '/clip.mp4'],
} as const
type Desk = keyof typeof BEGINNING
type Shown = Partial<MaterialPresentation> & { readonly materialId?: string }

const does = <Name extends string>(name: Name) => ({ does: fc.constant(name) })
const on = fc.constantFrom<Desk[]>('main', 'main', 'display', 'stream')
const file = fc.constantFrom(...FILES)
const volume = fc.constantFrom(0, 20, 50, 100)
const loudness = fc.oneof(fc.record({ volume }), fc.record({ muted: fc.boolean() }))
const action = fc.oneof(
  { weight: 4, arbitrary: fc.record({ ...does('set'), file, patch: loudness }) },
  fc.record({ ...does('choose'), on, card: fc.constantFrom(...CARDS) }),
  fc.record({ ...does('take'), on }),
  fc.record({ ...does('press'), on, button: fc.constantFrom('play', 'pause') }),
  fc.record({ ...does('set'), file, patch: fc.record({ loop: fc.boolean() }) }),
  fc.record({ ...does('remove'), file }),
  fc.record({ ...does('mix'), bus: fc.constantFrom('material', 'player', 'master'), volume }),
  fc.record({ ...does('stream'), mixId: fc.constantFrom('main', 'physical-1') }),
  fc.record({ ...does('overlay'), order: fc.constantFrom('show', 'hide') }),
  fc.record({ ...does('music'), button: fc.constantFrom('play', 'pause') }),
  // A composition changes only once all its parts can be read.
  fc.record({ ...does('fail'), file: fc.constantFrom('/clip.mp4', '/song.mp3') }),
)
type Action = typeof action extends fc.Arbitrary<infer Value> ? Value : never
const step = fc.record({ action, pace: fc.nat(10_000), wait: fc.constantFrom(0, 0, 5, 50, 1000) })
type Step = typeof step extends fc.Arbitrary<infer Value> ? Value : never

/** A studio on air, before which somebody sits who listens. */
async function openStudio() {
  const pace = createPace()
  const desk = await createPlayedDesk({ ...pace, sections: SOUND_SECTIONS })
  const page = await createPlayedPage(desk)
  const { root, bridge, files } = desk
  await bridge.lifecycle.rendererReady()
  const [films, songs, scene] = [root.need('videos'), root.need('audioMaterials'), root.need('mainScene')]
  const [displays, stream, overlays] = [root.need('directionScenes'), root.need('streamScene'), root.need('studioOverlays')]
  const command = (type: string, fields: object) =>
    ({ type: `${type}.v1`, commandId: root.idFactory(), createdAt: root.now(), ...fields }) as never

  const ids = new Map<string, string>()
  const idOf = (card: string) => ids.get(card) ?? ''
  for (const location of [...FILES, '/logo.png']) {
    const service = location.endsWith('.mp4') ? films : location.endsWith('.mp3') ? songs : root.need('images')
    const add = 'importImage' in service ? service.importImage : service.importMaterial
    ids.set(location, (await add({ location, catalogScope: 'studio' })).material.id)
  }
  const composition = {
    backgroundId: idOf(FILES[0]),
    backgroundGainDb: 0,
    windows: [{ id: 'window', materialId: idOf(FILES[1]), x: 0, y: 0, width: 50, height: 50, gainDb: 0 }],
  }
  const saved = await root.need('compositions').handle(command('composition.save', { payload: { label: 'Both', composition } }))
  ids.set(COMPOSITION, (saved as { readonly materialId: string }).materialId)
  const clip = { kind: 'video', hasAudio: true, loop: true, duration: 5, source: { uri: '', lastKnownPath: OVERLAY } }
  overlays.handle(command('overlay.slot.put', { slot: 1, overlay: clip }))
  await page.music.handle(command('player.track.add', { location: MUSIC, trackId: MUSIC }))

  const surfaces: Record<Desk, MaterialSurface> = { main: 'program', display: 'physical-1', stream: 'stream-program' }
  async function choose(name: Desk, materialId: string): Promise<void> {
    if (name === 'main') await scene.assignPreview(materialId)
    else if (name === 'stream') await stream.assignPreview({ materialId })
    else await displays.assignPreview(materialId, 'physical-1')
  }
  async function take(name: Desk): Promise<void> {
    if (name === 'main') await scene.take()
    else if (name === 'stream') await stream.take()
    else await displays.take(undefined, 'physical-1')
  }
  async function show(name: Desk, [onAir, next]: readonly [string, string]): Promise<void> {
    await choose(name, idOf(onAir))
    await take(name)
    await choose(name, idOf(next))
  }
  function shownOn(name: Desk): Shown {
    if (name === 'display') return displays.presentation('physical-1', 'program') ?? {}
    const { liveMode, livePresentation } = stream.outputSnapshot()
    const shown = name === 'main' ? scene.currentEvents()[0]?.programPresentation : liveMode === 'custom' && livePresentation
    return shown || {}
  }
  const isPlaying = (name: Desk, materialId = '') => playbackOn(root, materialId, surfaces[name])?.playing === true
  for (const name of Object.keys(BEGINNING) as Desk[]) await show(name, BEGINNING[name])

  /** The newest press on each desk since the last take there. */
  const pressed = new Map<Desk, { readonly id: string; readonly button: string }>()

  async function perform(act: Action): Promise<unknown> {
    switch (act.does) {
      case 'choose':
        return choose(act.on, idOf(act.card))
      case 'take':
        return take(act.on).finally(() => pressed.delete(act.on))
      case 'press': {
        const { kind = '', materialId: id = '' } = shownOn(act.on)
        const service = { video: films, audio: songs }[kind]
        if (service) pressed.set(act.on, { id, button: act.button })
        return service?.playback({ materialId: id, surface: surfaces[act.on], action: act.button } as never)
      }
      case 'set': {
        const change = { materialId: idOf(act.file), patch: act.patch }
        return act.file.endsWith('.mp4') ? films.updateSettings(change) : songs.settings(change)
      }
      case 'remove':
        return root.need('materialRemoval').removeMaterial(idOf(act.file))
      case 'mix':
        return page.mixer.setBusLevel(act.bus as 'master', act.volume / 100)
      case 'stream':
        return stream.assignPreview({ mode: 'mirror', ...(act.mixId !== 'main' && { mixId: act.mixId }) } as never)
      case 'overlay':
        return overlays.handle(command(`overlay.slot.${act.order}`, { slot: 1 }))
      case 'music':
        return page.music.handle(command(`player.${act.button}`, { trackId: MUSIC }))
      case 'fail':
        return files.failNext(act.file)
    }
  }

  /** All that plays in the picture of a desk, as loud as its card says. */
  function soundOf(name: Desk): Heard {
    const { kind, materialId, layers } = shownOn(name)
    const parts: readonly Shown[] = layers ?? (materialId ? [{ materialId }] : [])
    const materials = root.need('projectCoordinator').snapshot()?.workspace.materials ?? []
    return Object.fromEntries(
      parts.map(({ materialId: id }) => {
        const { source, settings } = materials.find((material) => material.id === id) ?? {}
        const plays = (kind === COMPOSITION || isPlaying(name, id)) && settings?.['muted'] !== true
        return [source?.lastKnownPath ?? 'something removed', plays ? Number(settings?.['volume'] ?? 100) / 100 : 0]
      }),
    )
  }

  function faults(): readonly string[] {
    const { buses } = page.mixer.snapshot()
    const music: Heard = { [MUSIC]: page.music.snapshot().tracks[0]?.status === 'playing' ? 1 : 0 }
    const main: Heard = { ...soundOf('main'), [OVERLAY]: overlays.snapshot().slots[0]?.visible ? 1 : 0 }
    const streamed = root.need('streamedDirection')()
    const ofStream = streamed === 'main' ? main : soundOf(streamed ? 'display' : 'stream')
    const places = { air: { ...main, ...music }, record: { ...ofStream, ...music }, stream: { ...ofStream, ...music } }
    const wrong = (Object.keys(places) as (keyof typeof places)[]).flatMap((place) => {
      const [heard, wanted]: readonly Heard[] = [page.heardAt(place), places[place]]
      return Object.keys({ ...heard, ...wanted }).flatMap((name) => {
        const due = (wanted?.[name] ?? 0) * buses[name === MUSIC ? 'player' : 'material'].level * buses.master.level
        const is = heard?.[name] ?? 0
        return Math.abs(is - due) < 0.001 ? [] : [`${name} is heard at ${place} with ${is} in place of ${due}`]
      })
    })
    const lost = [...pressed].filter(
      ([name, { id, button }]) => shownOn(name).materialId === id && isPlaying(name, id) !== (button === 'play'),
    )
    return [...wrong, ...lost.map(([name, { button }]) => `${button} was pressed last on ${name}`)]
  }

  /** Once only a picture is seen. */
  async function faultsBehind(): Promise<readonly string[]> {
    overlays.handle(command('overlay.hide-all', {}))
    for (const name of Object.keys(BEGINNING) as Desk[]) await show(name, ['/logo.png', '/logo.png'])
    await new Promise((resolve) => setTimeout(resolve, 5_000))
    // A decoder may wait with its film for whoever wants that again.
    const sources = Object.keys(page.mixer.snapshot().sources).filter((id) => !id.startsWith('process:'))
    const kept = [...page.held(), ...sources]
    return kept.flatMap((name) => (READY.includes(name) ? [] : [`${name} is kept for nobody`]))
  }

  async function close(): Promise<void> {
    await desk.close()
    await page.close()
  }
  return { pace, perform, faults, faultsBehind, close }
}

async function faultsAfter(steps: readonly Step[]): Promise<readonly string[]> {
  vi.useFakeTimers({ now: 0 })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const [name, node] of Object.entries(PLAYED_NODES)) vi.stubGlobal(name, node)
  const studio = await settled(openStudio())
  const waiting = new Set<Step>()
  for (const taken of steps) {
    studio.pace.set(taken.pace)
    waiting.add(taken)
    const answered = studio.perform(taken.action).finally(() => waiting.delete(taken))
    answered.catch(() => {})
    await vi.advanceTimersByTimeAsync(taken.wait)
  }
  studio.pace.set(0)
  await vi.advanceTimersByTimeAsync(10_000)
  const faults = [...studio.faults(), ...[...waiting].map((taken) => `nobody answers ${JSON.stringify(taken.action)}`)]
  faults.push(...(await settled(studio.faultsBehind())))
  await settled(studio.close())
  log.mockRestore()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  return faults.length > 0 ? [...steps.map((taken) => JSON.stringify(taken)), ...faults] : []
}

test('what is seen is heard, as loud as its faders say', () => expectNoFault(sequenceOf(step), faultsAfter), PATIENCE_MS)
