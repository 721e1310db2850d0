import type { Page } from '#platform/shell.ts'
import type { Detach } from '../frame/frame-distribution.ts'
import type { StreamComposition } from './stream-composition.ts'

type ViewedComposition = Pick<StreamComposition, 'begun' | 'attach' | 'frameReference'>

export interface StreamViewBindingsOptions {
  readonly preview: ViewedComposition
  readonly live: ViewedComposition
}

/** Shows the operator both stages of the stream, in the workspace that he opened for it. */
export function createStreamViewBindings({ preview, live }: StreamViewBindingsOptions) {
  let generation = 0
  let bindings: readonly Detach[] = []
  let isDisposed = false

  function detach(): void {
    const former = bindings
    bindings = []
    for (const end of former) end()
  }

  async function connect(target: Page | undefined) {
    if (isDisposed) throw new Error('STREAM_VIEWS_DISPOSED')
    if (!target) throw new TypeError('STREAM_VIEWS_TARGET_REQUIRED')
    const own = ++generation
    detach()
    // Neither stage waits for the other to be drawn: each picture comes as soon as it is there.
    await Promise.allSettled([preview.begun(), live.begun()])
    if (isDisposed || own !== generation) throw new Error('STREAM_VIEWS_CANCELLED')
    const attach = (composition: ViewedComposition, consumerView: string) => {
      const projectMetadata = <Metadata extends object>(metadata: Metadata) => ({ ...metadata, consumerView })
      bindings = [...bindings, composition.attach(`operator-${consumerView}`, target, { projectMetadata, isSmall: true })]
    }
    try {
      attach(preview, 'stream-preview')
      attach(live, 'stream-program')
    } catch (error) {
      detach()
      throw error
    }
    return { preview: preview.frameReference(), live: live.frameReference() }
  }

  function disconnect(): { readonly detached: true } {
    generation++
    detach()
    return { detached: true }
  }

  return Object.freeze({
    connect,
    disconnect,
    dispose(): void {
      isDisposed = true
      disconnect()
    },
    diagnostics: () => ({ closed: isDisposed, generation, bindings: bindings.length }),
  })
}

export type StreamViewBindings = ReturnType<typeof createStreamViewBindings>
