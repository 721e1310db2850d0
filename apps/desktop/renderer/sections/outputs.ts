import { ENCODED_DESTINATIONS } from '#contracts/media/encoded-destination.ts'
import type { OutputSummary } from '#contracts/output/output-event.ts'
import type { LiveOutput } from '#domain/bundle/spare-live-outputs.ts'
import { createNativeProgramPresentationClient } from '../program-view/native-program-presentation-client.ts'
import { createOutputSettingsController, type OutputSettingsController } from '../output/output-settings-controller.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { createOutputController } from '../output/output-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { isAtWork } from '../stream/stream-output-controls.ts'

declare module '../page-root.ts' {
  interface PageServices {
    /** Missing where no picture can leave the operator's window. */
    outputSettings: OutputSettingsController
  }
}

/** Nothing where no picture can leave the operator's window. */
export const askOutputs = async <Entry>({ bridge }: PageRoot, type: string): Promise<readonly Entry[]> =>
  bridge.finalComposition.enabled ? bridge.output.command<readonly Entry[]>({ type }) : []

export async function listLiveOutputs(root: PageRoot): Promise<readonly LiveOutput[]> {
  const outputs = await askOutputs<OutputSummary>(root, 'physical-list')
  const encoded = root.find('streamWorkspace')?.snapshot().outputs
  return [
    ...outputs.filter(({ state }) => state !== 'detached').map(({ id }) => id),
    ...ENCODED_DESTINATIONS.filter((name) => encoded && isAtWork(name, encoded[name])),
  ]
}

/** The operator's Program is the program itself, not a second drawing of it. */
function showProgram(root: PageRoot): void {
  const { document, window, bridge } = root
  const { nativePresentation, finalComposition } = bridge
  if (!nativePresentation.enabled) return
  const client = createNativeProgramPresentationClient({
    window,
    frame: pageElement(document, '#programFrame'),
    bridge: nativePresentation,
    synchronizedOperatorLayout: bridge.windowControls.nativeTitleBarHidden,
    onError: (error) => console.error('[LYR2 NATIVE PROGRAM FAILED]', error),
  })
  const forward = (event: Event) => finalComposition.previewMaterial((event as CustomEvent<unknown>).detail)
  document.addEventListener('lyr-material-presentation-preview', forward)
  root.atShutdown('interface', 13, () => {
    document.removeEventListener('lyr-material-presentation-preview', forward)
    client.dispose()
  })
}

function buildOutputSettings(root: PageRoot): void {
  const { document, bridge } = root
  const settings = createOutputSettingsController({
    translate: root.need('interfaceLanguage').text,
    document,
    audioGraph: root.need('audioGraph'),
    preferences: root.need('preferences'),
    output: bridge.output,
    nativePresentation: bridge.nativePresentation,
  })
  root.provide('outputSettings', settings)
  root.contribute('liveProfiles', 7, { name: 'output', restoreProfile: settings.restoreProfile })
  // What an output refuses must not keep the project from being saved: it has been told already.
  root.contribute('projectEdits', 2, () => settings.flush().catch(() => undefined))
  root.atShutdown('interface', 45, settings.dispose)
}

function buildOutput(root: PageRoot): void {
  const { document, bridge } = root
  const { getSettings } = root.need('outputSettings')
  const controller = createOutputController({
    document,
    bridge: bridge.output,
    displayId: () => getSettings().outputDisplayId,
  })
  root.atShutdown('interface', 37, controller.dispose)
}

/** Where no picture can leave the operator's window the buttons stay off. */
const withPictures = (step: (root: PageRoot) => void) => (root: PageRoot) =>
  root.bridge.finalComposition.enabled ? step(root) : undefined

export const outputsSection: PageSection = {
  name: 'outputs',
  steps: { 13: showProgram, 36: withPictures(buildOutputSettings), 37: withPictures(buildOutput) },
}
