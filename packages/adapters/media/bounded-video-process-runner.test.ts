import { spawn } from 'node:child_process'
import { appendFile, readFile, writeFile } from 'node:fs/promises'
import { constants, getPriority } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { withTemporaryFolder } from '../files/temporary-folder.ts'
import { watchGrowth } from '../files/watch-growth.ts'
import { createBoundedVideoProcessRunner } from './bounded-video-process-runner.ts'

const runners: ReturnType<typeof createBoundedVideoProcessRunner>[] = []
function runner(options?: Parameters<typeof createBoundedVideoProcessRunner>[0]) {
  const made = createBoundedVideoProcessRunner(options)
  runners.push(made)
  return made
}
afterEach(() => Promise.all(runners.splice(0).map((each) => each.dispose())))

const shell = (script: string) => ['sh', ['-c', script]] as const
const code = (promise: Promise<unknown>) =>
  promise.then(
    () => 'done',
    (error) => error.code,
  )
const isAlive = (pid: number) => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

test('a tool that ignores its stop signal is gone a second later, with the first reason reported', async () => {
  const tools = runner()
  const cancellation = new AbortController()
  let pid = 0
  const stubborn = runner({
    spawnProcess: (command, args, options) => {
      const child = spawn(command, args, options)
      pid = child.pid!
      return child
    },
  })
  const late = stubborn.run(...shell('trap "" TERM; while :; do sleep 1; done'), {
    timeoutMs: 200,
    capture: true,
    signal: cancellation.signal,
  })
  setTimeout(() => cancellation.abort(), 400)
  await withTemporaryFolder('stubborn-tool-', async (folder) => {
    const sleeper = join(folder, 'sleeper')
    // What it has started keeps the pipes open after it has died.
    const script = `trap "" TERM; sleep 600 & echo $! > "${sleeper}"; while :; do echo 0123456789; done`
    const flood = tools.run(...shell(script), { capture: true, maxBytes: 5000 })
    expect(await Promise.all([code(late), code(flood)])).toEqual(['VIDEO_PROCESS_TIMEOUT', 'VIDEO_PROCESS_OUTPUT_LIMIT'])
    expect(isAlive(pid)).toBe(false)
    expect(process.kill(Number(await readFile(sleeper, 'utf8')), 'SIGKILL')).toBe(true)
  })
})

test('a tool that needs longer than it should may go on for as long as it writes', async () => {
  await withTemporaryFolder('late-tool-', async (folder) => {
    const file = join(folder, 'file')
    await writeFile(file, '')
    const hasGrown = watchGrowth(file)
    const answers: boolean[] = []
    const isGettingOn = async () => {
      if (answers.length < 3) await appendFile(file, 'more')
      answers.push(await hasGrown())
      return answers.at(-1)!
    }
    expect(await code(runner().run('sleep', ['60'], { timeoutMs: 50, isGettingOn }))).toBe('VIDEO_PROCESS_TIMEOUT')
    expect(answers).toEqual([true, true, true, false])
  })
})

test('a tool that can not even be killed leaves its place to the next one', async () => {
  let free = () => {}
  const tools = runner({
    concurrency: 1,
    spawnProcess: (command, args, options) => {
      const child = spawn(command, args, options)
      if (command !== 'sleep') return child
      const { pid } = child
      free = () => void process.kill(pid!, 'SIGKILL')
      return Object.assign(child, { kill: () => true })
    },
  })
  const stuck = code(tools.run('sleep', ['600'], { timeoutMs: 50 }))
  expect(await code(tools.run('true', []))).toBe('done')
  expect(await stuck).toBe('VIDEO_PROCESS_TIMEOUT')
  free()
})

test('the show goes before a tool that has time, and no tool runs late into its limit for that', async () => {
  const priorities: (() => number)[] = []
  const tools = runner({
    spawnProcess: (command, args, options) => {
      const child = spawn(command, args, options)
      priorities.push(() => getPriority(child.pid))
      return child
    },
  })
  const ends = [{}, { isGettingOn: async () => true }].map((limits) => code(tools.run('sleep', ['60'], limits)))
  expect(priorities.map((read) => read())).toEqual([getPriority(), constants.priority.PRIORITY_BELOW_NORMAL])
  await tools.cancelAll()
  await Promise.all(ends)
})

test('output up to the limit is handed back whole, one byte more is refused', async () => {
  const tools = runner()
  const say = shell('printf "кадры"')
  expect(await tools.run(...say, { capture: true, maxBytes: 10 })).toEqual({ stdout: 'кадры' })
  expect(await code(tools.run(...say, { capture: true, maxBytes: 9 }))).toBe('VIDEO_PROCESS_OUTPUT_LIMIT')
})

test('a failing tool is reported in its own last words', async () => {
  const tools = runner()
  await expect(tools.run(...shell('exit 1'))).rejects.toThrow('Не удалось обработать видео.')
  const chatty = await tools
    .run(...shell('head -c 100000 /dev/zero | tr "\\0" x >&2; printf end >&2; exit 1'))
    .catch((error) => error)
  expect(chatty.message).toHaveLength(65_536)
  expect(chatty.message.endsWith('xend')).toBe(true)
  expect(await code(tools.run('no-such-media-tool', []))).toBe('ENOENT')
})

test('jobs wait for their turn, a full queue refuses, a job cancelled while waiting never starts', async () => {
  const started: string[] = []
  const tools = runner({
    concurrency: 1,
    maxQueued: 2,
    spawnProcess: (command, args, options) => {
      started.push(command)
      if (command === 'missing') throw Object.assign(new Error('missing'), { code: 'MEDIA_RUNTIME_TOOL_MISSING' })
      return spawn('sleep', args, options)
    },
  })
  const cancellation = new AbortController()
  const jobs = [
    tools.run('first', ['0.05']),
    tools.run('cancelled', ['0'], { signal: cancellation.signal }),
    tools.run('missing', []),
    tools.run('refused', ['0']),
  ]
  cancellation.abort()
  expect(await Promise.all(jobs.map(code))).toEqual([
    'done',
    'VIDEO_PREPARATION_CANCELLED',
    'MEDIA_RUNTIME_TOOL_MISSING',
    'VIDEO_PROCESS_QUEUE_FULL',
  ])
  expect(started).toEqual(['first', 'missing'])

  const cancelled = [tools.run('running', ['5']), tools.run('waiting', ['5'])].map(code)
  await tools.cancelAll()
  expect(await Promise.all(cancelled)).toEqual(['VIDEO_PREPARATION_CANCELLED', 'VIDEO_PREPARATION_CANCELLED'])
  expect(await code(tools.run('again', ['0']))).toBe('done')
  await tools.dispose()
  expect(await code(tools.run('closed', ['0']))).toBe('VIDEO_PREPARATION_CANCELLED')
})
