import { expect, test } from 'vitest'
import { createMaterialPatches } from './material-patches.ts'

test('while footage is made, the sound can still be changed and the footage be taken back', async () => {
  const sent: object[] = []
  const answers: (() => void)[] = []
  const patches = createMaterialPatches({
    send: async (_, patch) => {
      sent.push(patch)
      if (patch['pingPong'] === true) await new Promise<void>((resolve) => answers.push(resolve))
    },
    getSession: () => 1,
    isListed: () => true,
    onError: () => {},
    onSettled: () => {},
  })
  patches.change('film', { pingPong: true })
  patches.change('film', { muted: true })
  await expect.poll(() => sent).toEqual([{ pingPong: true }, { muted: true }])
  expect(patches.unsettled('film')).toEqual({ pingPong: true })
  patches.change('film', { pingPong: false })
  await expect.poll(() => sent.at(-1)).toEqual({ pingPong: false })
  for (const answer of answers) answer()
  await expect.poll(() => patches.unsettled('film')).toBeUndefined()
})
