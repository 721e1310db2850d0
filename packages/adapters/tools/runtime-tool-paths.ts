import { statSync } from 'node:fs'
import { join } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'

export type RuntimeTool = 'ffmpeg' | 'ffprobe'

export interface RuntimeToolPathsOptions {
  readonly packaged?: boolean
  readonly resourcesPath?: string
  readonly appPath?: string
  readonly platform?: NodeJS.Platform
  readonly env?: Readonly<Record<string, string | undefined>>
  readonly fileSystem?: { readonly isFile: (path: string) => boolean }
}

const OWN_PATH = { ffmpeg: 'LYR_FFMPEG_PATH', ffprobe: 'LYR_FFPROBE_PATH' } as const

/** Beside a packaged studio lies a folder with the files that other programs must be able to open. */
const UNPACKED_FOLDER = 'app.unpacked'

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Finds the media tools and the native programs that the studio runs. A packaged studio uses none but its own. */
export function createRuntimeToolPaths({
  packaged = false,
  resourcesPath = '',
  appPath = '',
  platform = process.platform,
  env = process.env,
  fileSystem = { isFile },
}: RuntimeToolPathsOptions = {}) {
  function candidates(tool: RuntimeTool): readonly string[] {
    const file = platform === 'win32' ? `${tool}.exe` : tool
    const shipped = resourcesPath === '' ? [] : [join(resourcesPath, 'runtime', 'bin', file)]
    if (packaged) return shipped
    const folders = (env.PATH ?? '').split(platform === 'win32' ? ';' : ':').filter((folder) => folder !== '')
    const usual = platform === 'darwin' ? [`/opt/homebrew/bin/${tool}`, `/usr/local/bin/${tool}`] : []
    return [env[OWN_PATH[tool]] ?? '', ...shipped, ...folders.map((folder) => join(folder, file)), ...usual]
  }

  /** Looks anew at every call: a tool may be installed while the studio runs. */
  function resolve(tool: RuntimeTool, { required = true }: { readonly required?: boolean } = {}): string {
    if (!Object.hasOwn(OWN_PATH, tool)) throw new TypeError('Неизвестный инструмент обработки медиа.')
    const found = candidates(tool).find((path) => path !== '' && fileSystem.isFile(path))
    if (found !== undefined || !required) return found ?? ''
    const message = `В приложении отсутствует инструмент ${tool}. Переустановите полную сборку ЛИРDarave.`
    throw Object.assign(codedError('MEDIA_RUNTIME_TOOL_MISSING', message), { tool })
  }

  function nativeHelper(relativePath: string): string {
    const parts = typeof relativePath === 'string' ? relativePath.split('/') : []
    const sound = parts[0] === 'native' && parts.length > 1 && !parts.some((part) => ['', '.', '..'].includes(part))
    if (!sound || relativePath.includes('\\')) throw new TypeError('Неверный путь нативного помощника.')
    return join(packaged ? join(resourcesPath, UNPACKED_FOLDER) : appPath, relativePath)
  }

  return Object.freeze({ resolve, nativeHelper })
}

export type RuntimeToolPaths = ReturnType<typeof createRuntimeToolPaths>
