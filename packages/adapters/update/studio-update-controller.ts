import { constants } from 'node:fs'
import { access, mkdir, open, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import { compareVersions } from './compare-versions.ts'
import { fetchSecurely } from './fetch-securely.ts'
import { signedReleaseNotes, verifyUpdateManifest, type UpdateManifest } from './update-manifest.ts'

export interface StudioUpdateControllerOptions {
  readonly version: string
  /** Only an installed studio looks for updates. */
  readonly packaged: boolean
  /** Where installers are kept. */
  readonly userData: string
  readonly openPath: (path: string) => Promise<void>
  /** Without it there are no updates. */
  readonly feedUrl: string | undefined
  readonly readPublicKey: () => Promise<string>
}

export interface DownloadProgress {
  readonly received: number
  /** 0 when the server doesn't tell it. */
  readonly total: number
}

const ATTEMPTS = 3
const ATTEMPT_MS = 6000
const PAUSE_MS = 150
const IDLE_MS = 120_000
const LARGEST_FEED = 1024 * 1024
const DEFAULT_NAME = 'LYR-Zazodo-update.dmg'
/** These pass by themselves. */
const PASSING = ['EAI_AGAIN', 'ECONNREFUSED', 'ECONNRESET', 'EHOSTUNREACH', 'ENETUNREACH', 'EPIPE', 'ETIMEDOUT']

/** An answer that is none. */
class StatusError extends Error {
  readonly status: number
  constructor(message: string, status: number) {
    super(`${message}${status}`)
    this.status = status
  }
}

/** Looks for a newer studio, and brings its installer only as its publisher signed it. */
export function createStudioUpdateController(options: StudioUpdateControllerOptions) {
  const { version: currentVersion, packaged, userData, openPath, feedUrl, readPublicKey } = options
  let pending: { readonly manifest: unknown; readonly update: UpdateManifest } | undefined
  let installer: string | undefined

  async function readFeed(address: string): Promise<string> {
    const signal = AbortSignal.timeout(ATTEMPT_MS)
    try {
      const response = await fetchSecurely(new URL(address), { signal })
      const { statusCode = 0 } = response
      if (statusCode !== 200) {
        response.resume()
        throw new StatusError('update_http_', statusCode)
      }
      const blocks: Buffer[] = []
      let size = 0
      for await (const block of response) {
        blocks.push(block as Buffer)
        size += (block as Buffer).length
        // A list of one installer is short; what never ends is no list.
        if (size > LARGEST_FEED) throw new Error('update_feed_too_large')
      }
      return Buffer.concat(blocks).toString('utf8')
    } catch (error) {
      throw signal.aborted ? new Error('update_timeout', { cause: error }) : error
    }
  }

  async function readFeedPatiently(address: string): Promise<string> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await readFeed(address)
      } catch (error) {
        const passes = (error as Error).message === 'update_timeout' || PASSING.includes(errorCode(error) ?? '')
        if (attempt === ATTEMPTS || !passes) throw error
        await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
      }
    }
  }

  async function check() {
    if (!packaged && process.env['LYR_UPDATE_CHECK_DEV'] !== '1')
      return { ok: true, available: false, currentVersion, development: true } as const
    const unavailable = { ok: true, available: false, currentVersion, feedUnavailable: true } as const
    if (!feedUrl) return unavailable
    let text: string
    try {
      text = await readFeedPatiently(feedUrl)
    } catch (error) {
      if (!(error instanceof StatusError && error.status === 404)) throw error
      pending = undefined
      return unavailable
    }
    const manifest: unknown = JSON.parse(text)
    const update = await verifyUpdateManifest(manifest, await readPublicKey())
    const available = compareVersions(update.version, currentVersion) > 0
    pending = available ? { manifest, update } : undefined
    const { version, publishedAt, size, schema } = update
    const releaseNotes = schema === 2 ? signedReleaseNotes(manifest) : []
    return { ok: true, available, currentVersion, version, publishedAt, releaseNotes, size } as const
  }

  async function bring(address: URL, part: string, most: number, progress: (state: DownloadProgress) => void): Promise<void> {
    const idle = { milliseconds: IDLE_MS, error: () => new Error('update_download_timeout') }
    const response = await fetchSecurely(address, { idle })
    const { statusCode = 0, headers } = response
    if (statusCode !== 200 && statusCode !== 206) {
      response.resume()
      throw new StatusError('update_download_http_', statusCode)
    }
    const total = Number(headers['content-length']) || 0
    const file = await open(part, 'w', 0o600)
    try {
      let received = 0
      for await (const block of response) {
        received += (block as Buffer).length
        // More than was signed is not the installer, and might never end.
        if (received > most) throw new Error('Update size does not match manifest.')
        await file.write(block as Buffer)
        progress({ received, total })
      }
    } finally {
      await file.close()
    }
  }

  async function download(progress: (state: DownloadProgress) => void = () => {}) {
    if (!pending || !feedUrl) throw new Error('update_not_checked')
    const { manifest, update } = pending
    const folder = join(userData, 'updates')
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const name = basename(update.fileName) || DEFAULT_NAME
    const path = join(folder, name)
    const part = `${path}.part`
    try {
      await bring(new URL(encodeURIComponent(name), feedUrl), part, update.size, progress)
      await verifyUpdateManifest(manifest, await readPublicKey(), part)
      await rename(part, path)
    } catch (error) {
      await rm(part, { force: true }).catch(() => undefined)
      throw error
    }
    installer = path
    return { ok: true, path, version: update.version } as const
  }

  return Object.freeze({
    check,
    download,
    async openInstaller() {
      const path = installer
      const isThere =
        path !== undefined &&
        (await access(path, constants.R_OK).then(
          () => true,
          () => false,
        ))
      if (!isThere) throw new Error('update_not_downloaded')
      await openPath(path)
      return { ok: true } as const
    },
  })
}

export type StudioUpdateController = ReturnType<typeof createStudioUpdateController>
