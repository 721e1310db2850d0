import type { WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { BoundSource, CaptureSourceCatalog } from './capture-source-catalog.ts'

export interface WakeCaptureOptions {
  readonly source: BoundSource
  readonly catalog: Pick<CaptureSourceCatalog, 'resolveBinding'>
  readonly native: Pick<WindowRegistry, 'keepWindowVisible' | 'activateApplication'>
  readonly timeoutMs?: number
  readonly now?: () => number
  readonly pause?: (milliseconds: number) => Promise<unknown>
}

const LOOK_EVERY_MS = 25

/** Brings a minimised window back, and answers it once it can be seen. */
export async function wakeCaptureBinding({
  source,
  catalog,
  native,
  timeoutMs = 2500,
  now = () => performance.now(),
  pause = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
}: WakeCaptureOptions): Promise<BoundSource> {
  const { systemWindow, id: captureId, windowIdentity } = source
  if (!systemWindow || systemWindow.onScreen) return source
  const { windowId, pid, title } = systemWindow
  const wake = await native.keepWindowVisible(windowId, pid, title)
  if (!wake.ok) {
    const message = 'Не удалось развернуть выбранное окно. Разверните его сами и выберите ещё раз.'
    throw codedError('CAPTURE_WINDOW_WAKE_FAILED', message, { details: { reason: wake.reason, status: wake.minimizedStatus } })
  }
  if (!(await native.activateApplication(pid)))
    throw codedError('CAPTURE_WINDOW_WAKE_FAILED', 'Не удалось пробудить приложение выбранного окна.')
  const deadline = now() + timeoutMs
  do {
    const awake = await catalog.resolveBinding({ captureId, windowIdentity })
    if (awake?.systemWindow?.onScreen) return awake
    await pause(LOOK_EVERY_MS)
  } while (now() < deadline)
  const message = 'Выбранное окно не стало доступным после разворачивания. Повторите выбор источника.'
  throw codedError('CAPTURE_WINDOW_WAKE_TIMEOUT', message)
}
