// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { defaultStreamAudioMix, type StreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { CAPTURE_PROBLEM } from '../capture/capture-problems.ts'
import { createMaterialsUnderWay } from '../material/materials-under-way.ts'
import { createStreamWorkspaceController } from './stream-workspace-controller.ts'

beforeEach(() => void (document.body.innerHTML = '<button id="streamWorkspaceBtn"></button>'))

/** The panel is drawn with the next picture, and on a busy machine that may come after a timer. */
const settled = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
const press = (name: string) => document.querySelector<HTMLButtonElement>(`[data-stream-command=${name}]`)?.click()

/** An answer that the test gives when it likes. */
function heldAnswers() {
  const waiting: { readonly give: (value?: unknown) => void; readonly refuse: (error: Error) => void }[] = []
  const call = vi.fn(
    (_asked: unknown) => new Promise<never>((give, refuse) => void waiting.push({ give: give as never, refuse })),
  )
  return { call, next: () => waiting.shift()! }
}

function openWorkspace() {
  const listeners: Record<string, (event: unknown) => void> = {}
  const subscribe = (name: string) => (listener: (event: never) => void) => {
    listeners[name] = listener as (event: unknown) => void
    return () => {}
  }
  const commands = heldAnswers()
  const output = (name: string) => ({ command: commands.call, subscribe: subscribe(name) })
  const mixes = heldAnswers()
  let mix: StreamAudioMix = { ...defaultStreamAudioMix(), air: 0.5 }
  let session = 1
  const onError = vi.fn()
  const storeMix = vi.fn(async (_command: object) => {})
  const commandScene = vi.fn(async (_command: object) => {})
  const groups: Readonly<Record<string, object>> = {
    stream: output('stream'),
    record: output('record'),
    projectEvents: { subscribe: subscribe('project') },
    projectCommands: { handle: storeMix },
    streamScene: { command: commandScene, subscribe: subscribe('scene') },
    sceneEvents: { subscribe: subscribe('studio') },
    directionViews: { subscribe: subscribe('outputs') },
    pdfEvents: { subscribe: subscribe('pdf') },
  }
  const quiet = { subscribe: () => () => {}, handle: async () => ({ ok: true, state: { revision: 0, slots: [] } }) }
  const workspace = createStreamWorkspaceController({
    document,
    bridge: new Proxy({}, { get: (_, name) => groups[String(name)] ?? quiet }) as never,
    audioGraph: { snapshot: () => ({ streamMix: mix }), subscribe: subscribe('mixer'), setStreamMix: mixes.call },
    importSelection: async () => undefined,
    reportImportFailure() {},
    underWay: createMaterialsUnderWay(),
    getSession: () => `${session}`,
    idFactory: () => crypto.randomUUID(),
    now: () => new Date().toISOString(),
    translate: (text) => text,
    onError,
  })
  const stages = { revision: 1, previewMode: 'custom', previewMaterialId: null, liveMaterialId: null }
  listeners['scene']?.({ scene: { ...stages, liveMode: 'mix', liveMixId: 'physical-2' } })
  const find = <Type extends HTMLElement>(selector: string) => document.querySelector<Type>(selector)!
  return {
    workspace,
    commands,
    mixes,
    onError,
    storeMix,
    commandScene,
    failPage: (message: string) =>
      listeners['pdf']?.({ type: 'pdf.failed.v1', materialId: 'talk', surface: 'stream-program', error: { message } }),
    showScene: (scene: object) => listeners['scene']?.({ scene }),
    /** A further output names itself; the studio's own doesn't. */
    showProgram: (programPresentation: object | null, sourceDirectionId?: string) =>
      listeners[sourceDirectionId === undefined ? 'studio' : 'outputs']?.({
        type: 'scene.program.committed.v1',
        scene: { revision: 1, programMaterialId: null },
        programPresentation,
        ...(sourceDirectionId !== undefined && { sourceDirectionId }),
      }),
    stream: find<HTMLButtonElement>('#streamWorkspaceStatus'),
    record: find<HTMLButtonElement>('#streamWorkspaceRecordBtn'),
    line: () => find('#streamModeLine').textContent,
    troubles: () => [...document.querySelectorAll('#streamModeLine > .is-error')].map(({ textContent }) => textContent),
    tell: (name: string, state: string, lastError = '', more: object = {}) =>
      listeners[name]?.({ type: `${name}.${state}.v1`, snapshot: { state, lastError, ...more } }),
    openProject(audioMix: object) {
      session += 1
      const project = { workspace: { streamScene: { audioMix } } }
      listeners['project']?.({ type: 'project-shell.activated.v1', runtimeStatus: 'restoring', project })
      return () => listeners['project']?.({ type: 'project-shell.opened.v1', runtimeStatus: 'ready', project })
    },
    setMix: (next: Partial<StreamAudioMix>) => void (mix = { ...mix, ...next }),
    slider(key: string) {
      const input = find<HTMLInputElement>(`[data-stream-audio="${key}"]`)
      return {
        move(percent: number) {
          input.value = String(percent)
          input.dispatchEvent(new Event('input'))
        },
        letGo: () => input.dispatchEvent(new Event('change', { bubbles: true })),
        text: () => input.parentElement?.querySelector('strong')?.textContent,
      }
    },
  }
}

