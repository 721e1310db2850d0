/** Takes files that are dragged onto an element from outside. Drags within the page are none of its business. */
export function bindFileDrops(target: HTMLElement, receive: (files: readonly File[]) => void): () => void {
  const bindings = new AbortController()
  const { signal } = bindings
  // Every element inside reports its own entering and leaving.
  let depth = 0

  function setDepth(next: number): void {
    depth = Math.max(0, next)
    target.classList.toggle('material-input-dragging', depth > 0)
  }

  function onFiles(type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', act: (event: DragEvent, data: DataTransfer) => void) {
    target.addEventListener(
      type,
      (event) => {
        if (event.dataTransfer?.types.includes('Files')) act(event, event.dataTransfer)
      },
      { signal },
    )
  }

  /** Asked for both on entering and over an element: files may be let go right behind its edge. */
  function accept(event: DragEvent, data: DataTransfer): void {
    event.preventDefault()
    data.dropEffect = 'copy'
  }
  onFiles('dragenter', (event, data) => {
    setDepth(depth + 1)
    accept(event, data)
  })
  onFiles('dragleave', () => setDepth(depth - 1))
  onFiles('dragover', accept)
  onFiles('drop', (event, data) => {
    const files = [...data.files]
    setDepth(0)
    if (files.length === 0) return
    event.preventDefault()
    event.stopPropagation()
    receive(files)
  })

  return () => {
    bindings.abort()
    setDepth(0)
  }
}
