import type { CompositionLayerRequest, CompositionPresentation } from '#contracts/composition/composition-presentation.ts'
import { compositionLayers, type CompositionLayer } from '#contracts/composition/composition-layers.ts'
import { COMPOSITION_LAYER_GAIN_DB, COMPOSITION_SIZE, type Composition } from '#contracts/composition/composition.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isLiveMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { MaterialPresentation, SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { compositionWindowGainDb } from '#domain/composition/composition-edits.ts'
import type { SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import { settleOwners } from '../core/settle-owners.ts'

export interface CompositionMaterial extends Material {
  composition: Composition
}

export interface PrepareCompositionOptions {
  readonly materials: ReadonlyMap<string, Material>
  readonly resolveMaterial: SceneSourceResolver['resolve']
  /** As the outermost composition was asked for. */
  readonly request: SceneSourceRequest
  /** Otherwise songs and films are silent. What is live is heard in any case. */
  readonly areFilesHeard: boolean
}

type Bounds = CompositionLayerRequest['bounds']
interface PreparedComposition extends SceneSource<CompositionPresentation> {
  readonly resourceLease: NonNullable<SceneSource['resourceLease']>
}
type Layer = CompositionLayer & { readonly materialId: string }

export const isComposition = (material: Material | undefined): material is CompositionMaterial =>
  material?.kind === 'composition' && material.composition !== undefined

/** One silent composition around a layer silences it, whatever the levels within. */
function sumGains(outer: number, own: number): number {
  const { min, max } = COMPOSITION_LAYER_GAIN_DB
  return outer === min || own === min ? min : Math.min(max, Math.max(min, outer + own))
}

function layerGainDb({ role, gainDb = null }: Layer, composition: Composition, materialKind: string): number {
  if (role === 'window') return compositionWindowGainDb({ gainDb }, materialKind)
  return (role === 'background' ? composition.backgroundGainDb : composition.frameGainDb) ?? COMPOSITION_LAYER_GAIN_DB.min
}

const layerLoop = ({ role, loop }: Layer, { loopBackground, loopFrame }: Composition): boolean | undefined =>
  ({ background: loopBackground, frame: loopFrame, window: loop })[role]

const layerBounds = ({ width, height }: Layer, outer: Bounds): Bounds => ({
  width: Math.ceil((outer.width * width) / 100),
  height: Math.ceil((outer.height * height) / 100),
})

/** Makes a composition ready by asking the owner of each layer for its own source; all layers, or none. */
export function prepareComposition(
  owner: CompositionMaterial,
  { materials, resolveMaterial, request, areFilesHeard }: PrepareCompositionOptions,
): Promise<PreparedComposition> {
  const isLive = isLiveMaterialSurface(request.surface ?? 'preview')

  async function prepare(
    { id: materialId, composition, settings }: CompositionMaterial,
    path: readonly string[],
    outerGainDb: number,
    outerBounds: Bounds,
  ): Promise<PreparedComposition> {
    async function prepareLayer(layer: Layer) {
      const material = materials.get(layer.materialId)
      const layerPath = [...path, layer.id]
      const loop = layerLoop(layer, composition)
      const kind = material?.kind ?? ''
      const isSilent = !areFilesHeard && (kind === 'audio' || kind === 'video')
      const ownGainDb = isSilent ? COMPOSITION_LAYER_GAIN_DB.min : layerGainDb(layer, composition, kind)
      const gainDb = sumGains(outerGainDb, ownGainDb)
      const bounds = layerBounds(layer, outerBounds)
      const source = isComposition(material)
        ? await prepare(material, layerPath, gainDb, bounds)
        : await resolveMaterial(layer.materialId, {
            ...request,
            surface: request.surface ?? 'preview',
            compositionLayer: {
              key: JSON.stringify(layerPath),
              ownerMaterialId: owner.id,
              role: layer.role,
              playing: isLive,
              gainDb,
              bounds,
              ...(loop !== undefined && { loop }),
            },
          })
      if (!source?.presentation) throw codedError('COMPOSITION_LAYER_UNAVAILABLE', 'Слой не выдал кадр.')
      // The outermost composition's own id names no layer.
      const id = path.length === 1 ? layer.id : JSON.stringify(layerPath.slice(1))
      return { source, layer: { ...layer, id, presentation: playLayer(source.presentation, isLive, loop) } }
    }

    const layers = compositionLayers(composition).filter((layer): layer is Layer => layer.materialId !== null)
    const outcomes = await Promise.allSettled(layers.map(prepareLayer))
    const ready = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
    const release = () =>
      settleOwners(
        ready.map(
          ({ source }) =>
            () =>
              source.resourceLease?.release(),
        ),
        'Не удалось освободить источники композиции.',
      )

    const failed = outcomes.findIndex(({ status }) => status === 'rejected')
    if (failed >= 0 || request.signal?.aborted) {
      const failure = describeFailure(materials.get(layers[failed]?.materialId ?? ''), outcomes[failed], request.signal)
      await release().catch((error: unknown) => {
        throw new AggregateError([failure, error], errorMessage(failure), { cause: failure })
      })
      throw failure
    }

    let released: Promise<void> | undefined
    return {
      materialId,
      kind: 'composition',
      presentation: {
        kind: 'composition',
        ...COMPOSITION_SIZE,
        settings: structuredClone(settings),
        ...(composition.layerOrder && { layerOrder: [...composition.layerOrder] }),
        layers: ready.map(({ layer }) => layer),
      },
      resourceLease: { release: () => (released ??= release()) },
    }
  }

  return prepare(owner, [owner.id], 0, COMPOSITION_SIZE)
}

/** Videos follow the composition: they run where it is on air, and repeat as the layer says. */
function playLayer(presentation: MaterialPresentation, playing: boolean, loop: boolean | undefined): MaterialPresentation {
  if (presentation.kind !== 'video') return presentation
  return { ...presentation, playing, ...(loop !== undefined && { settings: { ...presentation.settings, loop } }) }
}

/** The opening of the project did not find its file: whoever waits for it waits in vain. */
const isLost = (material: Material | undefined): boolean =>
  /^(?:project|external)-/.test(material?.source.uri ?? '') && !material?.source.lastKnownPath

function describeFailure(
  material: Material | undefined,
  outcome: PromiseSettledResult<unknown> | undefined,
  signal: AbortSignal | undefined,
): unknown {
  if (signal?.aborted) return signal.reason
  const reason: unknown = outcome?.status === 'rejected' ? outcome.reason : undefined
  const cause =
    errorCode(reason) === 'SCENE_SOURCE_NOT_READY' && isLost(material) ? codedError('ENOENT', 'Файл не найден.') : reason
  const message = `Не удалось подготовить слой «${material?.name || 'без названия'}». ${errorMessage(cause)}`
  return codedError(errorCode(cause) ?? 'COMPOSITION_LAYER_UNAVAILABLE', message, { cause })
}
