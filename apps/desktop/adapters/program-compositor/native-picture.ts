import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import type { SinglePicture } from './program-picture.ts'

/** Films and live slide shows: they have their pictures where the core can read them. */
export interface NativeSources {
  /** Where a source has its pictures. */
  readonly getNativeProvider: (sourceId: string, presentation: MaterialPresentation) => Promise<FrameProviderHandle | undefined>
  /** Keeps a source running for as long as it is shown. */
  readonly retainNativeSource: (sourceId: string) => Promise<ResourceLease>
}

export function nativeSourceOf(presentation: MaterialPresentation): string | undefined {
  const source = ownField(presentation, presentation.kind === 'pptx' ? 'captureId' : 'nativeSourceId')
  return typeof source === 'string' && source !== '' ? source : undefined
}

/** The material's settings as the core takes them: its own fit goes before that of the settings. */
export const transformOf = (presentation: MaterialPresentation): Readonly<Record<string, unknown>> => ({
  ...presentation.settings,
  fit: ownField(presentation, 'fit') ?? presentation.settings?.['fit'] ?? 'contain',
})

/** Milliseconds that the sound of a captured program takes longer than its picture. */
const SOUND_BEHIND = 45

/** Nobody waits for sound that is not there. */
const delayOf = (presentation: MaterialPresentation): number =>
  ownField(presentation, 'processAudioToken') === undefined || presentation.settings?.['muted'] === true ? 0 : SOUND_BEHIND

export async function takeNativePicture(
  { getNativeProvider, retainNativeSource }: NativeSources,
  sourceId: string,
  presentation: MaterialPresentation,
  { step }: PreparationIntent,
): Promise<SinglePicture> {
  const lease = await step(
    'NATIVE_PROGRAM_RETAIN_TIMEOUT',
    () => retainNativeSource(sourceId),
    (late) => late.release(),
    'Источник Program не подтвердил удержание ресурса.',
  )
  try {
    const provider = await step(
      'NATIVE_PROGRAM_PROVIDER_TIMEOUT',
      () => getNativeProvider(sourceId, presentation),
      undefined,
      'Источник Program не предоставил готовую поверхность.',
    )
    if (provider === undefined)
      throw codedError('NATIVE_PROGRAM_SOURCE_PROVIDER_MISSING', 'NATIVE_PROGRAM_SOURCE_PROVIDER_MISSING')
    return Object.freeze({
      provider,
      transform: transformOf(presentation),
      delayMs: delayOf(presentation),
      close: async () => lease.release(),
    })
  } catch (error) {
    await lease.release()
    throw error
  }
}
