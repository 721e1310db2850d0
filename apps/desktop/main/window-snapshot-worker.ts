import { parentPort } from 'node:worker_threads'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isWholeNumberFrom, ownField } from '#contracts/core/shape.ts'
import { loadScreenCapture } from '#native/screen-capture/index.ts'

const WIDTH = 320
const isWindowNumber = isWholeNumberFrom(1)
const { readThumbnail } = loadScreenCapture()

async function snapshot(windowId: unknown): Promise<Uint8Array | null> {
  if (!isWindowNumber(windowId)) throw new Error('Некорректное окно.')
  return readThumbnail(process.env['DISPLAY'] ?? '', { window: windowId }, WIDTH)
}

parentPort?.on('message', (order: unknown) => {
  if (ownField(order, 'type') === 'stop') return parentPort?.close()
  const id = ownField(order, 'id')
  snapshot(ownField(order, 'windowId')).then(
    (png) => parentPort?.postMessage({ id, png }),
    (error: unknown) => parentPort?.postMessage({ id, error: errorMessage(error) }),
  )
})
parentPort?.postMessage({ type: 'ready' })
