/** The function with which a page asks the browser host for the paths of files, and the place where it lays them. */
export const ASK_FILE_PATHS = '__studioAskFilePaths'
export const ASKED_FILES = '__studioAskedFiles'

interface AskedFiles {
  readonly files: readonly File[]
  readonly answer: (paths: readonly string[]) => void
}

/** Nobody can use a file without its path, and a busy machine or thousands of files take their time. */
const LONGEST_WAIT = 60_000

const paths = new WeakMap<File, string>()
const asked: AskedFiles[] = []

/** Where a dropped file lies, or an empty text for one that lies nowhere. */
export const pathFromFile = (file: File): string => paths.get(file) ?? ''

/**
 * The browser tells the page nothing of where dropped files lie, and its host only after a moment. So each drop is held
 * back until the paths are known, and then happens again for the page's own listeners.
 */
export function watchDroppedFiles(): void {
  Reflect.defineProperty(window, ASKED_FILES, { value: asked })
  window.addEventListener('drop', (event) => void holdBack(event), { capture: true })
  window.addEventListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer) return
    // Nobody wants it here. Without this the browser would show the file in place of the studio.
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  })
}

async function holdBack(event: DragEvent): Promise<void> {
  const files = Array.from(event.dataTransfer?.files ?? [])
  if (!event.isTrusted || files.length === 0) return
  event.preventDefault()
  event.stopImmediatePropagation()
  const { target, clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
  const found = await askPaths(files)
  files.forEach((file, index) => paths.set(file, found[index] ?? ''))

  // What was dropped can't be read any more: the second drop brings the same files in a parcel of its own.
  const dataTransfer = new DataTransfer()
  for (const file of files) dataTransfer.items.add(file)
  Object.defineProperty(dataTransfer, 'files', { value: files })
  const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey }
  target?.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, composed: true, dataTransfer, ...place }))
}

function askPaths(files: readonly File[]): Promise<readonly string[]> {
  const ask: unknown = Reflect.get(window, ASK_FILE_PATHS)
  if (typeof ask !== 'function') return Promise.resolve([])
  return new Promise((resolve) => {
    const question = { files, answer: resolve }
    asked.push(question)
    // A host that doesn't answer must not swallow the drop.
    setTimeout(resolve, LONGEST_WAIT, [])
    Reflect.apply(ask, undefined, [''])
  })
}
