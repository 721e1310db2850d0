import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startScreen, type Screen } from './screen.ts'
import { openSoundServer, type SoundServer } from './sound-server.ts'
import { startStudio, type Studio } from './studio.ts'

const SILENT = expect.toSatisfy((level: number) => level < -50)
const TONE = expect.closeTo(-6, 0)
const settled = { timeout: 60_000 }

let server: SoundServer
let screen: Screen
let studio: Studio
beforeAll(async () => {
  server = await openSoundServer()
  screen = await startScreen()
  studio = await startStudio({ display: screen.display })
})
afterAll(async () => {
  await studio?.dispose()
  await screen?.dispose()
  await server?.close()
})

const hall = () => server.listen('hall', 440, 880)

test('a captured screen brings what other programs play, which are silent themselves, and nothing of the studio', async () => {
  const { page } = studio
  const early = server.play(440)
  await vi.waitFor(async () => expect(await hall()).toEqual([TONE, SILENT]), settled)
  await page.locator('#sourcesModeBtn').click()
  await page.locator('.source-choice-card', { hasText: 'Экран' }).click()
  const card = page.locator('#captureMaterials .media-item')

  // By itself, whatever is on air.
  await card.locator('[data-material-settings]').click()
  await page.locator('[data-material-quick-section=extra]').click()
  const independent = page.locator('[data-independent-material-audio]')
  for (const [act, isTaken] of [
    ['Включить независимый звук', true],
    ['Выключить независимый звук', false],
  ] as const) {
    await independent.filter({ hasText: act }).click()
    await vi.waitFor(() => expect(server.outputOf(early) !== 'hall').toBe(isTaken), settled)
    await vi.waitFor(async () => expect(await hall()).toEqual([TONE, SILENT]), settled)
  }
  await page.keyboard.press('Escape')

  await card.locator('.media-preview').click()
  await page.locator('#previewMeta').getByText('CAPTURE').waitFor()
  expect(server.outputOf(early)).toBe('hall')
  await page.locator('#sceneTake').click()
  await vi.waitFor(() => expect(server.outputOf(early)).not.toBe('hall'), settled)
  const late = server.play(880)
  await vi.waitFor(async () => expect(await hall()).toEqual([TONE, TONE]), settled)
  expect(server.outputOf(late)).not.toBe('hall')

  await page.evaluate(
    async (materialId) => {
      const stamp = { commandId: crypto.randomUUID(), createdAt: new Date().toISOString() }
      const payload = { materialId, patch: { volume: 50 } }
      await window.lyrStudio2.captureCommands.handle({ ...stamp, type: 'capture.source.settings.v1', payload })
    },
    await card.getAttribute('data-material-id'),
  )
  const LOWER = expect.closeTo(-12, 0)
  await vi.waitFor(async () => expect(await hall()).toEqual([LOWER, LOWER]), settled)

  const sound = card.locator("[data-material-control='sound']")
  await sound.click()
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, SILENT]), settled)
  expect([server.outputOf(early), server.outputOf(late)]).not.toContain('hall')

  await sound.click()
  await vi.waitFor(async () => expect(await hall()).toEqual([LOWER, LOWER]), settled)
  // What the studio plays would go round for ever if it came back.
  early.kill()
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, LOWER]), settled)
  await card.locator("[data-material-control='remove']").click()
  await page.getByRole('button', { name: 'Удалить из проекта' }).click()
  await vi.waitFor(() => expect(server.outputOf(late)).toBe('hall'), settled)
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, TONE]), settled)
})
