import { SUPPORT_CATEGORIES, type CommercialSnapshot } from '#contracts/commercial/commercial-command.ts'
import { createSupportDiagnostic } from '#contracts/commercial/support-diagnostic.ts'
import { updatePresentation } from '#contracts/commercial/update-state.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import { element } from '../toolkit/element.ts'
import { settingNote, settingRow } from '../toolkit/setting-row.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'

export interface CommercialPort {
  command<Answer = unknown>(request: { readonly type: string; readonly payload?: object }): Promise<Answer>
  subscribe(listener: (event: { readonly state: CommercialSnapshot }) => void): () => void
}

export interface CommercialSectionsOptions {
  readonly document: Document
  readonly commercial: CommercialPort
  readonly places: Readonly<Record<'updates' | 'support', SectionPlace>>
  /** The journal of this run, oldest first. */
  readonly readJournal: () => readonly unknown[]
}

const PROGRESS_MS = 500
const NOTED: readonly string[] = ['available', 'verified', 'installing']
const LOG_TEXTS = {
  start: 'Необязательно. В журнал входят действия и ошибки программы; пароли, ключи и личные пути скрываются.',
  on: 'Журнал будет приложен только к этому обращению.',
  off: 'Журнал не будет отправлен. Можно отправить обращение без него.',
}

