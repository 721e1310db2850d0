export interface ByteRange {
  readonly start: number
  readonly end: number
}

/** The bytes, both ends inclusive, that a Range header asks of a file. Nothing when the file can't satisfy it. */
export function parseByteRange(header: string, size: number): ByteRange | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? []
  if (first === undefined || last === undefined || first + last === '') return undefined
  const start = first === '' ? size - Math.min(Number(last), size) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  return start < size && start <= end ? { start, end } : undefined
}
