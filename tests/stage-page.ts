import { coloursOf, type Place } from './colours.ts'
import { openOperatorPage } from './operator-page.ts'

const SCRIPT = `
import { createDomProjectShellView } from './apps/desktop/renderer/project/project-shell-view.ts'
import { createLiveVideoCards } from './apps/desktop/renderer/scene/live-video-cards.ts'
import { createPreviewController } from './apps/desktop/renderer/scene/preview-controller.ts'
import { createTakeTransitionController } from './apps/desktop/renderer/take/take-transition-controller.ts'
document.body.inert = false
const listeners = new Set()
const events = { subscribe: (listener) => (listeners.add(listener), () => listeners.delete(listener)) }
const view = createDomProjectShellView(document)
const commands = []
createLiveVideoCards({ document, sceneEvents: events, onError: (error) => console.error(error) })
createTakeTransitionController({ document, events })
createPreviewController({
  view,
  events,
  commandPort: { handle: async (command) => void commands.push(command) },
  report: () => {},
  idFactory: () => crypto.randomUUID(),
  now: () => new Date().toISOString(),
})
globalThis.probe = { view, commands, send: (event) => { for (const listener of listeners) listener(event) } }`

/** A prepared material, as the main process describes it. */
export interface Shown {
  readonly kind: string
  readonly [field: string]: unknown
}

export interface StageProbe {
  readonly view: Record<string, (...args: readonly unknown[]) => void>
  readonly commands: readonly { readonly type: string; readonly payload: unknown }[]
  send(event: object): void
}

export type StageGlobal = typeof globalThis & { readonly probe: StageProbe }

export const picture = (colour: string, width = 160, height = 90): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${colour}"/></svg>`)}`

export const image = (url: string, settings: object = {}): Shown => ({ kind: 'image', url, width: 160, height: 90, settings })

/** The desk's stages in a real browser; the test plays the main process. */
export async function openStages() {
  const { page, dispose } = await openOperatorPage(SCRIPT)
  await page.waitForFunction(() => 'probe' in globalThis)
  let revision = 0

  const send = (event: object) => page.evaluate((one) => (globalThis as StageGlobal).probe.send(one), event)
  const scene = (previewMaterialId: string | null, programMaterialId: string | null) => ({
    revision: ++revision,
    previewMaterialId,
    programMaterialId,
  })

  return {
    page,
    dispose,
    send,
    /** Gives the stages to whoever keeps the transports. */
    call: (operation: string, ...args: readonly unknown[]) =>
      page.evaluate(([name, all]) => (globalThis as StageGlobal).probe.view[name]?.(...all), [operation, args] as const),
    assign: (materialId: string, presentation: Shown) =>
      send({ type: 'scene.preview.changed.v1', scene: scene(materialId, null), presentation }),
    /** "old" comes to Preview, "new" to Program. */
    take: (previewPresentation: Shown | null, programPresentation: Shown | null, transition = { type: 'cut', durationMs: 0 }) =>
      send({
        type: 'scene.program.committed.v1',
        scene: scene(previewPresentation && 'old', programPresentation && 'new'),
        previewPresentation,
        programPresentation,
        transition,
      }),
    /** What is drawn at places given in percent of an element's sides. */
    colours: (selector: string, places: readonly Place[]) => coloursOf(page, selector, places),
  }
}
