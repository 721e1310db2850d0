import { ownEntry, ownField } from '#contracts/core/shape.ts'
import type { SceneActivationContext, SceneActivationPlan, StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import type { MaterialPresentation, PresentationChanges, ScenePresentation } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import type { CaptureBindings, StagedCapture } from './capture-bindings.ts'
import type { GraphSources } from './graph-sources.ts'

export interface CaptureActivationOptions {
  readonly graph: Pick<AudioGraphCoordinator, 'snapshot'>
  readonly sources: GraphSources
  readonly captures: CaptureBindings
  readonly setMode: (mode: StreamSceneMode) => Promise<unknown>
}

interface Incoming {
  readonly entry: StagedCapture
  readonly settings: Readonly<Record<string, unknown>>
}

const MISSING = 'CAPTURE_PREPARED_AUDIO_MISSING'
const SURFACES = ['program', 'stream-program'] as const

function leavesOf(shown: ScenePresentation) {
  if (shown.kind !== 'composition') return [{ presentation: shown as MaterialPresentation, materialId: shown.materialId }]
  return compositionPresentationLeaves<MaterialPresentation>(shown)
}

/** The captures that a scene change brings, each prepared for exactly this place. */
function incomingCaptures(changes: PresentationChanges, staged: CaptureBindings['staged']): Map<string, Incoming> {
  const incoming = new Map<string, Incoming>()
  for (const surface of SURFACES) {
    const shown = changes[surface]
    if (!shown) continue
    const owner = shown.kind === 'composition' ? shown.materialId : undefined
    for (const { presentation, materialId } of leavesOf(shown)) {
      const token = presentation.kind === 'capture' ? presentation.audioSourceToken : undefined
      if (!token) continue
      const entry = staged.get(token)
      const fits = entry?.surface === surface && entry.materialId === materialId && entry.layer?.ownerMaterialId === owner
      if (!entry || !fits || incoming.has(entry.key)) throw new Error(MISSING)
      incoming.set(entry.key, { entry, settings: presentation.settings ?? {} })
    }
  }
  return incoming
}

/** Switches the sound of live captures together with the picture, or puts it back as it was. */
export function createCaptureActivation({ graph, sources, captures, setMode }: CaptureActivationOptions) {
  const { active, sounds } = captures

  return (changes: PresentationChanges, { streamMode }: SceneActivationContext = {}): SceneActivationPlan => {
    const changed = SURFACES.filter((surface) => Object.hasOwn(changes, surface))
    const modeBefore = sources.mode()
    const snapshot = graph.snapshot()
    const outgoing = new Map(
      [...active].flatMap(([key, sourceId]) => {
        const role = sources.role(sourceId)
        if (!role || !changed.some((surface) => surface === role.surface)) return []
        return [[key, { sourceId, role, state: ownEntry(snapshot.sources, sourceId) }] as const]
      }),
    )
    const incoming = incomingCaptures(changes, captures.staged)
    const keys = new Set([...outgoing.keys(), ...incoming.keys()])
    let committed = false

    const mute = async (sourceId: string | undefined, unless: string | undefined) => {
      if (sourceId !== undefined && sourceId !== unless && sources.isAttached(sourceId)) await sources.setMuted(sourceId, true)
    }

    async function bringOn(key: string, { entry, settings }: Incoming): Promise<void> {
      const { sound, surface, layer } = entry
      // Its microphone may be away: then it is heard when that is back.
      if (!sound || !sounds.has(sound.sourceId)) throw new Error(MISSING)
      await mute(outgoing.get(key)?.sourceId, sound.sourceId)
      await sources.setRoutes(sound.sourceId, surface, settings, layer?.gainDb)
      await captures.setLoudness(sound, settings)
      active.set(key, sound.sourceId)
    }

    async function putBack(key: string): Promise<void> {
      const before = outgoing.get(key)
      await mute(incoming.get(key)?.entry.sound?.sourceId, before?.sourceId)
      if (!before?.state) {
        active.delete(key)
        return
      }
      const { sourceId, role, state } = before
      const sound = sounds.get(sourceId)
      if (!sound) throw new Error('CAPTURE_AUDIO_ROLLBACK_SOURCE_MISSING')
      await sources.setRole(sourceId, role)
      await captures.setLoudness(sound, { volume: 100 * state.level, muted: state.muted })
      active.set(key, sourceId)
    }

    return Object.freeze({
      async activate() {
        if (streamMode && streamMode !== sources.mode()) await setMode(streamMode)
        for (const key of keys) {
          const next = incoming.get(key)
          if (next) await bringOn(key, next)
          else {
            await mute(outgoing.get(key)?.sourceId, undefined)
            active.delete(key)
          }
        }
      },
      commit<Result>(commitState: () => Result): Result {
        const result = commitState()
        if (result instanceof Promise || typeof ownField(result, 'then') === 'function')
          throw new TypeError('CAPTURE_AUDIO_COMMIT_MUST_BE_SYNCHRONOUS')
        committed = true
        return result
      },
      async rollback() {
        if (committed) throw new Error('CAPTURE_AUDIO_SCENE_ALREADY_COMMITTED')
        const failures: unknown[] = []
        const attempt = (step: Promise<unknown>) => step.catch((error: unknown) => failures.push(error))
        for (const key of keys) await attempt(putBack(key))
        if (streamMode || sources.mode() !== modeBefore) await attempt(setMode(modeBefore))
        if (failures.length > 0) throw new AggregateError(failures, 'Не удалось вернуть прежний аудиовход захвата.')
      },
      async finalize() {
        for (const [key, { sourceId }] of outgoing) if (active.get(key) !== sourceId) await captures.detach(sourceId)
      },
    })
  }
}
