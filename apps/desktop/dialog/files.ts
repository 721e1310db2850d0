import { errorMessage } from '#contracts/core/coded-error.ts'
import type { FileTask, FolderEntry, FolderListing } from '#platform/dialogs/dialog-link.ts'
import { main } from './ask-main.ts'
import { askInPlace } from './ask-in-place.ts'
import { createEntryList } from './entry-list.ts'
import { find } from './find-element.ts'

const extensionOf = (name: string) => /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? ''

const joinPath = (folder: string, name: string) => (folder.endsWith('/') ? folder : `${folder}/`) + name

/** Choosing files and folders, or a place and a name for a new file. */
export function showFiles(task: FileTask): void {
  const { texts, filters } = task
  const saving = task.kind === 'save'
  /** What is shown counts, without anything chosen in it. */
  const givesPlace = saving || (task.folders && !task.files)
  const form = find('files', HTMLFormElement)
  const folderField = find('folder', HTMLInputElement)
  const nameField = find('name', HTMLInputElement)
  const filterField = find('filter', HTMLSelectElement)
  const up = find('up', HTMLButtonElement)
  const newFolder = find('new-folder', HTMLButtonElement)
  const accept = find('accept', HTMLButtonElement)
  const cancel = find('cancel', HTMLButtonElement)
  const problem = find('problem', HTMLElement)
  let listing: FolderListing = { path: task.folder, parent: null, entries: [] }
  let visit = 0
  /** The folder that is being read; gives whether one got there. */
  let arrival: Promise<boolean> | undefined

  const entries = createEntryList({
    element: find('entries', HTMLElement),
    multiple: task.multiple,
    emptyText: texts.empty,
    changed: onSelection,
    opened: (entry) => (entry.folder ? void enter(joinPath(listing.path, entry.name)) : void finish()),
    accepted: () => void finish(),
    left: goUp,
  })

  function say(text: string): void {
    problem.textContent = text
    problem.hidden = text === ''
  }

  /** Runs what may fail and says why it did, as long as anybody wants to know. */
  async function attempt(action: () => Promise<unknown>, isWanted = () => true): Promise<boolean> {
    say('')
    return action().then(isWanted, (error: unknown) => {
      if (isWanted()) say(errorMessage(error))
      return false
    })
  }

  /** @param start The name of the entry that is chosen there first. */
  function enter(path: string, start?: string): Promise<boolean> {
    const ownVisit = ++visit
    // Else somebody was faster and is elsewhere already.
    const isWanted = () => ownVisit === visit
    const own = attempt(async () => {
      const next = await main.list(path)
      if (!isWanted()) return
      listing = next
      folderField.value = next.path
      up.disabled = next.parent === null
      showEntries(start)
    }, isWanted).finally(() => {
      if (arrival === own) arrival = undefined
    })
    arrival = own
    return own
  }

  /** The folder that one comes from is where one goes on. */
  function goUp(): void {
    const { path, parent } = listing
    if (parent !== null) void enter(parent, path.slice(path.lastIndexOf('/') + 1))
  }

  /** A slow share may still be read, or nobody has pressed Enter: no file may land where one was before. */
  async function isArrived(): Promise<boolean> {
    while (arrival) if (!(await arrival)) return false
    const typed = folderField.value.trim()
    return !givesPlace || typed === '' || typed === listing.path || enter(typed)
  }

  function wanted({ name, folder }: FolderEntry): boolean {
    if (folder) return true
    const extensions = filters[filterField.selectedIndex]?.extensions ?? ['*']
    return (
      task.files && (extensions.includes('*') || extensions.some((extension) => extension.toLowerCase() === extensionOf(name)))
    )
  }

  function showEntries(start?: string): void {
    entries.show(listing.entries.filter(wanted), start)
    onSelection()
    for (const place of find('places', HTMLElement).children) {
      place.ariaCurrent = String(place instanceof HTMLElement && place.dataset['path'] === listing.path)
    }
  }

  function onSelection(): void {
    const chosen = entries.selected()
    const [only] = chosen
    if (saving && only && !only.folder) nameField.value = only.name
    // Without a choice a dialog for folders gives the one it shows; one for files gives nothing.
    accept.disabled = chosen.length === 0 && !givesPlace
  }

  /** Adds the ending of the chosen kind of file, before anybody asks whether that name is taken. */
  function completeName(name: string): string {
    const extensions = filters[filterField.selectedIndex]?.extensions ?? []
    const [ending] = extensions
    const complete = ending === undefined || ending === '*' || extensions.some((one) => one.toLowerCase() === extensionOf(name))
    return complete ? name : `${name}.${ending}`
  }

  async function finishSaving(): Promise<unknown> {
    const typed = nameField.value.trim()
    if (typed === '') return nameField.focus()
    const folderChosen = (await main.nameState(listing.path, typed)) === 'folder'
    if (folderChosen) return enter(joinPath(listing.path, typed))
    const name = completeName(typed)
    const state = await main.nameState(listing.path, name)
    if (state === 'unusable' || state === 'folder') throw new Error(texts.badName)
    const replace = {
      title: texts.replaceQuestion,
      detail: `${name}\n${texts.replaceDetail}`,
      accept: texts.replace,
      danger: true,
    }
    if (state === 'file' && (await askInPlace({ ...replace, cancel: texts.cancel })) === undefined) return
    main.finish([joinPath(listing.path, name)])
  }

  async function finishOpening(): Promise<unknown> {
    const selected = entries.selected()
    const chosen = selected.filter(({ folder }) => task.folders || !folder)
    const [only] = selected
    if (only && chosen.length === 0) return enter(joinPath(listing.path, only.name))
    if (chosen.length === 0 && task.files) return
    main.finish(chosen.length === 0 ? [listing.path] : chosen.map(({ name }) => joinPath(listing.path, name)))
  }

  async function finish(): Promise<void> {
    if (await isArrived()) await attempt(saving ? finishSaving : finishOpening)
  }

  async function makeFolder(): Promise<void> {
    const name = await askInPlace({ title: texts.newFolder, name: texts.newFolder, accept: texts.create, cancel: texts.cancel })
    if (name !== undefined) await enter(await main.createFolder(listing.path, name.trim()))
  }

  /** What one does first: name the file, without its ending, or look for one. */
  function focusFirst(): void {
    if (!saving) return find('entries', HTMLElement).focus()
    nameField.focus()
    nameField.setSelectionRange(0, nameField.value.replace(/\.[^.]+$/, '').length)
  }

  function fillTexts(): void {
    const message = find('files-message', HTMLElement)
    message.textContent = task.message
    message.hidden = task.message === ''
    up.title = texts.up
    up.ariaLabel = texts.up
    folderField.ariaLabel = texts.folderPath
    newFolder.textContent = texts.newFolder
    newFolder.hidden = !task.createFolder
    cancel.textContent = texts.cancel
    accept.textContent = saving ? texts.save : texts.open
    find('entries', HTMLElement).ariaLabel = texts.contents
    filterField.ariaLabel = texts.fileType
    filterField.append(...filters.map(({ name }) => new Option(name)))
    filterField.hidden = filters.length < 2
    const nameLabel = find('name-label', HTMLLabelElement)
    nameLabel.hidden = !saving
    nameLabel.firstElementChild?.replaceChildren(texts.fileName)
    nameField.value = task.fileName
    const places = find('places', HTMLElement)
    places.ariaLabel = texts.places
    places.append(
      ...task.places.map(({ name, path, sign }) => {
        const place = document.createElement('button')
        place.type = 'button'
        place.className = 'row'
        Object.assign(place.dataset, { sign, path })
        const label = document.createElement('span')
        label.className = 'one-line'
        label.textContent = name
        place.append(label)
        place.title = path
        place.addEventListener('click', () => void enter(path))
        return place
      }),
    )
  }

  fillTexts()
  up.addEventListener('click', goUp)
  cancel.addEventListener('click', () => main.finish(null))
  newFolder.addEventListener('click', () => void attempt(makeFolder))
  filterField.addEventListener('change', () => showEntries())
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    void finish()
  })
  // Not left to the form: it takes no return key while its button is switched off.
  folderField.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    void enter(folderField.value).then(focusFirst)
  })
  window.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !find('question', HTMLDialogElement).open) main.finish(null)
  })

  form.hidden = false
  void enter(task.folder)
  focusFirst()
}
