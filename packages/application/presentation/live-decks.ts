import { errorCode, failureOf } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import type { PlaybackAction } from '#contracts/presentation/presentation-command.ts'
import type { PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import type { LivePresentationSession } from '#ports/presentation/live-shows.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import { settlesWithin } from '../core/patiently.ts'
import { createSerialQueue, type SerialQueue } from '../core/serial-queue.ts'
import type { DeckStages } from './deck-stages.ts'
import { refuse, type LiveDeck } from './deck.ts'

/** A slide show that a program runs. Decks of the same file share it, and so does every surface. */
export interface LiveShow {
  readonly captureId: string
  /** 0 while nobody knows. */
  readonly slideCount: number
  /** A data URL, or empty. */
  readonly thumbnailUrl: string
  readonly decks: Set<LiveDeck>
  /** One control after another: every click of the operator counts. */
  readonly controls: SerialQueue
  slide: number
  /** In so many places an audience sees it, or is about to. */
  audiences: number
  /** Which change of the scenes still had it on some stage; 0 for none. */
  lastShown: number
  playing: boolean
  /** It has yet to answer where it stands. */
  isAsked: boolean
  /** Rises with every slide that is chosen by its number: the latest wins. */
  selection: number
}

export interface LiveDecksOptions {
  readonly controller: PresentationControllerPort
  readonly stages: Pick<DeckStages, 'isShown'>
  /** A show stands on another slide, or did something on the same one. */
  readonly onMoved: (deck: LiveDeck, isAnotherSlide: boolean) => void
  /** Told once for each deck whose show is gone. */
  readonly onClosed: (deck: LiveDeck) => void
  /** Nobody needs the pictures of the show any more. */
  readonly releaseLiveSource: (captureId: string) => unknown
}

type Stay = Pick<LiveDeck, 'id' | 'metadata' | 'session'>

const WATCH_MS = 850
/** So long a take waits until the show is ready for its audience. */
const LONGEST_WAIT_MS = 500
/** A program that is busy may hide its show for a moment. */
const LOOKS_UNTIL_CLOSED = 2

export const closedEvent = (materialId: string): PresentationEvent => ({
  type: 'pptx.failed.v1',
  materialId,
  error: failureOf(deckFaults.showClosed(), ''),
})

/** Steers the decks that run in a program of their own, and follows what their shows do by themselves. */
export function createLiveDecks({ controller, stages, onMoved, onClosed, releaseLiveSource }: LiveDecksOptions) {
  const shows = new Map<string, LiveShow>()
  /** How often in a row a deck's show was found gone. */
  const absences = new WeakMap<LiveDeck, number>()
  let watch: ReturnType<typeof setTimeout> | undefined
  let changes = 0

  const isClosed = ({ session }: LiveDeck): boolean => controller.isLiveSessionAvailable?.(session) === false
  const isReported = (deck: LiveDeck): boolean => (absences.get(deck) ?? 0) >= LOOKS_UNTIL_CLOSED

  function report(deck: LiveDeck): Error {
    if (!isReported(deck)) {
      absences.set(deck, LOOKS_UNTIL_CLOSED)
      onClosed(deck)
    }
    return deckFaults.showClosed()
  }

  function assertOpen(deck: LiveDeck): void {
    if (isClosed(deck)) throw report(deck)
  }

  function moveTo(show: LiveShow, slide: number | undefined): boolean {
    const isAnother = slide !== undefined && slide !== show.slide
    if (isAnother) show.slide = slide
    return isAnother
  }

  /** Takes part in the show of the session. The first deck of a show decides where it begins. */
  async function join(live: LivePresentationSession, stay: Stay, firstSlide: number): Promise<LiveDeck> {
    const { captureId, slideCount, thumbnailUrl } = live
    const running = shows.get(captureId)
    const show: LiveShow = running ?? {
      captureId,
      slideCount,
      thumbnailUrl,
      decks: new Set(),
      controls: createSerialQueue(),
      slide: 1,
      audiences: 0,
      lastShown: 0,
      playing: false,
      isAsked: false,
      selection: 0,
    }
    shows.set(captureId, show)
    const deck: LiveDeck = Object.freeze({ ...stay, mode: 'live', show })
    show.decks.add(deck)
    scheduleWatch()
    const first = within(show, firstSlide)
    if (running || first === 1) return deck
    try {
      const { slide } = await show.controls.run(() => controller.changeSlide(stay.session, first, { surface: 'preview' }))
      // Its show may leave that one out by now.
      show.slide = slide
      return deck
    } catch (error) {
      leave(deck)
      throw error
    }
  }

  const within = ({ slideCount }: LiveShow, slide: number): number => Math.max(1, Math.min(slideCount || Infinity, slide))

  function leave(deck: LiveDeck): void {
    const { show } = deck
    show.decks.delete(deck)
    if (show.decks.size > 0 || shows.get(show.captureId) !== show) return
    shows.delete(show.captureId)
    releaseLiveSource(show.captureId)
  }

  async function steer(deck: LiveDeck, work: () => Promise<{ readonly slide?: number }>): Promise<void> {
    const { show } = deck
    await show.controls.run(async () => {
      if (!show.decks.has(deck)) throw refuse('OPERATION_CANCELLED')
      assertOpen(deck)
      try {
        const { slide } = await work()
        const isAnother = moveTo(show, slide)
        for (const each of show.decks) onMoved(each, isAnother)
      } catch (error) {
        if (errorCode(error) === 'PPTX_SHOW_CLOSED') assertOpen(deck)
        throw error
      }
    })
  }

  async function turnTo(deck: LiveDeck, slide: number): Promise<void> {
    const { show, session } = deck
    const selection = (show.selection += 1)
    await steer(deck, async () => {
      if (selection !== show.selection) throw refuse('SELECTION_SUPERSEDED', 'Выбор слайда устарел.')
      return controller.changeSlide(session, within(show, slide))
    })
  }

  async function control(deck: LiveDeck, action: PlaybackAction): Promise<void> {
    const { show, session } = deck
    if (action === 'last' && show.slideCount > 0) return turnTo(deck, show.slideCount)
    await steer(deck, async () => {
      const outcome = await controller.controlPlayback(session, action)
      if (action === 'play' || action === 'pause') show.playing = action === 'play'
      return outcome
    })
  }

  function followScenes(): void {
    changes += 1
    for (const show of shows.values()) if (stages.isShown(show.decks)) show.lastShown = changes
  }

  /** Which show has to make room for another: of those that stand nowhere the one shown longest ago, else the one prepared first. */
  function findIdle(): LiveShow | undefined {
    const idle = [...shows.values()].filter((show) => !stages.isShown(show.decks) && ![...show.decks].every(isClosed))
    const known = idle.filter(({ lastShown }) => lastShown > 0)
    return known.sort((one, other) => one.lastShown - other.lastShown)[0] ?? idle[0]
  }

  /** Its program decides what that means for films, effects and the time of its slide. */
  const tellAudience = ({ controls, decks }: LiveShow, present: boolean): Promise<unknown> =>
    controls
      .run(() => {
        const deck = [...decks].find((each) => !isClosed(each))
        return deck && controller.setAudience?.(deck.session, present)
      })
      .catch((error: unknown) => console.error('[LYR2 PPTX AUDIENCE FAILED]', error))

  /** An audience sees the show until it is released. It goes on air also when its program doesn't answer, or not soon. */
  async function admitAudience({ show }: LiveDeck): Promise<ResourceLease> {
    show.audiences += 1
    if (show.audiences === 1) await settlesWithin(tellAudience(show, true), LONGEST_WAIT_MS)
    return {
      release() {
        show.audiences -= 1
        if (show.audiences === 0) void tellAudience(show, false)
      },
    }
  }

  function scheduleWatch(): void {
    if (watch !== undefined || shows.size === 0) return
    watch = setTimeout(() => {
      watch = undefined
      // One that hangs must not keep what is to be told of the others.
      for (const show of shows.values()) void lookAt(show)
      scheduleWatch()
    }, WATCH_MS).unref()
  }

  async function lookAt(show: LiveShow): Promise<void> {
    for (const deck of show.decks) {
      if (isReported(deck)) continue
      const absence = isClosed(deck) ? (absences.get(deck) ?? 0) + 1 : 0
      if (absence < LOOKS_UNTIL_CLOSED) absences.set(deck, absence)
      else report(deck)
    }
    const [deck] = [...show.decks].filter((each) => !isClosed(each))
    if (!deck || !controller.readSlide || show.isAsked) return
    show.isAsked = true
    // Among the controls, so that it never takes back what the operator has just chosen.
    await show.controls
      .run(async () => {
        const slide = (await controller.readSlide?.(deck.session)) ?? 0
        if (Number.isInteger(slide) && slide === within(show, slide) && moveTo(show, slide))
          for (const each of show.decks) onMoved(each, true)
      })
      .catch(() => {})
    show.isAsked = false
  }

  return Object.freeze({
    join,
    leave,
    turnTo,
    control,
    admitAudience,
    followScenes,
    findIdle,
    isClosed,
    assertOpen,
    dispose(): void {
      clearTimeout(watch)
      shows.clear()
    },
  })
}

export type LiveDecks = ReturnType<typeof createLiveDecks>
