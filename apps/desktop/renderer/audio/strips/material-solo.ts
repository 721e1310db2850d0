import type { Material } from '#contracts/project/project-document.ts'
import type { StereoPeaks } from '../graph/level-meters.ts'

export interface SoloSnapshot {
  /** The headphones; null until they are chosen. */
  readonly deviceId: string | null
  readonly materialId: string | null
  readonly phase: 'idle' | 'loading' | 'playing'
}

/** How a film stands on Preview. */
export interface PreviewVideo {
  readonly materialId: string
  readonly nativeSourceId: string
  readonly position: number
  readonly playing: boolean
  readonly hasAudio: boolean
  readonly observedAt: number
  readonly settings: Readonly<Record<string, unknown>>
}

/** Listening to one material alone, as far as its strip needs it. */
export interface MaterialSoloPort {
  snapshot(): SoloSnapshot
  subscribe(listener: (snapshot: SoloSnapshot) => void): () => void
  /** Listens on these headphones from now on. Fails with a text for the operator when they are not there. */
  selectDevice(deviceId: string): Promise<unknown>
  supports(material: Material): boolean
  /** Begins, or ends what has begun. Fails with a text for the operator. */
  toggle(material: Material): Promise<unknown>
  stop(materialId: string): void
  readMeter(materialId: string): StereoPeaks | null
  /** The level of a film that is decoded outside of the page and heard by nobody. */
  observeVideoPreview(state: PreviewVideo): StereoPeaks
  clearPreview(): void
}
