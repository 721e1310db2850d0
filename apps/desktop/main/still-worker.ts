import { errorMessage } from '#contracts/core/coded-error.ts'
import { drawStageCopy } from '#adapters/image/draw-stage-copy.ts'
import { writePixels } from '#adapters/image/write-pixels.ts'
import { parentPort } from '#platform/processes/parent-port.ts'
import type { PictureMessage } from '../adapters/frame/picture-reader.ts'

const obey = (message: PictureMessage) =>
  message.kind === 'copy' ? drawStageCopy(message.order.path) : writePixels(message.order)

parentPort.on('message', (message) => {
  const { id } = message as PictureMessage
  obey(message as PictureMessage).then(
    (answer) => parentPort.postMessage({ id, answer: answer ?? null }),
    (error: unknown) => parentPort.postMessage({ id, fault: errorMessage(error) }),
  )
})
