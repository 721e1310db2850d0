// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { createMaterialSettingsController, type MaterialSettingsOptions } from './material-settings-controller.ts'

beforeEach(() => void (document.body.innerHTML = ''))

const frames = () => new Promise((resolve) => setTimeout(resolve, 60))

interface Sent {
  readonly type: string
  readonly payload: { readonly materialId: string; readonly patch: Readonly<Record<string, unknown>> }
}

/** The panel with one film and one picture; the test plays the owners of the materials. */
function openSettings() {
  const listeners = new Set<(event: never) => void>()
  const events = { subscribe: (listener: (event: never) => void) => (listeners.add(listener), () => listeners.delete(listener)) }
  const silent = { subscribe: () => () => {} }
  const waiting: { readonly command: Sent; readonly give: (value?: unknown) => void; readonly refuse: (error: Error) => void }[] =
    []
  const port = {
    handle: (command: object) =>
      new Promise((give, refuse) => void waiting.push({ command: command as Sent, give: give as never, refuse })),
  }
  const settings = createMaterialSettingsController({
    document,
    ...Object.fromEntries(
      ['c', 'pdfC', 'presentationC', 'imageFolderC', 'videoC', 'audioMaterialC', 'captureC'].map((name) => [
        `${name}ommandPort`,
        port,
      ]),
    ),
    ...Object.fromEntries(
      ['settings', 'pdf', 'presentation', 'imageFolder', 'video', 'audioMaterial', 'capture', 'scene'].map((name) => [
        `${name}Events`,
        silent,
      ]),
    ),
    imageEvents: events,
    audioGraph: { snapshot: () => ({ sources: {} }) },
    idFactory: () => crypto.randomUUID(),
    now: () => new Date().toISOString(),
  } as unknown as MaterialSettingsOptions)

  const tell = (type: string, id: string, own: object = {}) => {
    const material = { id, kind: id, name: id, source: { uri: '' }, metadata: { duration: 10, hasAudio: true }, settings: own }
    for (const listener of listeners) listener({ type, material } as never)
  }
  tell('image.ready.v1', 'image')
  tell('video.ready.v1', 'video')
  const errors = vi.fn()
  const shown = vi.fn()
  document.addEventListener('lyr-runtime-error', (event) => errors((event as CustomEvent).detail))
  document.addEventListener('lyr-material-presentation-preview', (event) => shown((event as CustomEvent).detail))
  const find = <Type extends HTMLElement>(selector: string) => document.querySelector<Type>(selector)!
  return {
    settings,
    waiting,
    errors,
    shown,
    tell,
    find,
    open(id: string, section: string): void {
      settings.openMenu(id, document.body.appendChild(document.createElement('button')))
      find(`[data-material-quick-section="${section}"]`).click()
    },
    type(selector: string, value: string, event = 'input'): void {
      const field = find<HTMLInputElement>(`.material-settings-panel-v2 ${selector}`)
      field.value = value
      field.dispatchEvent(new Event(event, { bubbles: true }))
    },
  }
}

