import { codedError } from '#contracts/core/coded-error.ts'
import type { SupportTicketRequest } from '#contracts/commercial/commercial-command.ts'

const PATIENCE_MS = 20_000
const LARGEST_ANSWER = 64 * 1024

/** Hands tickets to the support's own address, as JSON. */
export function createSupportTransport(address: string | undefined) {
  return async function sendTicket(ticket: SupportTicketRequest & { readonly appVersion: string }): Promise<unknown> {
    if (!address) throw codedError('SUPPORT_UNAVAILABLE', 'Адрес техподдержки не задан.')
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(ticket),
      signal: AbortSignal.timeout(PATIENCE_MS),
    })
    if (!response.ok) throw new Error(`server-${response.status}`)
    const text = await response.text()
    return text && text.length <= LARGEST_ANSWER ? (JSON.parse(text) as unknown) : {}
  }
}
