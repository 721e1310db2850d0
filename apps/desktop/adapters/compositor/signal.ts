/** Something that happens once and is waited for. */
export function createSignal() {
  let isGiven = false
  let resolve = () => {}
  const given = new Promise<void>((done) => (resolve = done))
  return {
    given,
    isGiven: () => isGiven,
    give() {
      isGiven = true
      resolve()
    },
  }
}
