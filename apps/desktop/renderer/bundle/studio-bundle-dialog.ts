import type { StudioPartName } from '#contracts/bundle/studio-bundle.ts'
import { element, type ElementAttributes } from '../toolkit/element.ts'
import type { SettingsSection } from './apply-studio-parts.ts'

const PARTS = {
  materials: 'Материалы и страницы',
  player: 'Плеер',
  sampler: 'Сэмплер',
  overlays: 'Оверлеи',
  settings: 'Настройки студии',
} satisfies Record<StudioPartName, string>

const SECTIONS = {
  audio: 'Звук и матрица',
  midi: 'МИДИ',
  output: 'Настройки экрана',
  audioInputs: 'Входы пульта',
  externalAudio: 'Микрофон и приложения',
  physicalOutputs: 'Физические видеовыходы',
  broadcast: 'Трансляции — параметры без ключей',
  recording: 'Запись',
} satisfies Record<SettingsSection, string>

const OPEN = 'Открыть…'

/** Labelled boxes of a list, by the name of what each stands for. */
function createChoice<Name extends string>(
  document: Document,
  labels: Readonly<Record<Name, string>>,
  attributes: ElementAttributes,
) {
  const boxes = new Map<Name, HTMLInputElement>()
  const rows = (Object.keys(labels) as Name[]).map((name) => {
    const id = `bundle-${name}`
    const box = element(document, 'input', { type: 'checkbox', id, ...attributes })
    boxes.set(name, box)
    return element(document, 'li', {}, element(document, 'label', { for: id }, labels[name]), box)
  })
  return {
    list: element(document, 'ul', { class: 'lined-list' }, ...rows),
    chosen: () => [...boxes].flatMap(([name, box]) => (box.checked ? [name] : [])),
    /** Only these can be chosen, and all of them are. */
    offer(isThere: (name: Name) => boolean): void {
      for (const [name, box] of boxes) {
        box.checked = isThere(name)
        box.disabled = !box.checked
      }
    },
  }
}

/** The dialog of the studio's sets, not shown yet. What its buttons do is the caller's. */
export function createStudioBundleDialog(document: Document) {
  const button = (label: string, attributes: ElementAttributes = {}) =>
    element(document, 'button', { type: 'button', ...attributes }, label)

  const parts = createChoice(document, PARTS, { role: 'switch', checked: true })
  const sections = createChoice(document, SECTIONS, { checked: true })
  const portable = createChoice(
    document,
    { portable: 'Скопировать используемые файлы в переносной комплект' },
    { role: 'switch' },
  )
  const status = element(document, 'p', { role: 'status' })
  const warning = (text: string) => element(document, 'p', { role: 'alert', class: 'is-warning', hidden: true }, text)
  const black = warning('Идёт эфир или запись. «Материалы и страницы» заменят проект, и картинка сменится чёрным экраном.')
  const silence = warning('Играет музыка. «Плеер» заменит плейлисты, и она остановится.')
  const cross = button('×', { class: 'app-confirm-close icon-button', 'aria-label': 'Закрыть' })
  const open = button(OPEN, { class: 'main-button', autofocus: true })
  const save = button('Сохранить…')
  const close = button('Закрыть')
  const dialog = element(
    document,
    'dialog',
    { class: 'studio-dialog bundle-dialog', 'aria-labelledby': 'studioBundlesTitle' },
    element(
      document,
      'header',
      { class: 'app-confirm-header' },
      element(document, 'h2', { id: 'studioBundlesTitle' }, 'Наборы Студии'),
      cross,
    ),
    element(document, 'p', {}, 'Выберите части для сохранения или откройте ранее сохранённый набор.'),
    parts.list,
    element(document, 'details', {}, element(document, 'summary', {}, 'Разделы настроек при открытии'), sections.list),
    portable.list,
    status,
    black,
    silence,
    element(document, 'div', { class: 'studio-dialog-actions' }, close, save, open),
  )

  return Object.freeze({
    dialog,
    open,
    save,
    closers: [cross, close],
    parts,
    sections,
    isPortable: () => portable.chosen().length > 0,
    /** Each line is a text of its own: names at the end of one must not reach into the next. */
    tell(text: string): void {
      status.replaceChildren(...text.split('\n').flatMap((line, index) => (index > 0 ? [element(document, 'br'), line] : [line])))
    },
    warnOfBlack: (isNear: boolean) => (black.hidden = !isNear),
    warnOfSilence: (isNear: boolean) => (silence.hidden = !isNear),
    setBusy(busy: boolean): void {
      for (const each of [cross, open, save, close]) each.disabled = busy
    },
    /** With a set at hand the first button takes over what is chosen of it. */
    setLoaded: (loaded: boolean) => (open.textContent = loaded ? 'Применить выбранное' : OPEN),
  })
}
