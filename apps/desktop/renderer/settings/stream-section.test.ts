// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { StreamSettingsChange, StreamSettingsState } from '#adapters/stream/stream-settings-store.ts'
import type { StreamOutputEvent } from '#contracts/stream/stream-output-snapshot.ts'
import { normalizeStreamProfile } from '#contracts/stream/stream-profile.ts'
import type { SettingsControl, SettingsSection } from './settings-section.ts'
import { createStreamSection } from './stream-section.ts'

const stored: StreamSettingsState = {
  profile: normalizeStreamProfile(),
  destinations: [{ id: 'a', name: 'A', enabled: true, endpoint: 'rtmp://a', endpointConfigured: true, secretConfigured: true }],
}

let section: SettingsSection
let tell: (event: StreamOutputEvent) => void
const save = vi.fn<(change: StreamSettingsChange) => Promise<StreamSettingsState>>(async () => stored)

const find = <Found extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector(selector) as unknown as Found
const click = (mark: string) => section.clicks?.[mark]?.(find(`[${mark}]`))
function type(mark: string, value: string): void {
  const control = find<HTMLInputElement>(`[${mark}]`)
  control.value = value
  const row = Object.keys(section.changes ?? {}).find((one) => control.closest(`[${one}]`))
  section.changes?.[row ?? '']?.(control as SettingsControl, false)
}

beforeEach(async () => {
  save.mockClear()
  section = createStreamSection({
    document,
    place: { isActive: () => true, isShown: () => true, isDisposed: () => false, run: async () => {} },
    stream: {
      settings: { read: async () => stored as never, save: save as never },
      command: async () => {},
      events: { subscribe: (listener) => ((tell = listener), () => {}) },
    },
    idFactory: () => 'new',
    stopRecording: async () => {},
  })
  document.body.replaceChildren(...section.page)
  section.activate?.()
  await vi.waitFor(() => expect(find('[data-stream-secret]').placeholder).toBe('Ключ сохранён'))
})

test.each([
  ['nothing was typed', [], {}],
  ['a key is typed', ['k '], { secret: 'k' }],
  ['what was typed is erased', ['k', ''], {}],
  ['the key is deleted', [null], { secret: '' }],
  ['a new key follows a deletion', [null, 'k'], { secret: 'k' }],
  ['that one is erased too', [null, 'k', ''], {}],
])('when %s', (_, steps, secret) => {
  for (const step of steps) {
    if (step === null) click('data-stream-secret-clear')
    else type('data-stream-secret', step)
  }
  click('data-stream-save')
  const [destination] = save.mock.lastCall![0].destinations!
  expect(destination).toEqual({ id: 'a', name: 'A', enabled: true, endpoint: 'rtmp://a', ...secret })
})

test('what is typed while the settings are saved stays, and looking again does not take it away', async () => {
  click('data-stream-save')
  type('data-stream-name', 'B')
  await vi.waitFor(() => expect(find('[data-stream-status]').textContent).toBe('Настройки сохранены'))
  section.activate?.()
  await Promise.resolve()
  expect(find('[data-stream-name]').value).toBe('B')
})

test('who goes on air with another server in the fields than the stored one can see that it is not saved', async () => {
  const note = [...document.querySelectorAll('p')].find(({ textContent }) => textContent === 'Есть несохранённые изменения.')
  expect(note?.hidden).toBe(true)
  type('data-stream-endpoint', 'rtmp://b')
  click('data-stream-start')
  expect(note?.hidden).toBe(false)
  click('data-stream-save')
  await vi.waitFor(() => expect(find('[data-stream-status]').textContent).toBe('Настройки сохранены'))
  expect(note?.hidden).toBe(true)
})

test('who saves another key while the stream runs reads that this one goes on with the former', async () => {
  tell({ snapshot: { state: 'reconnecting' } } as never)
  type('data-stream-secret', 'k')
  click('data-stream-save')
  const status = () => find('[data-stream-status]').textContent
  await vi.waitFor(() => expect(status()).toBe('Сохранено. Применится к следующей трансляции.'))
})

test('a server that is removed while the settings are saved is removed from what comes back', async () => {
  let answer = (_settings: StreamSettingsState) => {}
  save.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  click('data-stream-save')
  click('data-stream-remove')
  answer(stored)
  await vi.waitFor(() => expect(find('[data-stream-status]').textContent).toBe('Настройки сохранены'))
  find('.app-confirm-ok').click()
  await vi.waitFor(() => expect(find('[data-stream-destination]').dataset['streamDestination']).toBe('destination-new'))
})
