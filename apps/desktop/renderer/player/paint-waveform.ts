import type { PlayerTrackEdit } from '#contracts/player/player-track-edit.ts'

export interface PaintedWaveform {
  /** Peaks from 0 to 1; without any there are low bars in their place. */
  readonly points: readonly number[]
  /** Seconds, like everything here. */
  readonly position: number
  readonly duration: number
  readonly edit?: PlayerTrackEdit | undefined
  readonly withCues?: boolean
}

interface Colours {
  readonly ground: string
  readonly line: string
  readonly played: string
  readonly unplayed: string
  readonly mark: string
}

const PLACEHOLDER = 0.035
const colours = new WeakMap<Document, Colours>()

function coloursOf({ ownerDocument: document }: HTMLElement): Colours {
  const known = colours.get(document)
  if (known) return known
  const style = document.defaultView?.getComputedStyle(document.documentElement)
  const colour = (name: string) => style?.getPropertyValue(name) || 'gray'
  const read = {
    ground: colour('--well'),
    line: colour('--line'),
    played: colour('--text'),
    unplayed: colour('--edge'),
    mark: colour('--choice'),
  }
  colours.set(document, read)
  return read
}

/** The canvas at the size it is shown in, in the pixels of the display; drawn on in those of the page. */
export function canvasOf(canvas: HTMLCanvasElement, fallback: { readonly width: number; readonly height: number }) {
  const width = canvas.clientWidth || fallback.width
  const height = canvas.clientHeight || fallback.height
  const ratio = Math.max(1, canvas.ownerDocument.defaultView?.devicePixelRatio ?? 1)
  const size = { width: Math.round(width * ratio), height: Math.round(height * ratio) }
  if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size)
  const context = canvas.getContext('2d')
  context?.setTransform(ratio, 0, 0, ratio, 0, 0)
  return { context, width, height }
}

/** Draws a track: what has been played and what not, the parts that are left out, the play head. */
export function paintWaveform(canvas: HTMLCanvasElement, { points, position, duration, edit, withCues }: PaintedWaveform): void {
  const { context, width, height } = canvasOf(canvas, { width: 600, height: 44 })
  if (!context) return
  const { ground, line, played, unplayed, mark } = coloursOf(canvas)
  context.fillStyle = ground
  context.fillRect(0, 0, width, height)
  const middle = Math.round(height / 2) + 3
  context.fillStyle = line
  context.fillRect(0, middle, width, 1)

  const count = points.length || Math.max(120, Math.floor(width / 2))
  const share = duration > 0 ? position / duration : 0
  for (let bar = 0; bar < count; bar++) {
    const tall = Math.max(2, (points[bar] ?? PLACEHOLDER) * (height - 12))
    context.fillStyle = duration > 0 && bar / count <= share ? played : unplayed
    context.fillRect((bar * width) / count, middle - tall / 2, Math.max(1, width / count - 0.75), tall)
  }
  if (!(duration > 0)) return

  const at = (seconds: number) => (width * seconds) / duration
  if (edit) {
    const [start, end] = [at(edit.start), at(edit.end ?? duration)]
    context.globalAlpha = 0.72
    context.fillStyle = ground
    context.fillRect(0, 0, start, height)
    context.fillRect(end, 0, width - end, height)
    context.globalAlpha = 1
    context.fillStyle = mark
    if (start > 0) context.fillRect(Math.round(start), 0, 1, height)
    if (end < width) context.fillRect(Math.round(end), 0, 1, height)
    context.font = 'bold 10px sans-serif'
    for (const [index, cue] of (withCues ? edit.cues : []).entries()) {
      if (cue === null) continue
      const x = Math.round(at(cue))
      context.fillRect(x, 0, 1, height)
      context.fillText(String(index + 1), Math.min(x + 3, width - 8), 12)
    }
  }
  context.fillStyle = played
  context.fillRect(Math.min(width - 1, Math.round(at(position))), 0, 1, height)
}
