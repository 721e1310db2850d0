import { expect, test, vi } from 'vitest'
import { createSystemHealthSampler } from './system-health-sampler.ts'

function machine() {
  const state = { now: 0, busy: 0, idle: 0, cores: 2, free: 50, internal: false, temperature: 70 as number | null }
  const readTemperature = vi.fn(async () => state.temperature)
  const sampler = createSystemHealthSampler({
    system: {
      cpus: () => Array.from({ length: state.cores }, () => ({ times: { user: state.busy, idle: state.idle } })),
      totalmem: () => 100,
      freemem: () => state.free,
      networkInterfaces: () => ({ lo: [{ internal: true }], net: [{ internal: state.internal }] }),
    },
    readStudioMemory: async () => [3, 4],
    readTemperature,
    now: () => state.now,
  })
  return { state, sampler, readTemperature }
}

test('the load counts from one sample to the next, and not over a change of the cores', async () => {
  const { state, sampler } = machine()
  const first = await sampler.sample()
  expect(first).toMatchObject({ cpuPercent: null, studioMemoryBytes: 7, network: { state: 'ok', label: 'Сеть: подключена' } })
  Object.assign(state, { busy: 30, idle: 10 })
  expect(await sampler.sample()).toMatchObject({ cpuPercent: 75 })
  Object.assign(state, { busy: 60, cores: 4 })
  expect(await sampler.sample()).toMatchObject({ cpuPercent: null })
  await sampler.dispose()
  await expect(sampler.sample()).rejects.toThrow('Мониторинг закрыт.')
})

test.each([
  [50, 'normal'],
  [10, 'warning'],
  [3, 'critical'],
])('%i free of 100 is %s', async (free, memoryPressure) => {
  const { state, sampler } = machine()
  state.free = free
  expect(await sampler.sample()).toMatchObject({ memoryPressure, ramPercent: 100 - free })
})

test('a sensor is asked every six seconds and a lost network noticed after ten', async () => {
  const { state, sampler, readTemperature } = machine()
  await Promise.all([sampler.sample(), sampler.sample()])
  Object.assign(state, { now: 5999, temperature: 141, internal: true })
  expect(await sampler.sample()).toMatchObject({ chipTemperatureCelsius: 70, network: { state: 'ok' } })
  state.now = 10_000
  const later = await sampler.sample()
  expect(later).toMatchObject({ chipTemperatureCelsius: null, network: { state: 'error', label: 'Сеть: нет подключения' } })
  expect(readTemperature).toHaveBeenCalledTimes(2)
  // The clock was set back.
  Object.assign(state, { now: 5000, internal: false })
  expect(await sampler.sample()).toMatchObject({ network: { state: 'ok' } })
})
