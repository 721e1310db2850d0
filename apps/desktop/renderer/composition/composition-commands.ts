import {
  COMPOSITION_COPY,
  COMPOSITION_REMOVE,
  COMPOSITION_SAVE,
  type CompositionCommand,
  type CompositionPayload,
} from '#contracts/composition/composition-command.ts'
import { isFilledText, isRecord, ownField } from '#contracts/core/shape.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'

export interface CompositionCommandsOptions {
  readonly port: StudioBridge['compositionCommands']
  readonly idFactory: () => string
  readonly now: () => string
}

/** Has compositions saved, copied and removed. Each answer has what it must have, or it fails with words for the operator. */
export function createCompositionCommands({ port, idFactory, now }: CompositionCommandsOptions) {
  async function send(command: Pick<CompositionCommand, 'type' | 'payload'>, needed: readonly string[], otherwise: string) {
    const result: unknown = await port.handle({ ...command, commandId: idFactory(), createdAt: now() })
    const isDone = ownField(result, 'ok') === true && needed.every((field) => Boolean(ownField(result, field)))
    if (isDone && isRecord(result)) return result
    const message = ownField(ownField(result, 'error'), 'message')
    throw new Error(isFilledText(message) ? message : otherwise)
  }

  return Object.freeze({
    /** Answers its `materialId`. */
    save: (payload: CompositionPayload) => send({ type: COMPOSITION_SAVE, payload }, ['materialId'], 'Композиция не сохранена.'),
    /** Answers the `material` of the copy. What was never saved is saved as well, as `originalMaterialId`. */
    copy(payload: CompositionPayload) {
      const needed = payload.materialId === null ? ['material', 'originalMaterialId'] : ['material']
      return send({ type: COMPOSITION_COPY, payload }, needed, 'Композиция не скопирована.')
    },
    remove: (materialId: string, projectId: string) =>
      send({ type: COMPOSITION_REMOVE, payload: { materialId, projectId } }, [], 'Композиция не удалена.'),
  })
}
