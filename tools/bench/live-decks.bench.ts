import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createImpressShows } from '#adapters/presentation/impress-show.ts'
import { writeTestDeck } from '#adapters/presentation/test-deck.ts'
import { loadScreenCapture } from '#native/screen-capture/index.ts'
import { createCaptureProducers } from '#platform/capture-producers.ts'
import { createPrivateScreens } from '#platform/x11/private-screens.ts'
import { temporaryFolder } from '../../tests/studio.ts'

const fade = '<p:transition spd="slow"><p:fade/></p:transition>'

/** How soon a deck with animations can be shown, and how smoothly it moves. */
export const rows = async () => {
  const folder = await temporaryFolder()
  const path = join(folder, 'live.pptx')
  const colours = ['FF0000', '00FF00', '0000FF', 'FFFF00', 'FF00FF']
  await writeTestDeck(path, { slides: colours.map((colour) => ({ colour, text: colour, extra: fade })) })
  const component = loadScreenCapture()
  const { screens, findSpot } = createPrivateScreens(component)
  const producers = createCaptureProducers(component, findSpot)
  const start = performance.now()
  const show = await createImpressShows({ openScreen: screens.open })(path, {})
  const prepared = (performance.now() - start) / 1000
  try {
    const pictures = () => producers.status(show.captureId).frames
    producers.ensureProducer(show.captureId, 30, 'bgra', 0, 0)
    let [most, answered] = [0, Infinity]
    for (const _ of colours.slice(1)) {
      const asked = performance.now()
      await show.click('next')
      answered = Math.min(answered, performance.now() - asked)
      const counts: number[] = []
      for (let look = 0; look < 50; ++look, await sleep(50)) counts.push(pictures())
      most = Math.max(most, ...counts.slice(20).map((count, index) => count - (counts[index] ?? 0)))
    }
    return [
      { name: 'a live deck until its first slide stands', value: prepared, unit: 's', goal: '< 10' },
      { name: 'a click until it stands on its next slide', value: answered, unit: 'ms', goal: '< 150' },
      { name: 'pictures in a second of a fade', value: most, unit: '', goal: '>= 25' },
    ]
  } finally {
    producers.stopProducer(show.captureId)
    await show.end()
    await rm(folder, { recursive: true, force: true })
  }
}
