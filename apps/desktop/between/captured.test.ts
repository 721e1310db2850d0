import fc from 'fast-check'
import { test, vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { createCaptureAddCommand } from '#contracts/material/capture-command.ts'
import { createPlayedCaptures } from './played-captures.ts'
import { createPlayedDesk } from './played-desk.ts'
import { partsOf, shownOn, surfacesOf, type Shown } from './played-show.ts'
import { createPace, expectNoFault, PATIENCE_MS, sequenceOf, settled } from './sequences.ts'

const CAMERAS = ['Webcam (046d:0825)', 'USB camera (05a3:9230)'] as const
const WINDOW = 'Timetable'
const SOURCES = [...CAMERAS, WINDOW] as const
const PARTS = [...SOURCES, '/logo.png'] as const
/** At first of both cameras. */
const COMPOSITION = 'composition'

/** What stands there at first, and what comes next. */
const BEGINNING = {
  main: [CAMERAS[0], CAMERAS[0]],
  'physical-1': [COMPOSITION, WINDOW],
  stream: [CAMERAS[1], COMPOSITION],
} as const
type Desk = keyof typeof BEGINNING
const DESKS = Object.keys(BEGINNING) as readonly Desk[]

const does = <Name extends string>(name: Name) => ({ does: fc.constant(name) })
const on = fc.constantFrom<Desk[]>('main', 'main', 'physical-1', 'stream')
const card = fc.constantFrom(...PARTS, COMPOSITION)
const part = fc.constantFrom(...PARTS)
const action = fc.oneof(
  { weight: 3, arbitrary: fc.record({ ...does('show'), on, card }) },
  fc.record({ ...does('choose'), on, card }),
  fc.record({ ...does('compose'), background: part, inWindow: part }),
  { weight: 2, arbitrary: fc.record({ ...does('remove'), part }) },
  {
    weight: 3,
    arbitrary: fc.record({ ...does('lose'), source: fc.constantFrom(...SOURCES), ms: fc.constantFrom(500, 5000, 50_000) }),
  },
  fc.record(does('lose page')),
)
type Action = typeof action extends fc.Arbitrary<infer Value> ? Value : never
const step = fc.record({ action, pace: fc.nat(10_000), wait: fc.constantFrom(300, 1000, 3000, 8000) })
type Step = typeof step extends fc.Arbitrary<infer Value> ? Value : never

/** A studio on air, all of whose sources are there. */
async function openStudio() {
  const pace = createPace()
  const captures = createPlayedCaptures(pace.lag)
  SOURCES.forEach(captures.bring)
  const desk = await createPlayedDesk({ ...pace, sections: captures.sections })
  const { root, bridge } = desk
  bridge.sceneAudio.subscribe((request: object) => bridge.sceneAudio.acknowledge({ ...request, ok: true }))
  let page = await captures.openPage(desk)
  await bridge.lifecycle.rendererReady()

  const ids = new Map<string, string>()
  const command = () => ({ commandId: root.idFactory(), createdAt: root.now() })
  const remember = (name: string, answer: unknown) => ids.set(name, (answer as { readonly materialId: string }).materialId)
  for (const source of await page.sources())
    remember(source.name, await bridge.captureCommands.handle(createCaptureAddCommand({ ...command(), source })))
  const { material: logo } = await root.need('images').importImage({ location: '/logo.png', catalogScope: 'studio' })
  ids.set('/logo.png', logo.id)

  async function compose(background: string, inWindow: string): Promise<void> {
    const window = { id: 'window', materialId: ids.get(inWindow), x: 0, y: 0, width: 50, height: 50, gainDb: 0 }
    const composition = { backgroundId: ids.get(background), backgroundGainDb: 0, windows: [window] }
    const payload = { materialId: ids.get(COMPOSITION) ?? null, label: 'Both', composition }
    const save = { ...command(), type: 'composition.save.v1', payload } as never
    remember(COMPOSITION, await root.need('compositions').handle(save))
  }
  await compose(...CAMERAS)

  const [scenes, stream] = [root.need('directionScenes'), root.need('streamScene')]
  function choose(name: Desk, chosen: string): Promise<unknown> {
    const materialId = ids.get(chosen) ?? ''
    return name === 'stream' ? stream.assignPreview({ materialId }) : scenes.assignPreview(materialId, name)
  }
  async function show(name: Desk, chosen: string): Promise<void> {
    await choose(name, chosen)
    await (name === 'stream' ? stream.take() : scenes.take(undefined, name))
  }
  for (const name of DESKS) {
    const [onAir, next] = BEGINNING[name]
    await show(name, onAir)
    await choose(name, next)
  }

  async function losePage(): Promise<void> {
    await page.close()
    page = await captures.openPage(desk)
    await bridge.lifecycle.rendererReady()
  }

  async function perform(act: Action): Promise<unknown> {
    switch (act.does) {
      case 'show':
        return show(act.on, act.card)
      case 'choose':
        return choose(act.on, act.card)
      case 'compose':
        return compose(act.background, act.inWindow)
      case 'remove':
        return root.need('materialRemoval').removeMaterial(ids.get(act.part) ?? '')
      case 'lose':
        setTimeout(captures.bring, act.ms, act.source)
        return captures.lose(act.source)
      case 'lose page':
        return losePage()
    }
  }

  function faultOf({ kind, materialId, frameSourceId }: Shown & { readonly frameSourceId?: string }, isThere: boolean): string {
    if (kind !== 'capture') return ''
    const name = [...ids].find(([, id]) => id === materialId)?.[0]
    const picture = captures.offered.get(frameSourceId ?? '')
    if (picture && picture.source !== name) return `has the ${picture.source} in place of the ${name}`
    return isThere && picture?.readyState !== 'live' ? `has an old picture of the ${name}` : ''
  }

  /** A source that is away leaves its last picture; one that is there moves, also in a composition that was changed meanwhile. */
  function faults(isAllThere: boolean): readonly string[] {
    const materials = root.need('projectCoordinator').snapshot()?.workspace.materials ?? []
    const composition = materials.find(({ id }) => id === ids.get(COMPOSITION))?.composition
    const wanted = [composition?.backgroundId, ...(composition?.windows ?? []).map(({ materialId }) => materialId)]
    return DESKS.flatMap(surfacesOf).flatMap((surface) => {
      const shown = shownOn(root, surface)
      const parts = partsOf(shown)
      const isOld = shown?.layers && `${parts.map(({ materialId }) => materialId)}` !== `${wanted.filter(Boolean)}`
      const found = isAllThere && isOld ? ['has the composition as it was'] : parts.map((one) => faultOf(one, isAllThere))
      return found.filter(Boolean).map((fault) => `${surface} ${fault}`)
    })
  }

  async function close(): Promise<void> {
    await desk.close()
    await page.close()
  }
  return { ...captures, pace, perform, losePage, faults, close }
}

async function faultsAfter(steps: readonly Step[]): Promise<readonly string[]> {
  vi.useFakeTimers({ now: 0 })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const studio = await settled(openStudio())
  const faults = new Set<string>()
  async function look(afterMs: number, isAllThere = false): Promise<void> {
    await vi.advanceTimersByTimeAsync(afterMs)
    for (const fault of studio.faults(isAllThere)) faults.add(fault)
  }

  const waiting = new Set<Step>()
  for (const taken of steps) {
    studio.pace.set(taken.pace)
    waiting.add(taken)
    const answered = studio.perform(taken.action).finally(() => waiting.delete(taken))
    answered.catch(() => {})
    await look(taken.wait)
  }
  SOURCES.forEach(studio.bring)
  await look(15_000, true)
  for (const taken of waiting) faults.add(`nobody answers ${JSON.stringify(taken.action)}`)

  await settled(studio.losePage())
  await look(10_000, true)
  // A loose cable, behind which both are found in another order.
  CAMERAS.forEach(studio.lose)
  for (const one of CAMERAS.toReversed()) {
    await look(3000)
    studio.bring(one)
  }
  await look(10_000, true)
  await settled(studio.close()).catch((error: unknown) => faults.add(`the studio can't be closed: ${errorMessage(error)}`))
  if (studio.isOpen()) faults.add('a camera is still open when the studio is closed')
  log.mockRestore()
  vi.useRealTimers()
  return faults.size > 0 ? [...steps.map((taken) => JSON.stringify(taken)), ...faults] : []
}

test(
  'a live source on air is the one that its card names, and moves whenever it is there',
  () => expectNoFault(sequenceOf(step, 12), faultsAfter),
  PATIENCE_MS,
)
