import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { loadClicker } from './index.ts'

test('a device that cannot be taken is left alone, however often it is tried', () => {
  const { ClickerNode } = loadClicker()
  const openFiles = () => readdirSync('/proc/self/fd').length
  const before = openFiles()
  for (let attempt = 0; attempt < 50; attempt++) expect(() => new ClickerNode('/dev/null')).toThrow()
  expect(openFiles()).toBeLessThan(before + 10)
})
