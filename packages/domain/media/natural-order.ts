const { compare } = new Intl.Collator(['ru', 'en'], { numeric: true, sensitivity: 'base' })

/** Names as people sort them: 2 before 10, whatever their case and accents. */
export const naturalOrder = compare
