import { createProcessAudioController } from '../audio/process-audio-controller.ts'
import { createSoundReceivers, type SoundReceivers } from '../audio/sound-receivers.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    /** Makes the nodes in which sound from outside the page arrives. */
    soundReceivers: SoundReceivers
  }
}

const report = (error: unknown) => console.error('[LYR2 PROCESS AUDIO FAILED]', error)

function buildReceivers(root: PageRoot): SoundReceivers {
  const runtime = root.need('audioRuntime')
  return root.provide(
    'soundReceivers',
    createSoundReceivers({
      context: runtime.getProcessingContext(),
      heardAt: runtime.airHeardAt,
      pictureDelay: root.window.lyrSound.pictureDelay,
      openSound: root.window.lyrSound.open,
      onError: report,
    }),
  )
}

function buildApplicationSound(root: PageRoot): void {
  const { window, bridge } = root
  const receivers = buildReceivers(root)
  const controller = createProcessAudioController({
    window,
    bridge: bridge.processAudio,
    graph: root.need('audioCoordinator'),
    runtime: root.need('audioRuntime'),
    openReceiver: receivers.openProgram,
    onError: report,
  })
  root.atShutdown('process-audio', 1, async () => {
    await controller.dispose()
    receivers.dispose()
  })
}

export const processAudioSection: PageSection = { name: 'process audio', steps: { 33: buildApplicationSound } }
