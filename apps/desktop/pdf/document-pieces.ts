import { PDFDataRangeTransport } from 'pdfjs-dist'

interface Piece {
  readonly start: number
  /** Behind its last byte. */
  readonly end: number
}

/** Small, since mostly a few words are wanted of each place; pictures are read as a whole. */
export const PIECE_BYTES = 16 * 1024
const FIRST_BYTES = 4 * PIECE_BYTES
/** One answer holds no more than this, unless a single piece is larger. */
const ANSWER_BYTES = 4 * 1024 * 1024
const ANSWER_PIECES = 200
/** The library keeps all that it has read of a document. After so much it had better begin anew. */
const MOST_KEPT_BYTES = 64 * 1024 * 1024

const range = ({ start, end }: Piece): string => `${start}-${end - 1}`

/** The pieces one behind the other. A single one may be the whole file: it comes as a stream. */
async function read(url: string, pieces: readonly Piece[], signal: AbortSignal) {
  const ranges = pieces.map(range).join()
  const answer = await (pieces.length === 1
    ? fetch(url, { headers: { Range: `bytes=${ranges}` }, signal })
    : fetch(`${url}?pieces=${ranges}`, { signal }))
  if (!answer.ok) throw new Error(`PDF_FILE_UNREADABLE: ${answer.status}`)
  return { content: new Uint8Array(await answer.arrayBuffer()), headers: answer.headers }
}

/**
 * A document's file as its parser asks for it. The pages of a long scan lie all over the file, and the parser wants to
 * know of each where it is: what it asks for at one time comes in a few answers, not in one for each page.
 */
export async function openDocumentPieces(url: string) {
  const leaving = new AbortController()
  const { signal } = leaving
  const { content: first, headers } = await read(url, [{ start: 0, end: FIRST_BYTES }], signal)
  const length = Number(headers.get('Content-Range')?.split('/')[1])
  let isLost = false
  let lose: (error: unknown) => void = () => {}
  const lost = new Promise<never>((_, reject) => (lose = reject))
  lost.catch(() => (isLost = true))
  let waiting: Piece[] = []
  let isReading = false
  let bytesRead = first.length

  function takeNext(): readonly Piece[] {
    let bytes = 0
    const most = waiting.findIndex(({ start, end }, index) => {
      bytes += end - start
      return index > 0 && (bytes > ANSWER_BYTES || index >= ANSWER_PIECES)
    })
    const next = most < 0 ? waiting : waiting.slice(0, most)
    waiting = waiting.slice(next.length)
    return next
  }

  async function readWaiting(): Promise<void> {
    if (isReading) return
    isReading = true
    // Whoever asks for one piece mostly asks for more in the same breath.
    await new Promise((resolve) => setTimeout(resolve))
    while (waiting.length > 0 && !signal.aborted) {
      const pieces = takeNext()
      const { content } = await read(url, pieces, signal)
      bytesRead += content.length
      let at = 0
      for (const { start, end } of pieces) {
        transport.onDataRange(start, content.slice(at, at + end - start))
        at += end - start
      }
    }
    isReading = false
  }

  const transport = Object.assign(new PDFDataRangeTransport(length, first), {
    requestDataRange(start: number, end: number): void {
      waiting.push({ start, end })
      readWaiting().catch(lose)
    },
    abort: () => leaving.abort(),
  })

  return {
    transport,
    /** Fails when a piece can't be read: the parser would wait for it for ever. */
    lost,
    isSpent: () => isLost || bytesRead > MOST_KEPT_BYTES,
  }
}
