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
  // The bar beside the buttons has the focus once a page was chosen on it by mouse: the speaker's clicker goes on from there.
  const around = group.parentElement ?? group
  around.addEventListener(
    'keydown',
    (event) => {
      const { target, key } = event
      // The bar moves by arrow keys itself, and through a film by all keys.
      if (target instanceof HTMLInputElement && !(target.dataset['transportKind'] && key.startsWith('Page'))) return
      // Whoever was given the keys has them for pages: a film that came on air since must not jump.
      if (target === group && around.querySelector('[data-transport-kind=""]')) return
      const step = event.ctrlKey || event.altKey || event.metaKey ? undefined : STEPS[key]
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
