// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { renameInPlace } from './rename-in-place.ts'

test.each(['input', 'button'])('marking words that ends on the %s does nothing to the line around the field', (end) => {
  document.body.innerHTML = '<button><span>Song</span></button>'
  const play = vi.fn()
  document.body.addEventListener('dblclick', play)
  const name = document.querySelector('span') ?? expect.fail()
  renameInPlace(name, { name: 'Song', attributes: {}, onCommit() {}, onEnd() {} })
  document.querySelector(end)?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  expect(play).not.toHaveBeenCalled()
})
