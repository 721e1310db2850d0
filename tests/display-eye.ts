import { connectX, words } from '../platform/x11/x-connection.ts'

const GET_IMAGE = 73
const WHOLE_PIXELS = 2

/** Reads pixels straight from a screen. A look costs next to nothing, so there can be hundreds in a second. */
export async function openDisplayEye(display: string) {
  const x = await connectX(display)
  return {
    /** A row of blue, green, red and nothing, as the audience sees it now. */
    async row(left: number, top: number, width: number): Promise<Buffer> {
      const answer = await x.ask(GET_IMAGE, WHOLE_PIXELS, words(x.root, left | (top << 16), width | (1 << 16), 0xffffffff))
      return answer.subarray(32)
    },
    close: x.close,
  }
}

export type DisplayEye = Awaited<ReturnType<typeof openDisplayEye>>
