const unchangeable = new WeakSet<object>()

/**
 * Freezes plain records and lists through and through. Nobody can change them any more, so `deepCopy` hands them on as they
 * are: a playlist of thousands of songs travels with every event of the player.
 */
export function unchangeableValue<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || unchangeable.has(value)) return value
  for (const part of Object.values(value)) unchangeableValue(part)
  unchangeable.add(Object.freeze(value))
  return value
}

/** Asked for every record that is copied: most aren't even frozen. */
export const isUnchangeable = (value: object): boolean => Object.isFrozen(value) && unchangeable.has(value)
