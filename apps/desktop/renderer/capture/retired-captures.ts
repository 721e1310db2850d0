import { stopCapture, type AcquiredCapture } from './acquired-capture.ts'

/** Captures that others have replaced: each goes on for as long as somebody shows it. */
export function createRetiredCaptures(isShown: (capture: AcquiredCapture) => boolean) {
  const retired = new Set<AcquiredCapture>()

  return Object.freeze({
    add(capture: AcquiredCapture): void {
      capture.recovery?.dispose()
      if (capture.stream) retired.add(capture)
      else stopCapture(capture)
    },
    /** Somebody shows something else now. */
    release(): void {
      for (const capture of retired) {
        if (isShown(capture)) continue
        retired.delete(capture)
        stopCapture(capture)
      }
    },
    stopAll(): void {
      for (const capture of retired) stopCapture(capture)
      retired.clear()
    },
  })
}
