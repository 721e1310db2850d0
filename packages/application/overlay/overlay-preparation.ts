import { codedError, errorCode, isTimeout } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ownField } from '#contracts/core/shape.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import type { OverlayLayer, OverlayState } from '#contracts/overlay/overlay-state.ts'
import { definedOverlays } from '#domain/overlay/overlay-layers.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'
import type { OverlayPurpose } from './overlay-command-handler.ts'

export interface OverlayPreparationOptions {
  /** Keeps pictures that came by value in files. */
  readonly images: { prepare(overlay: unknown): Promise<unknown> }
  readonly videos: {
    /** `conversion` is there while the clip can't be played yet. */
    prepareSoon(overlay: unknown): Promise<{ readonly overlay: unknown; readonly conversion?: Promise<unknown> }>
  }
  /** Loads what the overlays show where it will be shown. Absent when there is no such place. */
  readonly prewarm?: (layers: readonly OverlayLayer[]) => Promise<boolean>
  readonly snapshot: () => OverlayState
  /** Stores an overlay whose file has changed. */
  readonly put: (slot: number, overlay: unknown) => Promise<unknown>
  /** A clip can't be converted; the operator has gone on to other things meanwhile. */
  readonly onConversionFailed: (slot: number, error: unknown) => void
}

const CONVERTING = 'OVERLAY_VIDEO_CONVERTING'
const LOADING = 'OVERLAY_FILE_LOADING'
const LOADING_TEXT = 'Файл оверлея ещё загружается. Включите оверлей немного позже.'
/** Commands run one after another: a file on a slow disk must not hold back the hiding of another overlay. */
const LONGEST_WAIT_MS = 3_000

const isPatience = (error: unknown) => [CONVERTING, LOADING].includes(errorCode(error) ?? '')

const unavailable = (cause: unknown) =>
  codedError('OVERLAY_ASSET_UNAVAILABLE', 'Файл оверлея недоступен: файл повреждён или отключён.', { cause })

/**
 * Makes the files of the studio's overlays ready. A clip that has to be converted goes into its slot at once and becomes
 * playable there later: a conversion takes minutes, and nothing on air may wait for it.
 */
export function createOverlayPreparation({
  images,
  videos,
  prewarm,
  snapshot,
  put,
  onConversionFailed,
}: OverlayPreparationOptions) {
  /** Files that are being converted. */
  const converting = new Set<string>()
  /** Files that could not be converted. The next wish to show one hears why, the one after it tries again. */
  const failed = new Map<string, unknown>()

  const waits = createOperationBoundary({ timeoutMs: LONGEST_WAIT_MS })

  const layersOf = (path: string) => definedOverlays(snapshot()).filter((layer) => overlayFilePath(layer) === path)

  function follow(path: string, conversion: Promise<unknown>): void {
    if (converting.has(path)) return
    converting.add(path)
    conversion
      .finally(() => converting.delete(path))
      .then(
        () => Promise.all(layersOf(path).map(renew)),
        (error: unknown) => {
          failed.set(path, error)
          for (const { slot } of layersOf(path)) onConversionFailed(slot, unavailable(error))
        },
      )
      .catch((error: unknown) => console.error('[LYR2 OVERLAY ASSET FAILED]', { path }, error))
  }

  async function load(overlay: unknown): Promise<{ readonly overlay: unknown; readonly conversion?: Promise<unknown> }> {
    const file = await videos.prepareSoon(overlay)
    const definition = normalizeOverlayDefinition(file.overlay)
    const { kind } = definition
    if (!prewarm || file.conversion || (kind !== 'video' && kind !== 'image')) return file
    const layer = { ...definition, visible: false, startedAt: 0, effectRevision: 0 }
    const isLoaded = await prewarm([layer]).catch((error: unknown) => {
      throw isTimeout(error) ? codedError(LOADING, LOADING_TEXT, { cause: error }) : error
    })
    if (isLoaded) return file
    throw new Error('OVERLAY_PREPARATION_UNAVAILABLE')
  }

  async function prepareFiles(given: unknown, purpose: OverlayPurpose): Promise<unknown> {
    const path = overlayFilePath(given)
    if (failed.has(path)) {
      if (purpose === 'keep') return given
      const failure = failed.get(path)
      failed.delete(path)
      throw failure
    }
    const stored = await images.prepare(given)
    try {
      const { overlay, conversion } = await waits.run(() => load(stored), {
        code: LOADING,
        message: LOADING_TEXT,
        onLateValue: ({ conversion: late }) => late && follow(path, late),
      })
      if (conversion) follow(path, conversion)
      if (!conversion || purpose === 'keep') return overlay
    } catch (error) {
      if (purpose !== 'show' && errorCode(error) === LOADING) return stored
      throw error
    }
    throw codedError(CONVERTING, 'Видеооверлей ещё готовится к показу. Включите его немного позже.')
  }

  async function prepareAsset(overlay: unknown, purpose: OverlayPurpose = 'show'): Promise<unknown> {
    try {
      return await prepareFiles(overlay, purpose)
    } catch (error) {
      if (isPatience(error)) throw error
      console.error('[LYR2 OVERLAY ASSET FAILED]', { slot: ownField(overlay, 'slot') }, error)
      throw unavailable(error)
    }
  }

  /** Makes an overlay ready that is in its slot already. */
  async function renew(layer: OverlayLayer): Promise<void> {
    const prepared = await prepareAsset(layer, 'keep')
    if (!deepEqual(prepared, layer) && deepEqual(snapshot().slots[layer.slot - 1], layer)) await put(layer.slot, prepared)
  }

  return Object.freeze({ prepareAsset, renew })
}

export type OverlayPreparation = ReturnType<typeof createOverlayPreparation>
