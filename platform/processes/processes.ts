import { fork } from 'node:child_process'
import type { Socket } from 'node:net'
import { createPortTable } from '../link/port-table.ts'
import { createNotices } from '../notices.ts'
import type { MessagePort, Processes, UtilityProcess } from '../shell.ts'
import { createChildPrograms } from './child-program.ts'
import { ProcessFrame } from './process-frames.ts'

interface UtilityNotices {
  message: (message: unknown) => void
  exit: (code: number | null) => void
}

/** Until a socket that was handed over is closed here too, Node would go on reading from it and drop what comes. */
function stopReading(socket: Socket): void {
  const { _handle: handle } = socket as Socket & { readonly _handle?: { readonly readStop: () => unknown } }
  handle?.readStop()
}

/**
 * The system's allocator gives each thread a store of its own and keeps there what was freed: half of what a decoder holds between
 * two films. Two for all threads are as fast, since large pictures don't come from there.
 */
const FEW_STORES = { MALLOC_ARENA_MAX: '2' }

/** Worker processes of the studio: native code and sound run there, apart from everything that must not stop. */
export function createProcesses() {
  const running = new Set<UtilityProcess>()
  const programs = createChildPrograms()

  const processes: Processes = Object.freeze({
    run: programs.run,
    fork(script: string, { displayName }: { readonly displayName: string }): UtilityProcess {
      // A process group of its own: a signal to the studio's terminal must not take what is on air before the studio has its say.
      const child = fork(script, [], {
        detached: true,
        serialization: 'advanced',
        execArgv: [`--title=${displayName}`],
        stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
        env: { ...process.env, ...FEW_STORES },
      })
      const notices = createNotices<UtilityNotices>()
      const ports = createPortTable({
        send,
        takeRoad(id, greeting, socket) {
          if (!child.connected) socket.destroy()
          else {
            stopReading(socket)
            child.send([ProcessFrame.Road, id, greeting], socket, {}, (error) => {
              if (error) socket.destroy()
            })
          }
        },
      })

      // The process may end at any moment. What was on its way is lost then; its exit is told by the notice.
      function send(frame: readonly unknown[]): void {
        if (child.connected) child.send(frame as unknown[], () => undefined)
      }

      child.on('message', (frame: readonly unknown[]) => {
        if (frame[0] === ProcessFrame.Message) notices.emit('message', frame[1])
        else ports.receive(frame)
      })
      let ended = false
      function end(code: number | null): void {
        if (ended) return
        ended = true
        running.delete(utility)
        ports.closeAll()
        notices.emit('exit', code)
      }
      // Its last messages have arrived by then.
      child.once('close', end)
      // Not even started.
      child.once('error', () => end(null))

      const utility: UtilityProcess = Object.freeze({
        pid: child.pid,
        postMessage: (message: unknown, withPorts: readonly MessagePort[] = []) =>
          ports.handOver(withPorts, (ids) => send([ProcessFrame.Message, message, ids])),
        kill: () => void child.kill(),
        on: notices.on,
      })
      running.add(utility)
      return utility
    },
  })

  function dispose(): void {
    running.forEach((utility) => utility.kill())
    programs.dispose()
  }
  return { processes, dispose }
}
