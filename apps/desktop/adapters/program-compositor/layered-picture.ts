/*
 * Turns a composition into layers that the core reads directly from films and stills, or declines
 * if a visible leaf is neither. One walk through the tree computes places and starts opening the
 * sources, and leaves behind functions that build the layer list for a given frame rate. Those
 * functions look into a map that the openings fill, so the picture is handed out only after all of
 * them have settled. Closing it closes each source in that map.
 */
import type { CompositionPresentationLayer } from '#contracts/composition/composition-presentation.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { layerLook } from '#domain/composition/layer-look.ts'
import type { ProgramLayer } from '#native/program-compositor/index.ts'
import type { PictureSize } from './direction-program.ts'
import { nativeSourceOf, takeNativePicture, transformOf, type NativeSources } from './native-picture.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import type { LayeredPicture, SinglePicture } from './program-picture.ts'
import { enlarge, showStill, type StillPictures } from './still-picture.ts'

/** The canvas of a composition is as wide as this for each line. */
const ASPECT = 16 / 9

/**
 * Sound has no picture: it neither stops a composition from being laid out nor becomes a layer.
 */
const isSeen = ({ presentation }: CompositionPresentationLayer) => presentation.kind !== 'audio'
const MOVING_KINDS: readonly string[] = ['video', 'capture']
const filmOf = (presentation: MaterialPresentation) =>
  MOVING_KINDS.includes(presentation.kind) ? nativeSourceOf(presentation) : undefined

/**
 * Hands a composition to the core as it is: each film and still is read where it lies, at the time of every frame. Nothing when
 * there is a layer that somebody has to draw.
 */
export async function layOutComposition(
  options: NativeSources & StillPictures,
  composition: MaterialPresentation,
  size: PictureSize,
  intent: PreparationIntent,
): Promise<LayeredPicture | undefined> {
  const fileOf = ({ materialId, presentation }: CompositionPresentationLayer) =>
    options.stillFileOf({ ...presentation, materialId })
  const isReadable = (layer: CompositionPresentationLayer) =>
    filmOf(layer.presentation) !== undefined || fileOf(layer) !== undefined
  // Decided before anything is opened, so declining leaves nothing to close.
  if (composition.kind !== 'composition' || !compositionPresentationLeaves(composition).filter(isSeen).every(isReadable))
    return undefined

  const sources = new Map<string, SinglePicture>()
  const opening: Promise<unknown>[] = []

  // A source enters the map only once it is open; a failed one leaves nothing there for `close`.
  async function open(layer: CompositionPresentationLayer, transform: LayeredPicture['transform'], place: PictureSize) {
    const film = filmOf(layer.presentation)
    const source =
      film === undefined
        ? await showStill(options, fileOf(layer) ?? '', transform, place, intent)
        : await takeNativePicture(options, film, layer.presentation, intent)
    sources.set(layer.id, source)
  }

  /** `around`: what the composition lies in, in pixels of the program. */
  function layOut(within: MaterialPresentation, around: PictureSize): LayeredPicture['layersAt'] {
    // The smallest 16:9 area that covers `around`. For 1000 by 1000 the width becomes about 1778
    // and the height stays 1000.
    const canvas = {
      width: Math.max(around.width, around.height * ASPECT),
      height: Math.max(around.height, around.width / ASPECT),
    }
    const layers = (within.layers ?? []).filter(isSeen).map((layer): ((frameRate: number) => ProgramLayer) => {
      const { id, x, y, width, height, presentation } = layer
      const { settings, ...look } = layerLook(within, layer)
      const transform = { ...settings, ...look }
      const lying = { id, box: { x, y, width, height }, transform }
      // Layer sizes are percentages of the canvas: a width of 50 on 1920 pixels gives 960.
      const place = { width: (canvas.width * width) / 100, height: (canvas.height * height) / 100 }
      if (presentation.kind === 'composition') {
        // A nested composition is laid out in its own place, enlarged by its transform, and its
        // sources join the same map and the same list of openings.
        const layersAt = layOut(presentation, enlarge(place, transform))
        return (frameRate) => ({ ...lying, layers: layersAt(frameRate) })
      }
      // Started but not awaited, so sources open side by side.
      opening.push(open(layer, transform, place))
      // A rate of 59.94 counts as 60. A missing one becomes NaN, which equals no rate, so
      // `everyPicture` is false.
      const ownRate = Math.round(Number(ownField(presentation, 'frameRate')))
      // The source is looked up when layers are asked for, since the map is still empty while the
      // tree is walked.
      return (frameRate) => {
        const { provider = '', delayMs = 0 } = sources.get(id) ?? {}
        return { ...lying, provider, delayMs, everyPicture: ownRate === frameRate }
      }
    })
    return (frameRate) => layers.map((layerAt) => layerAt(frameRate))
  }

  const transform = transformOf(composition)
  const layersAt = layOut(composition, enlarge(size, transform))
  const close = () => settleOwners([...sources.values()].map((source) => source.close))
  // Waits for every opening, even after one has failed: a source that opens late is then in the
  // map and gets closed before the first failure in the list is thrown.
  const failure = (await Promise.allSettled(opening)).find((outcome) => outcome.status === 'rejected')
  if (!failure) return Object.freeze({ transform, layersAt, close })
  await close()
  throw failure.reason
}
