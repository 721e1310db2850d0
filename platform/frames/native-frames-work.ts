import { setTimeout } from 'node:timers/promises'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { createBlackProvider } from '#native/output-view/black.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'

const LIMIT_MS = 3_000

/** Whether this machine really mixes pictures natively: the proof is a first frame. */
export async function nativeFramesWork(): Promise<boolean> {
  try {
    const view = loadOutputView()
    const core = loadProgramCompositor().createInstance()
    try {
      const black = createBlackProvider(view, 64, 36)
      const { ok, message } = core.start(black, null, 64, 36, 60, { transform: {}, frameToken: 1, transactionId: 1 })
      if (!ok) throw new Error(message)
      for (const deadline = performance.now() + LIMIT_MS; !core.getFrame().ok; await setTimeout(2))
        if (performance.now() > deadline) throw new Error('No picture came within three seconds.')
      return true
    } finally {
      void core.stopAsync()
    }
  } catch (error) {
    console.warn(`[LYR2 FRAMES] ${errorMessage(error)}`)
    return false
  }
}
