import { codedError, type Failure } from '../core/coded-error.ts'
import { deepCopy } from '../core/deep-copy.ts'
import { isOneOf, isRecord, isText, ownField } from '../core/shape.ts'
import { normalizeSupportDiagnostic, type SupportDiagnostic } from './support-diagnostic.ts'
import type { UpdateState } from './update-state.ts'

export const SUPPORT_CATEGORIES = Object.freeze([
  ['access', 'Доступ в личный кабинет'],
  ['install', 'Установка и обновление'],
  ['application', 'Работа программы и пожелания'],
  ['equipment', 'Подключение оборудования'],
  ['billing', 'Оплата'],
] as const)

export interface SupportTicketRequest {
  readonly category: string
  readonly subject: string
  readonly message: string
  readonly diagnostic?: SupportDiagnostic | null
}

export const COMMERCIAL_TYPES = [
  'commercial.snapshot.v1',
  'update.check.v1',
  'update.download.v1',
  'update.open.v1',
  'update.install.v1',
  'support.ticket.create.v1',
  'support.account.open.v1',
] as const

type PlainType = Exclude<(typeof COMMERCIAL_TYPES)[number], 'support.ticket.create.v1'>

export type CommercialCommand =
  | { [Type in PlainType]: { readonly type: Type } }[PlainType]
  | { readonly type: 'support.ticket.create.v1'; readonly payload: SupportTicketRequest }

export interface CommercialSnapshot {
  readonly appVersion: string
  /** What runs now. */
  readonly busy: string | null
  readonly update: UpdateState
  readonly lastError: Failure | null
}

const isType = isOneOf(COMMERCIAL_TYPES)
const isCategory = isOneOf(SUPPORT_CATEGORIES.map(([category]) => category))

const refuse = (code: string, message: string) => Object.assign(codedError(code, message), { name: 'CommercialCommandError' })
const trimmed = (value: unknown) => (isText(value) ? value.trim() : '')

function readTicket(payload: unknown): SupportTicketRequest {
  const given = isRecord(payload) ? deepCopy(payload) : {}
  const diagnostic = normalizeSupportDiagnostic(given['diagnostic'])
  const category = trimmed(given['category']) || 'application'
  const [subject, message] = [trimmed(given['subject']), trimmed(given['message'])]
  if (!isCategory(category)) throw refuse('SUPPORT_CATEGORY_INVALID', 'Выберите категорию обращения.')
  if (subject.length < 3 || subject.length > 160 || message.length < 5 || message.length > 10_000)
    throw refuse('SUPPORT_TICKET_INVALID', 'Заполните тему и подробно опишите сообщение.')
  return { category, subject, message, ...(diagnostic && { diagnostic }) }
}

export function validateCommercialCommand(command: unknown): CommercialCommand {
  const type = ownField(command, 'type')
  if (!isType(type)) throw refuse('COMMERCIAL_COMMAND_UNSUPPORTED', 'Команда коммерческого сервиса не поддерживается.')
  return type === 'support.ticket.create.v1' ? { type, payload: readTicket(ownField(command, 'payload')) } : { type }
}
