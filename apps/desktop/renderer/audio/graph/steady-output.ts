import { noticeDryDevice } from './notice-dry-device.ts'
import type { MixLine } from './open-mix-line.ts'

/** A mix on one device. */
export interface DevicePlayer {
  readonly context: AudioContext
  readonly line: MixLine
  close(): void
}

/** Seconds that the browser computes at once for a device; it keeps three times as much in store. More, and speech comes too late. */
const STORES = ['interactive', 0.021] as const
export type DeviceStore = (typeof STORES)[number]
/** Milliseconds. Two standstills within so long are no accident: the machine is now and then away for longer than the store. */
const STANDSTILLS_WITHIN = 600_000
/** Milliseconds. A device that had nothing to play for so long was gone altogether, and no store would have held. */
const GONE = 500
/**
 * Milliseconds. After so long without a standstill a smaller store is tried again, since everything live is late by it: while
 * nothing has been heard for some seconds.
 */
const CALM_AFTER = 1_800_000
const CALM_LOOK = 5_000
const QUIET_SECONDS = 3
const LOOK_MS = 10
const MOST_LOOKS = 100

const sleep = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Until the first sound of it has reached the ear. */
async function untilHeard({ context, line }: DevicePlayer): Promise<void> {
  for (let look = 0; look < MOST_LOOKS && line.heardAt() === undefined; ++look) await sleep(LOOK_MS)
  await sleep(context.outputLatency * 1000)
}

/**
 * Opens a device that gets a larger store when it runs dry now and then: it is opened once more, and the old player goes on
 * until the new one is heard. `inTurn` lets that happen while nobody else is at work on the outputs: they would both be heard for
 * as long, also on a device that was given up meanwhile.
 */
export async function openSteadyOutput<Player extends DevicePlayer>(
  open: (store: DeviceStore) => Promise<Player>,
  inTurn: (step: () => Promise<void>) => Promise<void>,
) {
  let isOpen = true
  let isChanging = false
  let lastStandstill = -Infinity
  let lastChange = 0

  async function start(size: number) {
    const player = await open(STORES[size] ?? 'interactive')
    const endWatch = noticeDryDevice(player.context, noteStandstill)
    return {
      player,
      size,
      end(): void {
        endWatch()
        player.close()
      },
    }
  }
  let current = await start(0)

  function noteStandstill(milliseconds: number): void {
    if (milliseconds > GONE) return
    const isAccident = performance.now() - lastStandstill > STANDSTILLS_WITHIN
    lastStandstill = performance.now()
    if (!isAccident && current.size < STORES.length - 1) change(current.size + 1)
  }

  function noteCalm(): void {
    const isCalm = performance.now() - Math.max(lastStandstill, lastChange) > CALM_AFTER
    if (isCalm && current.size > 0 && current.player.line.silence() > QUIET_SECONDS) change(current.size - 1)
  }
  const timer = setInterval(noteCalm, CALM_LOOK)

  function change(size: number): void {
    if (isChanging) return
    isChanging = true
    lastChange = performance.now()
    inTurn(() => openAgain(size))
      .catch(() => undefined)
      .finally(() => (isChanging = false))
  }

  async function openAgain(size: number): Promise<void> {
    if (!isOpen) return
    const next = await start(size)
    await untilHeard(next.player)
    current.end()
    current = next
  }

  return {
    player: () => current.player,
    close(): void {
      clearInterval(timer)
      if (isOpen) current.end()
      isOpen = false
    },
  }
}

export type SteadyOutput<Player extends DevicePlayer> = Awaited<ReturnType<typeof openSteadyOutput<Player>>>
