import type { ResourceLease } from '../core/envelopes.ts'

/** Keeps a page's file on disk until it is released. */
export interface FrameLease extends ResourceLease {
  readonly runtimeLocation: string
  release(): Promise<void>
}

/** A rendered page of a document, as the renderer wrote it. */
export interface RenderedFrame {
  /** From 1. */
  readonly page: number
  /** Present when the document's file has changed since it was opened: tells the picture from earlier ones of the page. */
  readonly version?: string
  readonly width: number
  readonly height: number
  readonly mimeType: 'image/png'
  /** Of all that is on disk. */
  readonly byteLength: number
  readonly runtimeLocation: string
  /** A smaller picture for the operator's stages. It stays and goes with the other. */
  readonly stageLocation?: string
}

/** A rendered page that others may read. Whoever does so takes a lease first. */
export interface FrameFile extends RenderedFrame {
  acquire(): FrameLease
}
