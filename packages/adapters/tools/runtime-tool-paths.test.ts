import { expect, it } from 'vitest'
import { createRuntimeToolPaths } from './runtime-tool-paths.ts'

const unpacked = (files: readonly string[], more = {}) =>
  createRuntimeToolPaths({
    platform: 'linux',
    resourcesPath: '/res',
    appPath: '/app',
    env: { LYR_FFMPEG_PATH: '/own/ffmpeg', PATH: '/bin::/usr/bin' },
    fileSystem: { isFile: (path) => files.includes(path) },
    ...more,
  })

it('finds a tool in its order of preference', () => {
  const files = ['/own/ffmpeg', '/res/runtime/bin/ffmpeg', '/usr/bin/ffmpeg']
  expect(files.map((_, index) => unpacked(files.slice(index)).resolve('ffmpeg'))).toEqual(files)
  expect(unpacked(files).resolve('ffprobe', { required: false })).toBe('')
})

it('takes a packaged studio at its word: its own tools or none', () => {
  const tools = unpacked(['/own/ffmpeg', '/usr/bin/ffmpeg'], { packaged: true })
  expect(tools.resolve('ffmpeg', { required: false })).toBe('')
  const missing = {
    code: 'MEDIA_RUNTIME_TOOL_MISSING',
    tool: 'ffmpeg',
    message: 'В приложении отсутствует инструмент ffmpeg. Переустановите полную сборку ЛИРDarave.',
  }
  expect(() => tools.resolve('ffmpeg')).toThrow(expect.objectContaining(missing))
  expect(() => tools.resolve('sh' as never)).toThrow('Неизвестный инструмент обработки медиа.')
})

it('finds native programs below their folder only', () => {
  const path = 'native/image-renderer/build/lyr-image-renderer'
  expect(unpacked([]).nativeHelper(path)).toBe(`/app/${path}`)
  for (const wrong of ['native/../x', 'native', 'native//x', 'other/x', 'native\\x', 'native/./x']) {
    expect(() => unpacked([]).nativeHelper(wrong)).toThrow('Неверный путь нативного помощника.')
  }
})
