import type { OutputPlacement } from '#domain/output/output-geometry.ts'

/**
 * A scene frame is an element that shows one picture: a stage, a layer of a composition, an output. Whoever draws into it,
 * brings pictures from outside or waits for them meets the others here.
 */
export interface SceneFrameHooks {
  /** True once the frame shows what was last asked for; false when that was replaced, cancelled or failed. */
  frameReady?: Promise<boolean> | undefined
  /** Gives up what is on its way; a composition goes at once. */
  cancelPendingPresentation?: (() => void) | undefined
  /** Lets go of what the frame shows. Called once, when something else takes its place. */
  releaseContent?: (() => void) | undefined
  /** Set by whoever shows the compositor's own picture here. Then nothing else is drawn into the frame. */
  presentFinalComposition?: ((request: FinalComposition) => unknown) | undefined
  /** For a picture from outside: gives its element the look of the material. */
  configureExternalPresentation?: ((element: HTMLElement) => void) | undefined
  /** For a picture from outside: tells once whether it came. */
  completeExternalPresentation?: ((shown: boolean) => void) | undefined
  /** Begins the films of a composition that was drawn at rest. */
  startCompositionPlayback?: (() => void) | undefined
  /** How the output of this picture places it. */
  outputSettings?: OutputPlacement | undefined
}

export interface FinalComposition {
  /** Of the scene. */
  readonly revision: number
  readonly materialId: string | null
}

const frames = new WeakMap<HTMLElement, SceneFrameHooks>()

export function sceneFrameHooks(frame: HTMLElement): SceneFrameHooks {
  const hooks = frames.get(frame) ?? {}
  frames.set(frame, hooks)
  return hooks
}

/** Sent by a frame, and bubbling, whenever it shows a new picture. */
export const SCENE_FRAME_READY = 'lyr-scene-frame-ready'

export function announceSceneFrame(frame: HTMLElement): void {
  frame.dispatchEvent(new CustomEvent(SCENE_FRAME_READY, { bubbles: true }))
}

/** What lies over every picture of a frame: overlays, and the old picture while a take goes on. */
const STAYS = '.studio-overlay-layer, .lyr-take-old-frame'

/** Changes the picture of a frame under everything that lies over it. */
export function replaceSceneContent(frame: HTMLElement, ...nodes: readonly Node[]): void {
  const hooks = sceneFrameHooks(frame)
  const { releaseContent } = hooks
  hooks.releaseContent = undefined
  releaseContent?.()
  for (const child of [...frame.childNodes])
    if (!nodes.includes(child) && !(child instanceof Element && child.matches(STAYS))) child.remove()
  frame.prepend(...nodes)
}