/** What version this is and what the next one brings; and a way to ask for help. Both speak with one service. */
export function createCommercialSections({ document, commercial, places, readJournal }: CommercialSectionsOptions) {
  const button = (text: string, attributes: object) => element(document, 'button', { type: 'button', ...attributes }, text)
  const status = (mark: string) => element(document, 'output', { role: 'status', class: 'section-status', [mark]: true })
  const failure = (error: unknown) => `Ошибка: ${userFacingError(error)}`
  let last: CommercialSnapshot | undefined

  /* ------------------------------------------------------------ about and updates */

  const version = element(document, 'p', { 'data-app-version': true }, 'Версия программы: —')
  const details = element(document, 'p', { 'data-update-details': true }, 'Обновления ещё не проверялись.')
  const notes = element(document, 'ul', { 'data-update-notes': true, class: 'update-notes', hidden: true })
  const check = button('Проверить обновления', { 'data-update-check': true })
  const install = button('Скачать обновление', {
    'data-update-install': true,
    'data-update-command': '',
    class: 'main-button',
    hidden: true,
  })
  const updateStatus = status('data-update-status')

  /* ------------------------------------------------------------ support */

  const category = element(
    document,
    'select',
    { 'data-support-category': true },
    ...['application', 'install', 'equipment', 'billing', 'access'].map((value) => {
      const [, label = ''] = SUPPORT_CATEGORIES.find(([own]) => own === value) ?? []
      return element(document, 'option', { value }, label)
    }),
  )
  const subject = element(document, 'input', { type: 'text', maxlength: 160, 'data-support-subject': true })
  const message = element(document, 'textarea', { rows: 7, maxlength: 5000, 'data-support-message': true })
  const attach = element(document, 'input', { type: 'checkbox', role: 'switch', 'data-support-log-attach': true })
  const hint = settingNote(document, LOG_TEXTS.start)
  hint.dataset['supportLogHint'] = ''
  const preview = element(document, 'pre', { 'data-support-log-preview': true, tabindex: 0, hidden: true })
  const account = button('Открыть личный кабинет', { 'data-support-account': true })
  const send = button('Отправить', { 'data-support-send': true, class: 'main-button' })
  const supportStatus = status('data-support-status')

  /* ------------------------------------------------------------ what the service says */

  function render(snapshot: CommercialSnapshot | undefined = last): void {
    if (!snapshot) return
    last = snapshot
    const { appVersion, busy, update } = snapshot
    const { text, action, label, check: canCheck } = updatePresentation(update)
    const isBusy = busy !== null
    version.textContent = `Версия программы: ${appVersion || 'не определена'}`
    details.textContent = text
    const { releaseNotes = [], state } = update
    notes.replaceChildren(...releaseNotes.map((note) => element(document, 'li', { translate: 'no' }, note)))
    notes.hidden = releaseNotes.length === 0 || !NOTED.includes(state)
    check.disabled = isBusy || !canCheck
    install.hidden = action === null
    install.textContent = label
    install.dataset['updateCommand'] = action ?? ''
    install.disabled = account.disabled = send.disabled = isBusy
  }

  async function refresh(): Promise<void> {
    try {
      render(await commercial.command<CommercialSnapshot>({ type: 'commercial.snapshot.v1' }))
    } catch {
      // What is shown stays.
    }
  }

  /** A step whose outcome the details tell, and whose failure this line. */
  async function step(type: string, text: string): Promise<void> {
    updateStatus.value = text
    try {
      await commercial.command({ type })
      await refresh()
      updateStatus.value = ''
    } catch (error) {
      updateStatus.value = failure(error)
    }
  }

  async function openAccount(): Promise<void> {
    supportStatus.value = 'Открываем личный кабинет…'
    try {
      await commercial.command({ type: 'support.account.open.v1' })
      supportStatus.value = 'Личный кабинет открыт в браузере.'
    } catch (error) {
      supportStatus.value = failure(error)
    }
  }

  function hidePreview(): void {
    preview.hidden = true
    preview.textContent = ''
  }

  async function sendTicket(): Promise<void> {
    const payload = {
      category: category.value,
      subject: subject.value,
      message: message.value,
      ...(attach.checked && { diagnostic: createSupportDiagnostic(readJournal()) }),
    }
    supportStatus.value = 'Отправляем обращение…'
    try {
      const id = ownField(ownField(await commercial.command({ type: 'support.ticket.create.v1', payload }), 'ticket'), 'id')
      const isNumbered = isFilledText(id) || typeof id === 'number'
      supportStatus.value = `Обращение отправлено${isNumbered ? `. Номер: ${id}` : ''}.`
      // What was written meanwhile is the next one.
      if (subject.value === payload.subject) subject.value = ''
      if (message.value === payload.message) message.value = ''
      attach.checked = false
      hint.textContent = LOG_TEXTS.start
      hidePreview()
    } catch (error) {
      supportStatus.value = failure(error)
    }
  }

  const unsubscribe = commercial.subscribe(({ state }) => render(state))
  // Nobody tells how far a download is.
  const looking = setInterval(() => {
    if (last?.busy === 'update.download' && places.updates.isShown()) void refresh()
  }, PROGRESS_MS)

  const updates: SettingsSection = {
    page: [
      element(document, 'div', { class: 'settings-group' }, version, details, notes),
      element(document, 'div', { class: 'section-actions' }, check, install),
      updateStatus,
    ],
    clicks: {
      'data-update-check': () => void step('update.check.v1', 'Проверяем обновления…'),
      'data-update-install'({ dataset }) {
        if (dataset['updateCommand']) void step(dataset['updateCommand'], '')
      },
    },
    activate: () => void refresh(),
    dispose() {
      clearInterval(looking)
      unsubscribe()
    },
  }

  const support: SettingsSection = {
    page: [
      element(
        document,
        'div',
        { class: 'settings-group' },
        settingRow(document, 'Категория', category),
        settingRow(document, 'Тема', subject),
        settingRow(document, 'Опишите вопрос', message),
        settingNote(
          document,
          'Ответ и история обращения будут доступны в личном кабинете. Отзыв согласия на обработку данных оформляется там отдельной заявкой.',
        ),
        settingRow(document, 'Прикрепить журнал текущего запуска', attach, hint),
      ),
      element(
        document,
        'div',
        { class: 'section-actions' },
        button('Посмотреть журнал перед отправкой', { 'data-support-log-view': true }),
        account,
        send,
      ),
      supportStatus,
      preview,
    ],
    clicks: {
      'data-support-log-view'() {
        if (!preview.hidden) return hidePreview()
        preview.textContent = createSupportDiagnostic(readJournal()).content
        preview.hidden = false
      },
      'data-support-account': () => void openAccount(),
      'data-support-send': () => void sendTicket(),
    },
    changes: {
      'data-support-log-attach': () => (hint.textContent = attach.checked ? LOG_TEXTS.on : LOG_TEXTS.off),
    },
    activate: () => void refresh(),
  }

  return { updates, support }
}