test('changes go out one at a time, merged, and what is refused is taken back everywhere and stops the save', async () => {
  const { settings, waiting, errors, shown, tell, find, open, type } = openSettings()
  open('image', 'screen')
  const scale = '[type="number"][data-setting="scale"]'
  type(scale, '50')
  await frames()
  type(scale, '60')
  type('[type="number"][data-setting="rotate"]', '90')
  await frames()
  expect(waiting.map(({ command }) => command.payload.patch)).toEqual([{ scale: 50 }])

  // News of the material know nothing of what is on its way.
  tell('material.settings.changed.v1', 'image', { scale: 50 })
  expect(find<HTMLInputElement>(scale).value).toBe('60')
  waiting.shift()?.give()
  await frames()
  expect(waiting.map(({ command }) => command.payload.patch)).toEqual([{ scale: 60, rotate: 90 }])
  const refusal = codedError('MATERIAL_NOT_READY', 'Материал занят.')
  waiting.shift()?.refuse(refusal)
  const named = { errors: [new Error('Настройки «image» не сохранены. Материал занят.')] }
  await expect(settings.flush()).rejects.toMatchObject(named)
  await expect(settings.flush()).rejects.toMatchObject(named)
  expect(errors).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ code: 'MATERIAL_NOT_READY', details: { materialId: 'image', name: 'image' } }),
  )
  expect(shown.mock.lastCall?.[0]).toMatchObject({ materialId: 'image', settings: { scale: 50, rotate: 0 } })
  expect(find<HTMLInputElement>(scale).value).toBe('50')

  // A number that is only being typed is no change; one that can't be never leaves the page.
  type(scale, '')
  type(scale, '600')
  await frames()
  expect(waiting).toEqual([])
  type(scale, '70')
  const saved = settings.flush()
  await frames()
  waiting.shift()?.give()
  await saved
})

test('a number that turns out too large leaves none of its first digits on air', async () => {
  const { waiting, tell, open, type } = openSettings()
  tell('material.settings.changed.v1', 'image', { scale: 80 })
  open('image', 'screen')
  const scale = '[type="number"][data-setting="scale"]'
  type(scale, '80', 'focusin')
  for (const value of [6, 60]) {
    type(scale, String(value))
    await frames()
    waiting.shift()?.give()
    tell('material.settings.changed.v1', 'image', { scale: value })
  }
  type(scale, '600')
  await expect.poll(() => waiting.map(({ command }) => command.payload.patch)).toEqual([{ scale: 80 }])
  // An owner who refuses that, too, is not asked again and again.
  waiting.shift()?.refuse(codedError('MATERIAL_NOT_READY', 'Материал занят.'))
  await frames()
  expect(waiting).toEqual([])
})

test('quick changes of a film leave together, also when news of it come between', async () => {
  const { settings, waiting, tell, find, open, type } = openSettings()
  open('video', 'sound')
  for (const route of ['record', 'air']) {
    find(`[data-material-audio-route="${route}"]`).click()
    tell('video.settings.changed.v1', 'video', {})
    expect(find(`[data-material-audio-route="${route}"]`).getAttribute('aria-pressed')).toBe('false')
  }
  type('[data-video-sound-setting="volume"]', '40')
  type('[data-video-sound-setting="volume"]', '30')
  find<HTMLInputElement>('[data-video-setting="loop"]').click()
  const saved = settings.flush()
  const patches: unknown[] = []
  while (patches.length < 2) {
    await frames()
    const sent = waiting.shift()
    patches.push(sent?.command.payload.patch)
    sent?.give()
  }
  await saved
  const routes = { air: false, record: false, stream: true, monitor: true, conference: true }
  expect(patches).toEqual([{ audioRoutes: routes }, { volume: 30, loop: true }])
})

test('the range of a film has left before TAKE is pressed', () => {
  const { waiting, open, type } = openSettings()
  open('video', 'playback')
  type('[type="number"][data-video-setting="trimStart"]', '2', 'change')
  const take = document.body.appendChild(document.createElement('button'))
  const known = vi.fn(() => waiting.map(({ command }) => command.payload.patch))
  take.addEventListener('click', known)
  take.click()
  expect(known).toHaveReturnedWith([{ trimStart: 2, trimEnd: 10 }])
})

test('a volume that is refused is not heard any longer', async () => {
  const { waiting, tell, open, type } = openSettings()
  const heard = vi.fn()
  document.addEventListener('lyr-video-audio-preview-settings', (event) => heard((event as CustomEvent).detail.volume))
  tell('video.settings.changed.v1', 'video', { volume: 80 })
  open('video', 'sound')
  type('[data-video-sound-setting="volume"]', '30')
  await vi.waitFor(() => expect(waiting).toHaveLength(1))
  waiting.shift()?.refuse(new Error('refused'))
  await vi.waitFor(() => expect(heard.mock.calls).toEqual([[30], [80]]))
})

