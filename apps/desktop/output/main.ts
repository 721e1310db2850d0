import type { OutputCover } from '#contracts/output/output-snapshot.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { ownField } from '#contracts/core/shape.ts'
import { outputPresentationTransform, type OutputPlacement } from '#domain/output/output-geometry.ts'
import type { ProgramRecord } from '#ports/output/display-output.ts'
import {
  createNativeProgramPresentationClient,
  OUTPUT_PRESENTATION_CHANGED,
} from '../renderer/program-view/native-program-presentation-client.ts'
import type { ViewGeometry } from '../renderer/program-view/view-geometry.ts'
import { pageElement } from '../renderer/toolkit/page-element.ts'

const bridge = window.lyrOutput
const program = pageElement(document, '#program')
const calibration = pageElement(document, '#calibration')
const cover = pageElement(document, '#cover')

let settings: OutputPlacement & { readonly videoRenderFps?: number } = {}

/** The program fills the window. The page shows through where it covers it: until the first picture stands, everywhere. */
function layout(): ViewGeometry {
  const [width, height] = [window.innerWidth, window.innerHeight]
  const bounds = { x: 0, y: 0, width, height }
  const { videoRenderFps } = settings
  return {
    bounds,
    visible: true,
    occlusions: [cover, calibration].filter(({ hidden }) => !hidden).map(() => bounds),
    transform: { ...outputPresentationTransform({ width, height, settings }), videoRenderFps },
  }
}

const client = createNativeProgramPresentationClient({
  window,
  frame: program,
  bridge: bridge.nativePresentation,
  projectLayout: layout,
  onError: (error) => console.error('[LYR2 NATIVE OUTPUT FAILED]', error),
})

const afterPaint = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))

/** Resolves when a newer scene stands here than the one asked for: whoever takes quickly has left that one behind. */
let newestScene = 0
let sceneCame = () => {}
bridge.nativePresentation.subscribe(({ sceneRevision }: FinalFrameMetadata) => {
  newestScene = sceneRevision
  sceneCame()
})
const replaced = (scene: number) =>
  new Promise<true>((resolve) => {
    sceneCame = () => {
      if (newestScene > scene) resolve(true)
    }
    sceneCame()
  })

async function show(record: ProgramRecord): Promise<void> {
  const { revision, finalCompositionSceneRevision, presentation } = record
  const materialId = ownField(presentation, 'materialId')
  const scene = Number(finalCompositionSceneRevision) || 0
  const asked = client.present({ revision: scene, materialId: typeof materialId === 'string' ? materialId : null })
  if (!(await Promise.race([asked, replaced(scene)]))) return
  await afterPaint()
  bridge.presented(revision)
}

bridge.presentation((record: ProgramRecord) => void show(record))

bridge.cover((mode: OutputCover) => {
  cover.hidden = mode !== 'blackout'
  calibration.hidden = mode !== 'calibration'
})

bridge.transform((next: typeof settings) => {
  settings = next
  program.dispatchEvent(new Event(OUTPUT_PRESENTATION_CHANGED))
})

window.addEventListener('pagehide', client.dispose)
