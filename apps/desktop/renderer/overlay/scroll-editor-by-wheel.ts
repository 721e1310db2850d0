const LINE = 18

/** In the editor the wheel scrolls and never changes a value: a slider under the pointer must not move what is on air. */
export function scrollEditorByWheel(event: WheelEvent): void {
  const { target, currentTarget, deltaX, deltaY, deltaMode, ctrlKey, metaKey, defaultPrevented } = event
  if (!(target instanceof Element) || !(currentTarget instanceof Element)) return
  const isSideways = Math.abs(deltaX) > Math.abs(deltaY)
  if (defaultPrevented || ctrlKey || metaKey || (isSideways && target.closest('.overlay-tabs'))) return
  const column = target.closest('.overlay-stage-column') ?? currentTarget.querySelector('.overlay-control-column')
  if (!column) return
  event.preventDefault()
  const unit = [1, LINE, column.clientHeight][deltaMode] ?? 1
  column.scrollTop += (isSideways ? deltaX : deltaY) * unit
}
