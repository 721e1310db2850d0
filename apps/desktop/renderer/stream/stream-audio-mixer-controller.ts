import { isStreamMixKey, type StreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'

export interface StreamAudioMixerOptions {
  readonly root: ParentNode
  /** The page's mixer. */
  readonly audioGraph: {
    snapshot(): { readonly streamMix?: Partial<StreamAudioMix> }
    subscribe(listener: () => void): () => void
    setStreamMix(patch: Partial<StreamAudioMix>): Promise<unknown>
  }
  /** Names the open project. */
  readonly getSession: () => unknown
  readonly onError?: (error: unknown) => void
}

type MixKey = keyof StreamAudioMix

interface PendingMix {
  readonly session: unknown
  readonly mix: Partial<StreamAudioMix>
  readonly versions: ReadonlyMap<MixKey, number>
}

/** How loud the program, the stream's own scene and all of it are in the stream. One change is on its way at a time. */
export function createStreamAudioMixerController({ root, audioGraph, getSession, onError }: StreamAudioMixerOptions) {
  const sliders = [...root.querySelectorAll<HTMLInputElement>('input[data-stream-audio]')].flatMap((input) => {
    const key = input.dataset['streamAudio']
    return isStreamMixKey(key) ? [{ key, input, text: input.parentElement?.querySelector('strong') }] : []
  })
  const bindings = new AbortController()
  const { signal } = bindings
  /** What the operator has set and the mixer does not know yet. */
  const unconfirmed = new Map<MixKey, number>()
  const versions = new Map<MixKey, number>()
  let pending: PendingMix | undefined
  let sending: Promise<void> | undefined
  let failure: { readonly error: unknown } | undefined

  function paint(): void {
    const { streamMix } = audioGraph.snapshot()
    for (const { key, input, text } of sliders) {
      const percent = Math.round(100 * (unconfirmed.get(key) ?? streamMix?.[key] ?? 1))
      input.value = String(percent)
      input.setAttribute('aria-valuetext', `${percent}%`)
      if (text) text.textContent = `${percent}%`
    }
  }

  async function send(): Promise<void> {
    // What changes in the same moment goes together.
    await Promise.resolve()
    while (pending && !signal.aborted) {
      const { session, mix, versions: sent } = pending
      pending = undefined
      if (session !== getSession()) {
        unconfirmed.clear()
        break
      }
      try {
        await audioGraph.setStreamMix(mix)
        failure = undefined
      } catch (error) {
        failure = { error }
        if (!signal.aborted) onError?.(error)
      }
      for (const [key, version] of sent) if (versions.get(key) === version) unconfirmed.delete(key)
      paint()
    }
    sending = undefined
    paint()
  }

  function change(key: MixKey, input: HTMLInputElement): void {
    const value = Math.min(1, Math.max(0, Number(input.value) / 100))
    const version = (versions.get(key) ?? 0) + 1
    versions.set(key, version)
    unconfirmed.set(key, value)
    pending = {
      session: getSession(),
      mix: { ...pending?.mix, [key]: value },
      versions: new Map(pending?.versions).set(key, version),
    }
    paint()
    sending ??= send()
  }

  for (const { key, input } of sliders) input.addEventListener('input', () => change(key, input), { signal })
  const unsubscribe = audioGraph.subscribe(paint)
  paint()

  return Object.freeze({
    /** Resolves when the mixer knows everything; fails with what it refused last. */
    async flush(): Promise<void> {
      while (sending) await sending
      if (failure) throw failure.error
    },
    dispose(): void {
      bindings.abort()
      unsubscribe()
      pending = undefined
      unconfirmed.clear()
    },
  })
}

export type StreamAudioMixerController = ReturnType<typeof createStreamAudioMixerController>
