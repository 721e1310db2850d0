/** What a plain clicker sends, and what a laptop has. */
const STEPS: Readonly<Record<string, 'previous' | 'next'>> = {
  ArrowLeft: 'previous',
  PageUp: 'previous',
  ArrowRight: 'next',
  PageDown: 'next',
}

/** Lets the keys press the step buttons of a transport while it has the focus. Answers what gives it to them. */
export function bindStepKeys(
  group: HTMLElement,
  buttons: readonly (readonly [action: string, button: HTMLButtonElement])[],
  signal: AbortSignal,
): () => void {
  group.addEventListener(
    'keydown',
    (event) => {
      const step = event.ctrlKey || event.altKey || event.metaKey ? undefined : STEPS[event.key]
      if (!step) return
      event.preventDefault()
      // Whoever holds the key means one step.
      if (!event.repeat) buttons.find(([action]) => action === step)?.[1].click()
    },
    { signal },
  )
  return () => {
    group.tabIndex = -1
    group.focus({ preventScroll: true })
  }
}
