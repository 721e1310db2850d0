import { codedError } from '#contracts/core/coded-error.ts'

/** What the scope needs to know of the open project. */
export interface OpenProjectSource {
  snapshot(): { readonly projectId: string } | null | undefined
  /** Rises whenever another project becomes the open one, also when it is the same file again. */
  sessionToken?(): unknown
}

export interface MaterialOperationToken {
  readonly epoch: number
  readonly project: unknown
  readonly signal?: AbortSignal
}

/** Tells a material service after every wait whether its work still belongs to the open project. */
export function createMaterialOperationScope(coordinator: OpenProjectSource) {
  let epoch = 0
  let disposed = false

  const project = (): unknown => coordinator.sessionToken?.() ?? coordinator.snapshot()?.projectId

  function begin({ signal }: { readonly signal?: AbortSignal } = {}): MaterialOperationToken {
    return { epoch, project: project(), ...(signal && { signal }) }
  }

  function current(token: MaterialOperationToken): boolean {
    return !disposed && !token.signal?.aborted && token.epoch === epoch && token.project === project()
  }

  function assertCurrent(token: MaterialOperationToken): void {
    if (!current(token))
      throw codedError('MATERIAL_OPERATION_SUPERSEDED', 'Операция материала относится к уже закрытому проекту.')
  }

  /** Makes every earlier token stale. */
  function invalidate(): void {
    epoch += 1
  }

  function dispose(): void {
    disposed = true
    epoch += 1
  }

  return Object.freeze({ begin, current, assertCurrent, invalidate, dispose })
}

export type MaterialOperationScope = ReturnType<typeof createMaterialOperationScope>
