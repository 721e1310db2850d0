// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import type { PlayerTrack } from '#contracts/player/player-set.ts'
import { createPlayerWaveform } from './player-waveform.ts'

function openWaveform() {
  const { body } = document
  body.innerHTML = `
    <div id="musicWaveformBox">
      <canvas id="musicWaveform" tabindex="0"></canvas><b id="musicWaveformTitle"></b><b id="musicTime"></b>
    </div>`
  const done: unknown[] = []
  const waveform = createPlayerWaveform({
    document,
    onSeek: (_, position) => done.push(position),
    onCue: () => undefined,
    onAdd: () => done.push('add'),
  })
  const track = { id: 'song', name: 'Песня', position: 2 } as PlayerTrack
  waveform.draw({ track, analysis: undefined, duration: 60 })
  return { done, canvas: document.querySelector('canvas') ?? expect.fail() }
}

test('whoever adds music by a double click leaves the song that is there where it was', () => {
  const { done, canvas } = openWaveform()
  for (const [name, detail] of [
    ['click', 1],
    ['click', 2],
    ['dblclick', 2],
  ] as const)
    canvas.dispatchEvent(new MouseEvent(name, { detail, clientX: 9 }))
  expect(done.slice(-2)).toEqual([2, 'add'])
})

test('a click by mouse leaves the keys to the pages on air, and a controller adds music instead of playing the song anew', () => {
  const { done, canvas } = openWaveform()
  canvas.focus()
  canvas.dispatchEvent(new MouseEvent('click', { detail: 1 }))
  expect(document.activeElement?.id).toBe('')
  done.length = 0
  canvas.click()
  expect(done).toEqual(['add'])
})
