import { canChooseDevice, runOn } from './device-context.ts'
import { createFilePlaybackEnvelope } from './file-playback-envelope.ts'
import type { GainStages } from './gain-stages.ts'
import { createPeakMeter, createSilentTap } from './level-meters.ts'
import type { OutputServer } from './output-server.ts'

const LOOK_AGAIN_MS = 500

export interface MaterialMonitorsOptions {
  readonly document: Document
  readonly mixer: AudioContext
  readonly stages: GainStages
  readonly assertOwn: (node: AudioNode) => void
  readonly server: Pick<OutputServer, 'byName' | 'onServer'>
}

export interface MonitorInput {
  setPlaybackEnd(end?: number | null): void
  dispose(): void
}

/** Lets the operator listen to single sounds on a device of his choice. No mix hears of it. */
export function createMaterialMonitors({ document, mixer, stages, assertOwn, server }: MaterialMonitorsOptions) {
  const monitors = new Set<{ readonly dispose: () => void }>()

  function createMaterialMonitor(element?: HTMLMediaElement, { exactEnd = false } = {}) {
    const level = mixer.createGain()
    const endTap = createSilentTap(mixer, level)
    const meter = createPeakMeter(mixer, level)
    const inputs = new Set<MonitorInput>()
    let output: HTMLAudioElement | undefined
    let destination: MediaStreamAudioDestinationNode | undefined
    let endServer = (): void => undefined
    let closed = false

    function add(source: AudioNode, gain: number, player?: HTMLMediaElement): MonitorInput {
      const stage = mixer.createGain()
      stage.gain.value = gain
      const envelope = player && createFilePlaybackEnvelope(mixer, player, exactEnd ? 0 : undefined)
      envelope?.connect(source)
      const end = envelope?.output ?? source
      end.connect(stage).connect(level)
      let lastEnd: number | null | undefined
      const input: MonitorInput = {
        setPlaybackEnd(next) {
          if (next === lastEnd) return
          lastEnd = next
          envelope?.setEnd(next)
        },
        dispose() {
          if (!inputs.delete(input)) return
          end.disconnect(stage)
          stage.disconnect()
          envelope?.disconnect(source)
        },
      }
      inputs.add(input)
      return input
    }

    function assertOpen(): void {
      if (closed) throw new Error('Исходящий канал прослушивания уже закрыт.')
    }

    function addElement(player: HTMLMediaElement, gain = 1): MonitorInput {
      assertOpen()
      const input = add(mixer.createMediaElementSource(player), gain, player)
      player.volume = 1
      player.muted = false
      return input
    }

    const own = element && addElement(element)
    const monitor = {
      addElement,
      addStream(stream: MediaStream, gain = 1): MonitorInput {
        assertOpen()
        return add(mixer.createMediaStreamSource(stream), gain)
      },
      addAudioNode(node: AudioNode, gain = 1): MonitorInput {
        assertOpen()
        assertOwn(node)
        return add(node, gain)
      },
      async selectOutput(deviceId: string): Promise<void> {
        if (closed || output) throw new Error('Исходящий канал прослушивания уже закрыт или подключён.')
        const player = (output = document.createElement('audio'))
        if (canChooseDevice(player)) await player.setSinkId(deviceId === 'default' ? '' : deviceId)
        else if (deviceId !== 'default') throw new Error('Выбор аудиовыхода недоступен.')
        if (closed) return
        destination = mixer.createMediaStreamDestination()
        level.connect(destination)
        const { stream } = destination
        const play = () => (deviceId === 'default' ? player.play() : server.byName(() => player.play(), deviceId))
        // The browser's own process for sound may end: a player finds the next one only from the beginning.
        function beginAnew(): void {
          if (closed) return
          const isPaused = player.paused
          player.srcObject = null
          player.srcObject = stream
          if (!isPaused) play().catch(() => undefined)
        }
        player.addEventListener('error', () => setTimeout(beginAnew, LOOK_AGAIN_MS))
        // One that began anew while the sound server was away is silent, and tells nothing of it.
        endServer = server.onServer((news) => news === 'returned' && beginAnew())
        player.srcObject = stream
        await runOn(mixer)
        if (closed) return
        await play()
      },
      pauseOutput: (): void => output?.pause(),
      async resumeOutput(): Promise<void> {
        if (!closed && output?.paused) await output.play()
      },
      ...(own && { setPlaybackEnd: own.setPlaybackEnd }),
      setGain: (gain: number): void => stages.set(level, gain),
      read: meter.read,
      dispose(): void {
        if (closed) return
        closed = true
        monitors.delete(monitor)
        endServer()
        output?.pause()
        if (output) output.srcObject = null
        for (const track of destination?.stream.getTracks() ?? []) track.stop()
        meter.dispose()
        for (const input of [...inputs]) input.dispose()
        endTap()
        level.disconnect()
      },
    }
    monitors.add(monitor)
    return monitor
  }

  return { createMaterialMonitor, dispose: (): void => monitors.forEach((one) => one.dispose()) }
}

export type MaterialMonitor = ReturnType<ReturnType<typeof createMaterialMonitors>['createMaterialMonitor']>
