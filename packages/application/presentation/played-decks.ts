import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import { PRESENTATION_ROUTES, type PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'

/**
 * Reads any path, for tests: "live" ones need a program, "protected" ones the operator's consent, "bad" ones are damaged. All
 * have ten slides, and live ones one animation on each. Three live ones run at once.
 * "Hidden" ones hide the slides 1, 3, 4 and 10.
 */
export function createPlayedDecks() {
  const shows = new Map<string, { readonly id: string; step: number }>()
  const sessions = new Map<string, string>()
  /** What was told to be heard, by place. */
  const heard = new Map<string | undefined, string | null>()
  /** What shows were told: whether they have one. */
  const audiences: boolean[] = []
  const played = { sessions, shows, heard, audiences, isStuck: false, pause: Promise.resolve() }

  function showOf(session: string) {
    const show = shows.get(sessions.get(session) ?? '')
    if (!show) throw codedError('PPTX_SHOW_CLOSED', 'Closed')
    return show
  }
  const slideOf = ({ step }: { readonly step: number }) => Math.floor(step / 2) + 1

  const controller: PresentationControllerPort = {
    async analyze(location) {
      if (location.includes('bad')) throw codedError('PPTX_PACKAGE_INVALID', 'Damaged')
      const isLive = location.includes('live')
      const analysis: PresentationAnalysis = {
        slideCount: 10,
        complexity: isLive ? 'complex' : 'simple',
        route: isLive ? PRESENTATION_ROUTES.live : PRESENTATION_ROUTES.still,
        requiresReadOnly: location.includes('protected'),
        hasVideo: false,
        hasAudio: false,
        reasons: [],
      }
      return analysis
    },
    async prepare(location, { materialId: session }) {
      await played.pause
      const running = new Set([...sessions.values()].filter((path) => shows.has(path) && path !== location))
      if (location.includes('live') && running.size >= 3) throw codedError('PPTX_SESSION_LIMIT', 'Three')
      sessions.set(session, location)
      const hiddenSlides = location.includes('hidden') ? [1, 3, 4, 10] : []
      if (!location.includes('live')) return { mode: 'static', slideCount: 10, hiddenSlides, frame: frameOf(1) }
      const show = shows.get(location) ?? { id: `window:${shows.size + 1}:0`, step: 0 }
      shows.set(location, show)
      const about = { location, targetName: '', processId: 1, hasAudio: true, thumbnailUrl: 'data:,', readOnly: false }
      return { mode: 'live', slideCount: 10, captureId: show.id, ...about }
    },
    open: async (session) => showOf(session),
    async changeSlide(session, slide) {
      if (!sessions.get(session)?.includes('live')) return { mode: 'static', slide, frame: frameOf(slide) }
      const show = showOf(session)
      if (slideOf(show) !== slide) show.step = (slide - 1) * 2
      return { mode: 'live', slide }
    },
    async controlPlayback(session, action) {
      const show = showOf(session)
      if (action === 'first') show.step = 0
      if (action === 'next') show.step = Math.min(show.step + 1, 19)
      if (action === 'previous') show.step = Math.max(show.step - 1, 0)
      return { slide: slideOf(show) }
    },
    async close(session) {
      if (played.isStuck) throw new Error('Stuck')
      sessions.delete(session)
    },
    isLiveSessionAvailable: (session) => shows.has(sessions.get(session) ?? ''),
    readSlide: async (session) => slideOf(showOf(session)),
    setAudience: async (_session, present) => void audiences.push(present),
    async setActiveProgram(session, _settings, place) {
      heard.set(place?.surface, session && (sessions.get(session) ?? null))
      return session
    },
  }
  return Object.assign(played, { controller })
}

const frameOf = (page: number) => ({ page, width: 1920, height: 1080 }) as Partial<FrameFile> as FrameFile
