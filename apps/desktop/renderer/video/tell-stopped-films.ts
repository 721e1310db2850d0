import type { Material } from '#contracts/project/project-document.ts'
import type { VideoEvent } from '#contracts/video/video-event.ts'

export interface StoppedFilmsOptions {
  /** Those of all outputs and of the stream. */
  readonly events: { subscribe(listener: (event: VideoEvent) => void): () => void }
  readonly warn: (message: string) => void
}

/** Tells the operator which film has stopped by itself, wherever it played: it would look as if somebody had paused it. */
export function tellStoppedFilms({ events, warn }: StoppedFilmsOptions): () => void {
  const playing = new Map<string, Material>()

  return events.subscribe((event) => {
    switch (event.type) {
      case 'video.playback.changed.v1':
      case 'video.position.changed.v1':
        if (event.state.playing) playing.set(event.surface, event.material)
        else playing.delete(event.surface)
        break
      case 'video.runtime.failed.v1': {
        const film = playing.get(event.surface ?? '')
        if (film && film.id === event.materialId)
          warn(`Видео «${film.name}» остановилось из-за сбоя. Нажмите «Воспроизвести», чтобы продолжить.`)
        break
      }
      default:
    }
  })
}
