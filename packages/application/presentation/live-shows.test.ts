import { expect, onTestFinished, test, vi } from 'vitest'
import { PRESENTATION_ROUTES } from '#contracts/presentation/presentation-analysis.ts'
import type { StartShow } from '#ports/presentation/show-program.ts'
import { createLiveShows } from './live-shows.ts'

const analysis = {
  slideCount: 12,
  complexity: 'complex',
  route: PRESENTATION_ROUTES.live,
  requiresReadOnly: false,
  hasVideo: false,
  hasAudio: true,
  reasons: [],
} as const

/** Shows of twelve slides that know no animations, begin with the second and leave out the sixth, and a mixer that may refuse a program. */
function openShows() {
  const kill = new Map<string, () => void>()
  const started: string[] = []
  const file = { version: '1' }
  const startShow: StartShow = async (location) => {
    started.push(location)
    let end = () => {}
    const ended = new Promise<void>((resolve) => (end = resolve))
    kill.set(location, end)
    let slide = 1
    const go = async (wanted = 2) => (slide = wanted === 6 ? 7 : Math.min(12, wanted))
    return {
      slideCount: 12,
      processId: started.length,
      captureId: `window:1:${started.length}`,
      thumbnailUrl: '',
      canBeHeard: true,
      readSlide: async () => slide,
      go,
      click: (direction) => go(slide + (direction === 'next' ? 1 : -1)),
      setRunning: async () => slide,
      setAudience: async () => 1,
      ended,
      end: async () => end(),
    }
  }
  const heard = new Map<string, number>()
  const refuses = new Set<number>()
  const shows = createLiveShows({
    startShow,
    resolvePath: async (location) => location.replace('link', 'a'),
    versionOf: async (path) => path + file.version,
    sound: {
      async set(processId, audible, _settings, surface) {
        if (audible && refuses.has(processId)) throw new Error('refused')
        if (audible) heard.set(surface, processId)
        else if (heard.get(surface) === processId) heard.delete(surface)
      },
      async release(processId) {
        for (const [surface, id] of heard) if (id === processId) heard.delete(surface)
      },
    },
    onError: (error) => expect.unreachable(String(error)),
  })
  onTestFinished(shows.dispose)
  const prepare = (materialId: string, location: string) => shows.prepare(location, { materialId, analysis })
  return { shows, prepare, kill, started, file, heard, refuses }
}

test('materials of one file share its show, which goes on until the last of them is closed', async () => {
  const { shows, prepare, started, heard } = openShows()
  const first = await prepare('one', '/a.pptx')
  expect(await prepare('two', '/link.pptx')).toEqual(first)
  expect(started).toEqual(['/a.pptx'])
  await shows.setActiveProgram('one')
  await shows.setActiveProgram('two', {}, { surface: 'stream-program' })
  await shows.close('one')
  expect([...heard.keys()]).toEqual(['stream-program'])
  expect(await shows.changeSlide('two', 40.5).catch((error: unknown) => error)).toMatchObject({
    code: 'PPTX_SLIDE_NOT_COMMITTED',
  })
  for (const wanted of [6, 7]) expect(await shows.changeSlide('two', wanted)).toEqual({ slide: 7, mode: 'live' })
  expect(await shows.controlPlayback('two', 'next')).toMatchObject({ slide: 8 })
  expect(await shows.controlPlayback('two', 'first')).toMatchObject({ slide: 2 })
  await shows.close('two')
  expect(heard.size).toBe(0)
  expect(() => shows.open('two')).toThrow('PPTX_NOT_READY')
})

test('a file that was saved anew gets a show of its own beside the one that runs', async () => {
  const { shows, prepare, file } = openShows()
  const former = await prepare('former', '/a.pptx')
  file.version = '2'
  expect((await prepare('new', '/a.pptx')).captureId).not.toBe(former.captureId)
  expect(shows.isAvailable('former')).toBe(true)
})

test('three files run at once; one that ends by itself makes room, and says so when it is used', async () => {
  const { shows, prepare, kill } = openShows()
  for (const name of ['a', 'b', 'c']) await prepare(name, `/${name}.pptx`)
  await expect(prepare('d', '/d.pptx')).rejects.toMatchObject({ code: 'PPTX_SESSION_LIMIT' })
  kill.get('/b.pptx')?.()
  await vi.waitFor(() => expect(shows.isAvailable('b')).toBe(false))
  expect(await shows.readSlide('b')).toBeNull()
  await expect(shows.changeSlide('b', 2)).rejects.toMatchObject({ code: 'PPTX_SHOW_CLOSED' })
  await prepare('d', '/d.pptx')
  expect(['a', 'b', 'c', 'd'].map(shows.isAvailable)).toEqual([true, false, true, true])
})

test('nobody who closes the studio waits for decks that are still being opened', async () => {
  const startShow = vi.fn<StartShow>(
    (_, { signal }) => new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(new Error('ended')))),
  )
  const shows = createLiveShows({ startShow, resolvePath: async (path) => path, versionOf: async (path) => path, onError() {} })
  const opening = ['/a.pptx', '/b.pptx'].map((path) => shows.prepare(path, { materialId: path, analysis }))
  await vi.waitFor(() => expect(startShow).toHaveBeenCalled())
  await shows.dispose()
  expect(await Promise.allSettled(opening)).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }])
  expect(startShow).toHaveBeenCalledOnce()
})

test('a place keeps what it heard when its next show can not be heard', async () => {
  const { shows, prepare, heard, refuses } = openShows()
  await prepare('a', '/a.pptx')
  await prepare('b', '/b.pptx')
  await shows.setActiveProgram('a')
  refuses.add(2)
  await expect(shows.setActiveProgram('b')).rejects.toMatchObject({ code: 'PPTX_AUDIO_SWITCH_FAILED' })
  expect(heard.get('program')).toBe(1)
  refuses.clear()
  await shows.setActiveProgram('b')
  expect(heard.get('program')).toBe(2)
  await expect(shows.setActiveProgram('a', {}, { surface: 'physical-audio:physical-5:1' })).rejects.toThrow(
    'PPTX_AUDIO_SURFACE_INVALID',
  )
})
