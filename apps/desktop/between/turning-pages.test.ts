import { expect, test, vi } from 'vitest'
import { createPlayedDesk } from './played-desk.ts'

test('with a scene its page hears where a running show stands, and whether pages turn by themselves there', async () => {
  const { bridge, root, close } = await createPlayedDesk()
  bridge.sceneAudio.subscribe((transaction: object) => bridge.sceneAudio.acknowledge({ ...transaction, ok: true }))
  await bridge.lifecycle.rendererReady()
  const heard = vi.fn<(event: object) => void>()

  const presentations = root.need('presentations')
  const { material } = await presentations.importPresentation({ location: '/live.pptx', catalogScope: 'studio' })
  const materialId = material.id
  await presentations.openPresentation({ materialId })
  await root.need('mainScene').assignPreview(materialId)
  await presentations.changeSlide({ materialId, slide: 5, surface: 'preview', purpose: 'navigation' })
  await presentations.controlPlayback({ materialId, action: 'play', surface: 'preview' })
  bridge.sceneEvents.subscribe(heard)
  await root.need('mainScene').take()
  const programPresentation = { kind: 'pptx', slide: 5, playing: true }
  await vi.waitFor(() => expect(heard.mock.lastCall?.[0]).toMatchObject({ programPresentation }))

  const pdfs = root.need('pdfs')
  const { material: pdf } = await pdfs.importPdf({ location: '/doc5.pdf', catalogScope: 'studio' })
  pdfs.updateSettings({ materialId: pdf.id, patch: { autoplay: true } })
  await root.need('streamScene').assignPreview({ materialId: pdf.id })
  bridge.streamScene.subscribe(heard)
  await root.need('streamScene').take()
  const livePresentation = { kind: 'pdf', playing: true }
  await vi.waitFor(() => expect(heard.mock.lastCall?.[0]).toMatchObject({ livePresentation }))
  await close()
})