test.each([
  ['stream', 'idle', 'Начать трансляцию', ''],
  ['stream', 'connecting', 'Отменить подключение', 'active busy'],
  ['stream', 'reconnecting', 'Отменить подключение', 'active busy'],
  ['stream', 'live', 'Остановить трансляцию', 'active'],
  ['stream', 'stopping', 'Остановить трансляцию', 'active disabled'],
  ['stream', 'degraded', 'Начать трансляцию', ''],
  ['record', 'preparing', 'Отменить подготовку', 'active busy'],
  ['record', 'recording', 'Остановить запись', 'active'],
  ['record', 'finalizing', 'Остановить запись', 'active disabled', 'Запись сохраняется'],
  ['record', 'failed', 'Начать запись', ''],
] as const)('the button of a %s that is %s says "%s"', (output, state, text, marks, title: string = text) => {
  const desk = openWorkspace()
  const button = desk[output]
  expect(button.hidden).toBe(true)
  desk.tell(output, state)
  const seen = {
    active: button.classList.contains('active') && button.getAttribute('aria-pressed') === 'true',
    busy: button.getAttribute('aria-busy') === 'true',
    disabled: button.disabled,
  }
  expect([button.textContent, button.getAttribute('aria-label'), button.title, button.hidden]).toEqual([text, text, title, false])
  expect(Object.entries(seen).flatMap(([name, is]) => (is ? [name] : []))).toEqual(marks.split(' ').filter(Boolean))
})

test('why a page did not come to a stage is said until somebody turns on there', () => {
  const { failPage, troubles } = openWorkspace()
  failPage('Файл изменился.')
  expect(troubles()).toEqual(['Файл изменился.'])
  document.querySelector<HTMLElement>('[data-stream-transport=live]')?.click()
  expect(troubles()).toEqual([])
})

test('a second press while the stream starts is no second start, and later news win over its answer', async () => {
  const { stream, commands, tell, line } = openWorkspace()
  await settled()
  tell('stream', 'idle')
  stream.click()
  stream.click()
  expect(commands.call.mock.calls).toEqual([[{ type: 'stream.start.v1' }]])
  tell('stream', 'connecting')
  stream.click()
  expect(commands.call.mock.lastCall).toEqual([{ type: 'stream.stop.v1' }])
  tell('stream', 'live')
  commands.next().give({ state: 'connecting' })
  commands.next().give({ state: 'connecting' })
  await settled()
  expect([stream.textContent, line()]).toEqual(['Остановить трансляцию', 'Трансляция без записи · микс физического выхода 2'])
  stream.click()
  commands.next().give({ state: 'stopped' })
  await settled()
  expect([stream.textContent, line()]).toEqual(['Начать трансляцию', 'Трансляция и запись выключены · микс физического выхода 2'])
})

