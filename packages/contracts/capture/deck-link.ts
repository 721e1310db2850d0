/** One input of a DeckLink card. */
export interface DeckLinkDevice {
  /** "decklink:" and a number. */
  readonly id: string
  readonly name: string
  /** Its cable brings sound. */
  readonly embeddedAudio: boolean
}

export interface DeckLinkPicture {
  /** Planar 4:2:2 with 8 bits. */
  readonly data: Uint8Array
  readonly width: number
  readonly height: number
  /** Microseconds, as the duration, which is 0 when the card doesn't tell it. */
  readonly timestamp: number
  readonly duration: number
  readonly rec601: boolean
}

export interface DeckLinkPacket {
  /** Interleaved, signed, 16 bits, two channels. */
  readonly data: Uint8Array
  readonly frames: number
  /** Microseconds. */
  readonly timestamp: number
}

/** How the signal is. */
interface DeckLinkSignal {
  /** Pictures that came so far. */
  readonly received: number
  readonly mode: string
  readonly noSignal: boolean
  readonly repairEnabled: boolean
  readonly repairedFrames: number
}

export interface DeckLinkReading extends DeckLinkSignal {
  readonly video?: DeckLinkPicture | null
  readonly audio?: readonly DeckLinkPacket[] | null
}

/** Reads the cards. Nothing here waits; everything may throw. */
export interface DeckLinkInputs {
  list(): readonly DeckLinkDevice[]
  start(id: string): void
  stop(id: string): void
  read(id: string, wantVideo: boolean, wantAudio: boolean): DeckLinkReading
}

/** From the process that reads the cards to a page. */
export type DeckLinkMessage =
  | { readonly type: 'ready' }
  | ({ readonly type: 'video' } & DeckLinkPicture & DeckLinkSignal)
  | { readonly type: 'audio'; readonly packets: readonly DeckLinkPacket[] }
  | { readonly type: 'error'; readonly message: string }

/** A page has room for one more. */
export interface DeckLinkCredit {
  readonly type: 'video-credit' | 'audio-credit'
}

export interface DeckLinkOpening {
  readonly token: string
  readonly deviceId: string
  readonly audio: boolean
}

export const DECK_LINK_CHANNELS = Object.freeze({
  list: 'lyr2:decklink:list',
  open: 'lyr2:decklink:open',
  /** To the page, with the port of what it opened. */
  port: 'lyr2:decklink:port',
})
