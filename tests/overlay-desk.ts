import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import { coloursOf, type Place } from './colours.ts'
import { openOperatorPage } from './operator-page.ts'

/** The overlays' own services in the page: commands go to them and are written down. */
const SCRIPT = `
import { createOverlayCoordinator } from './packages/application/overlay/overlay-coordinator.ts'
import { createOverlayController } from './apps/desktop/renderer/overlay/overlay-controller.ts'
document.body.inert = false
let kept = []
const overlays = createOverlayCoordinator({
  projectCoordinator: { snapshot: () => ({ workspace: { materials: [] } }), updateActive: () => {}, sessionToken: () => 1 },
  definitionStore: { get: () => kept, set: (list) => (kept = list) },
})
const commands = []
const controller = createOverlayController({
  document,
  bridge: {
    overlayCommands: {
      async handle(command) {
        commands.push(command)
        await new Promise((resolve) => setTimeout(resolve, 10))
        return overlays.handle(command)
      },
    },
    overlayEvents: { subscribe: overlays.subscribe },
    materialDialogs: { openOverlay: async () => null },
  },
  idFactory: () => crypto.randomUUID(),
  now: () => new Date().toISOString(),
})
await controller.show()
globalThis.probe = { overlays, controller, commands }`

interface Probe {
  readonly overlays: { handle(command: object): unknown; snapshot(): OverlayState }
  readonly controller: { applyMidiSetting(field: string, value: number): boolean; flush(): Promise<void> }
  readonly commands: { readonly type: string }[]
}

type Desk = typeof globalThis & { readonly probe: Probe }

/** The overlay module on the operator's page in a real browser. No program covers the Program frame, so it draws them there. */
export async function openOverlays() {
  const { page, dispose } = await openOperatorPage(SCRIPT)
  await page.waitForFunction(() => 'probe' in globalThis)
  return {
    page,
    dispose,
    /** As if another page had sent it. */
    send: (type: string, fields: object = {}) =>
      page.evaluate(([name, rest]) => void (globalThis as Desk).probe.overlays.handle({ type: `overlay.${name}.v1`, ...rest }), [
        type,
        fields,
      ] as const),
    slot: (slot: number) => page.evaluate((index) => (globalThis as Desk).probe.overlays.snapshot().slots[index], slot - 1),
    /** The types of the commands sent since the last look. */
    commands: () =>
      page.evaluate(async () => {
        const { commands, controller } = (globalThis as Desk).probe
        await controller.flush()
        return commands.splice(0).map(({ type }) => type.split('.').slice(1, -1).join('.'))
      }),
    midi: (field: string, value: number) =>
      page.evaluate(([name, share]) => (globalThis as Desk).probe.controller.applyMidiSetting(name, share), [
        field,
        value,
      ] as const),
    colours: (places: readonly Place[]) => coloursOf(page, '#programFrame', places),
  }
}
