import { expect, test, vi } from 'vitest'
import type { AudioCommand } from '#contracts/audio/audio-command.ts'
import type { ProcessAudioAcknowledgement } from '#contracts/audio/process-audio-state.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createProcessAudioController, type ProcessAudioControllerOptions } from './process-audio-controller.ts'

test('a program leaves the mixer only after the hall has heard the last of it, and a film at once, silent before all else', async () => {
  const log: string[] = []
  const airDelay = vi.fn(() => 200)
  const page = new EventTarget()
  const node = {} as AudioWorkletNode
  createProcessAudioController({
    window: page as Window,
    bridge: { ack: ({ token }: ProcessAudioAcknowledgement) => void log.push(token) },
    graph: { handle: async (command: AudioCommand) => void log.push(`${command.type} ${String(ownField(command, 'muted'))}`) },
    runtime: {
      bindAudioNode: () => undefined,
      unbindMediaElement: () => undefined,
      registerProcessAudioNode: () => () => undefined,
      activateProcessing: async () => undefined,
      airDelay,
    },
    openReceiver: async () => ({ node, connect: () => undefined, dispose: () => undefined, openRoad: vi.fn() }),
    onError: (error: unknown) => void log.push(String(error)),
  } as unknown as ProcessAudioControllerOptions)

  function tell(token: string, state: object): void {
    const data = { type: 'lyr2-process-audio-state', token, sourceId: 'source', bus: 'capture', level: 1, routes: {}, ...state }
    page.dispatchEvent(Object.assign(new Event('message'), { source: page, data, ports: [{ close: () => undefined }] }))
  }
  const told = (token: string) => vi.waitFor(() => expect(log.at(-1)).toBe(token))

  tell('film', { enabled: true, externalApplication: false })
  await told('film')
  tell('film leaves', { enabled: false })
  await told('film leaves')
  expect(log[log.indexOf('film') + 1]).toBe('audio.mute.set.v1 true')
  tell('film ends', { remove: true })
  await told('film ends')
  expect(airDelay).not.toHaveBeenCalled()

  tell('program', { enabled: true, externalApplication: true })
  await told('program')
  const begin = performance.now()
  tell('program ends', { remove: true })
  await vi.waitFor(() => expect(log.at(-1)).toBe('audio.mute.set.v1 true'))
  await told('program ends')
  expect(performance.now() - begin).toBeGreaterThan(190)
})
