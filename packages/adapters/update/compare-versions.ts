const isNumber = (text: string) => /^\d+$/.test(text)

function compareIdentifiers(a: string, b: string): number {
  if (a === b) return 0
  if (isNumber(a) && isNumber(b)) {
    // Longer than any number of the language.
    const difference = BigInt(a) - BigInt(b)
    return difference === 0n ? 0 : difference > 0n ? 1 : -1
  }
  if (isNumber(a) !== isNumber(b)) return isNumber(a) ? -1 : 1
  return a > b ? 1 : -1
}

function compareParts(a: string, b: string): number {
  const [mine, others] = [a.split('.'), b.split('.')]
  for (const [index, part] of mine.entries()) {
    const other = others[index]
    const order = other === undefined ? 1 : compareIdentifiers(part, other)
    if (order !== 0) return order
  }
  return mine.length < others.length ? -1 : 0
}

function readVersion(version: string): readonly [release: string, prerelease: string | undefined] {
  const [text = ''] = version.split('+')
  const at = text.indexOf('-')
  return at < 0 ? [text, undefined] : [text.slice(0, at), text.slice(at + 1)]
}

/** 1 when the first is newer, -1 when the second is. A version to try comes before the one that it leads to. */
export function compareVersions(a: string, b: string): number {
  const [[release, prerelease], [otherRelease, otherPrerelease]] = [readVersion(a), readVersion(b)]
  const order = compareParts(release, otherRelease)
  if (order !== 0 || prerelease === otherPrerelease) return order
  if (prerelease === undefined) return 1
  return otherPrerelease === undefined ? -1 : compareParts(prerelease, otherPrerelease)
}
