import { expect, test } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createDesktopSources, type DesktopSourcesOptions } from './desktop-sources.ts'

const pause = () => new Promise((resolve) => setTimeout(resolve, 1))

test('of two windows that are opened in the same moment each has its own picture', async () => {
  let selected = ''
  const desktop = createDesktopSources({
    async select(captureId: string) {
      selected = captureId
      await pause()
      return null
    },
    videos: {
      async captureDisplay() {
        await pause()
        return selected
      },
    },
  } as unknown as DesktopSourcesOptions)
  const opened = ['notes', 'clock'].map((captureId) =>
    desktop.open(testMaterial(captureId, 'capture', { source: { uri: '', captureKind: 'window', captureId } }), () => {}),
  )
  expect((await Promise.all(opened)).map(({ stream }) => stream)).toEqual(['notes', 'clock'])
})
