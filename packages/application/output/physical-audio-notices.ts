import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ownField } from '#contracts/core/shape.ts'
import { ADDITIONAL_DIRECTION_IDS, type AdditionalDirectionId } from '#contracts/output/directions.ts'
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
  /** What the output's own program shows, whether or not its window does. */
  readonly programOf: (outputId: AdditionalDirectionId) => ScenePresentation | null
  /** Whether the output's window shows that program. */
  readonly isLive: (outputId: AdditionalDirectionId) => boolean
  /** Whether stream and recording carry the output's program. */
  readonly isStreamed: (outputId: AdditionalDirectionId) => boolean
  readonly material: (id: string) => Material | undefined
  /** How a film or a song stands now on a surface; nothing for other materials. */
  readonly playbackOn: (materialId: string, surface: AdditionalDirectionId) => Playback | undefined
  readonly owners: () => readonly PhysicalSoundOwner[]
  readonly send: (notice: PhysicalAudioNotice) => void
  readonly onError: (error: unknown) => void
  readonly now?: () => number
}

interface Playback {
  readonly position: number
  readonly playing: boolean
  readonly ended?: boolean
}

/** Where the program of an output is heard; a closed output is heard by whoever streams it. */
type Place = 'output' | 'stream' | null

interface Told {
  readonly notice: PhysicalAudioNotice
  /** As long as this stays the same, what plays goes on where it is. */
  readonly course: string
  readonly isPlaying: boolean
}

/** Settings by which a film or a song comes to stand elsewhere. */
const COURSE = ['loop', 'pingPong', 'trimStart', 'trimEnd']

function withoutOutput(material: Material): Material {
  const { settings } = material
  return { ...material, settings: { ...settings, audioRoutes: { ...materialAudioRoutes(settings['audioRoutes']), air: false } } }
}

/**
 * Tells who plays sound what is heard of each further output's program. Whoever changes something that may concern it only asks for
 * another look: what differs from what was told last is told.
 */
export function createPhysicalAudioNotices({
  programOf,
  isLive,
  isStreamed,
  material,
  playbackOn,
  owners,
  send,
  onError,
  now = Date.now,
}: PhysicalAudioOptions) {
  const told = new Map<AdditionalDirectionId, Told>()
  let closed = false

  const placeOf = (id: AdditionalDirectionId): Place => (isLive(id) ? 'output' : isStreamed(id) ? 'stream' : null)

  function switchOwners({ presentation, material: own }: PhysicalAudioNotice, on: boolean): void {
    for (const owner of owners())
      if (presentation && own && owner.plays(presentation, own))
        Promise.resolve()
          .then(() => owner.set(presentation, on))
          .catch(onError)
  }

  /** `isMoved`: what plays there has begun, was paused or went elsewhere. */
  function look(outputId: AdditionalDirectionId, isMoved = false): void {
    const before = told.get(outputId)
    const program = programOf(outputId)
    const known = program && material(program.materialId)
    const place = known ? placeOf(outputId) : null
    const heard = known && (place === 'stream' ? withoutOutput(known) : known)
    const id = `${outputId}:1`

    const ways = COURSE.map((name) => heard?.settings[name])
    const course = JSON.stringify([place, heard?.id, ownField(program, 'nativeSourceId'), ...ways])
    const stands = (program && playbackOn(program.materialId, outputId)) ?? program
    const goesOn = !isMoved && before?.course === course
    const isPlaying = goesOn ? before.isPlaying : ownField(stands, 'playing') === true

    const notice: PhysicalAudioNotice = {
      id,
      materialId: heard?.id ?? null,
      material: place && heard ? heard : null,
      presentation:
        program && heard
          ? { ...program, settings: { ...program.settings, ...heard.settings }, audioOwnerId: id, outputSurface: outputId }
          : null,
      playing: place !== null && isPlaying && ownField(stands, 'ended') !== true,
      position: goesOn ? before.notice.position : Number(ownField(stands, 'position')) || 0,
      startedAt: goesOn ? before.notice.startedAt : now(),
    }
    if (deepEqual(notice, before?.notice)) return
    told.set(outputId, { notice, course, isPlaying })
    if (before && before.notice.material?.id !== notice.material?.id) switchOwners(before.notice, false)
    switchOwners(notice, true)
    send(notice)
  }

  return Object.freeze({
    /** Something may have changed: the open project, the outputs, or what is streamed. */
    refresh(): void {
      if (!closed) for (const outputId of ADDITIONAL_DIRECTION_IDS) look(outputId)
    },
    /** A film or a song begins, is paused or moved on the output's program; without one, whatever that shows. */
    move(outputId: AdditionalDirectionId, materialId?: string): void {
      if (!closed && (materialId === undefined || programOf(outputId)?.materialId === materialId)) look(outputId, true)
    },
    /** A source is back, maybe as another program: whoever plays its sound has to find it anew. */
    findAgain(materialId: string): void {
      if (!closed) for (const { notice } of told.values()) if (notice.material?.id === materialId) switchOwners(notice, true)
    },
    dispose: () => void (closed = true),
  })
}

export type PhysicalAudioNotices = ReturnType<typeof createPhysicalAudioNotices>
