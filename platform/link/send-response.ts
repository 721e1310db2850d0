import type { ServerResponse } from 'node:http'

/** Streams an answer at the reader's pace. A reader that goes away cancels the body behind it. */
export async function sendResponse(
  answer: Response,
  out: ServerResponse,
  { headOnly }: { readonly headOnly: boolean },
): Promise<void> {
  out.writeHead(answer.status, Object.fromEntries(answer.headers))
  if (headOnly || !answer.body) {
    await answer.body?.cancel()
    out.end()
    return
  }
  const reader = answer.body.getReader()
  // Cancelling is all that can be done for a source whose reader is gone.
  const cancel = () => void reader.cancel().catch(() => undefined)
  out.once('close', cancel)
  if (out.destroyed) return cancel()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done || out.destroyed) break
      if (!out.write(value)) await drained(out)
    }
    out.end()
  } catch {
    // The length was announced: breaking off is the only way left to say that the rest is missing.
    out.destroy()
  }
}

/** Room for more, or nobody there to read it. */
function drained(out: ServerResponse): Promise<void> {
  return new Promise((resolve) => {
    function end(): void {
      out.off('drain', end).off('close', end)
      resolve()
    }
    out.on('drain', end).on('close', end)
  })
}
