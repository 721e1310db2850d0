import { createSceneTakeCommand } from '#contracts/scene/scene-command.ts'
import { createLastingMidiAccess } from '../midi/lasting-midi-access.ts'
import { createMidiContextMenuController } from '../midi/midi-context-menu-controller.ts'
import { createMidiController, type MidiController } from '../midi/midi-controller.ts'
import { transportSelector } from '../midi/midi-targets.ts'
import { midiDeviceName } from '../midi/midi-device-name.ts'
import { createStudioActionRouter, type StudioActionRouter } from '../midi/studio-action-router.ts'
import { registerStudioMediaActions } from '../midi/studio-media-actions.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    actionRouter: StudioActionRouter
    midi: MidiController
  }
}

function buildRouter(root: PageRoot): void {
  const router = root.provide('actionRouter', createStudioActionRouter())
  root.atShutdown('midi', 4, router.dispose)
}

function buildMidi(root: PageRoot): void {
  const { document, window, idFactory, now } = root
  const { navigator } = window
  const midi = createMidiController({
    document,
    requestAccess:
      'requestMIDIAccess' in navigator ? createLastingMidiAccess((options) => navigator.requestMIDIAccess(options)) : undefined,
    sampler: root.need('sampler'),
    player: root.need('player'),
    audioGraph: root.need('audioGraph'),
    getOverlayState: () => root.find('overlays')?.snapshot() ?? {},
    actionRouter: root.need('actionRouter'),
    preferences: root.need('preferences'),
    idFactory,
    now,
  })
  root.provide('midi', midi)
  root.find('appSettings')?.attachMidi(midi)
  root.contribute('liveProfiles', 3, {
    name: 'midi',
    snapshot: () => root.need('preferences').get('midi'),
    restoreProfile: midi.restoreProfile,
  })
  root.atShutdown('midi', 3, midi.dispose)
}

/** The sampler names the controllers that play its pads. */
function nameControllers(root: PageRoot): void {
  const midi = root.need('midi')
  function name(): void {
    const { devices, claimed } = midi.snapshot().devices
    const own = devices.filter(({ identity }) => claimed.includes(identity))
    root.need('sampler').setMidiDeviceLabel(own.map((device) => midiDeviceName(device, devices)).join(', '))
  }
  name()
  const unsubscribe = midi.subscribe(({ change }) => change !== 'signal' && name())
  root.atShutdown('midi', 2, unsubscribe)
}

function buildMenu(root: PageRoot): void {
  const settings = root.find('appSettings')
  const menu = createMidiContextMenuController({
    document: root.document,
    midi: root.need('midi'),
    getPreferredDevice: () => settings?.getSelectedMidiIdentity(),
    openSettings() {
      settings?.open()
      settings?.activate('midi')
    },
  })
  root.atShutdown('midi', 2, menu.dispose)
}

function registerActions(root: PageRoot): void {
  const { document, idFactory, now } = root
  const { bridge } = root.need('directionScope')
  const end = registerStudioMediaActions(root.need('actionRouter'), {
    player: root.need('player'),
    sampler: root.need('sampler'),
    audio: root.need('audioGraph'),
    overlay: () => root.find('overlays'),
    materialSettings: () => root.find('materialSettings'),
    take: () =>
      bridge.sceneCommands.handle(
        createSceneTakeCommand({ commandId: idFactory(), createdAt: now(), transition: { type: 'cut', durationMs: 0 } }),
      ),
    // The bar under a stage steers whatever stands there.
    transport: (surface, step) => document.querySelector<HTMLElement>(transportSelector(surface, step))?.click(),
  })
  root.atShutdown('midi', 1, end)
}

export const midiSection: PageSection = {
  name: 'midi',
  steps: {
    56: buildRouter,
    57: buildMidi,
    58(root) {
      nameControllers(root)
      buildMenu(root)
    },
    59: (root) => void root.need('journal').attach('midi', { subscribe: root.need('midi').subscribeDiagnostics }),
    81: registerActions,
  },
}
