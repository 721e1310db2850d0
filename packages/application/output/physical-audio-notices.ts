import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { ownField, type PlainRecord } from '#contracts/core/shape.ts'
import type { AdditionalDirectionId } from '#contracts/output/directions.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'

/** The program of an output as whoever plays its sound gets it. */
export type PhysicalAudioPresentation = ScenePresentation & {
  readonly audioOwnerId: string
  readonly outputSurface: AdditionalDirectionId
}

export interface PhysicalAudioNotice {
  readonly id: string
  readonly materialId: string | null
  /** Only while somebody hears it. */
  readonly material: Material | null
  readonly presentation: PhysicalAudioPresentation | null
  readonly playing: boolean
  /** Seconds. */
  readonly position: number
  /** Milliseconds since 1970. */
  readonly startedAt: number
}

/** Plays what the page can't: slide shows and the windows of other programs. */
export interface PhysicalSoundOwner {
  /** Whether a material of this presentation sounds through it. */
  plays(presentation: PhysicalAudioPresentation, material: Material | null): boolean
  set(presentation: PhysicalAudioPresentation, on: boolean): unknown
}

export interface PhysicalAudioOptions {
  readonly isLive: (outputId: AdditionalDirectionId) => boolean
  /** Whether stream and recording carry the output's program. */
  readonly isStreamed: (outputId: AdditionalDirectionId) => boolean
  readonly material: (id: string) => Material | undefined
  /** Where a film or a song is now on a surface; nothing for other materials. */
  readonly positionOf: (materialId: string, surface: AdditionalDirectionId) => number | undefined
  readonly owners: () => readonly PhysicalSoundOwner[]
  readonly send: (notice: PhysicalAudioNotice) => void
  readonly onError: (error: unknown) => void
  readonly now?: () => number
}

/** Where the program of an output is heard; a closed output is heard by whoever streams it. */
type Place = 'output' | 'stream' | null

function withoutOutput<Shown extends object>(shown: Shown): Shown {
  const settings = Object(ownField(shown, 'settings')) as PlainRecord
  return { ...shown, settings: { ...settings, audioRoutes: { ...materialAudioRoutes(settings['audioRoutes']), air: false } } }
}

/** Tells who plays sound what each further output shows, and when it goes on and off air. */
export function createPhysicalAudioNotices({
  isLive,
  isStreamed,
  material,
  positionOf,
  owners,
  send,
  onError,
  now = Date.now,
}: PhysicalAudioOptions) {
  interface Told {
    readonly shown: PhysicalAudioPresentation | null
    readonly place: Place
    readonly material: Material | null
  }
  const told = new Map<AdditionalDirectionId, Told>()

  const placeOf = (id: AdditionalDirectionId): Place => (isLive(id) ? 'output' : isStreamed(id) ? 'stream' : null)

  function switchOwners(presentation: PhysicalAudioPresentation, of: Material | null, on: boolean): void {
    for (const owner of owners())
      if (owner.plays(presentation, of))
        Promise.resolve()
          .then(() => owner.set(presentation, on))
          .catch(onError)
  }

  function notify(outputId: AdditionalDirectionId, program: ScenePresentation | null): void {
    const place = placeOf(outputId)
    const live = place !== null
    const id = `${outputId}:1`
    const heard = place === 'stream' ? withoutOutput : <Shown>(one: Shown) => one
    const found = program && material(program.materialId)
    const known = found ? heard(found) : null
    const shown = program && { ...program, audioOwnerId: id, outputSurface: outputId }
    const before = told.get(outputId)
    if (before?.shown && before.place && (!live || before.shown.materialId !== shown?.materialId))
      switchOwners(before.shown, before.material, false)
    if (live && shown) switchOwners(heard(shown), known, true)
    told.set(outputId, { shown, place, material: known })
    const playing = live && shown?.playing === true
    const position = Number(ownField(shown, 'position')) || 0
    send({
      id,
      materialId: known?.id ?? null,
      material: live ? known : null,
      presentation: shown && heard(shown),
      playing,
      position,
      startedAt: now(),
    })
  }

  return Object.freeze({
    notify,
    /** Something about the outputs changed: those that went on or off air are told again. */
    refresh(): void {
      for (const [outputId, { shown, place }] of told) {
        if (place === placeOf(outputId)) continue
        const position = shown ? positionOf(shown.materialId, outputId) : undefined
        notify(outputId, shown && { ...shown, ...(position !== undefined && { position }) })
      }
    },
    /** A film or a song was started, paused or moved on the output's program. */
    playback(outputId: AdditionalDirectionId, materialId: string, state: { playing: boolean; position: number }): void {
      const { shown } = told.get(outputId) ?? {}
      if (shown?.materialId === materialId) notify(outputId, { ...shown, ...state })
    },
    forget: () => told.clear(),
  })
}

export type PhysicalAudioNotices = ReturnType<typeof createPhysicalAudioNotices>
