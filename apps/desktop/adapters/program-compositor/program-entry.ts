import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { ProgramRequest } from '#contracts/scene/program-compositor.ts'
import { CUT, type SceneTransition } from '#contracts/scene/scene-event.ts'
import { createSignal } from '../compositor/signal.ts'
import type { PictureSize } from './direction-program.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import type { ReadyFrame } from './program-frames.ts'
import type { ProgramPicture } from './program-picture.ts'

/** One picture of a program, from its preparation until it has left the air. */
export interface ProgramEntry {
  readonly id: number
  readonly materialId: string | null
  readonly size: PictureSize
  /** With every change of look that was tried on it since. */
  presentation: ProgramRequest['presentation']
  metadata: ProgramRequest['metadata']
  picture: ProgramPicture
  /** What the operator tries beyond the picture's own transform. */
  look: Readonly<Record<string, unknown>>
  intent: PreparationIntent
  /** "black": shown while there is nothing else; it needs no take. */
  status: 'black' | 'prepared' | 'committing' | 'active' | 'retired' | 'rejected'
  transition: SceneTransition
  /** Of its last configuration of the core. */
  frameToken: number
  /** The newest frame that could go on air, while it is being committed. */
  ready?: ReadyFrame
  /** Hears of that frame, and of the end of the entry. */
  wake: () => void
  /** Given when its stage has shown it, or ended. */
  published: ReturnType<typeof createSignal>
  closing?: Promise<void>
}

export type EntryWish = Pick<ProgramEntry, 'id' | 'size' | 'picture' | 'intent' | 'status'>

export function createEntry(request: ProgramRequest, wish: EntryWish): ProgramEntry {
  const { materialId, presentation, metadata } = deepCopy(request)
  return {
    ...wish,
    materialId,
    presentation,
    metadata,
    look: {},
    transition: CUT,
    frameToken: 0,
    wake: () => {},
    published: createSignal(),
  }
}
