import { SCENE_TAKE_TRANSITION_TYPES } from '#contracts/scene/take-transition.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import { isOneOf } from '#contracts/core/shape.ts'

const LONGEST_TRANSITION = 10_000
const isKnown = isOneOf(SCENE_TAKE_TRANSITION_TYPES)

/** A transition that this page can play; everything else is a cut. */
export function playableTransition({ type, durationMs }: SceneTransition): SceneTransition | undefined {
  const duration = Math.min(Number(durationMs) || 0, LONGEST_TRANSITION)
  return isKnown(type) && type !== 'cut' && duration > 0 ? { type, durationMs: duration } : undefined
}

interface Change {
  readonly scene: HTMLElement
  readonly incoming: HTMLElement
  readonly old: HTMLElement
  readonly durationMs: number
  /** Held at its first sample. */
  held: boolean
  end(): void
}

/** Plays the take from one stage to the next, both drawn in the same place. The old one lies on top and gives way. */
export function createStageChange(document: Document) {
  let change: Change | undefined
  let ended: Promise<void> = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined

  function layer(className: string, ...children: readonly Node[]): HTMLElement {
    const element = document.createElement('div')
    element.className = className
    element.append(...children)
    return element
  }

  /** The new stage stands there alone, as if there had been no transition. */
  function finish(): void {
    if (!change) return
    clearTimeout(timer)
    const { scene, incoming, old, end } = change
    change = undefined
    delete scene.dataset['takePending']
    delete scene.dataset['takeTransition']
    scene.style.removeProperty('--lyr-take-duration')
    scene.classList.remove('lyr-take-new-frame')
    old.remove()
    incoming.replaceWith(...incoming.childNodes)
    end()
  }

  function run(): number | undefined {
    if (!change?.held) return undefined
    change.held = false
    delete change.scene.dataset['takePending']
    timer = setTimeout(finish, change.durationMs)
    return change.durationMs
  }

  return {
    /** Covers the new stage with the old one, and holds the effect at its first sample until `run`. */
    begin(scene: HTMLElement, former: HTMLElement, { type, durationMs }: SceneTransition): void {
      finish()
      const incoming = layer('lyr-take-incoming-scene', ...scene.childNodes)
      incoming.style.background = scene.style.background || '#000'
      const old = layer('lyr-take-old-frame', former)
      scene.append(incoming, old)
      Object.assign(scene.dataset, { takeTransition: type, takePending: 'true' })
      scene.style.setProperty('--lyr-take-duration', `${durationMs}ms`)
      scene.classList.add('lyr-take-new-frame')
      old.classList.add('lyr-take-old-frame-running')
      let end = () => {}
      ended = new Promise((resolve) => (end = resolve))
      change = { scene, incoming, old, durationMs, held: true, end }
    },
    /** Lets the effect go on. Answers how long it takes, or nothing when none is held. */
    run,
    finish,
    ended: () => ended,
  }
}
