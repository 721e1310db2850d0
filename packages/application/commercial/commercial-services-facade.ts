import {
  validateCommercialCommand,
  type CommercialCommand,
  type CommercialSnapshot,
  type SupportTicketRequest,
} from '#contracts/commercial/commercial-command.ts'
import { publicUpdateState } from '#contracts/commercial/update-state.ts'
import { codedError, failureOf, type Failure } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createPublisher } from '../core/publisher.ts'
import type { UpdateService } from './update-service.ts'

export interface CommercialServicesFacadeOptions {
  readonly updateService: UpdateService
  readonly supportService: { createTicket(ticket: SupportTicketRequest & { readonly appVersion: string }): Promise<unknown> }
  /** Opens the operator's account at the support; absent where there is none. */
  readonly openAccount?: (() => Promise<unknown>) | undefined
  readonly appVersion: string
}

interface Operation {
  readonly name: string
  readonly run: () => Promise<unknown>
  /** What its success is called. */
  readonly event: (result: unknown) => DomainEvent & Record<string, unknown>
}

/** Updates and support, one step at a time. */
export function createCommercialServicesFacade(options: CommercialServicesFacadeOptions) {
  const { updateService, supportService, openAccount, appVersion } = options
  const events = createPublisher<DomainEvent & { readonly state: CommercialSnapshot }>()
  let busy: string | null = null
  let lastError: Failure | null = null

  const snapshot = (): CommercialSnapshot =>
    Object.freeze({ appVersion, busy, update: publicUpdateState(updateService.state()), lastError })
  const tell = (event: DomainEvent) => events.publish({ ...event, state: snapshot() })

  const update = (name: string, run: () => Promise<unknown>, type: (result: unknown) => string): Operation => ({
    name,
    run,
    event: (result) => ({ type: type(result), update: result }),
  })

  function operationOf(command: Exclude<CommercialCommand, { readonly type: 'commercial.snapshot.v1' }>): Operation {
    switch (command.type) {
      case 'update.check.v1':
        return update('update.check', updateService.check, (result) =>
          ownField(result, 'available') === true ? 'update.available.v1' : 'update.checked.v1',
        )
      case 'update.download.v1':
        return update('update.download', updateService.download, () => 'update.downloaded.v1')
      case 'update.open.v1':
        return update('update.open', updateService.open, () => 'update.installing.v1')
      case 'update.install.v1':
        return update('update.install', updateService.install, () => 'update.installing.v1')
      case 'support.ticket.create.v1':
        return {
          name: 'support.ticket',
          run: () => supportService.createTicket({ ...command.payload, appVersion }),
          event: (result) => ({ type: 'support.ticket.created.v1', ticket: ownField(result, 'ticket') ?? result }),
        }
      case 'support.account.open.v1':
        return {
          name: 'support.account',
          async run() {
            if (!openAccount) throw codedError('SUPPORT_ACCOUNT_UNAVAILABLE', 'Адрес личного кабинета не задан.')
            return openAccount()
          },
          event: () => ({ type: 'support.account.opened.v1' }),
        }
    }
  }

  async function run({ name, run: work, event }: Operation): Promise<unknown> {
    if (busy !== null) throw codedError('COMMERCIAL_BUSY', 'Другая операция уже выполняется.')
    busy = name
    lastError = null
    tell({ type: 'commercial.operation.started.v1', operation: name } as DomainEvent)
    try {
      const result = await work()
      tell(event(result))
      return result
    } catch (error) {
      lastError = failureOf(error, 'COMMERCIAL_OPERATION_FAILED')
      const type = name.startsWith('update') ? 'update.failed.v1' : 'commercial.operation.failed.v1'
      tell({ type, operation: name, error: lastError } as DomainEvent)
      throw error
    } finally {
      busy = null
      tell({ type: 'commercial.state.changed.v1' })
    }
  }

  return Object.freeze({
    async handle(given: unknown): Promise<unknown> {
      const command = validateCommercialCommand(given)
      return command.type === 'commercial.snapshot.v1' ? snapshot() : run(operationOf(command))
    },
    snapshot,
    subscribe: events.subscribe,
    dispose: events.dispose,
  })
}

export type CommercialServicesFacade = ReturnType<typeof createCommercialServicesFacade>
