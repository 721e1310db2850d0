import { isAdditionalDirection } from '#contracts/output/directions.ts'
import { outputPage } from '#contracts/project/normalize-catalog.ts'
import type { Catalog, ProjectDocument } from '#contracts/project/project-document.ts'
import { isCustomCatalogPageName } from '../../localization/custom-catalog-page-name.ts'
import { element } from '../toolkit/element.ts'
import { offerChoices, settingNote, settingRow } from '../toolkit/setting-row.ts'
import type { EditedOutput, OutputSettingsBlock } from './output-settings-block.ts'
import type { OutputCommandPort } from './output-settings-profile.ts'

export interface OutputPageBlock extends OutputSettingsBlock {
  /** Reads the pages of the open project anew. */
  readonly refresh: () => Promise<void>
}

const LOADING = [{ value: '', text: 'Загрузка страниц…' }]
const NO_PAGE = { value: '', text: 'Не привязана' }
const LONGEST_NAME = 128

/** The page of materials that a further output works with. */
export function createOutputPageBlock(
  document: Document,
  output: OutputCommandPort,
  report: (error: unknown) => void,
): OutputPageBlock {
  const select = element(document, 'select', { 'data-output-setting': 'pageId' })
  const name = element(document, 'input', {
    type: 'text',
    maxlength: LONGEST_NAME,
    placeholder: 'Название новой страницы',
    'data-output-setting': 'pageName',
  })
  const create = element(document, 'button', { type: 'button' }, 'Создать и привязать страницу')
  const status = settingNote(document)
  const root = element(
    document,
    'div',
    { class: 'output-page-settings' },
    settingRow(
      document,
      'Страница материалов',
      select,
      settingNote(document, 'Выберите любую страницу. Номер страницы не связан с номером выхода.'),
      status,
    ),
    settingRow(document, 'Новая страница', name, create),
  )
  const controls = [select, name, create]
  let edited: EditedOutput | undefined
  let reads = 0
  let isChanging = false

  const outputId = () => (edited && isAdditionalDirection(edited.directionId) ? edited.directionId : undefined)

  async function refresh(): Promise<void> {
    const own = (reads += 1)
    const id = outputId()
    if (!id) return
    select.disabled = true
    offerChoices(select, LOADING, '')
    const isCurrent = () => own === reads && id === outputId()
    let catalog: Catalog | undefined
    try {
      catalog = await output.command<Catalog | undefined>({ type: 'workspace-pages', outputId: id })
    } finally {
      if (isCurrent()) select.disabled = isChanging
    }
    if (!isCurrent()) return
    const pages = catalog?.pages ?? []
    const bound = catalog && outputPage({ workspace: { catalog } } as ProjectDocument, id)
    const choices = pages.map((page) => ({ value: page.id, text: page.name, isOwnName: isCustomCatalogPageName(page) }))
    offerChoices(select, [NO_PAGE, ...choices], bound?.id ?? '')
    status.replaceChildren(
      ...(bound
        ? ['Привязана: ', element(document, 'span', { translate: isCustomCatalogPageName(bound) ? 'no' : null }, bound.name)]
        : ['Выберите страницу или создайте новую.']),
    )
  }

  async function change(request: { readonly type: string; readonly [field: string]: unknown }): Promise<void> {
    const id = outputId()
    if (!id || isChanging) return
    isChanging = true
    for (const control of controls) control.disabled = true
    try {
      await output.command({ ...request, outputId: id })
      if (request.type === 'workspace-create') name.value = ''
    } catch (error) {
      report(error)
    }
    isChanging = false
    for (const control of controls) control.disabled = false
    await refresh().catch(report)
  }

  select.addEventListener('change', () => void change({ type: 'workspace-bind', pageId: select.value || null }))
  create.addEventListener('click', () => void change({ type: 'workspace-create', name: name.value.trim() }))

  return {
    root,
    show(output) {
      edited = output
      root.hidden = !isAdditionalDirection(output.directionId) || output.sourceMode === 'main'
    },
    refresh,
  }
}
