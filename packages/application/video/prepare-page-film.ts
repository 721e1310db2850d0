import { codedError } from '#contracts/core/coded-error.ts'

export interface PageFilmOptions {
  /** Where a film lies as one that pages can play, or the conversion that it needs first. */
  readonly playableFile: (location: string) => Promise<string | { readonly conversion: Promise<unknown> }>
  /** A material is ready that somebody wanted to show earlier. */
  readonly onLate: (materialId: string) => void
}

/** Pages can't play every film: such a one is converted once, which takes longer than a scene waits. */
export function createPreparePageFilm({ playableFile, onLate }: PageFilmOptions) {
  const failures = new Map<string, unknown>()

  return async function preparePageFilm(location: string, materialId: string): Promise<string> {
    const failure = failures.get(location)
    failures.delete(location)
    if (failure) throw failure
    const playable = await playableFile(location)
    if (typeof playable === 'string') return playable
    playable.conversion.then(
      () => onLate(materialId),
      (error: unknown) => failures.set(location, error),
    )
    throw codedError('VIDEO_FRAME_PREPARING', 'Видео для рамки ещё подготавливается. Повторите чуть позже.')
  }
}
