import { codedError } from '#contracts/core/coded-error.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { rewindOverlayVideo } from '../renderer/overlay/overlay-video.ts'

export interface OverlayAssetsOptions {
  readonly document: Document
  /** Where the picture or film of a layer lies. */
  readonly resolveUrl: (layer: OverlayLayer) => string
}

type Asset = HTMLImageElement | HTMLVideoElement

const MOST_LOADS = 16
const IMAGE_LIMIT = { timeoutMs: 10_000, code: 'OVERLAY_IMAGE_TIMEOUT', message: 'Изображение оверлея не подготовлено.' }
const VIDEO_LIMIT = { timeoutMs: 15_000, code: 'OVERLAY_VIDEO_TIMEOUT', message: 'Видеооверлей не подготовлен вовремя.' }

const isFile = ({ kind }: OverlayLayer) => kind === 'image' || kind === 'video'

/** A film that failed meanwhile has to be loaded again. */
const isUsable = (asset: Asset) =>
  asset instanceof HTMLVideoElement ? asset.error === null && asset.videoWidth > 0 : asset.complete && asset.naturalWidth > 0

async function loadImage(image: HTMLImageElement): Promise<void> {
  await image.decode().catch(() => undefined)
  if (!isUsable(image)) throw new Error('Изображение оверлея недоступно.')
}

async function loadVideo(video: HTMLVideoElement, layer: OverlayLayer): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    video.onloadeddata = () => resolve()
    video.onerror = () => reject(new Error('Файл видеооверлея недоступен или формат не поддерживается.'))
  })
  if (!isUsable(video)) throw new Error('Видеооверлей не содержит изображения.')
  await rewindOverlayVideo(video, layer)
}

/** The pictures and films of the overlays, one a slot, loaded before anybody sees them. */
export function createOverlayAssets({ document, resolveUrl }: OverlayAssetsOptions) {
  const prepared = new Map<number, { readonly url: string; readonly fileState: string | undefined; readonly asset: Asset }>()
  const loads = new Map<string, Promise<void>>()
  const images = createOperationBoundary(IMAGE_LIMIT)
  const videos = createOperationBoundary(VIDEO_LIMIT)

  function find({ slot, fileState }: OverlayLayer, url: string): Asset | undefined {
    const known = prepared.get(slot)
    if (known?.url !== url || !isUsable(known.asset)) return undefined
    const isSavedAnew = fileState !== undefined && fileState !== known.fileState
    // What the audience sees stays as it is until it is shown the next time.
    return isSavedAnew && !known.asset.isConnected ? undefined : known.asset
  }

  async function load(layer: OverlayLayer, url: string): Promise<void> {
    const { slot, kind, fileState } = layer
    // The page engine gives out again what it has loaded from an address before.
    const src = fileState === undefined ? url : `${url}?state=${encodeURIComponent(fileState)}`
    const asset = document.createElement(kind === 'video' ? 'video' : 'img')
    if (asset instanceof HTMLVideoElement) {
      Object.assign(asset, { muted: true, playsInline: true, preload: 'auto', src })
      await videos.run(() => loadVideo(asset, layer), VIDEO_LIMIT)
    } else {
      asset.src = src
      await images.run(() => loadImage(asset), IMAGE_LIMIT)
    }
    const former = prepared.get(slot)?.asset
    if (former instanceof HTMLVideoElement) former.pause()
    prepared.set(slot, { url, fileState, asset })
  }

  const isReady = (layer: OverlayLayer) => !isFile(layer) || find(layer, resolveUrl(layer)) !== undefined

  return {
    findImage(layer: OverlayLayer, url: string): HTMLImageElement | undefined {
      const asset = find(layer, url)
      return asset instanceof HTMLImageElement ? asset : undefined
    },
    findVideo(layer: OverlayLayer, url: string): HTMLVideoElement | undefined {
      const asset = find(layer, url)
      return asset instanceof HTMLVideoElement ? asset : undefined
    },
    isReady,
    prepare(layer: OverlayLayer): Promise<void> {
      const url = resolveUrl(layer)
      const key = `${layer.slot}:${url}`
      const known = find(layer, url)
      if (known instanceof HTMLVideoElement) return videos.run(() => rewindOverlayVideo(known, layer), VIDEO_LIMIT)
      if (isReady(layer)) return Promise.resolve()
      if (!loads.has(key) && loads.size >= MOST_LOADS)
        return Promise.reject(
          codedError('COMPOSITION_OVERLAY_LOAD_LIMIT', 'Слишком много изображений оверлеев готовится одновременно.'),
        )
      const loading = loads.get(key) ?? load(layer, url).finally(() => loads.delete(key))
      loads.set(key, loading)
      return loading
    },
  }
}

export type OverlayAssets = ReturnType<typeof createOverlayAssets>
