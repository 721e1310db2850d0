import { expect, test, vi } from 'vitest'
import type { SupportTicketRequest } from '#contracts/commercial/commercial-command.ts'
import {
  createSupportDiagnostic,
  LARGEST_DIAGNOSTIC,
  normalizeSupportDiagnostic,
} from '#contracts/commercial/support-diagnostic.ts'
import { createCommercialServicesFacade } from './commercial-services-facade.ts'
import { createUpdateService } from './update-service.ts'

function openServices() {
  const port = {
    check: vi.fn(async () => ({ available: true, version: '3.0.0' })),
    download: vi.fn(async () => ({ path: '/home/me/installer' })),
    openInstaller: vi.fn(async () => {}),
  }
  const createTicket = vi.fn(async (_ticket: SupportTicketRequest): Promise<unknown> => ({ ticket: { id: 7 } }))
  const facade = createCommercialServicesFacade({
    updateService: createUpdateService(port, '2.0.0'),
    supportService: { createTicket },
    appVersion: '2.0.0',
  })
  const events: string[] = []
  facade.subscribe(({ type, state }) => events.push(`${type} ${state.busy}`))
  return { port, createTicket, facade, events }
}

test('one step runs at a time, and each tells how it begins and ends', async () => {
  const { facade, events, port } = openServices()
  const checking = facade.handle({ type: 'update.check.v1' })
  const [second, meanwhile] = [facade.handle({ type: 'update.check.v1' }), facade.handle({ type: 'commercial.snapshot.v1' })]
  await expect(second).rejects.toMatchObject({ code: 'COMMERCIAL_BUSY' })
  expect(await meanwhile).toMatchObject({ busy: 'update.check' })
  await checking
  port.download.mockRejectedValueOnce(new Error('Update manifest signature is invalid.'))
  await expect(facade.handle({ type: 'update.install.v1' })).rejects.toMatchObject({ code: 'SIGNATURE_INVALID' })
  await expect(facade.handle({ type: 'update.download.v1' })).rejects.toThrow('Сначала проверьте наличие обновления.')
  expect(events.slice(0, 6)).toEqual([
    'commercial.operation.started.v1 update.check',
    'update.available.v1 update.check',
    'commercial.state.changed.v1 null',
    'commercial.operation.started.v1 update.install',
    'update.failed.v1 update.install',
    'commercial.state.changed.v1 null',
  ])
  await facade.handle({ type: 'update.check.v1' })
  await facade.handle({ type: 'update.install.v1' })
  expect(facade.snapshot().update).toMatchObject({ state: 'installing', progress: 1 })
  expect(JSON.stringify(facade.snapshot())).not.toContain('/home/me')
})

test('a ticket is tested, cleaned once more and handed on', async () => {
  const { facade, createTicket } = openServices()
  const send = (payload: object) => facade.handle({ type: 'support.ticket.create.v1', payload })
  await expect(send({ subject: ' ab ', message: 'long enough' })).rejects.toMatchObject({ code: 'SUPPORT_TICKET_INVALID' })
  await expect(send({ category: 'gossip' })).rejects.toMatchObject({ code: 'SUPPORT_CATEGORY_INVALID' })
  const content = JSON.stringify({ message: 'token=abc; rest', streamKey: 'live_1' })
  await send({ subject: 'Звук', message: 'Не слышно', diagnostic: { session: 'current', content } })
  expect(createTicket.mock.lastCall?.[0]).toMatchObject({
    category: 'application',
    appVersion: '2.0.0',
    diagnostic: { content: JSON.stringify({ message: 'token=[СКРЫТО]; rest', streamKey: '[СКРЫТО]' }) },
  })
  const tooLarge = { session: 'current', content: 'x'.repeat(LARGEST_DIAGNOSTIC + 1) }
  expect(() => normalizeSupportDiagnostic(tooLarge)).toThrow('Некорректный журнал обращения.')
})

test.each([
  ['open /Users/ann/show.mp4 failed\nnext', 'open [СКРЫТО]\nnext'],
  ['no /media/ann/STICK/show.mp4', 'no [СКРЫТО]'],
  ['?access_token=abc, streamPassword: abc', '?access_token=[СКРЫТО], streamPassword: [СКРЫТО]'],
  ['{"access_token":"abc","stream_key":"live"}', '{"access_token":"[СКРЫТО]","stream_key":"[СКРЫТО]"}'],
  ['authorization: Basic dXNlcjpw', 'authorization: [СКРЫТО] [СКРЫТО]'],
  ['Authorization: Bearer abc.def', 'Authorization: [СКРЫТО] [СКРЫТО]'],
  ['write to ann@example.com now', 'write to [СКРЫТО] now'],
  ['"password": "a\\"b", "size": 5', '"password": "[СКРЫТО]", "size": 5'],
  ['rtmp://host/app/key', 'rtm[СКРЫТО]'],
  ['C:\\shows\\one', '[СКРЫТО]'],
  ['-----BEGIN PRIVATE KEY-----\nabc\n-----END PRIVATE KEY-----', '[СКРЫТО]'],
  ['key -----BEGIN RSA PRIVATE KEY-----\nabc', 'key [СКРЫТО]'],
  ['open /srv/share/Иван Петров/show.mp4', 'open [СКРЫТО]'],
  ['~/show.mp4 or \\\\NAS\\Иван\\show.mp4', '[СКРЫТО]'],
  ['on \\\\NAS\\Иван\\show.mp4', 'on [СКРЫТО]'],
  ['apiKey=abc, key: abc; pass=abc', 'apiKey=[СКРЫТО], key: [СКРЫТО]; pass=[СКРЫТО]'],
  ['{"api_key":"abc"}', '{"api_key":"[СКРЫТО]"}'],
  ['bypass: 5 of 10/20/30 from /usr/lib/x', 'bypass: 5 of 10/20/30 from /usr/lib/x'],
  ['Звук: готов', 'Звук: готов'],
])('a log keeps "%s" to itself', (message, expected) => {
  expect(JSON.parse(createSupportDiagnostic([{ message }]).content)).toEqual({ message: expected })
})

test('a long journal keeps its newest entries', () => {
  const entries = Array.from({ length: 300 }, (_, index) => ({ index, message: 'я'.repeat(1000) }))
  const { content, truncated } = createSupportDiagnostic(entries)
  const lines = content.split('\n')
  expect(truncated).toBe(true)
  expect(new TextEncoder().encode(content).length).toBeLessThanOrEqual(LARGEST_DIAGNOSTIC)
  expect(JSON.parse(lines.at(-1) ?? '')).toMatchObject({ index: 299 })
})
