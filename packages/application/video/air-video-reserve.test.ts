import { expect, test } from 'vitest'
import { createAirVideoReserve } from './air-video-reserve.ts'
import { createPlayedDecoders } from './played-decoders.ts'

function openReserve({ isNeeded = true, isOnAir = false } = {}) {
  const pool = createPlayedDecoders().pool()
  const tags: string[] = []
  const desk = { isNeeded: () => isNeeded, isOnAir: () => isOnAir, log: (tag: string) => void tags.push(tag) }
  return { pool, tags, prepare: createAirVideoReserve({ pool, ...desk }) }
}

test('an output begins once there are decoders in reserve, or says how many are missing', async () => {
  const { pool, tags, prepare } = openReserve()
  await prepare('stream')
  expect(pool.diagnostics()).toMatchObject({ workers: 14, ready: 14 })
  for (let films = 0; films < 9; ++films) pool.acquire()
  await expect(prepare('record')).rejects.toMatchObject({
    code: 'VIDEO_POOL_RESERVE_UNAVAILABLE',
    message:
      'Прогрето видеодекодеров для 4K: 14 из 14, свободно: 5 из 6. Дождитесь освобождения видеоматериалов или выберите 1080p и повторите запуск.',
  })
  expect(tags).toEqual(['[LYR2 VIDEO POOL PREAIR READY]', '[LYR2 VIDEO POOL PREAIR FAILED]'])
})

test.each([{ isOnAir: true }, { isNeeded: false }])('no decoder is started for nothing: %o', async (desk) => {
  const { pool, prepare } = openReserve(desk)
  await prepare('HDMI:main')
  expect(pool.diagnostics().workers).toBe(0)
})
