import type { PageTransitionSetting } from '#contracts/presentation/page-transition.ts'

interface PageTurn {
  readonly outgoing: readonly Keyframe[]
  readonly incoming: readonly Keyframe[]
}

const STAYS: readonly Keyframe[] = [{ opacity: 1 }, { opacity: 1 }]

/**
 * How one page gives way to the next. Pages carry shifts, crops and sizes of their own as transforms and clips, so a turn
 * moves them by other means; only a wipe has to end in the clip of the incoming page.
 */
const PAGE_TURNS: Readonly<Record<Exclude<PageTransitionSetting, 'cut'>, (ownClip: string) => PageTurn>> = {
  slide: () => ({
    outgoing: [{ translate: '0 0' }, { translate: '-100% 0' }],
    incoming: [{ translate: '100% 0' }, { translate: '0 0' }],
  }),
  zoom: () => ({
    outgoing: [
      { scale: 1, opacity: 1 },
      { scale: 1.12, opacity: 0 },
    ],
    incoming: [
      { scale: 0.78, opacity: 0 },
      { scale: 1, opacity: 1 },
    ],
  }),
  wipe: (ownClip) => ({ outgoing: STAYS, incoming: [{ clipPath: 'inset(0% 100% 0% 0%)' }, { clipPath: ownClip }] }),
  fade: () => ({
    outgoing: [{ opacity: 1 }, { opacity: 0 }, { opacity: 0 }],
    incoming: [{ opacity: 0 }, { opacity: 0 }, { opacity: 1 }],
  }),
  dissolve: () => ({ outgoing: STAYS, incoming: [{ opacity: 0 }, { opacity: 1 }] }),
}

const EASING = 'cubic-bezier(.22,.61,.36,1)'

export function turnPage(
  outgoing: HTMLElement,
  incoming: HTMLElement,
  type: keyof typeof PAGE_TURNS,
  duration: number,
): readonly Animation[] {
  const turn = PAGE_TURNS[type](incoming.style.clipPath || 'inset(0% 0% 0% 0%)')
  const options: KeyframeAnimationOptions = { duration, easing: EASING, fill: 'both' }
  return [outgoing.animate([...turn.outgoing], options), incoming.animate([...turn.incoming], options)]
}
