const loaded = new WeakMap<BaseAudioContext, Map<string, Promise<void>>>()

/** Brings a processor to the audio thread of a graph, once. */
export function loadProcessor(context: BaseAudioContext, name: string): Promise<void> {
  const modules = loaded.get(context) ?? new Map<string, Promise<void>>()
  loaded.set(context, modules)
  const known = modules.get(name)
  if (known) return known
  const loading = context.audioWorklet.addModule(`${name}-processor.js`)
  modules.set(name, loading)
  loading.catch(() => modules.delete(name))
  return loading
}
