import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createManagedBrowsers, type ManagedBrowsers } from '#application/browser/managed-browsers.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { storedDirectionScene } from '#application/scene/scoped-scene-project.ts'
import { captureSourceOf, type BrowserPage } from '#contracts/capture/capture-source.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { ownField } from '#contracts/core/shape.ts'
import { ADDITIONAL_DIRECTION_IDS } from '#contracts/output/directions.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { shownMaterials } from '#domain/scene/shown-materials.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** Absent without a screen. */
    managedBrowsers: ManagedBrowsers
  }
}

/** The pages of the web among these materials. */
const pagesOf = (materials: readonly Material[]): readonly BrowserPage[] =>
  materials.map(captureSourceOf).filter(({ captureKind }) => captureKind === 'browser')

function shownPages(root: Root): readonly BrowserPage[] {
  const overlays = [root.find('studioOverlays'), root.find('streamOverlays')].flatMap((all) => all?.snapshot().slots ?? [])
  const laidOver = overlays.map((slot) => (slot?.visible ? ownField(slot.source, 'materialId') : undefined))
  const { comingToPreview } = root.need('directionScenes')
  return root.need('projectCoordinator').read((project) => {
    if (!project) return []
    const { workspace } = project
    // What stands on a Preview makes room for what was chosen after it, and for all pages of that if it is a composition.
    const follow = <Scene extends object>(scene: Scene, coming: string | undefined) =>
      coming === undefined ? scene : { ...scene, previewMaterialId: coming }
    const scene = follow(workspace.scene, comingToPreview('main'))
    const directionScenes = Object.fromEntries(
      ADDITIONAL_DIRECTION_IDS.map((id) => [id, follow(storedDirectionScene(project, id), comingToPreview(id))]),
    )
    const streamScene = follow(workspace.streamScene, root.need('streamScene').comingToPreview())
    const shown = shownMaterials({ ...project, workspace: { ...workspace, scene, directionScenes, streamScene } })
    return pagesOf(workspace.materials.filter(({ id }) => shown.has(id) || laidOver.includes(id)))
  })
}

function buildBrowsers(root: Root): void {
  const { application, processes } = root.shell
  const catalog = root.find('captureCatalog')
  if (!catalog) {
    const run = () => {
      throw new Error('Браузеру нужен экран.')
    }
    root.contribute('shellRequests', 11, { channel: CHANNEL.managedBrowserOpen, run })
    root.contribute('shellRequests', 11, { channel: CHANNEL.managedBrowserClose, run: () => ({ ok: true, closed: false }) })
    return
  }
  const script = fileURLToPath(new URL('./managed-browser.js', import.meta.url))
  const browsers = createManagedBrowsers({
    start({ url, slotId }) {
      const profile = join(application.folder('userData'), `lyr2-browser-profile-${slotId}`)
      return processes.run(script, [url, profile, String(slotId)], {
        LYR_MANAGED_BROWSER: '1',
        LYR_MANAGED_BROWSER_WAIT: '1',
        LYR_INTERFACE_LANGUAGE: root.need('interfaceLanguage').current(),
      })
    },
    shownPages: () => shownPages(root),
    listWindows: () => catalog.sources(),
    report: (line, detail) => console.error(line, detail),
  })
  root.provide('managedBrowsers', browsers)
  root.contribute('shellRequests', 11, { channel: CHANNEL.managedBrowserOpen, run: browsers.open })
  root.contribute('shellRequests', 11, { channel: CHANNEL.managedBrowserClose, run: browsers.close })
  root.atShutdown('browsers', 1, () => settleOwners(browsers.openSlots().map((slot) => () => browsers.close(slot))))

  async function closeLeft(materials: readonly Material[]): Promise<void> {
    const slotsOf = (some: readonly Material[]) => new Set(pagesOf(some).map(browsers.slotOf))
    const kept = slotsOf(root.need('projectCoordinator').snapshot()?.workspace.materials ?? [])
    const left = [...slotsOf(materials)].filter((slot) => !kept.has(slot))
    const outcomes = await Promise.allSettled(left.map(browsers.close))
    for (const outcome of outcomes)
      if (outcome.status === 'rejected') console.error('[LYR2 MANAGED BROWSER CLOSE FAILED]', outcome.reason)
  }
  // Nobody waits for it: as long as the page doesn't know that the material is gone, it would open its browser again.
  root.contribute('removedMaterialFollowers', 10, (materials) => void closeLeft(materials))
}

export const browsersSection: MainSection = { name: 'browsers', steps: { 72: buildBrowsers } }
