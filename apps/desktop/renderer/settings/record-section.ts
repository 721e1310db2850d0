import type { RecordSettingsChange } from '#adapters/record/record-settings-store.ts'
import { recordedFiles, type RecordConfiguration, type RecordEvent } from '#contracts/record/record-output-snapshot.ts'
import { normalizeRecordProfile } from '#contracts/record/record-profile.ts'
import type { RecordRecoveryController } from '../record/record-recovery-controller.ts'
import { element } from '../toolkit/element.ts'
import { invalidFieldMessage } from '../toolkit/invalid-field-message.ts'
import { settingRow } from '../toolkit/setting-row.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { createOutputActions } from './output-actions.ts'
import { createProfileFields, PICTURE_FIELDS, type ProfileField } from './profile-fields.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'

export interface RecordSettingsPort {
  readonly settings: {
    readonly supportsHevc: boolean
    read<Answer = RecordConfiguration>(): Promise<Answer>
    save<Answer = RecordConfiguration>(change: RecordSettingsChange): Promise<Answer>
    pickDirectory<Answer = string | null>(): Promise<Answer>
  }
  readonly command: (command: { readonly type: string }) => Promise<unknown>
  readonly events: { subscribe(listener: (event: RecordEvent) => void): () => void }
  /** Offers recordings that were broken off. */
  readonly recovery: Pick<RecordRecoveryController, 'open'>
}

export interface RecordSectionOptions {
  readonly document: Document
  readonly place: SectionPlace
  readonly record: RecordSettingsPort
}

const FIELDS: readonly ProfileField[] = [
  ...PICTURE_FIELDS,
  { name: 'videoBitrateKbps', label: 'Видео, Кбит/с', range: { min: 500, max: 200_000, step: 'any' } },
  { name: 'audioBitrateKbps', label: 'Звук, Кбит/с', range: { min: 64, max: 512, step: 'any' } },
  {
    name: 'container',
    label: 'Формат файла',
    words: [
      ['mkv', 'MKV'],
      ['mp4', 'MP4'],
    ],
  },
]
const CODEC: ProfileField = {
  name: 'videoCodec',
  label: 'Кодек видео',
  words: [
    ['h264', 'H.264'],
    ['hevc', 'HEVC (H.265)'],
  ],
}

const STOPPED = 'Запись остановлена'
const ENDED = ['idle', 'completed', 'failed']

/** What the operator reads about a recording; nothing where the last sentence still holds. */
function statusText(event: RecordEvent): { readonly text: string; readonly isTrouble?: boolean } | undefined {
  const { state, lastError, lastResult } = event.snapshot
  if (event.type === 'record.segment.failed.v1')
    return { text: `Предыдущая часть записи не завершена: ${userFacingError(lastError)}`, isTrouble: true }
  if (event.type === 'record.segmented.v1' && event.finalizing)
    return { text: 'Запись продолжается. Предыдущая часть подготавливается.' }
  if (state === 'failed' && lastError) return { text: `Ошибка записи: ${userFacingError(lastError)}`, isTrouble: true }
  if (state === 'completed' && lastResult?.path) return { text: `Запись сохранена: ${recordedFiles(lastResult).join(', ')}` }
  if (state === 'recording') return { text: 'Идёт локальная запись' }
  return state === 'idle' || state === 'completed' ? { text: STOPPED } : undefined
}

