import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import type { ScreenCaptureComponent } from '#native/screen-capture/index.ts'
import { createPrivateScreens } from './private-screens.ts'
import { connectX, findExtension } from './x-connection.ts'

test('a screen that hangs goes all the same', async () => {
  const { screens } = createPrivateScreens({} as ScreenCaptureComponent)
  const screen = await screens.open({ width: 640, height: 360 })
  const server = Number(execFileSync('pgrep', ['-P', String(process.pid), 'Xvfb']))
  process.kill(server, 'SIGSTOP')
  await screen.close()
  expect(() => process.kill(server, 0)).toThrow('ESRCH')
})

test('programs find no OpenGL on a screen, with which offices would take more memory for each slide', async () => {
  const { screens } = createPrivateScreens({} as ScreenCaptureComponent)
  const screen = await screens.open({ width: 640, height: 360 })
  expect(await findExtension(await connectX(screen.display), 'GLX')).toBe(undefined)
  await screen.close()
})