test('a copy that fails is told and stops no save', async () => {
  const { settings, waiting, errors, find, open } = openSettings()
  open('video', 'extra')
  find('[data-material-independent-copy]').click()
  waiting.shift()?.refuse(codedError('VIDEO_COPY_FAILED', 'Диск заполнен.'))
  await frames()
  expect(errors).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code: 'VIDEO_COPY_FAILED' }))
  await settings.flush()
})

test('news that come while the operator moves a slider leave it under his hand', async () => {
  const { waiting, tell, find, open, type } = openSettings()
  tell('audio-material.ready.v1', 'audio')
  open('audio', 'sound')
  const volume = '[data-video-sound-setting="volume"]'
  type(volume, '50')
  type(volume, '40')
  tell('audio-material.settings.changed.v1', 'audio', { volume: 50 })
  find(volume).dispatchEvent(new Event('change', { bubbles: true }))
  expect(waiting.map(({ command }) => command.payload.patch)).toEqual([{ volume: 50 }, { volume: 40 }, { volume: 40 }])
  tell('audio-material.settings.changed.v1', 'audio', { volume: 50 })
  expect(find<HTMLInputElement>(volume).value).toBe('40')
  waiting.forEach(({ give, refuse }, index) => (index === 0 ? give() : refuse(new Error('Файл занят.'))))
  await frames()
  expect(find<HTMLInputElement>(volume).value).toBe('50')

  open('video', 'playback')
  const end = '[type="range"][data-video-setting="trimEnd"]'
  type(end, '6')
  tell('video.settings.changed.v1', 'video', { trimStart: 2, trimEnd: null })
  expect(
    ['trimStart', 'trimEnd'].map((key) => find<HTMLInputElement>(`[type="range"][data-video-setting="${key}"]`).value),
  ).toEqual(['2', '6'])
})

test('a film that is long at work on a change hears the next one meanwhile', async () => {
  const { settings, waiting, tell, find, open } = openSettings()
  const pingPong = () => find<HTMLInputElement>('[data-video-setting="pingPong"]')
  open('video', 'playback')
  const note = () => find('.video-playback-settings .field-note').textContent
  const usual = note()
  pingPong().click()
  void settings.flush()
  await frames()
  expect(note()).toBe('Подготовка футажа…')
  find('[data-settings-reset]').click()
  const saved = settings.flush()
  await frames()
  const [first, second] = waiting
  expect([first, second].map((sent) => sent?.command.payload.patch)).toEqual([
    { pingPong: true },
    { autoplay: true, loop: false, pingPong: false, trimStart: 0, trimEnd: null },
  ])
  tell('video.settings.changed.v1', 'video', { pingPong: true })
  expect(pingPong().checked).toBe(false)
  second?.give()
  first?.give()
  await saved
  expect(note()).toBe(usual)
})

test('what an owner accepted stays in sight while another change is refused or still under way', async () => {
  const { waiting, tell, find, open, type } = openSettings()
  tell('pdf.ready.v1', 'pdf')
  open('pdf', 'playback')
  const [loop, autoplay] = ['loop', 'autoplay'].map((key) => find<HTMLInputElement>(`[data-pdf-setting="${key}"]`))
  loop?.click()
  autoplay?.click()
  tell('pdf.settings.changed.v1', 'pdf', { loop: true })
  waiting[0]?.give()
  waiting[1]?.refuse(new Error('Документ занят.'))
  await frames()
  expect([loop?.checked, autoplay?.checked]).toEqual([true, false])

  type('[type="number"][data-setting="scale"]', '50')
  await frames()
  tell('material.settings.changed.v1', 'pdf', { audioInputSourceId: 'microphone' })
  expect(find<HTMLSelectElement>('[data-material-audio-input]').value).toBe('microphone')
})
