import { readFile, readdir } from 'node:fs/promises'
import { join } from 'node:path'

const SENSORS = '/sys/class/hwmon'
/** Drivers whose sensors sit on the processor; disks and network cards have some, too. */
const PROCESSORS = new Set(['coretemp', 'k10temp', 'zenpower', 'cpu_thermal', 'soc_thermal'])

/** The highest temperature of the processor in degrees Celsius; null where there is no such sensor. */
export async function readChipTemperature(folder = SENSORS): Promise<number | null> {
  const text = (...path: string[]) => readFile(join(folder, ...path), 'utf8').catch(() => '')
  const list = (...path: string[]) => readdir(join(folder, ...path)).catch(() => [])
  const values: number[] = []
  for (const chip of await list()) {
    if (!PROCESSORS.has((await text(chip, 'name')).trim())) continue
    const inputs = (await list(chip)).filter((name) => /^temp\d+_input$/.test(name))
    values.push(...(await Promise.all(inputs.map(async (name) => Number(await text(chip, name)) / 1000))))
  }
  return values.length > 0 ? Math.max(...values) : null
}
