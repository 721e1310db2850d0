import { type ExchangeFile, createExchangeFile, strideOf } from './exchange-file.ts'

/** Writes what the page paints into the file that native code reads. */
let file: ExchangeFile
let pixels: Uint8Array<ArrayBuffer>

self.onmessage = async ({ data }: MessageEvent<VideoFrame | { readonly mark: string; readonly slotBytes: number }>) => {
  if (!(data instanceof VideoFrame)) {
    file = await createExchangeFile(data.mark, data.slotBytes)
    pixels = new Uint8Array(data.slotBytes)
  } else {
    const { displayWidth: width, displayHeight: height } = data
    await data.copyTo(pixels, { format: 'BGRA', layout: [{ offset: 0, stride: strideOf(width) }] })
    data.close()
    file.write(pixels, { width, height })
  }
  // Ready for the next one.
  self.postMessage(null)
}
