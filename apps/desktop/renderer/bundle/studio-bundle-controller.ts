import type { StudioBundle, StudioPartName } from '#contracts/bundle/studio-bundle.ts'
import { missingFilesText } from '#domain/project/missing-files-text.ts'
import { keepFocusInside } from '../toolkit/dialog-focus.ts'
import { element } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { createStudioParts, type StudioPartsOptions, type TakenOver } from './apply-studio-parts.ts'
import { createStudioBundleDialog } from './studio-bundle-dialog.ts'

export interface StudioBundleControllerOptions extends StudioPartsOptions {
  readonly document: Document
  readonly bundles: StudioPartsOptions['bundles'] & {
    /** Both answer null when the operator chose no file. */
    open(): Promise<StudioBundle | null>
    save(request: { readonly parts: readonly StudioPartName[]; readonly portable: boolean }): Promise<unknown>
  }
  readonly isMusicPlaying: () => boolean
  /** Brings edits that still wait in the page's panes to the main process, and says in words what could not be brought. */
  readonly flush: () => Promise<readonly string[]>
}

const CHOOSE = 'Выберите части, которые нужно открыть. Остальные части Студии сохранятся.'

function tellTakenOver(takenOver: TakenOver): string {
  const { missingDevices, missingOverlays, missingFiles, hasLiveOutputs, hasKeptInputs } = takenOver
  return [
    'Выбранные части набора открыты.',
    ...(hasLiveOutputs ? ['Включённые выходы остались на своих экранах.'] : []),
    ...(hasKeptInputs ? ['Включённые микрофоны и аудиовходы остались прежними.'] : []),
    ...(missingDevices.length > 0 ? [`Не подключены устройства: ${missingDevices.join(', ')}.`] : []),
    ...(missingFiles.length > 0 ? [missingFilesText(missingFiles)] : []),
    ...(missingOverlays.length > 0 ? [`Недоступны файлы оверлеев: ${missingOverlays.join(', ')}.`] : []),
  ].join('\n')
}

/** Lets the operator save parts of the studio into a set, and take parts of a set over, from a dialog in the project's toolbar. */
export function createStudioBundleController(options: StudioBundleControllerOptions) {
  const { document, bundles, flush, listLiveOutputs, isMusicPlaying } = options
  const studio = createStudioParts(options)
  let shown: HTMLDialogElement | undefined

  function show(): void {
    if (shown) return
    const view = createStudioBundleDialog(document)
    const { dialog, parts, sections } = view
    let loaded: StudioBundle | undefined
    let isOnAir = false
    let busy = false

    /** The stages of an opened project are empty, and other playlists play nothing yet: the operator has to know beforehand. */
    function warn(): void {
      const coming = loaded ? parts.chosen() : []
      view.warnOfBlack(isOnAir && coming.includes('materials'))
      view.warnOfSilence(coming.includes('player') && isMusicPlaying())
    }

    function tellEnd(text: string, isGood: boolean): void {
      view.tell(text)
      if (!dialog.isConnected) createTroubleNotice({ document, title: 'Наборы Студии', isGood }).show(...text.split('\n'))
    }

    async function run(task: () => Promise<string>): Promise<void> {
      busy = true
      view.setBusy(true)
      try {
        tellEnd(await task(), true)
      } catch (error) {
        tellEnd(userFacingError(error), false)
      }
      busy = false
      view.setBusy(false)
      warn()
    }

    async function save(): Promise<string> {
      view.tell('Набор сохраняется…')
      const chosen = parts.chosen()
      const refused = await flush()
      await studio.store(chosen)
      // A pack takes minutes, and the desk can't be reached behind the dialog. Once that is closed, a notice says how it ended.
      busy = false
      for (const closer of view.closers) closer.disabled = false
      const written = await bundles.save({ parts: chosen, portable: view.isPortable() })
      return written ? ['Набор сохранён.', ...refused].join(' ') : 'Сохранение отменено.'
    }

    async function open(): Promise<string> {
      view.tell('Набор открывается…')
      const bundle = await bundles.open()
      if (!bundle) return ''
      isOnAir = (await listLiveOutputs()).length > 0
      loaded = bundle
      parts.offer((name) => Boolean(bundle.parts[name]))
      view.setLoaded(true)
      return CHOOSE
    }

    async function apply({ parts: from, displayNames }: StudioBundle): Promise<string> {
      const chosen = Object.fromEntries(parts.chosen().map((name) => [name, from[name]]))
      const takenOver = await studio.apply(chosen, sections.chosen(), displayNames)
      if (!takenOver) return CHOOSE
      loaded = undefined
      parts.offer(() => true)
      view.setLoaded(false)
      return tellTakenOver(takenOver)
    }

    view.save.addEventListener('click', () => void run(save))
    view.open.addEventListener('click', () => {
      const from = loaded
      void run(from ? () => apply(from) : open)
    })
    parts.list.addEventListener('change', warn)
    for (const closer of view.closers) closer.addEventListener('click', () => dialog.close())
    dialog.addEventListener('cancel', (event) => {
      if (busy) event.preventDefault()
    })
    dialog.addEventListener('close', () => {
      // A second Escape closes a dialog whatever it says, but the operator has yet to read how it ends.
      if (busy && dialog.isConnected) return dialog.showModal()
      dialog.remove()
      shown = undefined
    })
    keepFocusInside(dialog)
    document.body.append(dialog)
    dialog.showModal()
    shown = dialog
  }

  const title = 'Сохранить или открыть наборы'
  const button = element(document, 'button', {
    type: 'button',
    class: 'icon-button',
    title,
    'aria-label': title,
    'data-sign': 'sets',
  })
  button.addEventListener('click', show)
  pageElement(document, '.project-toolbar').append(button)

  return Object.freeze({
    apply: studio.apply,
    dispose(): void {
      button.remove()
      shown?.close()
      shown?.remove()
    },
  })
}

export type StudioBundleController = ReturnType<typeof createStudioBundleController>
