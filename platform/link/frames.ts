import type { Capabilities } from '../capabilities.ts'
import type { PaintingWish } from '../frames/frame-messages.ts'

/**
 * What goes over a link, each frame one list that begins with its kind.
 *
 *   page to main process    Request id channel arguments, Notice channel payload
 *   main process to page    Answer id value, Failure id text, Notice channel payload port-ids
 *   both ways               PortMessage id message, PortClose id
 *   main process to holder  PortOpen id: what is posted may be sent here
 *                           PortRoad id token: it goes on a socket of its own instead
 */
export const Frame = {
  Request: 1,
  Notice: 2,
  Answer: 3,
  Failure: 4,
  PortMessage: 5,
  PortClose: 6,
  PortOpen: 7,
  PortRoad: 8,
} as const

/** The one-time addresses of links and of roads at the pages' own origin. */
export const LINK_ADDRESS = '/link/'
export const ROAD_ADDRESS = '/road/'

/** Under this name the page's window holds its pass, as JSON. The bridge takes it away before the page's scripts run. */
export const PASS_NAME = '__studioSecret'

/** What the bridge of a page may know of the machine and of how the studio was started. */
export interface PageEnvironment {
  readonly capabilities: Capabilities
  /** Somebody records how sound and pictures travel. */
  readonly traceFrames: boolean
  /** This page is never on a screen: its pictures go to native code. */
  readonly painting?: PaintingWish
}

/** What a page's main frame, and no other frame, is given before its first script. */
export interface PagePass {
  readonly secret: string
  readonly pageArguments: readonly string[]
  readonly environment: PageEnvironment
}
