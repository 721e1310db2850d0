import { codedError } from '#contracts/core/coded-error.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import { isShowSoundSurface } from '#contracts/presentation/show-sound.ts'
import type { LivePresentationSession, LiveShows, ShowSettings } from '#ports/presentation/live-shows.ts'
import type { RunningShow, StartShow } from '#ports/presentation/show-program.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { settleOwners } from '../core/settle-owners.ts'

export interface LiveShowsOptions {
  readonly startShow: StartShow
  /** The file behind all links. */
  readonly resolvePath: (location: string) => Promise<string>
  /** Names one state of the file: saved anew it has another name. */
  readonly versionOf: (path: string) => Promise<string>
  /** Takes the sound of a program into the mixer, and lets it be heard there or not. Absent where the mixer can't have it. */
  readonly sound?:
    | {
        set(processId: number, audible: boolean, settings: ShowSettings, surface: string): Promise<unknown>
        release(processId: number): Promise<unknown>
      }
    | undefined
  readonly onError: (error: unknown) => void
}

const MOST_SHOWS = 3

interface LiveShow {
  readonly session: LivePresentationSession
  /** Of its file, as the show has read it. */
  readonly version: string
  readonly running: RunningShow
  isOver: boolean
  /** Settles when nothing of it is left in the mixer either. */
  readonly gone: Promise<void>
}

interface Heard {
  readonly materialId: string
  readonly show: LiveShow
  readonly settings: ShowSettings
}

