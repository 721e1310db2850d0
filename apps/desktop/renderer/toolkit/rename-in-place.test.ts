// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { renameInPlace } from './rename-in-place.ts'

test('what is clicked in the field is not clicked on the line that it stands in', () => {
  document.body.innerHTML = '<button><span>Song</span></button>'
  const play = vi.fn()
  document.body.addEventListener('dblclick', play)
  const name = document.querySelector('span') ?? expect.fail()
  renameInPlace(name, { name: 'Song', attributes: {}, onCommit() {}, onEnd() {} })
  document.querySelector('input')?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  expect(play).not.toHaveBeenCalled()
})
