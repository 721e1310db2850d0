import type { Detach, SharedGpuFrameDistributor } from './frame-distribution.ts'

interface Binding {
  readonly bind: () => Detach
  detach: Detach
}

/** Remembers how each consumer was bound, to bind it again after it had failed. */
export function createConsumerBindings(distributor: Pick<SharedGpuFrameDistributor, 'diagnostics'>, onChange: () => void) {
  const bindings = new Map<string, Binding>()

  return {
    size: () => bindings.size,
    /** Takes the place of an earlier consumer of the same id. */
    bind(id: string, bind: () => Detach): Detach {
      bindings.get(id)?.detach()
      const binding = { bind, detach: bind() }
      bindings.set(id, binding)
      onChange()
      return () => {
        binding.detach()
        if (bindings.get(id) !== binding) return
        bindings.delete(id)
        onChange()
      }
    },
    resume(): void {
      for (const id of distributor.diagnostics().failedConsumers) {
        const binding = bindings.get(id)
        if (binding) binding.detach = binding.bind()
      }
    },
  }
}
