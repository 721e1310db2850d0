import { spawn } from 'node:child_process'
import { once } from 'node:events'

const MINUTES = process.env['BETWEEN_MINUTES'] ?? '1'

/** What goes wrong between the parts of the studio in ever new sequences of actions. Each fault is told as it is found. */
export const rows = async () => {
  const vitest = spawn(
    'node_modules/.bin/vitest',
    ['run', 'apps/desktop/between', '--project=unit', '--disable-console-intercept'],
    {
      env: { ...process.env, BETWEEN_MINUTES: MINUTES },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  )
  let told = ''
  vitest.stdout.setEncoding('utf8').on('data', (text: string) => {
    told += text
    process.stdout.write(text)
  })
  await once(vitest, 'close')
  const sums = [...told.matchAll(/^(\d+) sequences, (\d+) faults$/gm)]
  const sum = (place: 1 | 2) => sums.reduce((total, counts) => total + Number(counts[place]), 0)
  return [
    { name: `sequences of actions in ${MINUTES} min`, value: sum(1), unit: '' },
    { name: 'faults that they show', value: sum(2), unit: '', goal: '<= 0' },
  ]
}
