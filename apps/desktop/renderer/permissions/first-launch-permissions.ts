import { keepFocusInside } from '../toolkit/dialog-focus.ts'
import { createPermissionDialog, createPermissionRow, permissionNeedsAction, type PermissionKind } from './permission-dialog.ts'
import { requestPermissionWithDeadline } from './request-with-deadline.ts'

export type PermissionStatus = Readonly<Record<PermissionKind, string>> & {
  readonly version: string
  readonly applicationName: string
  readonly automationSettingsOpened?: boolean
}

export interface FirstLaunchPermissionsOptions {
  readonly window: Window
  readonly permissions: {
    status(): Promise<PermissionStatus | null>
    request(kind: PermissionKind): Promise<PermissionStatus | null>
  }
  /** Shows the dialog also when nothing is missing or it was finished before. */
  readonly force?: boolean
}

const LABELS: Readonly<Record<PermissionKind, string>> = {
  screen: 'Захват экрана и окон',
  audio: 'Системный звук',
  accessibility: 'Управление показом PowerPoint',
  automation: 'Автоматизация PowerPoint',
  microphone: 'Микрофон',
  camera: 'Камера',
}
const KINDS = Object.keys(LABELS) as PermissionKind[]
const REQUEST_ORDER: readonly PermissionKind[] = ['microphone', 'camera', 'screen', 'accessibility', 'automation', 'audio']

const checklistKey = (version: string) => `lyr2-permissions-checklist-v2:${version}`
const introKey = (version: string) => `lyr2-permissions-intro:${version}`

/** What the operator reads after he asked for one permission. */
function answerText(kind: PermissionKind, status: PermissionStatus): string {
  if (kind === 'screen' && status.screen !== 'granted')
    return 'Разрешите захват экрана в macOS. После перезапуска можно перепроверить доступ в настройках Студии, в разделе «Разрешения macOS».'
  if (kind !== 'automation') return ''
  if (status.automation === 'granted') return 'Доступ к PowerPoint и System Events подтверждён.'
  if (status.automation === 'unavailable') return 'PowerPoint не установлен'
  return status.automationSettingsOpened
    ? 'Разрешите Студии управление Microsoft PowerPoint и System Events в разделе «Автоматизация» macOS.'
    : ''
}

/** The checklist of system permissions: shown once for each version that needs something, and whenever it is asked for. */
export async function showFirstLaunchPermissions({
  window,
  permissions,
  force = false,
}: FirstLaunchPermissionsOptions): Promise<void> {
  const { document, localStorage } = window
  if (document.querySelector('[data-studio-permissions]')) return
  const first = await requestPermissionWithDeadline(permissions.status, undefined)
  if (!first || document.querySelector('[data-studio-permissions]')) return
  const seen = [checklistKey, introKey].some((key) => localStorage.getItem(key(first.version)) !== null)
  const missing = KINDS.some((kind) => permissionNeedsAction(first[kind]) && first[kind] !== 'unverified')
  if (!force && (seen || !missing)) return

  let status = first
  let busy = false
  /** Rises when a run of requests starts and when the operator is done: whatever is older has nothing to say any more. */
  let run = 0
  let checking: Promise<void> | undefined

  const dialog = createPermissionDialog(document, status.applicationName)
  const part = <Part extends HTMLElement>(name: string) => dialog.querySelector(`[data-permission-${name}]`) as Part
  const all = part<HTMLButtonElement>('all')
  const list = part('list')
  const message = part('message')

  const ask = (kind: PermissionKind) => requestPermissionWithDeadline(permissions.request, kind)

  function render(): void {
    all.disabled = busy || !KINDS.some((kind) => permissionNeedsAction(status[kind]))
    const rows = KINDS.map((kind) => {
      const { row, button } = createPermissionRow(document, kind, LABELS[kind], status[kind])
      button.disabled = busy
      button.addEventListener('click', () => void requestOne(kind))
      return row
    })
    list.replaceChildren(...rows)
  }

  async function requestOne(kind: PermissionKind): Promise<void> {
    busy = true
    message.textContent = kind === 'automation' ? 'Проверяется автоматизация PowerPoint…' : ''
    render()
    try {
      status = (await ask(kind)) ?? status
      message.textContent = answerText(kind, status)
    } catch {
      message.textContent = 'Не удалось открыть разрешение. Повторите попытку.'
    } finally {
      busy = false
      render()
    }
  }

  async function requestAll(): Promise<void> {
    if (busy) return
    busy = true
    run += 1
    const own = run
    const unfinished: string[] = []
    render()
    for (const kind of REQUEST_ORDER) {
      if (!dialog.open || run !== own) break
      if (!permissionNeedsAction(status[kind])) continue
      message.textContent = `Проверяется: ${LABELS[kind]}. Подтвердите запрос macOS, если он появится.`
      const answer = await ask(kind).catch(() => undefined)
      if (run !== own) break
      status = answer ?? status
      if (answer === undefined || permissionNeedsAction(status[kind])) unfinished.push(LABELS[kind])
      render()
    }
    busy = false
    if (!dialog.open) return
    message.textContent =
      unfinished.length > 0
        ? `Не завершена проверка: ${unfinished.join(', ')}. Подтвердите запрос macOS и нажмите «Перепроверить».`
        : 'Проверка закончена.'
    render()
  }

  async function check(): Promise<void> {
    const own = run
    const isLate = () => run !== own || busy || !dialog.open
    try {
      const fresh = await requestPermissionWithDeadline(permissions.status, undefined)
      if (isLate()) return
      status = fresh ?? status
      message.textContent = ''
      render()
    } catch {
      if (dialog.open) message.textContent = 'Не удалось проверить разрешения.'
    }
  }

  function checkAgain(): void {
    if (busy || !dialog.open) return
    checking ??= check().finally(() => (checking = undefined))
  }

  const listeners = new AbortController()
  all.addEventListener('click', () => void requestAll())
  part('refresh').addEventListener('click', checkAgain)
  part('done').addEventListener('click', () => {
    run += 1
    localStorage.setItem(checklistKey(status.version), '1')
    dialog.close()
  })
  dialog.addEventListener('close', () => {
    listeners.abort()
    dialog.remove()
  })
  // The operator comes back from the system's settings.
  window.addEventListener('focus', checkAgain, { signal: listeners.signal })

  render()
  keepFocusInside(dialog)
  document.body.append(dialog)
  dialog.showModal()
}
