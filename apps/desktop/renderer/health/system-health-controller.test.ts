// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import type { SystemHealthSample } from '#contracts/health/system-health-sample.ts'
import { airStatusRows, createSystemHealthController } from './system-health-controller.ts'

const SAMPLE: SystemHealthSample = {
  sampledAt: 0,
  cpuPercent: 40,
  ramPercent: 61.6,
  memoryTotalBytes: 16 * 1024 ** 3,
  memoryUsedBytes: 8 * 1024 ** 3,
  memoryPressure: 'normal',
  memoryPressureSource: 'available-memory',
  studioMemoryBytes: 1024 ** 3,
  studioCpuPercent: null,
  studioCpuSingleCorePercent: null,
  chipTemperatureCelsius: 69.6,
  network: { state: 'ok', label: 'Сеть: подключена', interfaceName: '' },
  diagnostics: { backend: 'system', sampleDurationMs: 1 },
}

function openHeader(isHallSilent = (): boolean => false) {
  document.body.innerHTML = `<p id="systemHealth"></p><p id="audioHealth"></p><p id="networkHealth"></p>
    <p id="cpuMeter"><i class="meter-total"></i><i class="meter-studio"></i></p>
    <p id="ramMeter"><i class="meter-total"></i><i class="meter-studio"></i></p>
    <p id="chipTemperature"><i class="meter-value"></i></p><ul id="airStatus"></ul>`
  const read = vi.fn(async () => SAMPLE)
  const controller = createSystemHealthController({
    document,
    window,
    health: { read },
    audioGraph: { listOutputDevices: async () => ['hall'], snapshot: () => ({ status: 'ready' }), subscribe: () => () => {} },
    isHallSilent,
    output: { command: async () => [], subscribe: () => () => {} },
    intervalMs: 1e6,
  })
  afterEach(controller.dispose)
  const text = (selector: string) => document.querySelector(selector)?.textContent
  async function show(change: Partial<SystemHealthSample>) {
    read.mockResolvedValueOnce({ ...SAMPLE, ...change })
    await controller.refresh()
    return text('#systemHealth')
  }
  return { text, show, read, refresh: controller.refresh }
}

test('three high readings are a load, one is a spike, and full memory is told at once', async () => {
  const { show } = openHeader()
  await new Promise((resolve) => setTimeout(resolve))
  const loads = [90, 90, 50, 90, 90, 90, 96, 96, 96]
  const seen: unknown[] = []
  for (const cpuPercent of loads) seen.push(await show({ cpuPercent }))
  const [ready, load, overload] = ['Система: готова', 'Система: нагрузка', 'Система: перегрузка']
  expect(seen).toEqual([ready, ready, ready, ready, ready, load, load, load, overload])
  expect(await show({ memoryPressure: 'critical' })).toBe(overload)
  expect(await show({ cpuPercent: null })).toBe('Система: проверяем')
})

test('without a new sample the memory shown last stays, marked as old', async () => {
  const { text, show, read, refresh } = openHeader()
  await new Promise((resolve) => setTimeout(resolve))
  await show({})
  const meters = () => ['#cpuMeter', '#ramMeter', '#chipTemperature'].map((meter) => text(meter))
  expect(meters()).toEqual(['CPU 40%ЛИРDarave —', 'RAM 62%ЛИРDarave 6,3%', '70\u00a0°C'])
  document.documentElement.lang = 'en'
  await show({})
  expect(text('#ramMeter')).toBe('RAM 62%ЛИРDarave 6.3%')
  document.documentElement.lang = 'ru'
  read.mockRejectedValueOnce(new Error('gone'))
  await refresh()
  expect(meters()).toEqual(['CPU —ЛИРDarave —', 'RAM ≈62%ЛИРDarave ≈6,3%', '—'])
  expect([text('#audioHealth'), text('#networkHealth')]).toEqual(['Звук: готов', 'Сеть: подключена'])
})

test('no sound is called ready while the device of the hall is away', async () => {
  let isSilent = true
  const { text } = openHeader(() => isSilent)
  const sound = async () => {
    document.dispatchEvent(new Event('lyr-audio-output-state'))
    await new Promise((resolve) => setTimeout(resolve))
    return text('#audioHealth')
  }
  expect(await sound()).toBe('Звук: нет выхода')
  isSilent = false
  expect(await sound()).toBe('Звук: готов')
})

test('the outputs are named as they are', () => {
  const on = { connected: true, displayName: 'Зал', state: 'presenting' }
  const rows = airStatusRows([
    { id: 'main', ...on },
    { id: 'physical-1', state: 'detached' },
    { id: 'physical-2', state: 'lost' },
  ])
  expect(rows.map(({ text }) => text)).toEqual(['Основной · Зал · в эфире', 'Выход 2 · экран потерян'])
  expect(airStatusRows([{ id: 'main', state: 'detached' }])).toEqual([{ state: 'detached', text: 'Основной · выключен' }])
  expect(airStatusRows([])).toEqual([{ state: 'detached', text: 'Выключен' }])
})
