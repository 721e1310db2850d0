import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPlayedStudio } from './played-studio.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

const MATERIALS = ['a', 'b', 'c', 'd']
const material = fc.constantFrom(...MATERIALS)
const anyMaterial = fc.option(material)
/** Prompt ones most of the time; the last two come after the time limit of 20 s. */
const ms = fc.constantFrom(0, 0, 0, 1, 7, 40, 900, 20_500, 31_000)
const rarely = fc.constantFrom(false, false, false, true)
const behaviour = fc.record({ ms, fails: rarely, blank: rarely })

/** What may happen to a running studio, and how long it is left alone afterwards. */
const happening = fc.record({
  action: fc.oneof(
    fc.record({ type: fc.constant('assign' as const), material }),
    fc.record({ type: fc.constant('take' as const) }),
    fc.record({ type: fc.constant('remove' as const), material, keepMaterials: fc.boolean() }),
    fc.record({ type: fc.constant('refresh' as const), material }),
    fc.record({ type: fc.constant('turn' as const), material, surface: fc.constantFrom('preview', 'program') }),
    fc.record({ type: fc.constant('recover' as const), material }),
    fc.record({ type: fc.constant('reopen' as const), preview: anyMaterial, program: anyMaterial, restoredAfter: ms }),
    fc.record({ type: fc.constant('source' as const), material, behaviour }),
    fc.record({ type: fc.constant('sound' as const), behaviour }),
    fc.record({ type: fc.constant('picture' as const), behaviour }),
  ),
  wait: fc.constantFrom(0, 0, 1, 10, 100, 25_000),
})
type Happening = typeof happening extends fc.Arbitrary<infer Value> ? Value : never

function perform(studio: ReturnType<typeof createPlayedStudio>, { action }: Happening): unknown {
  const { scene, project, sources, sound, screen } = studio
  switch (action.type) {
    case 'assign':
      return scene.assignPreview(action.material)
    case 'take':
      return scene.take()
    case 'remove':
      return scene.removeMaterials([action.material], { keepMaterials: action.keepMaterials })
    case 'refresh':
      return scene.refreshMaterial(action.material)
    case 'turn':
      return scene.refreshSurface(action.material, action.surface)
    case 'recover':
      return scene.recoverSource(action.material)
    case 'reopen': {
      const stored = { previewMaterialId: action.preview, programMaterialId: action.program }
      project.activateNew(studio.document(MATERIALS, stored))
      const session = project.sessionToken()
      // The sources of a project come first; the operator may already be at work by then.
      return new Promise((resolve) => setTimeout(resolve, action.restoredAfter)).then(() =>
        session === project.sessionToken() ? scene.restoreProject() : undefined,
      )
    }
    case 'source':
      return sources.set(action.material, action.behaviour)
    case 'sound':
      return (sound.activate = action.behaviour)
    case 'picture':
      return (screen.behaviour.prepare = screen.behaviour.stage = action.behaviour)
  }
}

/** Follows what the events say of each surface, and compares it with everything else. */
function watch({ scene, project, leases, screen, sound, events }: ReturnType<typeof createPlayedStudio>) {
  const surfaces = { preview: empty(0), program: empty(0) }
  function empty(session: number) {
    return { session, presentation: null as ScenePresentation | null }
  }
  let sceneSession = project.sessionToken()

  scene.subscribe((event) => {
    if (event.type === 'scene.take.prepared.v1' || event.type === 'scene.take.failed.v1') return
    const session = (sceneSession = project.sessionToken())
    if (event.type === 'scene.preview.changed.v1') surfaces.preview = { session, presentation: event.presentation }
    if (event.type === 'scene.surface.refreshed.v1') surfaces[event.surface] = { session, presentation: event.presentation }
    if (event.type !== 'scene.program.committed.v1') return
    surfaces.preview = { session, presentation: event.previewPresentation }
    surfaces.program = { session, presentation: event.programPresentation }
  })

  return function check({ settled }: { readonly settled: boolean }) {
    const now = scene.snapshot()
    const told = events.findLast((event) => 'scene' in event)
    if (told) expect(now).toStrictEqual(told['scene'])

    const stored = project.snapshot()?.workspace.scene
    for (const stage of ['preview', 'program'] as const) {
      // After another project was opened, the old picture stays until the new scene replaces it; the scene has forgotten it.
      const { session, presentation } = surfaces[stage]
      const materialId = session === sceneSession ? (presentation?.materialId ?? null) : null
      expect(now[`${stage}MaterialId`]).toBe(materialId)
      if (materialId && session === project.sessionToken()) expect(stored?.[`${stage}MaterialId`]).toBe(materialId)
      if (presentation) expect(presentation.url, 'made for the project that shows it').toMatch(new RegExp(`^${session}/`))
    }

    const held = Object.values(surfaces).flatMap(({ presentation }) => presentation?.url ?? [])
    expect(leases.twice).toStrictEqual([])
    for (const url of held) expect(leases.open, 'what is shown is held').toContain(url)
    if (!settled) return
    expect([...leases.open].sort()).toStrictEqual(held.sort())
    expect(scene.diagnostics()).toMatchObject({ active: held.length, pending: 0, failures: 0 })
    expect(screen.onAir()).toBe(surfaces.program.presentation?.materialId ?? null)
    expect([screen.openStages(), sound.active]).toStrictEqual([0, 0])
  }
}

test('whatever happens in whatever order, the scene stays whole', async () => {
  const outcomes = new Map<string, number>()
  const count = (outcome: string) => outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1)

  await fc.assert(
    fc.asyncProperty(fc.array(happening, { maxLength: 60, size: 'max' }), async (happenings) => {
      const studio = createPlayedStudio({ materials: MATERIALS })
      const check = watch(studio)
      const running: Promise<unknown>[] = []
      for (const each of happenings) {
        const { type } = each.action
        running.push(
          Promise.resolve(perform(studio, each)).then(
            () => count(type),
            (error: { code?: string }) => count(`${type}: ${error.code}`),
          ),
        )
        await vi.advanceTimersByTimeAsync(each.wait)
        check({ settled: false })
      }
      await vi.advanceTimersByTimeAsync(3_000_000)
      await Promise.all(running)
      check({ settled: true })
      // Once everything is there again, the stages show what the project names.
      studio.sources.clear()
      studio.sound.activate = studio.screen.behaviour.prepare = studio.screen.behaviour.stage = { ms: 0 }
      const back = Promise.all(MATERIALS.map(studio.scene.recoverSource))
      await vi.advanceTimersByTimeAsync(1000)
      await back
      expect(studio.scene.snapshot()).toMatchObject(studio.project.snapshot()?.workspace.scene ?? {})
      await studio.scene.dispose()
      expect(studio.leases.open.size).toBe(0)
    }),
    { numRuns: 300 },
  )
  for (const lasting of ['remove', 'refresh', 'turn', 'recover', 'reopen'])
    expect(outcomes.get(`${lasting}: SCENE_OPERATION_SUPERSEDED`), lasting).toBeUndefined()
  // The run is worth something only when all of this really happened.
  for (const outcome of ['assign', 'take', 'remove', 'refresh', 'turn', 'recover', 'reopen', 'take: SCENE_OPERATION_SUPERSEDED'])
    expect(outcomes.get(outcome), outcome).toBeGreaterThan(20)
})
