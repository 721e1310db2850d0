// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createStreamStageViews } from './stream-stage-views.ts'

test('a stage that nobody looks at keeps no picture for the next time', async () => {
  const frames = { preview: document.createElement('div'), live: document.createElement('div') }
  const views = createStreamStageViews({
    window,
    frames,
    bridge: {
      finalComposition: { enabled: true },
      streamViews: { connect: async () => ({ preview: null, live: null }), disconnect: async () => {} },
      streamScene: { subscribe: () => () => {} },
    },
    onError() {},
  })
  await views.open()
  for (const frame of Object.values(frames)) frame.append(document.createElement('canvas'))
  await views.close()
  expect(Object.values(frames).map(({ childElementCount }) => childElementCount)).toEqual([0, 0])
})
