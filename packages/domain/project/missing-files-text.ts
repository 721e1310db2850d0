/** As many as anybody would read in one message; the others are counted. */
export const MOST_NAMES = 12

/** Names the files that are missing, as far as anybody would read them. */
export function missingFilesText(names: readonly string[]): string {
  const named = names.slice(0, MOST_NAMES).join(', ')
  const others = names.length - MOST_NAMES
  return others > 0 ? `Недоступные файлы: ${named} и ещё ${others}.` : `Недоступные файлы: ${named}.`
}
