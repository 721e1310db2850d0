import type { Waveform } from '#contracts/player/player-files.ts'
import type { PlayerTrack } from '#contracts/player/player-set.ts'
import { clockText, preciseClockText } from '../toolkit/clock-text.ts'
import { element, setControlTitle } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { paintWaveform } from './paint-waveform.ts'
import { isGone } from './track-list-view.ts'

export interface PlayerWaveformOptions {
  readonly document: Document
  readonly onSeek: (trackId: string, position: number) => void
  readonly onCue: (trackId: string, index: number) => void
  readonly onAdd: () => void
}

export interface ShownTrack {
  readonly track: PlayerTrack | undefined
  readonly analysis: Waveform | undefined
  readonly duration: number
}

const EMPTY = 'Добавьте музыку в плейлист'

/** The chosen track above the lists: its sound, how far it has come, and its cue points. */
export function createPlayerWaveform({ document, onSeek, onCue, onAdd }: PlayerWaveformOptions) {
  const box = pageElement(document, '#musicWaveformBox')
  const canvas = pageElement<HTMLCanvasElement>(box, '#musicWaveform')
  const title = pageElement(box, '#musicWaveformTitle')
  const time = pageElement(box, '#musicTime')
  const layer = element(document, 'div', { class: 'music-cues' })
  canvas.after(layer)
  let shown: ShownTrack = { track: undefined, analysis: undefined, duration: 0 }
  let drawnCues = ''

  function drawCues({ track, duration }: ShownTrack): void {
    const offered = track && !isGone(track) && duration > 0 ? (track.edit?.cues ?? []) : []
    const key = JSON.stringify([track?.id, duration, offered])
    if (key === drawnCues) return
    drawnCues = key
    const markers = offered.flatMap((cue, index) => {
      if (cue === null || cue >= duration) return []
      const marker = element(
        document,
        'button',
        { type: 'button', class: 'music-cue', 'data-cue-index': index },
        String(index + 1),
      )
      setControlTitle(marker, `Запустить с точки ${index + 1} · ${preciseClockText(cue)}`)
      marker.style.insetInlineStart = `${(cue / duration) * 100}%`
      return [marker]
    })
    layer.replaceChildren(...markers)
  }

  function draw(next = shown): void {
    shown = next
    const { track, analysis, duration } = shown
    const position = track?.position ?? 0
    title.textContent = track?.name ?? EMPTY
    title.translate = !track
    time.textContent = `${clockText(position)} / ${clockText(duration)}`
    paintWaveform(canvas, { points: analysis?.waveform ?? [], position, duration, edit: track?.edit })
    drawCues(shown)
  }

  /** Where the song was before the last click. */
  let before: { readonly trackId: string; readonly position: number } | undefined
  canvas.addEventListener('click', ({ clientX, detail }) => {
    // Pressed without a mouse, as by a controller, it is a button.
    if (detail === 0) return onAdd()
    // Whoever chose a place by mouse goes on elsewhere: a clicker still turns the pages on air.
    canvas.blur()
    if (detail > 1) return
    const { track, duration } = shown
    const { left, width } = canvas.getBoundingClientRect()
    before = track && duration > 0 ? { trackId: track.id, position: track.position } : undefined
    if (before) onSeek(before.trackId, Math.min(1, Math.max(0, (clientX - left) / width)) * duration)
  })
  canvas.addEventListener('dblclick', () => {
    // Whoever adds music doesn't mean the song that is there: it must not begin in its middle.
    if (before) onSeek(before.trackId, before.position)
    onAdd()
  })
  canvas.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    if (!event.repeat) canvas.click()
  })
  layer.addEventListener('click', ({ target }) => {
    const marker = target instanceof Element ? target.closest<HTMLElement>('[data-cue-index]') : null
    if (marker && shown.track) onCue(shown.track.id, Number(marker.dataset['cueIndex']))
  })
  const sizes = new ResizeObserver(() => draw())
  sizes.observe(canvas)

  return {
    draw,
    dispose(): void {
      sizes.disconnect()
      layer.remove()
    },
  }
}
