import { rm } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openWebWindow } from '#platform/web/web-window.ts'
import { startScreen } from '../../tests/screen.ts'
import { temporaryFolder } from '../../tests/studio.ts'
import { loadScreenCapture } from './index.ts'
import { watchColours } from './seen-colours.ts'

const HEAD = 80
const nothing = () => undefined

test('one web page gives way to another without a picture of neither', async () => {
  const screen = await startScreen()
  onTestFinished(screen.dispose)
  vi.stubEnv('DISPLAY', screen.display)
  onTestFinished(() => void vi.unstubAllEnvs())
  const folder = await temporaryFolder()
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const window = await openWebWindow({
    ...{ profileFolder: folder, stripFolder: folder, stripHeight: HEAD, title: 'Pages', className: 'pages' },
    size: { width: 640, height: 360 + HEAD },
    pageIn: ({ width, height }) => ({ x: 0, y: HEAD, width, height: height - HEAD }),
    news: { heard: nothing, windowRefused: nothing, moved: nothing, closed: nothing },
  })
  onTestFinished(window.close)
  async function open(colour: string) {
    const page = await window.openPage({ changed: nothing, fullScreen: nothing, closed: nothing })
    await page.load(`data:text/html,<body style="background:${colour}">`)
    return page
  }
  const [blue, lime] = [await open('blue'), await open('lime')]
  window.show(blue)
  window.appear()

  const place = { window: Number(/\d+/.exec(window.sourceId)?.[0]) }
  const grabber = loadScreenCapture().openGrabber(screen.display, place, 60)
  onTestFinished(grabber.close)
  const { seen, until } = watchColours(grabber.handle, [100, 100])
  const [BLUE, LIME] = ['0,0,255,255', '0,255,0,255']
  await until(BLUE)
  seen.length = 0
  window.show(lime)
  await until(LIME)
  expect(seen.filter((colour) => colour !== BLUE)).toEqual([LIME])
})
