import type { DirectionStage } from '#contracts/output/directions.ts'

interface Playing {
  readonly materialId: string
  readonly playing: boolean
  /** A slide show that a program runs: its animations are steps, too, and only it knows where they end. */
  readonly stepsItself?: boolean
}

export interface PageTransport extends Playing {
  readonly kind?: 'presentation'
  readonly page: number
  readonly pageCount: number
}

export interface PictureTransport extends Playing {
  readonly index: number
  readonly count: number
}

/** In seconds. */
export interface TimeTransport extends Playing {
  readonly position: number
  readonly duration: number
  readonly min?: number
  readonly max?: number
  /** Plays back and forth. */
  readonly pingPong?: boolean
  readonly direction?: 'forward' | 'reverse'
}

export type StageTransport = PageTransport | PictureTransport | TimeTransport

/** What the owner of a kind of material says of the two stages: nothing where none of his stands. */
export type StageTransports<Transport extends StageTransport> = Readonly<Record<DirectionStage, Transport | null>>

export type DiscreteKind = 'pdf' | 'image-folder' | 'presentation'

export const isTimed = (transport: StageTransport): transport is TimeTransport => 'position' in transport
