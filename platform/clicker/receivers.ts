import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ClickerDevice } from '#contracts/clicker/clicker-device.ts'

/** Buses of things that people plug in; the rest belongs to the computer. */
const TRANSPORTS = new Map([
  ['0003', 'USB'],
  ['0005', 'Bluetooth'],
])

/** One of the input devices behind a receiver, which often has several. */
export interface ReceiverNode {
  /** As in /dev/input. */
  readonly name: string
  /** Whether letters can be typed on it. */
  readonly writes: boolean
  /** Where it is plugged in: the same for all input devices of one receiver. */
  readonly place: string
  readonly receiver: ClickerDevice
}

/** The system writes down which keys a device has, as a row of hexadecimal words. */
const hasKeys = (keys: string) => /[1-9a-f]/.test(keys)

const KEY_A = 30n
/** The last word holds the lowest keys. */
const hasLetters = (keys: string) => ((BigInt(`0x${keys.split(' ').at(-1)}`) >> KEY_A) & 1n) === 1n

/** All input devices with keys. No right is needed to look at them. */
export function listReceiverNodes(folder = '/sys/class/input'): readonly ReceiverNode[] {
  const read = (name: string, ...path: string[]) => {
    try {
      return readFileSync(join(folder, name, 'device', ...path), 'utf8').trim()
    } catch {
      return ''
    }
  }
  let names: readonly string[] = []
  try {
    names = readdirSync(folder).filter((name) => /^event\d+$/.test(name))
  } catch {
    // A machine without any.
  }
  return names.flatMap((name) => {
    const keys = read(name, 'capabilities', 'key')
    if (!hasKeys(keys)) return []
    const [bus, vendor, product] = ['bustype', 'vendor', 'product'].map((field) => read(name, 'id', field))
    const transport = TRANSPORTS.get(bus ?? '')
    const receiver = {
      id: `${vendor}:${product}`,
      name: read(name, 'name') || 'Приёмник',
      vendorId: Number.parseInt(vendor ?? '', 16) || 0,
      productId: Number.parseInt(product ?? '', 16) || 0,
      transport: transport ?? '',
      builtIn: transport === undefined,
    }
    return [{ name, writes: hasLetters(keys), place: read(name, 'phys').replace(/\/input\d+$/, ''), receiver }]
  })
}
