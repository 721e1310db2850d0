/** Tells whether an element is in sight. Asking the element itself would make the page lay itself out each time. */
export function watchSight(element: Element | null, onChange: (isSeen: boolean) => unknown = () => {}) {
  let isSeen = false
  const observer = new IntersectionObserver((changes) => {
    isSeen = changes.at(-1)?.isIntersecting === true
    onChange(isSeen)
  })
  if (element) observer.observe(element)
  return { isSeen: (): boolean => isSeen, dispose: () => observer.disconnect() }
}