test('trouble stands in words under the state of stream and recording, until it is over', async () => {
  const { stream, commands, tell, line, troubles, onError } = openWorkspace()
  tell('stream', 'idle')
  stream.click()
  commands.next().refuse(new Error("Error invoking remote method 'x': Error: STREAM_PROGRAM_REQUIRED"))
  await settled()
  tell('stream', 'reconnecting', 'Соединение с площадкой завершилось.')
  expect(troubles()).toEqual(['Сначала выведите материал на основной экран.', 'Соединение с площадкой завершилось.'])
  expect(line()).toMatch(/^Переподключение…/)
  expect(onError).toHaveBeenCalledOnce()
  tell('record', 'recording')
  expect(troubles()).toHaveLength(2)
  tell('stream', 'live', 'Соединение с площадкой завершилось.')
  tell('record', 'finalizing')
  expect(line()).toMatch(/^Трансляция без записи/)
  expect([...troubles(), stream.title]).toEqual(Array(2).fill('Соединение с площадкой завершилось.'))
  tell('stream', 'live')
  expect(troubles()).toEqual([])
})

test('a take right after a choice is heard, also where there was nothing to take before', async () => {
  const { commandScene, showScene } = openWorkspace()
  showScene({ revision: 2, previewMode: 'mirror', liveMode: 'mirror' })
  await settled()
  const take = document.querySelector<HTMLButtonElement>('[data-stream-command=take]')!
  expect(take.disabled).toBe(true)
  press('mix-1')
  take.click()
  expect(commandScene.mock.lastCall).toEqual([{ type: 'stream.scene.take.v1' }])
  await settled()
  expect(take.disabled).toBe(true)
})

test.each(['mix-1', 'take'])('what was asked of the project before by %s is no trouble of the next one', async (button) => {
  const { commandScene, openProject, troubles } = openWorkspace()
  let refuse = (_error: Error) => {}
  commandScene.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)))
  press(button)
  await settled()
  openProject({})
  refuse(new Error('STREAM_SCENE_PROJECT_REPLACED'))
  await settled()
  expect(commandScene).toHaveBeenCalledOnce()
  expect(troubles()).toEqual([])
})

test.each([
  ['mirror', undefined],
  ['mix', 'physical-1'],
])('what is lost on a program that a stage shows by %s is said as long as it stands there', (liveMode, output) => {
  const { showScene, showProgram, troubles } = openWorkspace()
  const layers = [{ id: 'window:1', materialId: 'deck', presentation: { kind: 'pptx' } }]
  showScene({ revision: 2, previewMode: 'custom', previewMaterialId: null, liveMode, liveMixId: output })
  document.dispatchEvent(new CustomEvent(CAPTURE_PROBLEM, { detail: { materialId: 'deck', problem: 'Показ завершён.' } }))
  expect(troubles()).toEqual([])
  showProgram({ kind: 'composition', layers }, output)
  expect(troubles()).toEqual(['Показ завершён.'])
  showProgram(null, output)
  expect(troubles()).toEqual([])
})

test.each([
  ['mirror', 0],
  ['mix-1', 1],
])('a take that gives way to %s leaves %i words of trouble', async (button, words) => {
  const { commandScene, troubles } = openWorkspace()
  let giveWay = () => {}
  commandScene.mockReturnValueOnce(
    new Promise((_, refuse) => (giveWay = () => refuse(new Error(`[${SCENE_SUPERSEDED}] Оператор выбрал другую команду.`)))),
  )
  press('take')
  await settled()
  press(button)
  giveWay()
  await settled()
  expect(troubles()).toHaveLength(words)
})

test('that a source is away is said of a press only until one is back', async () => {
  const { commandScene, troubles } = openWorkspace()
  const tell = (problem: string) =>
    document.dispatchEvent(new CustomEvent(CAPTURE_PROBLEM, { detail: { materialId: 'camera', problem } }))
  tell('Источник отключён.')
  for (const [code, left] of [
    ['CAPTURE_SOURCE_UNAVAILABLE', 0],
    ['STREAM_PROGRAM_REQUIRED', 1],
  ] as const) {
    commandScene.mockRejectedValueOnce(new Error(code))
    press('mix-1')
    await settled()
    expect(troubles()).toHaveLength(1)
    tell('')
    expect(troubles()).toHaveLength(left)
    tell('Источник отключён.')
  }
})

