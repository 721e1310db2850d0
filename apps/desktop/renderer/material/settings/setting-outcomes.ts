import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import { failureCode, userFacingError } from '../../toolkit/user-facing-error.ts'

export interface CommandPort {
  handle(command: object): Promise<unknown>
}

const isSettingsCommand = (command: object) => textOf(ownField(command, 'type')).includes('.settings.')

/** Remembers how the changes of each material went: a project must not be saved as if a refused one were in it. */
export function createSettingOutcomes(document: Document, nameOf: (materialId: string) => string | undefined) {
  /** The one that has stood longest comes first. */
  const failures = new Map<string, unknown>()
  const underWay = new Set<Promise<unknown>>()

  /** Only tells of it: the project lacks nothing because of it. */
  function tell(error: unknown, materialId: string): void {
    const name = nameOf(materialId)
    reportRuntimeError(document, {
      source: 'materialSettings',
      code: failureCode(error) ?? 'MATERIAL_SETTINGS_FAILED',
      message: errorMessage(error),
      details: { materialId, name },
    })
  }

  function report(error: unknown, materialId: string): void {
    // Nobody could ever mend the failure of a material that is gone.
    if (nameOf(materialId) === undefined || failures.get(materialId) === error) return
    failures.set(materialId, error)
    tell(error, materialId)
  }

  /** A save waits for this work. */
  async function follow<Result>(work: Promise<Result>): Promise<Result> {
    underWay.add(work)
    try {
      return await work
    } finally {
      underWay.delete(work)
    }
  }

  async function change(port: CommandPort, command: object): Promise<unknown> {
    const materialId = textOf(ownField(ownField(command, 'payload'), 'materialId'))
    try {
      const answer = await port.handle(command)
      failures.delete(materialId)
      return answer
    } catch (error) {
      report(error, materialId)
      throw error
    }
  }

  return Object.freeze({
    report,
    tell,
    follow,
    /** The same port, with an eye on the settings that go through it. */
    observe: (port: CommandPort): CommandPort => ({
      handle: (command) => (isSettingsCommand(command) ? follow(change(port, command)) : port.handle(command)),
    }),
    forget: (materialId: string) => void failures.delete(materialId),
    /** Fails with what was refused and not set right since. */
    async settle(): Promise<void> {
      while (underWay.size > 0) await Promise.allSettled(underWay)
      const refused = [...failures].map(
        ([materialId, error]) => new Error(`Настройки «${nameOf(materialId) ?? ''}» не сохранены. ${userFacingError(error)}`),
      )
      if (refused.length > 0) throw new AggregateError(refused)
    },
  })
}

export type SettingOutcomes = ReturnType<typeof createSettingOutcomes>
