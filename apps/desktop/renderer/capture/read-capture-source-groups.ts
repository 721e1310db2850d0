import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { failureOf, type Failure } from '#contracts/core/coded-error.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'

export const SOURCE_GROUPS = { devices: 'Камеры и HDMI-карты', desktop: 'Экраны и окна' } as const

type Entries = readonly CaptureSourceEntry[]

export interface CaptureSourceGroups {
  readonly devices: Entries
  readonly desktop: Entries
  readonly failures: readonly (Failure & { readonly group: string })[]
}

export interface CaptureSourceReaders {
  readonly devices: () => Promise<{ readonly devices: Entries }>
  readonly desktop: () => Promise<Entries>
  readonly timeoutMs?: number
}

/** Reads both groups at once. One that fails or never answers takes nothing from the other. */
export async function readCaptureSourceGroups({
  devices,
  desktop,
  timeoutMs = 8000,
}: CaptureSourceReaders): Promise<CaptureSourceGroups> {
  const boundary = createOperationBoundary({ timeoutMs })
  const read = <Value>(group: string, call: () => Promise<Value>) =>
    boundary.run(call, { code: 'CAPTURE_CATALOG_TIMEOUT', message: `Не удалось дождаться списка: ${group}.` })
  const [cameras, windows] = await Promise.allSettled([
    read(SOURCE_GROUPS.devices, devices),
    read(SOURCE_GROUPS.desktop, desktop),
  ])
  boundary.dispose()
  const outcomes = [
    [SOURCE_GROUPS.devices, cameras],
    [SOURCE_GROUPS.desktop, windows],
  ] as const
  return {
    devices: cameras.status === 'fulfilled' ? cameras.value.devices : [],
    desktop: windows.status === 'fulfilled' ? windows.value : [],
    failures: outcomes.flatMap(([group, outcome]) =>
      outcome.status === 'rejected' ? [{ group, ...failureOf(outcome.reason, 'CAPTURE_CATALOG_FAILED') }] : [],
    ),
  }
}
