import { isOneOf } from '../core/shape.ts'
import type { PictureTransform } from '../material/picture-settings.ts'
import type { DirectionId, OutputSourceMode } from './directions.ts'

/** How an output places the program picture: percent, turned clockwise by degrees. */
export interface OutputTransform extends PictureTransform {
  readonly videoRenderFps: 30 | 60
  /** "auto" is the aspect of the output itself. */
  readonly sceneAspect: 'auto' | '16:9' | '16:10' | '4:3' | '21:9' | '1:1' | '9:16'
}

export type OutputState = 'detached' | 'attaching' | 'ready' | 'presenting' | 'lost' | 'detaching'
/** Whether an output in this state is seen on its display. */
export const isShowing = isOneOf(['ready', 'presenting'])
export type OutputCover = 'none' | 'blackout' | 'calibration'

/** One output window as its coordinator knows it. */
export interface OutputWindowSnapshot {
  readonly state: OutputState
  /** Empty when there is none. */
  readonly displayId: string
  /** The last one shown there. */
  readonly revision: number
  readonly cover: OutputCover
  readonly transform: OutputTransform
  readonly wanted: boolean
  /** Absent, like the time, for an output that has no window. */
  readonly preferredDisplayId?: string
  /** Milliseconds. */
  readonly updatedAt?: number
}

/** The published state of one output. */
export interface OutputSnapshot extends OutputWindowSnapshot {
  readonly outputId: DirectionId
  readonly name: string
  readonly sourceMode: OutputSourceMode
  readonly sourceDirectionId: DirectionId
}
