/** Tells work that was begun earlier whether it is still wanted: not after a cancellation, never after the end. */
export function createWorkEpoch() {
  let epoch = 0
  let closed = false

  return Object.freeze({
    current: () => epoch,
    /** Notes the present epoch; the answer tells later whether it has passed. */
    begin() {
      const begun = epoch
      return () => closed || begun !== epoch
    },
    advance: () => void (epoch += 1),
    close: () => void (closed = true),
  })
}

export type WorkEpoch = ReturnType<typeof createWorkEpoch>
