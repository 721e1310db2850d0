/** Seconds as whole minutes and seconds. Minutes go on counting after an hour. */
export function clockText(seconds: number | null | undefined): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds ?? 0)) : 0
  return [Math.floor(whole / 60), whole % 60].map((part) => String(part).padStart(2, '0')).join(':')
}

/** The same to the millisecond. */
export function preciseClockText(seconds: number): string {
  const milliseconds = Math.max(0, Math.round(seconds * 1000))
  return `${clockText(milliseconds / 1000)}.${String(milliseconds % 1000).padStart(3, '0')}`
}
