import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { SCENE_SUPERSEDED, type SceneEvent } from '#contracts/scene/scene-event.ts'
import {
  SCENE_TAKE_DEFAULT_EFFECT_DURATION_MS,
  SCENE_TAKE_TRANSITION_DURATIONS,
  SCENE_TAKE_TRANSITION_TYPES,
  type TakeTransition,
} from '#contracts/scene/take-transition.ts'
import { sceneFrameHooks } from '../scene/scene-frame.ts'
import { element } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { createTakePictures } from './take-pictures.ts'
import { formatTakeTransitionDuration, TAKE_TRANSITION_LABELS } from './take-transition-text.ts'

export interface TakeTransitionOptions {
  readonly document: Document
  readonly events: { subscribe(listener: (event: SceneEvent) => void): () => void }
  readonly preferences?: Pick<PreferenceClient, 'get' | 'set'> | undefined
}

type Kind = TakeTransition['type']

const isKind = isOneOf(SCENE_TAKE_TRANSITION_TYPES)
const isDuration = isOneOf(SCENE_TAKE_TRANSITION_DURATIONS)
const DOCUMENT = 'takeTransitions'
const CUT: TakeTransition = { type: 'cut', durationMs: 0 }

/** What effects were called earlier. */
const EARLIER_KINDS: ReadonlyMap<unknown, Kind> = new Map([
  ['fade', 'fade-black'],
  ['slide', 'wipe-left'],
  ['wipe', 'blinds'],
])

const readKind = (value: unknown): Kind => (isKind(value) ? value : (EARLIER_KINDS.get(value) ?? 'cut'))

interface Effect {
  readonly button: HTMLButtonElement
  readonly select: HTMLSelectElement
}

function fill(select: HTMLSelectElement, options: readonly (readonly [value: string, text: string])[], chosen: string): void {
  const { ownerDocument } = select
  select.replaceChildren(...options.map(([value, text]) => element(ownerDocument, 'option', { value }, text)))
  select.value = chosen
  select.disabled = false
}

/** The operator's choice of effects, and the takes themselves on the stages that this page draws. */
export function createTakeTransitionController({ document, events, preferences }: TakeTransitionOptions) {
  const bindings = new AbortController()
  const { signal } = bindings
  const takeButton = pageElement<HTMLButtonElement>(document, '#sceneTake')
  const durations = pageElement<HTMLSelectElement>(document, '#takeDuration')
  const effects = [1, 2, 3].map((place): Effect => ({
    button: pageElement(document, `#takeEffect${place}`),
    select: pageElement(document, `#takeEffectKind${place}`),
  }))
  const program = pageElement(document, '#programFrame')
  const pictures = createTakePictures([pageElement(document, '#previewFrame'), program])

  const stored = preferences?.get(DOCUMENT)
  const storedDuration = ownField(stored, 'durationMs')
  let durationMs: TakeTransition['durationMs'] = isDuration(storedDuration)
    ? storedDuration
    : SCENE_TAKE_DEFAULT_EFFECT_DURATION_MS
  let armed: Kind | null = null
  /** The take that was asked for and has not ended yet. */
  let taking: TakeTransition | null = null

  function store(): void {
    void preferences?.set(DOCUMENT, { effects: effects.map(({ select }) => select.value), durationMs })
  }

  function showKind({ button, select }: Effect): void {
    const kind = readKind(select.value)
    button.dataset['takeEffect'] = kind
    button.textContent = TAKE_TRANSITION_LABELS[kind]
    button.ariaLabel = TAKE_TRANSITION_LABELS[kind]
  }

  function offerEffect(effect: Effect, storedKind: unknown): void {
    const { button, select } = effect
    const kinds = SCENE_TAKE_TRANSITION_TYPES.map((kind) => [kind, TAKE_TRANSITION_LABELS[kind]] as const)
    fill(select, kinds, isKind(storedKind) ? storedKind : readKind(button.dataset['takeEffect']))
    showKind(effect)
    button.disabled = false
    button.classList.remove('selected')
    select.addEventListener(
      'change',
      () => {
        showKind(effect)
        store()
      },
      { signal },
    )
    button.addEventListener(
      'click',
      () => {
        armed = readKind(button.dataset['takeEffect'])
        takeButton.click()
        // A disabled take button hears nothing, and the next plain take must stay a cut.
        armed = null
      },
      { signal },
    )
  }

  function prepareTake(): void {
    taking = armed === null || armed === 'cut' ? CUT : { type: armed, durationMs }
    takeButton.dataset['transitionType'] = taking.type
    takeButton.dataset['transitionDurationMs'] = String(taking.durationMs)
  }

  function follow(event: SceneEvent): void {
    if (!taking) return
    if (event.type === 'scene.take.prepared.v1') {
      pictures.clear()
      // The compositor's own pictures already go from one to the other.
      const isComposed = sceneFrameHooks(program).presentFinalComposition !== undefined
      if (taking.durationMs > 0 && !isComposed) pictures.keep()
    } else if (event.type === 'scene.program.committed.v1' && event.transition) {
      taking = null
      // The take that has come may be another one than was asked for here.
      if (event.transition.durationMs > 0) void pictures.change(event.transition)
      else pictures.clear()
    } else if (event.type === 'scene.take.failed.v1') {
      // The take that stepped in is still to come.
      if (event.error.code !== SCENE_SUPERSEDED) taking = null
      pictures.clear()
    }
  }

  const storedEffects = ownField(stored, 'effects')
  for (const [index, effect] of effects.entries())
    offerEffect(effect, Array.isArray(storedEffects) ? storedEffects[index] : undefined)
  const texts = SCENE_TAKE_TRANSITION_DURATIONS.map((one) => [String(one), formatTakeTransitionDuration(one)] as const)
  fill(durations, texts, String(durationMs))
  durations.addEventListener(
    'change',
    () => {
      const chosen = Number(durations.value)
      if (!isDuration(chosen)) return
      durationMs = chosen
      store()
    },
    { signal },
  )
  // Before everybody else who hears the button: they read what is written here.
  takeButton.addEventListener('click', prepareTake, { signal, capture: true })
  const unsubscribe = events.subscribe(follow)

  return Object.freeze({
    dispose(): void {
      unsubscribe()
      bindings.abort()
      pictures.clear()
    },
  })
}

export type TakeTransitionController = ReturnType<typeof createTakeTransitionController>