/** The slide shows that run in a program of their own, by the materials that use them. Materials of one file share its show. */
export function createLiveShows({ startShow, resolvePath, versionOf, sound, onError }: LiveShowsOptions): LiveShows {
  const shows = new Map<string, LiveShow>()
  /** What is heard, by its place. */
  const heard = new Map<string, Heard>()
  const preparations = createSerialQueue()
  const switches = createSerialQueue()
  const closings = createSerialQueue()
  const ending = new AbortController()

  const running = () => new Set([...shows.values()].filter(({ isOver }) => !isOver))

  function open(materialId: string): LiveShow {
    const show = shows.get(materialId)
    if (!show) throw new Error('PPTX_NOT_READY')
    if (show.isOver) throw deckFaults.showClosed()
    return show
  }

  /** Whatever a show answers when it ends meanwhile, that it has ended is the reason. */
  async function steer<Result>(materialId: string, work: (show: RunningShow) => Promise<Result>): Promise<Result> {
    const show = open(materialId)
    try {
      return await work(show.running)
    } catch (error) {
      throw show.isOver ? deckFaults.showClosed() : error
    }
  }

  async function startAnew(
    location: string,
    version: string,
    { analysis }: Parameters<LiveShows['prepare']>[1],
  ): Promise<LiveShow> {
    const started = await startShow(location, { aspectRatio: analysis.aspectRatio, signal: ending.signal })
    const { slideCount, captureId, processId, thumbnailUrl, canBeHeard } = started
    const hasAudio = canBeHeard && sound !== undefined && (analysis.hasAudio || analysis.hasVideo)
    const session: LivePresentationSession = Object.freeze({
      mode: 'live',
      slideCount: analysis.slideCount || slideCount,
      location,
      captureId,
      targetName: fileNameOf(location),
      processId,
      hasAudio,
      thumbnailUrl,
      readOnly: analysis.requiresReadOnly,
    })
    const gone = started.ended.then(async () => {
      show.isOver = true
      if (hasAudio) await sound.release(processId).catch(onError)
    })
    const show: LiveShow = { session, version, running: started, isOver: false, gone }
    // Its way into the mixer stands before anybody is to hear it.
    if (hasAudio)
      await sound.set(processId, false, {}, 'program').catch(async (cause: unknown) => {
        await end(show)
        throw codedError('PPTX_AUDIO_NOT_READY', 'Не удалось подготовить управление звуком LibreOffice Impress.', { cause })
      })
    return show
  }

  async function end({ running: started, gone }: LiveShow): Promise<void> {
    await started.end()
    await gone
  }

  async function prepare(location: string, wish: Parameters<LiveShows['prepare']>[1]): Promise<LivePresentationSession> {
    ending.signal.throwIfAborted()
    const path = await resolvePath(location)
    const version = await versionOf(path)
    // Whoever adds a deck again that was saved anew wants its new slides, also while the former ones are on air.
    const shared = [...running()].find((one) => one.version === version)
    if (!shared && running().size >= MOST_SHOWS)
      throw codedError('PPTX_SESSION_LIMIT', 'Уже подготовлены три презентации. Закройте одну перед подготовкой следующей.')
    const show = shared ?? (await startAnew(path, version, wish))
    shows.set(wish.materialId, show)
    return show.session
  }

  /** Lets a place hear this, or nothing. What was heard there before falls silent first. */
  async function switchSound(surface: string, next: Heard | undefined): Promise<void> {
    const before = heard.get(surface)
    const concerned = new Set([before, next].flatMap((one) => (one && !one.show.isOver ? [one.show] : [])))
    const apply = async (wanted: Heard | undefined, { session }: LiveShow) => {
      const isHeard = wanted?.show.session === session
      await sound?.set(session.processId, isHeard, isHeard ? wanted.settings : {}, surface)
    }
    try {
      for (const show of concerned) await apply(next, show)
    } catch (cause) {
      const restored = await Promise.allSettled([...concerned].map((show) => apply(before, show)))
      const failures = restored.flatMap((one) => (one.status === 'rejected' ? [one.reason as unknown] : []))
      if (failures.length === 0)
        throw codedError('PPTX_AUDIO_SWITCH_FAILED', 'Не удалось переключить звук LibreOffice Impress.', { cause })
      const text = 'Не удалось вернуть прежний звук презентации.'
      throw Object.assign(new AggregateError([cause, ...failures], text, { cause }), { code: 'PPTX_AUDIO_ROLLBACK_FAILED' })
    }
    if (next) heard.set(surface, next)
    else heard.delete(surface)
  }

  async function setActiveProgram(materialId: string | null, settings: ShowSettings = {}, { surface = 'program' } = {}) {
    if (!isShowSoundSurface(surface)) throw new Error('PPTX_AUDIO_SURFACE_INVALID')
    const wanted = structuredClone(settings)
    await switches.run(() => {
      const show = materialId === null ? undefined : shows.get(materialId)
      return switchSound(
        surface,
        materialId !== null && show?.session.hasAudio ? { materialId, show, settings: wanted } : undefined,
      )
    })
    return materialId
  }

  async function close(materialId: string): Promise<void> {
    const show = shows.get(materialId)
    if (!show) return
    const places = [...heard].filter(([, one]) => one.materialId === materialId)
    const isShared = [...shows].some(([id, other]) => other === show && id !== materialId)
    if (isShared) for (const [surface] of places) await setActiveProgram(null, {}, { surface })
    shows.delete(materialId)
    if (isShared) return
    for (const [surface] of places) heard.delete(surface)
    await end(show)
  }

  const closeSoon = (materialId: string) =>
    closings.run(async () => {
      await switches.whenIdle()
      await close(materialId)
    })

  const api: LiveShows = {
    prepare: (location, wish) => preparations.run(() => prepare(location, wish)),
    has: (materialId) => shows.has(materialId),
    open: (materialId) => open(materialId).session,
    isAvailable: (materialId) => shows.get(materialId)?.isOver === false,
    readSlide: async (materialId) =>
      shows.get(materialId)?.isOver === false ? steer(materialId, (show) => show.readSlide()) : null,
    async enterControl(materialId) {
      const { targetName } = open(materialId).session
      return { ok: true, mode: 'live', targetName, controlWindowName: targetName }
    },
    changeSlide: (materialId, wanted) =>
      steer(materialId, async (show) => {
        const target = Math.max(1, Math.trunc(wanted) || 1)
        const slide = (await show.readSlide()) === target ? target : await show.go(target)
        // Some shows leave slides out: another one comes in their place.
        if (slide > 0 && target <= show.slideCount) return { slide, mode: 'live' }
        throw codedError('PPTX_SLIDE_NOT_COMMITTED', 'LibreOffice Impress не подтвердил переход на запрошенный слайд.')
      }),
    controlPlayback: (materialId, action) =>
      steer(materialId, async (show) => {
        if (action === 'play' || action === 'pause') await show.setRunning(action === 'play')
        // Also where the show stands there already: its animations and films may be over.
        if (action === 'first') return { action, mode: 'live', slide: await show.go() }
        if (action !== 'next' && action !== 'previous') return { action, mode: 'live' }
        return { action, mode: 'live', slide: await show.click(action) }
      }),
    setAudience: (materialId, present) => steer(materialId, (show) => show.setAudience(present)),
    setActiveProgram,
    async setProgramAudio(materialId, on) {
      if (!on && heard.get('program')?.materialId !== materialId) return { ok: true, skipped: true }
      await setActiveProgram(on ? materialId : null)
      return { ok: true }
    },
    close: closeSoon,
    async dispose() {
      // A large deck takes its time to open.
      ending.abort()
      await preparations.whenEmpty()
      await settleOwners([...shows.keys()].map((materialId) => () => closeSoon(materialId)))
    },
  }
  return Object.freeze(api)
}