/** How the program is recorded, and into which folder. */
export function createRecordSection({ document, place, record }: RecordSectionOptions) {
  const { settings, recovery } = record
  const actions = createOutputActions(document, {
    name: 'record',
    start: 'Запись',
    stop: 'Остановить запись',
    stopped: STOPPED,
    sign: 'rec',
  })
  const fields = settings.supportsHevc ? [...FIELDS, CODEC] : FIELDS
  const profile = createProfileFields(document, 'data-record-profile', fields)
  const folder = element(document, 'input', { type: 'text', id: 'recordDirectoryV2', readonly: true })
  const pick = element(document, 'button', { type: 'button', 'data-record-directory-pick': true }, 'Выбрать…')
  const recover = element(document, 'button', { type: 'button', 'data-record-recovery-open': true }, 'Восстановить запись')

  let hasSettings = false
  let isRecording = false
  let isSaving = false
  let reads = 0

  function paint(): void {
    const isLocked = isSaving || !hasSettings
    for (const control of [...profile.controls, pick, actions.save]) control.disabled = isLocked
    actions.toggle.disabled = isSaving || (!hasSettings && !isRecording)
    actions.paint(isRecording)
  }

  function show({ directory, profile: stored }: RecordConfiguration): void {
    hasSettings = true
    profile.show({ ...stored, videoCodec: stored.videoCodec ?? 'h264' })
    folder.value = directory
    folder.title = directory
  }

  async function refresh(): Promise<void> {
    if (place.isDisposed() || actions.isUnsaved() || isSaving) return
    const own = (reads += 1)
    const isLate = () => place.isDisposed() || own !== reads
    try {
      const { directory, profile: stored } = await settings.read()
      if (!isLate() && !actions.isUnsaved()) show({ directory, profile: normalizeRecordProfile(stored) })
    } catch (error) {
      if (!isLate()) actions.fail(error)
    }
    if (!place.isDisposed()) paint()
  }

  /** Marks what can't be taken as it stands, leads to the first such field and answers what is wrong with it. */
  function findTrouble(): string | undefined {
    for (const control of profile.controls) control.setAttribute('aria-invalid', String(!control.validity.valid))
    const wrong = profile.controls.find((control) => !control.validity.valid)
    wrong?.focus()
    if (wrong instanceof HTMLInputElement) return invalidFieldMessage(wrong)
    return wrong || folder.value.trim() === '' ? 'Проверьте параметры записи.' : undefined
  }

  /** A recording begins with what the operator sees here, so that it is stored first. */
  async function save({ andStart }: { readonly andStart: boolean }): Promise<void> {
    if (!hasSettings || isSaving) return
    const trouble = findTrouble()
    if (trouble !== undefined) return actions.warn(trouble)
    reads += 1
    isSaving = true
    paint()
    actions.tell(andStart ? 'Запуск записи…' : 'Сохраняю…')
    try {
      const stored = await settings.save({ directory: folder.value, profile: normalizeRecordProfile(profile.read()) })
      actions.setUnsaved(false)
      if (place.isDisposed()) return
      show(stored)
      if (andStart) await record.command({ type: 'record.start.v1' })
      else actions.tell(isRecording ? 'Сохранено. Применится к следующей записи.' : 'Настройки сохранены')
    } catch (error) {
      if (!place.isDisposed()) actions.fail(error)
    } finally {
      isSaving = false
      if (!place.isDisposed()) paint()
    }
  }

  async function stop(): Promise<void> {
    try {
      await record.command({ type: 'record.stop.v1' })
    } catch (error) {
      if (!place.isDisposed()) actions.fail(error)
    }
  }

  function toggle(): void {
    if (isSaving) return
    if (!isRecording) return void save({ andStart: true })
    actions.tell('Завершение записи…')
    void stop()
  }

  async function pickFolder(): Promise<void> {
    try {
      const path = await settings.pickDirectory()
      if (!path || place.isDisposed()) return
      folder.value = path
      folder.title = path
      actions.setUnsaved(true)
    } catch (error) {
      if (!place.isDisposed()) actions.fail(error)
    }
  }

  const unsubscribe = record.events.subscribe((event) => {
    const { state } = event.snapshot
    if (state === 'recording') isRecording = true
    else if (ENDED.includes(state)) isRecording = false
    paint()
    const status = statusText(event)
    if (status?.isTrouble) actions.warn(status.text)
    else if (status) actions.tell(status.text)
  })
  paint()

  const section: SettingsSection = {
    page: [
      element(
        document,
        'div',
        { class: 'settings-group' },
        element(document, 'h3', {}, 'Качество записи'),
        ...profile.rows,
        settingRow(document, 'Папка сохранения', folder, element(document, 'div', { class: 'button-line' }, pick, recover)),
      ),
      actions.root,
    ],
    clicks: {
      'data-record-recovery-open': () => void recovery.open(),
      'data-record-save': () => void save({ andStart: false }),
      'data-record-directory-pick': () => void pickFolder(),
      'data-record-start': toggle,
    },
    changes: {
      'data-record-profile'(control) {
        control.removeAttribute('aria-invalid')
        actions.setUnsaved(true)
      },
    },
    activate: () => void refresh(),
    dispose: unsubscribe,
  }
  return { section, stop }
}
