import { CUSTOM_AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import type { ApplicationRow } from '#domain/audio/audio-application-state.ts'
import { arrangeChildren, element } from '../../toolkit/element.ts'
import { settingNote, showTrouble } from '../../toolkit/setting-row.ts'
import { watchSight } from '../../toolkit/watch-sight.ts'

export interface ApplicationsPaneActions {
  readonly refresh: () => void
  readonly setRoute: (key: string, destination: AudioDestinationId, on: boolean) => void
}

export interface ShownApplication extends ApplicationRow {
  readonly key: string
  readonly title: string
}

interface Column {
  readonly id: AudioDestinationId
  readonly label: string
}

const COLUMNS: readonly Column[] = [
  { id: 'air', label: 'Зал' },
  { id: 'monitor', label: 'Монитор' },
  { id: 'record', label: 'Запись' },
  { id: 'stream', label: 'Трансляция' },
  { id: 'conference', label: 'Виртуальный вход / выход' },
]

/** Outputs of the operator's own count once they have a device. */
const columnsOf = ({ routes }: AudioGraphState): readonly Column[] => [
  ...COLUMNS,
  ...CUSTOM_AUDIO_DESTINATIONS.filter((id) => routes[id].deviceId).map((id) => ({ id, label: routes[id].name || id })),
]

/** The programs on this machine that play sound, and where each of them is heard. */
export function createApplicationsPane(document: Document, place: HTMLElement | null, actions: ApplicationsPaneActions) {
  const refresh = element(document, 'button', { type: 'button' }, 'Обновить список')
  refresh.addEventListener('click', actions.refresh)
  const list = element(document, 'div', { class: 'application-list' })
  const empty = element(document, 'p', { class: 'empty-place' }, 'Запущенные приложения со звуком не найдены.')
  const message = element(document, 'p', { class: 'field-note', role: 'status' })
  place?.classList.add('settings-group')
  place?.replaceChildren(
    element(document, 'h3', {}, 'Звук приложений'),
    settingNote(document, 'Включите нужные выходы приложения. Звуком захвата управляет материал.'),
    refresh,
    list,
    empty,
    message,
  )
  const sight = watchSight(place, (isSeen) => isSeen && actions.refresh())
  const rows = new Map<string, ReturnType<typeof createRow>>()
  let layout = ''

  function createRow(key: string, columns: readonly Column[]) {
    const title = element(document, 'strong', { translate: 'no' })
    const status = element(document, 'p', { class: 'field-note' })
    const boxes = columns.map(({ id, label }) => {
      const box = element(document, 'input', { type: 'checkbox', role: 'switch', 'data-mac-audio-route': id })
      box.addEventListener('change', () => actions.setRoute(key, id, box.checked))
      return { id, label, box, root: element(document, 'label', {}, label, box) }
    })
    return {
      root: element(
        document,
        'div',
        { class: 'application-row', role: 'group' },
        title,
        element(document, 'div', { class: 'application-routes' }, ...boxes.map(({ root }) => root)),
        status,
      ),
      show(application: ShownApplication): void {
        title.textContent = application.title
        for (const { id, label, box } of boxes) {
          box.checked = application.routes[id]
          box.disabled = !application.isEditable
          box.setAttribute('aria-label', `${application.title}: ${label}`)
        }
        const words = application.status.map((text) => element(document, 'span', {}, text))
        if (status.textContent !== application.status.join('')) status.replaceChildren(...words)
      },
    }
  }

  return {
    isVisible: sight.isSeen,
    dispose: sight.dispose,
    show(applications: readonly ShownApplication[], state: AudioGraphState, isRefreshing: boolean, trouble: string): void {
      const columns = columnsOf(state)
      const wanted = JSON.stringify(columns)
      if (wanted !== layout) rows.clear()
      layout = wanted
      for (const application of applications) {
        const row = rows.get(application.key) ?? createRow(application.key, columns)
        rows.set(application.key, row)
        row.show(application)
      }
      for (const key of rows.keys()) if (!applications.some((one) => one.key === key)) rows.delete(key)
      arrangeChildren(
        list,
        applications.flatMap(({ key }) => rows.get(key)?.root ?? []),
      )
      empty.hidden = applications.length > 0
      refresh.disabled = isRefreshing
      showTrouble(message, trouble)
    },
  }
}
