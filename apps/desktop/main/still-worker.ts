import { errorMessage } from '#contracts/core/coded-error.ts'
import { writePixels, type PixelOrder } from '#adapters/image/write-pixels.ts'
import { parentPort } from '#platform/processes/parent-port.ts'

parentPort.on('message', (message) => {
  const { id, ...order } = message as PixelOrder & { readonly id: number }
  writePixels(order).then(
    (size) => parentPort.postMessage({ id, ...size }),
    (error: unknown) => parentPort.postMessage({ id, fault: errorMessage(error) }),
  )
})
