import { expect, test } from 'vitest'
import { findChromium, requireRecentChromium } from './chromium.ts'

test('a missing or too old browser is one sentence with what to do', () => {
  expect(() => findChromium('/nowhere', '/nowhere/chromium')).toThrow(/not installed.*install "chromium"/)
  expect(() => requireRecentChromium('Chrome/120.0.6099.224')).toThrow(/too old.*Version \d+ or newer/)
  expect(() => requireRecentChromium('Chrome/156.0.8078.159')).not.toThrow()
})
