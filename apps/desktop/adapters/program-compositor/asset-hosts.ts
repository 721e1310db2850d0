import { codedError } from '#contracts/core/coded-error.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import { createSignal } from '../compositor/signal.ts'
import type { ReportError } from '../frame/safe-report.ts'
import type { PictureSize } from './direction-program.ts'

export interface AssetHostKind extends PictureSize {
  readonly transparent: boolean
}

/** A hidden page that draws what the core can't. */
export interface AssetHost extends AssetHostKind {
  readonly id: number
  readonly page: PageCompositor
  /** Resolves when the page can draw. */
  readonly opened: Promise<unknown>
  readonly prewarmed: boolean
  /** It could not be opened, or its process has ended: nothing will come from it any more. */
  lost: boolean
  /** Whoever has it hears of that. */
  onLost: () => void
  busy: boolean
  ready: boolean
  borrows: number
}

/** A step that has to end in time; its code says which one did not. */
export type Limited = <Result>(code: string, step: () => Promise<Result>) => Promise<Result>

export interface AssetHostsOptions {
  readonly create: (kind: AssetHostKind) => PageCompositor
  readonly limited: Limited
  readonly report: ReportError
}

/** One on air, one that comes next, one prepared ahead. */
const MOST_HOSTS = 3

/** A page that is still busy with a slow source after this time is replaced sooner than it comes back. */
const PATIENCE_MS = 1000

async function endsSoon(work: Promise<unknown>): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<false>((resolve) => (timer = setTimeout(resolve, PATIENCE_MS, false)))
  const done = work.then(
    () => true,
    () => true,
  )
  try {
    return await Promise.race([done, late])
  } finally {
    clearTimeout(timer)
  }
}

const isOf = (host: AssetHost, { transparent, width, height }: AssetHostKind) =>
  host.transparent === transparent && host.width === width && host.height === height

/** A few pages that go round: opening one takes as long as a take may. */
export function createAssetHosts({ create, limited, report }: AssetHostsOptions) {
  const hosts = new Set<AssetHost>()
  /** Given as soon as there is place for somebody who waits. */
  let freed = createSignal()
  let made = 0
  let closed = false

  const idle = () => [...hosts].filter(({ busy }) => !busy)

  function add({ transparent, width, height }: AssetHostKind, prewarmed: boolean): AssetHost {
    const page = create({ transparent, width, height })
    const opened = page.start()
    const state = { lost: false, onLost: () => {}, busy: false, ready: false, borrows: 0 }
    const host: AssetHost = { id: ++made, page, opened, prewarmed, transparent, width, height, ...state }
    hosts.add(host)
    opened.then(
      () => (host.ready = true),
      (error: unknown) => {
        if (!closed) report(error, { operation: 'asset-start', host: host.id })
        lose(host)
      },
    )
    void page.lost.then(() => lose(host))
    return host
  }

  function lose(host: AssetHost): void {
    host.lost = true
    if (host.busy) host.onLost()
    else discardLater(host, 'asset-lost')
  }

  function announce(): void {
    freed.give()
    freed = createSignal()
  }

  function free(host: AssetHost): void {
    host.busy = false
    announce()
  }

  async function discard(host: AssetHost): Promise<void> {
    hosts.delete(host)
    host.busy = true
    announce()
    await limited('NATIVE_PROGRAM_ASSET_DISPOSE_TIMEOUT', async () => host.page.dispose())
  }

  const discardLater = (host: AssetHost, operation: string) =>
    void discard(host).catch((error: unknown) => report(error, { operation, host: host.id }))

  function lend(kind: AssetHostKind): AssetHost | undefined {
    const fitting = idle().filter((one) => isOf(one, kind))
    let host = fitting.find(({ ready }) => ready) ?? fitting[0]
    if (!host) {
      const [other] = hosts.size < MOST_HOSTS ? [] : idle()
      if (other) discardLater(other, 'asset-spare-release')
      if (hosts.size < MOST_HOSTS) host = add(kind, false)
    }
    if (!host) return undefined
    host.busy = true
    host.borrows++
    return host
  }

  return Object.freeze({
    /** Keeps pages of this kind open ahead of their use. Free ones of another size are of no more use. */
    async keepWarm(kind: AssetHostKind, count: number): Promise<void> {
      for (const host of idle())
        if (host.width !== kind.width || host.height !== kind.height) discardLater(host, 'asset-resize-release')
      const present = [...hosts].filter((host) => isOf(host, kind)).length
      const missing = Math.min(count - present, MOST_HOSTS - hosts.size)
      await Promise.allSettled(Array.from({ length: Math.max(0, missing) }, () => add(kind, true).opened))
    },
    /** When all are lent, one of them is on its way back: the program has no more pictures than pages. */
    async borrow(kind: AssetHostKind, { optional = false } = {}): Promise<AssetHost> {
      for (;;) {
        const host = closed ? undefined : lend(kind)
        if (host) return host
        if (closed || optional) throw codedError('NATIVE_PROGRAM_ASSET_LIMIT', 'NATIVE_PROGRAM_ASSET_LIMIT')
        await freed.given
      }
    },
    /**
     * Empties the page once it has finished what it was doing, so that nothing of the old picture lives on in it. That takes a
     * page that answers and paints: any other is not lent again.
     */
    async giveBack(host: AssetHost, unfinished: Promise<unknown> = Promise.resolve()): Promise<void> {
      host.onLost = () => {}
      // It goes on opening, for the next one who needs it, and has shown nothing yet.
      if (!host.ready && !host.lost && !closed) return free(host)
      if (closed || host.lost || !(await endsSoon(unfinished))) return discard(host)
      try {
        await limited('NATIVE_PROGRAM_ASSET_RESET_TIMEOUT', async () => {
          const nothing = await host.page.prepare({ presentation: null, materialId: null, metadata: { sceneRevision: 0 } })
          await host.page.commit(nothing)
        })
        free(host)
      } catch (error) {
        discardLater(host, 'asset-quarantine')
        throw error
      }
    },
    async dispose(): Promise<void> {
      closed = true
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
