/**
 * Runs a task at once when asked, then not before a pause is over: whatever is asked for meanwhile comes down to one run
 * at its end.
 */
export function createPacedTask(task: () => void, pauseMs: number) {
  let pause: ReturnType<typeof setTimeout> | undefined
  let isDue = false

  function run(): void {
    clearTimeout(pause)
    isDue = false
    pause = setTimeout(() => {
      pause = undefined
      if (isDue) run()
    }, pauseMs)
    task()
  }

  function forget(): void {
    isDue = false
  }

  return Object.freeze({
    ask(): void {
      isDue = true
      if (pause === undefined) run()
    },
    /** Does not let wait what is due. */
    hurry(): void {
      if (isDue) run()
    },
    /** What is due has been done in another way. */
    forget,
    dispose(): void {
      clearTimeout(pause)
      forget()
    },
  })
}
