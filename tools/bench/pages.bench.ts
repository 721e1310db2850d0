import { setTimeout as sleep } from 'node:timers/promises'
import type { PageCompositor } from '#desktop/adapters/compositor/page-compositor.ts'
import { openCompositor, openNumberedSource, prepare } from '../../tests/compositor-desk.ts'
import { openFrameDesk } from '../../tests/frame-desk.ts'
import { NUMBERED_PAGE } from '../../tests/numbered-page.ts'
import { image, picture } from '../../tests/stage-page.ts'

const SIZE = { width: 1920, height: 1080 }
const TAKES = 9
const SECONDS = 5

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

/** How many different pictures come out while something happens. */
async function picturesDuring(compositor: PageCompositor, happening: () => Promise<unknown>): Promise<number> {
  const pictures = new Set<number>()
  const detach = compositor.attachNative('bench', ({ textureInfo }) => void pictures.add(textureInfo.handle.content))
  await happening()
  detach()
  return pictures.size
}

export const rows = async () => {
  const desk = await openFrameDesk({ compositor: 'built', encoder: NUMBERED_PAGE })
  const { router, composition, dispose } = await openNumberedSource(desk, SIZE)
  const compositor = await openCompositor(desk, {
    ...SIZE,
    onSourceRequired: router.prepare,
    onStageReleased: router.release,
  })

  const takes: number[] = []
  for (let take = 0; take < TAKES; take++) {
    const start = performance.now()
    const staged = await compositor.stageCommit(
      await prepare(compositor, String(take), image(picture(take % 2 ? 'red' : 'blue'))),
    )
    takes.push(performance.now() - start)
    staged.commit()
    await staged.finalize()
  }
  const next = await prepare(compositor, 'next', image(picture('green')))
  const dissolve = await picturesDuring(compositor, () =>
    compositor.commit(next, { transition: { type: 'dissolve', durationMs: 1000 } }),
  )
  await compositor.commit(await prepare(compositor, 'live', composition))
  const live = await picturesDuring(compositor, () => sleep(SECONDS * 1000))

  await compositor.dispose()
  await dispose()
  await desk.dispose()
  return [
    { name: 'compositor page, a still until its first frame is ready', value: median(takes), unit: 'ms', goal: '< 100' },
    { name: 'compositor page, 1080p60 dissolve', value: dissolve, unit: 'frames/s', goal: '>= 30' },
    { name: 'compositor page, 1080p60 source in a composition', value: live / SECONDS, unit: 'frames/s', goal: '>= 30' },
  ]
}
