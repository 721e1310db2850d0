import type { DisplayRecord, ProgramRecord } from '#ports/output/display-output.ts'
import type { OutputAdapter } from './physical-output.ts'

export function playedDisplay(id: string, more: Partial<DisplayRecord> = {}): DisplayRecord {
  const size = { width: 1920, height: 1080 }
  return { id, name: `Display ${id}`, bounds: { x: 0, y: 0, ...size }, ...size, scaleFactor: 1, primary: false, ...more }
}

/** Windows on displays that nobody sees. Whatever they are asked to do is written down. */
export function playWindow(displays: () => readonly DisplayRecord[]) {
  const log: string[] = []
  const shown: ProgramRecord[] = []
  let holding: Promise<unknown> = Promise.resolve()
  let cancel: (reason: Error) => void = () => {}
  const adapter: OutputAdapter = {
    listDisplays: async () => displays(),
    async prepare({ display }) {
      await holding
      log.push(`open ${display.id}`)
      return display.id
    },
    commit: async (candidate) => log.push(`show ${candidate as string}`),
    async present(record) {
      await Promise.race([holding, new Promise((_, reject) => (cancel = reject))])
      shown.push(record)
    },
    updateOverlays: async ({ revision }) => {
      await holding
      log.push(`overlays ${revision}`)
    },
    setCover: async (mode) => log.push(`cover ${mode}`),
    updateTransform: async () => undefined,
    retarget: async (display) => log.push(`move to ${display.id}`),
    cancelPendingPresentations: () => cancel(new Error('OUTPUT_PRESENTATION_CANCELLED')),
    dispose: async (candidate) => log.push(`close ${(candidate as string | undefined) ?? 'window'}`),
    protectDuringExternalPrepare: () => log.push('protect'),
  }
  return {
    adapter,
    log,
    shown,
    /** Nothing answers until the returned function is called. */
    hold(): () => void {
      let release = () => {}
      holding = new Promise<void>((resolve) => (release = resolve))
      return () => {
        release()
        holding = Promise.resolve()
      }
    },
  }
}

export const programRecord = (revision: number, materialId = 'picture'): ProgramRecord => ({
  revision,
  finalCompositionSceneRevision: revision,
  presentation: { kind: 'image', materialId } as unknown as ProgramRecord['presentation'],
  overlays: { slots: [] },
  transition: { type: 'cut', durationMs: 0 },
})
