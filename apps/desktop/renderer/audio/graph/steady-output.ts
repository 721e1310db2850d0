import { noticeDryDevice } from './notice-dry-device.ts'
import type { MixLine } from './open-mix-line.ts'

/** A mix on one device. */
export interface DevicePlayer {
  readonly context: AudioContext
  readonly line: MixLine
  /** 0: nothing of it is heard. */
  readonly volume: AudioParam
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
/** Milliseconds. Players take over from each other so much later: a machine that stands still for less doesn't disturb it. */
const HAND_OVER = 200
/** Seconds. Nobody hears a click. */
const FADE = 0.001

const sleep = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Until the first sound of it has reached the ear, or would have. */
async function untilHeard({ context, line }: DevicePlayer): Promise<void> {
  for (let look = 0; look < MOST_LOOKS && line.heardAt() === undefined; ++look) await sleep(LOOK_MS)
  await sleep(context.outputLatency * 1000)
}

/** The one falls silent as the other is heard, by the clock of whoever listens: their ways to the ear take differently long. */
async function handOver(from: DevicePlayer, to: DevicePlayer): Promise<void> {
  const moment = performance.now() + HAND_OVER
  for (const [{ context, volume }, level] of [
    [from, 0],
    [to, 1],
  ] as const) {
    const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
    const time = contextTime + (moment - performanceTime) / 1000
    // A device that stands still doesn't tell the time.
    volume.setTargetAtTime(level, Math.min(Math.max(0, time), context.currentTime + HAND_OVER / 1000), FADE)
  }
  await sleep(HAND_OVER + LOOK_MS)
}

/**
 * Opens a device that gets a larger store when it runs dry now and then: it is opened once more, and the old player goes on
 * until the new one can take over. `inTurn` lets that happen while nobody else is at work on the outputs.
 */
export async function openSteadyOutput<Player extends DevicePlayer>(
  open: (store: DeviceStore, volume: number) => Promise<Player>,
  inTurn: (step: () => Promise<void>) => Promise<void>,
) {
  let isOpen = true
  let isChanging = false
  let lastStandstill = -Infinity
  let lastChange = 0

  async function start(size: number, volume: number) {
    const player = await open(STORES[size] ?? 'interactive', volume)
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
  let current = await start(0, 1)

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
    const next = await start(size, 0)
    await untilHeard(next.player)
    await handOver(current.player, next.player)
    // Its device may have been given up meanwhile.
    if (!isOpen) return next.end()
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
