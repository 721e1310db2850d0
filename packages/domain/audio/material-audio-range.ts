import type { Material } from '#contracts/project/project-document.ts'

/** What of a file its material plays, in seconds. A trim that leaves nothing counts as none. */
export function materialAudioRange(
  { settings }: Pick<Material, 'settings'>,
  duration: number,
): { readonly start: number; readonly end: number } {
  const length = duration > 0 && Number.isFinite(duration) ? duration : Infinity
  const start = Math.max(0, Number(settings['trimStart'] ?? 0) || 0)
  const trimEnd = settings['trimEnd']
  const end = typeof trimEnd === 'number' && Number.isFinite(trimEnd) ? Math.min(trimEnd, length) : length
  return start < end ? { start, end } : { start: 0, end: length }
}
