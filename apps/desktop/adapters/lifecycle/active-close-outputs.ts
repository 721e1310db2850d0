interface OutputStates {
  readonly physical: readonly { readonly state: string }[]
  readonly stream?: { readonly state: string; readonly startedAt?: unknown } | undefined
  readonly record?: { readonly state: string } | undefined
}

const PHYSICAL = new Set(['attaching', 'ready', 'presenting', 'detaching'])
const STREAM = new Set(['connecting', 'live', 'reconnecting', 'stopping'])
const RECORD = new Set(['preparing', 'recording', 'finalizing'])

/** What the audience would lose if the studio closed now, in the operator's words. */
export function activeCloseOutputs({ physical, stream, record }: OutputStates): readonly string[] {
  const streaming = stream && (STREAM.has(stream.state) || (stream.state === 'degraded' && Boolean(stream.startedAt)))
  return [
    ...(physical.some(({ state }) => PHYSICAL.has(state)) ? ['Эфир'] : []),
    ...(streaming ? ['Трансляция'] : []),
    ...(record && RECORD.has(record.state) ? ['Запись'] : []),
  ]
}
