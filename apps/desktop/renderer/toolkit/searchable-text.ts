/**
 * A text as it is looked for: without capitals and accents. Files from a Mac write "ü" as two characters, and Turkish has an i
 * with and one without a dot, also among its capitals.
 */
export const searchableText = (text: string): string =>
  text.normalize('NFD').toLowerCase().replace(/\p{M}/gu, '').replaceAll('ı', 'i')
