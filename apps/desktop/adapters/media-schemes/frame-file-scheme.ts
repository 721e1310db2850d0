import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { MediaSchemes } from '#platform/shell.ts'
import { type Maybe, type SchemeHandler, notFound, orBadRequest } from './scheme-answers.ts'

/** A rendered page on disk. Whoever reads it holds a lease, so that it stays there. */
export interface LeasedFile {
  readonly runtimeLocation: string
  readonly stageLocation?: string
  readonly acquire?: () => FileLease | Promise<FileLease>
}

type FileLease = Partial<ResourceLease> & { readonly runtimeLocation?: string }

export interface FrameSchemeLookups {
  readonly getFrame: (materialId: string, number: number) => Maybe<LeasedFile>
  readonly fetchFile: MediaSchemes['fetchFile']
}

/** "lyr-pdf://frame/<material>/<page>" */
export const pdfScheme = (lookups: FrameSchemeLookups) => frameScheme(lookups, 'PDF frame not ready')

/** "lyr-pptx://frame/<material>/<slide>" */
export const presentationScheme = (lookups: FrameSchemeLookups) => frameScheme(lookups, 'PPTX frame not ready')

function frameScheme({ getFrame, fetchFile }: FrameSchemeLookups, notReady: string): SchemeHandler {
  return async ({ url }) => {
    const frame = await orBadRequest(async () => {
      const { host, pathname } = new URL(url)
      if (host !== 'frame') return notFound()
      const [materialId = '', number] = pathname.split('/').filter((part) => part !== '')
      return (await getFrame(decodeURIComponent(materialId), Number(number))) ?? notFound(notReady)
    })
    return frame instanceof Response ? frame : answerFrame(frame, url.endsWith('?variant=stage'), fetchFile)
  }
}

/** Streams the file and gives its lease back with the last byte, a failure, or the reader's leaving. */
async function answerFrame(frame: LeasedFile, isForStage: boolean, fetchFile: MediaSchemes['fetchFile']): Promise<Response> {
  const lease = await frame.acquire?.()
  let held = true
  async function release(): Promise<void> {
    if (!held) return
    held = false
    await lease?.release?.()
  }

  try {
    const whole = lease?.runtimeLocation ?? frame.runtimeLocation
    const file = await fetchFile((isForStage && frame.stageLocation) || whole)
    if (!file.body) {
      await release()
      return file
    }
    const { status, statusText, headers } = file
    return new Response(untilRead(file.body, release), { status, statusText, headers })
  } catch (error) {
    await release()
    throw error
  }
}

function untilRead(source: ReadableStream<Uint8Array>, ended: () => Promise<void>): ReadableStream<Uint8Array> {
  const reader = source.getReader()
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const { done, value } = await reader.read()
          if (!done) return controller.enqueue(value)
          await ended()
          controller.close()
        } catch (error) {
          await ended()
          throw error
        }
      },
      async cancel(reason) {
        try {
          await reader.cancel(reason)
        } finally {
          await ended()
        }
      },
    },
    { highWaterMark: 0 },
  )
}
