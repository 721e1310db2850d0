// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createPatientDrawing } from './patient-drawing.ts'

test('a button that is pressed stays until its click is heard', async () => {
  const button = document.body.appendChild(document.createElement('section')).appendChild(document.createElement('button'))
  const heard: string[] = []
  const drawing = createPatientDrawing(document.querySelector('section')!, () => heard.push('draw'), new AbortController().signal)
  button.addEventListener('click', () => heard.push('click'))
  button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  drawing.ask()
  await new Promise((resolve) => setTimeout(resolve, 10))
  button.dispatchEvent(new Event('pointerup', { bubbles: true }))
  button.click()
  await vi.waitFor(() => expect(heard).toEqual(['click', 'draw']))
})
