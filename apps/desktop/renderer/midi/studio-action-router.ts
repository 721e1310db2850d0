import { codedError } from '#contracts/core/coded-error.ts'
import { isWholeNumberFrom } from '#contracts/core/shape.ts'
import type { MidiSignal } from '#contracts/midi/midi-device.ts'
import type { MidiTarget } from './midi-targets.ts'

export interface StudioActionCall {
  readonly control: MidiSignal
  /** 0 to 1 for knobs and faders, null for keys. */
  readonly normalized: number | null
  readonly target: MidiTarget
}

export type StudioAction = (call: StudioActionCall) => unknown

export interface ActionOutcome {
  readonly handled: boolean
  readonly released?: true
  readonly result?: unknown
}

interface Entry {
  readonly handler: StudioAction
}

const isMidiValue = isWholeNumberFrom(0, 127)

/** Leads what controllers press to those who do it, without a detour over the page. */
export function createStudioActionRouter() {
  const actions = new Map<string, Entry>()
  const bySelector = new Map<string, { readonly actionId: string; readonly entry: Entry }>()
  let disposed = false

  function actionOf({ commandId, id, selector }: MidiTarget): Entry | undefined {
    return actions.get(commandId ?? '') ?? actions.get(id) ?? bySelector.get(selector ?? '')?.entry
  }

  return Object.freeze({
    register(actionId: string, handler: StudioAction, { selectors = [] }: { readonly selectors?: readonly string[] } = {}) {
      if (disposed || !actionId || typeof handler !== 'function') throw new TypeError('Нужно действие студии и его обработчик.')
      const entry = { handler }
      actions.set(actionId, entry)
      for (const selector of selectors) bySelector.set(selector, { actionId, entry })
      return () => {
        if (actions.get(actionId) !== entry) return
        actions.delete(actionId)
        for (const selector of selectors) if (bySelector.get(selector)?.entry === entry) bySelector.delete(selector)
      }
    },
    async executeTarget(target: MidiTarget, control: MidiSignal): Promise<ActionOutcome> {
      if (disposed) throw new Error('Работа с командами студии завершена.')
      const action = actionOf(target)
      if (!action) return { handled: false }
      if (control.type === 'note' && !control.active) return { handled: true, released: true }
      if (control.type === 'cc' && !isMidiValue(control.value))
        throw codedError('MIDI_VALUE_INVALID', 'Значение МИДИ должно быть от 0 до 127.')
      const normalized = control.type === 'cc' ? control.value / 127 : null
      return { handled: true, result: await action.handler({ control, normalized, target }) }
    },
    has: (actionId: string): boolean => actions.has(actionId),
    list: (): readonly string[] => [...actions.keys()],
    dispose(): void {
      disposed = true
      actions.clear()
      bySelector.clear()
    },
  })
}

export type StudioActionRouter = ReturnType<typeof createStudioActionRouter>