test('a recording that lacks frames or ended by itself has words of its own, as long as that is so', () => {
  const { tell } = openWorkspace()
  tell('stream', 'live', 'Соединение с площадкой завершилось.')
  const notice = () => document.querySelector<HTMLElement>('.notice:not([hidden])')?.textContent
  tell('record', 'recording')
  expect(notice()).toBeUndefined()
  tell('record', 'recording', 'RECORD_FRAMES_LOST')
  expect(notice()).toContain('в записи пропадают кадры')
  tell('record', 'recording')
  expect(notice()).toBeUndefined()
  tell('record', 'failed', 'ENOSPC: no space left on device')
  expect(notice()).toContain('На диске закончилось место.')
  tell('record', 'preparing')
  expect(notice()).toBeUndefined()
  const brokenOff = ['/recordings/1.mkv', '/recordings/2.mkv'].map((path) => ({ files: [path], unfinished: '' }))
  tell('record', 'recording', '', { brokenOff: brokenOff.slice(0, 1) })
  expect(notice()).toContain('Прерванная запись сохранена: /recordings/1.mkv')
  document.querySelector<HTMLElement>('.notice:not([hidden]) button')?.click()
  tell('record', 'recording', '', { brokenOff })
  expect(notice()).toContain('Прерванная запись сохранена: /recordings/2.mkv')
  expect(notice()).not.toContain('/recordings/1.mkv')
})

test('a recording that fills several files names each of them when it is saved', () => {
  const { tell } = openWorkspace()
  tell('record', 'recording')
  const parts = [{ path: '/stick/1.mkv' }, { path: '/stick/2.mkv' }]
  tell('record', 'completed', '', { lastResult: { ...parts[1], parts } })
  const lines = document.querySelectorAll('.notice:not([hidden]) p')
  expect([...lines].map((line) => line.textContent)).toEqual(parts.map(({ path }) => `Запись сохранена: ${path}`))
})

test('a slider that is dragged sends one change at a time, and the last one wins', async () => {
  const { slider, mixes, setMix, workspace, storeMix } = openWorkspace()
  const [master, air] = [slider('master'), slider('air')]
  expect([master.text(), air.text()]).toEqual(['100%', '50%'])
  for (let percent = 90; percent > 60; percent -= 10) master.move(percent)
  await settled()
  expect(mixes.call.mock.calls).toEqual([[{ master: 0.7 }]])
  master.move(40)
  air.move(20)
  const saved = workspace.flush()
  mixes.next().give()
  await settled()
  expect(mixes.call.mock.calls.slice(1)).toEqual([[{ master: 0.4, air: 0.2 }]])
  expect(storeMix).not.toHaveBeenCalled()
  setMix({ master: 0.4, air: 0.2 })
  mixes.next().give()
  await saved
  expect([master.text(), air.text()]).toEqual(['40%', '20%'])
  expect(storeMix.mock.lastCall?.[0]).toMatchObject({ payload: { mix: { air: 0.2, custom: 1, master: 0.4 } } })
})

test('a level is in the project as soon as its slider is let go, before anybody saves', async () => {
  const { slider, mixes, setMix, storeMix } = openWorkspace()
  slider('master').move(0)
  slider('master').letGo()
  setMix({ master: 0 })
  await settled()
  mixes.next().give()
  await settled()
  expect(storeMix.mock.lastCall?.[0]).toMatchObject({ payload: { mix: { air: 0.5, custom: 1, master: 0 } } })
})

test('the levels of a project come with it, before its sources do, and a slider of the one before moves nothing', async () => {
  const { slider, mixes, openProject, setMix, workspace, storeMix } = openWorkspace()
  slider('master').move(10)
  const endRestoration = openProject({ custom: 0.3 })
  const saved = workspace.flush()
  await settled()
  expect(mixes.call.mock.calls).toEqual([[{ air: 1, custom: 0.3, master: 1 }]])
  expect(slider('master').text()).toBe('100%')
  setMix({ air: 1, custom: 0.3, master: 1 })
  mixes.next().give()
  await saved
  endRestoration()
  expect([storeMix.mock.calls.length, mixes.call.mock.calls.length]).toEqual([0, 1])
})

test('after a take by mouse no key presses the button once more', async () => {
  openWorkspace()
  const take = document.querySelector<HTMLButtonElement>('[data-stream-command=take]')!
  take.focus()
  take.dispatchEvent(new MouseEvent('click', { detail: 1 }))
  await settled()
  expect([take.disabled, document.activeElement?.id]).toEqual([false, 'streamWorkspacePanel'])
})
