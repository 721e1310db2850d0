import { ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'

/** What one stage plays, as far as its sound is concerned. */
export interface StageRole {
  readonly materialId: string
  readonly presentation: ScenePresentation
  /** Seconds. */
  readonly position: number
  readonly playing: boolean
  /** The page's time at which it was so, in milliseconds. */
  readonly observedAt: number
}

const FIELDS = [
  ['previewPresentation', 'preview'],
  ['programPresentation', 'program'],
] as const

/** Follows what the operator's stages and the stream show. */
export function createStageRoles(now: () => number) {
  const roles = new Map<string, StageRole>()

  function set(stage: string, presentation: unknown): void {
    const materialId = ownField(presentation, 'materialId')
    if (typeof materialId !== 'string' || !materialId) {
      roles.delete(stage)
      return
    }
    roles.set(stage, {
      materialId,
      presentation: presentation as ScenePresentation,
      position: toNumber(ownField(presentation, 'position')) || 0,
      playing: ownField(presentation, 'playing') === true,
      observedAt: now(),
    })
  }

  return {
    of: (stage: string): StageRole | undefined => roles.get(stage),
    followScene(event: { readonly type: string }): void {
      const presentation = ownField(event, 'presentation')
      const surface = ownField(event, 'surface')
      if (event.type === 'scene.preview.changed.v1') set('preview', presentation)
      for (const [field, stage] of FIELDS) if (field in event) set(stage, ownField(event, field))
      if (typeof surface === 'string' && presentation !== undefined) set(surface, presentation)
    },
    followStream(event: object): void {
      const isOwn = ownField(ownField(event, 'scene'), 'liveMode') === 'custom'
      if ('livePresentation' in event) set('stream-program', isOwn ? event.livePresentation : null)
    },
    /** A film on Preview moves between scene changes. */
    followPreviewVideo(materialId: string, state: { readonly position?: number; readonly playing?: boolean }): void {
      const role = roles.get('preview')
      if (role?.materialId !== materialId) return
      const { position = role.position, playing = role.playing } = state
      roles.set('preview', { ...role, position, playing, observedAt: now() })
    },
  }
}

export type StageRoles = ReturnType<typeof createStageRoles>
