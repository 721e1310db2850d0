import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { createNextRun } from '#application/core/next-run.ts'
import { createSerialQueue, type SerialQueue } from '#application/core/serial-queue.ts'
import type { DeviceOutput } from './device-output.ts'

export interface AudioOutputStatus {
  readonly status: 'ready' | 'fallback' | 'unavailable' | 'disabled' | 'error'
  readonly requestedDeviceId?: string
  readonly actualDeviceId?: string | null
  readonly message?: string
}

export interface KeptOutputOptions {
  readonly open: (inTurn: SerialQueue['run']) => DeviceOutput
  /** Brings the sound to where a route says. Fails when it can't be heard there. */
  readonly play: (output: DeviceOutput, route: AudioDestination) => Promise<void> | void
  /** Whether the system's choice plays in place of a device that is missing. `wasHeard`: there, before it went. */
  readonly hasStandIn: (wasHeard: boolean) => boolean
  /** Told after each try, also when nothing has changed. */
  readonly tell: (status: AudioOutputStatus) => void
}

export const deviceOf = ({ deviceId }: AudioDestination) => deviceId || 'default'
/** What of a route concerns its device. */
const placeOf = ({ enabled, deviceId, channels }: AudioDestination) => ({ enabled, deviceId, channels })

/** Keeps a mix on the device where it is wished, as often as that comes and goes. No output waits for another. */
export function createKeptOutput({ open, play, hasStandIn, tell }: KeptOutputOptions) {
  const line = createSerialQueue()
  const output = open(line.run)
  let wish: AudioDestination | undefined
  /** The device of the wish is not in the list. */
  let isAway = false
  /** Where a wish came true last. */
  let heardOn = ''

  const isWished = (route: AudioDestination) => wish !== undefined && deepEqual(placeOf(wish), placeOf(route))

  async function fulfil(route: AudioDestination): Promise<void> {
    await play(output, route)
    const requestedDeviceId = deviceOf(route)
    if (route.enabled) {
      heardOn = requestedDeviceId
      tell({ status: 'ready', requestedDeviceId, actualDeviceId: requestedDeviceId })
    } else tell({ status: 'disabled', requestedDeviceId, actualDeviceId: null })
  }

  async function standIn(route: AudioDestination): Promise<boolean> {
    const requestedDeviceId = deviceOf(route)
    if (!hasStandIn(heardOn === requestedDeviceId)) return false
    try {
      await play(output, { ...route, deviceId: 'default' })
    } catch {
      return false
    }
    tell({ status: 'fallback', requestedDeviceId, actualDeviceId: 'default' })
    return true
  }

  async function attempt(): Promise<void> {
    const route = wish
    if (!route) return
    let message: string | undefined
    if (!isAway || !route.enabled) {
      try {
        await fulfil(route)
        return
      } catch (error) {
        message = errorMessage(error)
      }
    }
    if (await standIn(route)) return
    output.close()
    const requestedDeviceId = deviceOf(route)
    if (message === undefined) tell({ status: 'unavailable', requestedDeviceId, actualDeviceId: null })
    else tell({ status: 'error', requestedDeviceId, actualDeviceId: null, message })
  }

  const tryAgain = createNextRun(line, attempt)

  return {
    output,
    tryAgain,
    /** From now on it is wished there, whenever that can be. */
    follow(route: AudioDestination): void {
      if (isWished(route)) return
      wish = route
      isAway = false
      void tryAgain()
    },
    /** It is heard there, or this fails and nothing has changed. */
    async choose(route: AudioDestination): Promise<void> {
      // Whatever else is told of an output, it may be missing as before.
      if (isWished(route)) return tryAgain()
      await line.run(async () => {
        try {
          await fulfil(route)
        } catch (error) {
          // What is only switched on again may be heard elsewhere, as it was before.
          if (wish?.deviceId !== route.deviceId || !(await standIn(route))) throw error
        }
        wish = route
        isAway = false
      })
    },
    /** To be called before the devices are listed; what it answers takes the list. */
    look() {
      const [wished, playing] = [wish, output.deviceId()]
      return (present: ReadonlySet<string>): void => {
        // What was opened meanwhile may be too new for the list.
        if (wished && wish === wished) isAway = !present.has(deviceOf(wished))
        if (playing !== undefined && playing === output.deviceId() && !present.has(playing)) output.close()
        void tryAgain()
      }
    },
    dispose(): void {
      wish = undefined
      output.close()
      // Something may just be opening, and nobody waits for that.
      void line.run(output.close)
    },
  }
}

export type KeptOutput = ReturnType<typeof createKeptOutput>
