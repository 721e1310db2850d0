import { readdirSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { runFolder } from '#native/load-component.ts'
import { pictureOf } from '#native/tests/pictures.ts'
import { loadOutputView } from '#native/output-view/index.ts'

/** The size of the main program. */
export const PROGRAM = { width: 1920, height: 1080 }

// The studio inherits the name of this process's run, so that its pictures can be read here.
const view = loadOutputView()

/**
 * The one provider that shows a frame sixty times a second although nothing moves, and is not black as the programs of further
 * outputs are: a picture has to be on air.
 */
export async function findProgram(): Promise<FrameProviderHandle> {
  const generations = () =>
    new Map(
      readdirSync(runFolder())
        .filter((name) => /^[0-9a-f]{16}$/.test(name))
        .map((name) => {
          const texture = view.acquireFrameProviderSharedTexture(name)
          const isProgram =
            texture?.textureInfo.codedSize.width === PROGRAM.width &&
            pictureOf(texture.textureInfo)
              .at(PROGRAM.width / 2, PROGRAM.height / 2)
              .some((value, channel) => channel < 3 && value > 0)
          texture?.release()
          return [name, isProgram ? texture.generation : 0]
        }),
    )
  const before = generations()
  await sleep(1000)
  const rises = [...generations()].map(([name, generation]) => [name, generation - (before.get(name) ?? generation)] as const)
  const [program] = rises.toSorted(([, a], [, b]) => b - a)
  if (!program || program[1] < 20) throw new Error('There is no program')
  return program[0]
}
