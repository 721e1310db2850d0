import { fork } from 'node:child_process'
import { createNotices } from '../notices.ts'
import type { ChildProgram } from '../shell.ts'

interface ChildNotices {
  message: (message: unknown) => void
  exit: () => void
  error: (error: Error) => void
}

/** Programs of the studio that stand on their own and end with it. */
export function createChildPrograms() {
  const running = new Set<ChildProgram>()

  function run(script: string, words: readonly string[], environment: Readonly<Record<string, string>>): ChildProgram {
    // A process group of its own: a key that interrupts the studio's terminal must not reach it first.
    const child = fork(script, [...words], {
      env: { ...process.env, ...environment },
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      detached: true,
    })
    const notices = createNotices<ChildNotices>()
    let ended = false
    const program: ChildProgram = Object.freeze({
      pid: child.pid,
      isConnected: () => child.connected,
      hasEnded: () => ended,
      send(message: object, failed = () => {}) {
        child.send(message, (error) => {
          if (error) failed()
        })
      },
      signal: (name: 'SIGTERM' | 'SIGKILL') => void child.kill(name),
      on: notices.on,
    })
    function end(): void {
      if (ended) return
      ended = true
      running.delete(program)
      notices.emit('exit')
    }
    child.on('message', (message) => notices.emit('message', message))
    child.once('exit', end)
    child.on('error', (error) => {
      notices.emit('error', error)
      if (child.pid === undefined) end()
    })
    running.add(program)
    return program
  }

  return { run, dispose: () => running.forEach((program) => program.signal('SIGKILL')) }
}
