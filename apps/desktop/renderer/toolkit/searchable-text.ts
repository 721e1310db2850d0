/**
 * A text as it is looked for: without capitals and accents. Files from a Mac write "ü" as two characters, and Turkish has an i
 * with and one without a dot, also among its capitals. The Russian "й" is no "и" with an accent, nor is the Belarusian "ў" an "у".
 */
export const searchableText = (text: string): string =>
  text
    .normalize('NFD')
    .toLowerCase()
    .replace(/(?<![иу])\p{M}/gu, '')
    .replaceAll('ı', 'i')
    .normalize()
