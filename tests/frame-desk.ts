import { readFileSync } from 'node:fs'
import { cp, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import type { PageKind, Shell } from '#platform/shell.ts'
import { startShell } from '#platform/start.ts'

const root = process.cwd()

async function buildPage(folder: string, { html, script, workers: own = [] }: TestPage): Promise<void> {
  await mkdir(folder, { recursive: true })
  const contents = `import { openPageLink } from './platform/page/page-link.ts'
import { receiveTextures } from './platform/frames/page-textures.ts'
const link = openPageLink()
${script}`
  const common = { bundle: true, format: 'esm', target: 'chrome120', logLevel: 'error' } as const
  const workers = ['frames/paint', 'frames/surface', 'frames/texture', 'page/road'].map((name) => `platform/${name}-worker.ts`)
  await build({ ...common, stdin: { contents, resolveDir: root, loader: 'ts' }, outfile: join(folder, 'bridge.js') })
  await build({ ...common, entryPoints: [...workers, ...own], outdir: folder, entryNames: '[name]' })
  await writeFile(
    join(folder, 'index.html'),
    `<!doctype html><meta charset="utf-8"><title>Test</title><style>body { margin: 0 }</style>${html}<script type="module" src="bridge.js"></script>`,
  )
}

export interface TestPage {
  readonly html: string
  /** Has `link` and `receiveTextures` at hand. */
  readonly script: string
  /** Files below the repository's root that its scripts start as workers. */
  readonly workers?: readonly string[]
}

/** The real desktop layer, without a screen, with pages of the test's own or the studio's. For tests and measurements. */
export async function openFrameDesk(pages: Partial<Record<PageKind, TestPage | 'built'>>) {
  const folder = await mkdtemp(join(tmpdir(), 'lyr-frames-'))
  const pagesFolder = join(folder, 'pages')
  await Promise.all(
    Object.entries(pages).map(([kind, page]) => {
      const target = join(pagesFolder, kind)
      return page === 'built' ? cp(join(root, 'build/pages', kind), target, { recursive: true }) : buildPage(target, page)
    }),
  )
  const shell = await startShell({ headless: true, userData: join(folder, 'data'), pagesFolder, applicationFolder: root })

  /** Opens a page and waits until it has loaded. */
  async function open(options: Parameters<Shell['createWindow']>[0]) {
    const window = shell.createWindow(options)
    window.page.on('console-message', ({ level, text }) => {
      if (level === 'error') console.error(text)
    })
    await window.page.load()
    return window
  }

  /** Process ids of all pages. */
  function renderers(): readonly number[] {
    return shell.application.processIds().filter((id) => {
      try {
        return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes('--type=renderer')
      } catch {
        return false
      }
    })
  }

  async function dispose(): Promise<void> {
    // The shell ends its process with itself, and this one has more to do.
    const { exit } = process
    await new Promise<void>((resolve) => {
      process.exit = (() => resolve()) as never
      shell.application.quit()
    })
    process.exit = exit
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }

  return { folder, shell, open, renderers, dispose }
}

export type FrameDesk = Awaited<ReturnType<typeof openFrameDesk>>
