import { codedError } from '#contracts/core/coded-error.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import type { ReportError } from '../frame/safe-report.ts'
import type { PictureSize } from './direction-program.ts'

export interface AssetHostKind extends PictureSize {
  readonly transparent: boolean
}

/** A hidden page that draws what the core can't. */
export interface AssetHost extends AssetHostKind {
  readonly id: number
  readonly page: PageCompositor
  busy: boolean
  ready: boolean
  prewarmed: boolean
  borrows: number
}

export interface AssetHostsOptions {
  readonly create: (kind: AssetHostKind) => PageCompositor
  readonly limited: <Result>(code: string, step: () => Promise<Result>) => Promise<Result>
  readonly report: ReportError
}

const MOST_HOSTS = 3

const isOf = (host: AssetHost, { transparent, width, height }: AssetHostKind) =>
  host.transparent === transparent && host.width === width && host.height === height

/** A few pages that go round: opening one takes as long as a take may. */
export function createAssetHosts({ create, limited, report }: AssetHostsOptions) {
  const hosts = new Set<AssetHost>()
  const returning = new Set<Promise<unknown>>()
  let made = 0

  function add(kind: AssetHostKind): AssetHost {
    const { transparent, width, height } = kind
    const page = create(kind)
    const host = { id: ++made, page, transparent, width, height, busy: false, ready: false, prewarmed: false, borrows: 0 }
    hosts.add(host)
    // Whoever has it notices by itself; a free one must never be lent.
    void page.lost.then(() => {
      if (hosts.has(host) && !host.busy) discard(host).catch((error: unknown) => report(error, { operation: 'asset-lost' }))
    })
    return host
  }

  async function discard(host: AssetHost): Promise<void> {
    hosts.delete(host)
    host.busy = true
    await limited('NATIVE_PROGRAM_ASSET_DISPOSE_TIMEOUT', async () => host.page.dispose())
  }

  async function warm(host: AssetHost): Promise<boolean> {
    try {
      await limited('NATIVE_PROGRAM_ASSET_START_TIMEOUT', async () => host.page.start())
      host.ready = true
      host.prewarmed = true
      return true
    } catch (error) {
      report(error, { operation: 'asset-prewarm', host: host.id })
      if (!host.busy) await discard(host).catch(() => undefined)
      return false
    }
  }

  function lend(kind: AssetHostKind): AssetHost | undefined {
    const free = () => [...hosts].filter(({ busy }) => !busy)
    let host = free().find((one) => isOf(one, kind))
    if (!host) {
      for (const other of free()) discard(other).catch((error: unknown) => report(error, { operation: 'asset-resize-release' }))
      if (hosts.size < MOST_HOSTS) host = add(kind)
    }
    if (!host) return undefined
    host.busy = true
    host.borrows++
    return host
  }

  return Object.freeze({
    async warmUp(kind: AssetHostKind, count: number): Promise<void> {
      const missing = Math.min(count, MOST_HOSTS - hosts.size) - [...hosts].filter((host) => isOf(host, kind)).length
      await Promise.all(Array.from({ length: Math.max(0, missing) }, () => warm(add(kind))))
    },
    /** Waits for one that is just coming back when all are lent. */
    async borrow(kind: AssetHostKind, { optional = false } = {}): Promise<AssetHost> {
      const host = lend(kind)
      if (host) return host
      if (!optional && returning.size > 0) {
        await limited('NATIVE_PROGRAM_ASSET_RESET_TIMEOUT', async () => Promise.race(returning))
        const next = lend(kind)
        if (next) return next
      }
      throw codedError('NATIVE_PROGRAM_ASSET_LIMIT', 'NATIVE_PROGRAM_ASSET_LIMIT')
    },
    /** Empties the page, so that nothing of the old picture lives on in it. One that can't be emptied is not lent again. */
    giveBack(host: AssetHost, { failed }: { readonly failed: boolean }): Promise<void> {
      const work = (async () => {
        if (failed) return discard(host)
        try {
          await limited('NATIVE_PROGRAM_ASSET_RESET_TIMEOUT', async () => {
            const empty = await host.page.prepare({ presentation: null, materialId: null, metadata: { sceneRevision: 0 } })
            await host.page.commit(empty)
          })
          host.busy = false
        } catch (error) {
          await discard(host).catch((failure: unknown) => report(failure, { operation: 'asset-quarantine' }))
          throw error
        }
      })()
      const settled = work.catch(() => undefined).finally(() => returning.delete(settled))
      returning.add(settled)
      return work
    },
    discard,
    /** Free pages of another size are of no more use. */
    async keepSize({ width, height }: PictureSize): Promise<void> {
      const others = [...hosts].filter((host) => !host.busy && (host.width !== width || host.height !== height))
      await Promise.allSettled(others.map(discard))
    },
    async dispose(): Promise<void> {
      await Promise.allSettled([...hosts].map(discard))
    },
    diagnostics: () =>
      [...hosts].map(({ id, width, height, transparent, ready, prewarmed, borrows, busy }) => ({
        id,
        width,
        height,
        transparent,
        ready,
        prewarmed,
        borrows,
        state: busy ? 'borrowed' : ready ? 'idle' : 'warming',
      })),
    made: () => made,
  })
}

export type AssetHosts = ReturnType<typeof createAssetHosts>
