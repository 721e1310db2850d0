// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { takeDoubleClicksAsOne } from '../toolkit/double-clicks.ts'
import { createStreamOutputControls } from './stream-output-controls.ts'

takeDoubleClicksAsOne(document)

test.each(['stream', 'record'] as const)('a double click begins the %s, and no key ends it', (output) => {
  document.body.innerHTML =
    '<button id="streamWorkspaceStatus" class="air-button"><b></b></button>' +
    '<button id="streamWorkspaceRecordBtn" class="air-button"><b></b></button>'
  const sent: string[] = []
  const bridgeOf = (name: string, running: string) => {
    let tell = (_event: unknown) => {}
    return {
      async command<Answer>({ type }: { readonly type: string }) {
        sent.push(type)
        tell({ state: { state: type === `${name}.start.v1` ? running : 'idle' } })
        return undefined as Answer
      },
      subscribe(listener: typeof tell) {
        tell = listener
        return () => {}
      },
    }
  }
  createStreamOutputControls({
    root: document.body,
    bridge: { stream: bridgeOf('stream', 'live'), record: bridgeOf('record', 'recording') },
  })
  const button = document.querySelector<HTMLElement>(`#streamWorkspace${output === 'stream' ? 'Status' : 'RecordBtn'}`)
  button?.focus()
  const click = (detail: number) => button?.dispatchEvent(new MouseEvent('click', { detail }))
  click(1)
  click(2)
  expect([sent, document.activeElement]).toEqual([[`${output}.start.v1`], document.body])
  click(1)
  expect(sent).toEqual([`${output}.start.v1`, `${output}.stop.v1`])
})
