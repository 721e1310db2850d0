import type { StreamSettingsChange, StreamSettingsState } from '#adapters/stream/stream-settings-store.ts'
import type { StreamOutputEvent, StreamOutputSnapshot } from '#contracts/stream/stream-output-snapshot.ts'
import { element } from '../toolkit/element.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import { createDestinationCard, UNNAMED_DESTINATION, type DestinationCard, type ShownDestination } from './destination-card.ts'
import { createOutputActions } from './output-actions.ts'
import { createProfileFields, PICTURE_FIELDS } from './profile-fields.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'

export interface StreamSettingsPort {
  readonly settings: {
    read<Answer = StreamSettingsState>(): Promise<Answer>
    save<Answer = StreamSettingsState>(change: StreamSettingsChange): Promise<Answer>
  }
  readonly command: (command: { readonly type: string }) => Promise<unknown>
  readonly events: { subscribe(listener: (event: StreamOutputEvent) => void): () => void }
}

export interface StreamSectionOptions {
  readonly document: Document
  readonly place: SectionPlace
  readonly stream: StreamSettingsPort
  readonly idFactory: () => string
  /** Ends the recording too, when all is to end. */
  readonly stopRecording: () => Promise<void>
}

const FIELDS = [
  ...PICTURE_FIELDS,
  { name: 'videoBitrateKbps', label: 'Видео, Кбит/с', range: { min: 500, max: 100_000, step: 100 } },
  { name: 'audioBitrateKbps', label: 'Звук, Кбит/с', range: { min: 64, max: 512, step: 16 } },
]

const STOPPED = 'Трансляция остановлена'
const RECONNECTING = 'Переподключение…'
type State = { readonly text: string; readonly isOn: boolean; readonly isConnecting?: boolean }

/** States that are not here change neither text nor button. */
const STATES: Readonly<Partial<Record<StreamOutputSnapshot['state'], State>>> = {
  idle: { text: STOPPED, isOn: false },
  stopped: { text: STOPPED, isOn: false },
  connecting: { text: 'Подключение…', isOn: true, isConnecting: true },
  live: { text: 'Трансляция идёт', isOn: true },
  reconnecting: { text: RECONNECTING, isOn: true, isConnecting: true },
  degraded: { text: 'Трансляция остановлена из-за ошибки', isOn: false },
}

function liveText({ diagnostics, qualityReason, activeProfile }: StreamOutputSnapshot, text: string): string {
  const shown = diagnostics.sinks.some(({ state }) => state === 'reconnecting') ? RECONNECTING : text
  if (!qualityReason || !activeProfile) return shown
  const { width, height, fps, videoBitrateKbps } = activeProfile
  return `${shown} · ${width}×${height} · ${fps} FPS · ${videoBitrateKbps} Кбит/с`
}

/** Where the stream goes and how it is encoded. */
export function createStreamSection(options: StreamSectionOptions): SettingsSection {
  const { document, place, stream, idFactory, stopRecording } = options
  const actions = createOutputActions(document, {
    name: 'stream',
    start: 'Трансляция',
    stop: 'Остановить трансляцию',
    stopped: STOPPED,
    sign: 'waves',
  })
  actions.root.append(
    element(document, 'button', { type: 'button', class: 'danger', 'data-output-stop-all': true }, 'Остановить всё'),
  )
  const profile = createProfileFields(document, 'data-stream-profile', FIELDS)
  const list = element(document, 'div', { class: 'destination-list' })
  const add = element(document, 'button', { type: 'button', 'data-stream-add': true }, '＋ Добавить площадку')

  let cards: readonly DestinationCard[] = []
  let hasSettings = false
  let isStreaming = false
  let isSaving = false
  /** Rises with every read and save: an older answer has nothing to say any more. */
  let reads = 0

  /** What is typed before the settings are there would only keep them away. */
  function setUsable(on: boolean): void {
    for (const control of [...profile.controls, add]) control.disabled = !on
  }
  setUsable(false)

  function show(settings: StreamSettingsState): void {
    hasSettings = true
    setUsable(true)
    profile.show(settings.profile)
    cards = settings.destinations.map((destination) => createDestinationCard(document, destination))
    list.replaceChildren(...cards.map(({ root }) => root))
  }

  async function refresh(): Promise<void> {
    if (place.isDisposed() || actions.isUnsaved() || isSaving) return
    const own = (reads += 1)
    const isLate = () => place.isDisposed() || own !== reads
    try {
      const settings = await stream.settings.read()
      if (!isLate() && !actions.isUnsaved()) show(settings)
    } catch (error) {
      if (!isLate()) actions.fail(error)
    }
  }

  async function save(): Promise<void> {
    if (!hasSettings || isSaving) return
    reads += 1
    isSaving = true
    actions.setUnsaved(false)
    actions.tell('Сохраняю…')
    try {
      const settings = await stream.settings.save({
        profile: profile.read(),
        destinations: cards.map((card) => card.read()),
        replaceDestinations: true,
      })
      if (place.isDisposed()) return
      // What was typed meanwhile stays, and waits for the next time.
      if (!actions.isUnsaved()) show(settings)
      actions.tell(isStreaming ? 'Сохранено. Применится к следующей трансляции.' : 'Настройки сохранены')
    } catch (error) {
      actions.setUnsaved(true)
      if (!place.isDisposed()) actions.fail(error)
    } finally {
      isSaving = false
    }
  }

  /* ------------------------------------------------------------ servers */

  function edit(): void {
    actions.setUnsaved(true)
  }

  function addCard(name: string): DestinationCard {
    const id = `destination-${idFactory()}`
    const fresh: ShownDestination = { id, name, enabled: false, endpoint: '', secretConfigured: false }
    const card = createDestinationCard(document, fresh)
    cards = [...cards, card]
    list.append(card.root)
    return card
  }

  function addDestination(): void {
    addCard(cards.length === 0 ? UNNAMED_DESTINATION : `${UNNAMED_DESTINATION} ${cards.length + 1}`).name.focus()
    edit()
    actions.tell('Настройте площадку и сохраните изменения.')
  }

  const cardOf = (marked: Element) => cards.find(({ root }) => root.contains(marked))

  async function removeDestination(marked: HTMLElement): Promise<void> {
    const id = cardOf(marked)?.id
    const isSure = await confirmStudioAction(document, 'Удалить площадку из настроек трансляции?', {
      title: 'Удаление площадки',
      acceptLabel: 'Удалить',
      danger: true,
    })
    // A save that ended meanwhile has put another card in its place.
    const card = cards.find((one) => one.id === id)
    if (isSure !== true || !card) return
    card.root.remove()
    cards = cards.filter((other) => other !== card)
    if (cards.length === 0) addCard(UNNAMED_DESTINATION)
    edit()
    add.focus()
    actions.tell('Сохраните изменения, чтобы удалить площадку.')
  }

  function clearSecret(marked: HTMLElement): void {
    cardOf(marked)?.clearSecret()
    edit()
    actions.tell('Нажмите «Сохранить», чтобы удалить ключ.')
  }

  /* ------------------------------------------------------------ on air */

  async function send(type: string, text: string): Promise<void> {
    actions.tell(text)
    try {
      await stream.command({ type })
    } catch (error) {
      if (!place.isDisposed()) actions.fail(error)
    }
  }
  const toggle = () =>
    isStreaming ? send('stream.stop.v1', 'Остановка трансляции…') : send('stream.start.v1', 'Запуск трансляции…')

  const unsubscribe = stream.events.subscribe(({ snapshot }) => {
    const state = STATES[snapshot.state]
    if (!state) return
    isStreaming = state.isOn
    actions.paint(state.isOn, state.isConnecting)
    const text = snapshot.state === 'live' ? liveText(snapshot, state.text) : state.text
    if (snapshot.state === 'degraded') actions.warn(text)
    else actions.tell(text)
  })

  const group = (title: string, ...children: readonly HTMLElement[]) =>
    element(document, 'div', { class: 'settings-group' }, element(document, 'h3', {}, title), ...children)

  return {
    page: [group('Качество трансляции', ...profile.rows), group('Площадки', list, add), actions.root],
    clicks: {
      'data-stream-add': addDestination,
      'data-stream-remove': (marked) => void removeDestination(marked),
      'data-stream-secret-clear': clearSecret,
      'data-stream-save': () => void save(),
      'data-stream-start': () => void toggle(),
      'data-output-stop-all': () => void Promise.all([send('stream.stop.v1', 'Остановка…'), stopRecording()]),
    },
    changes: {
      'data-stream-secret'(control) {
        edit()
        cardOf(control)?.followSecret()
      },
      'data-stream-destination': edit,
      'data-stream-profile': edit,
    },
    activate: () => void refresh(),
    dispose: unsubscribe,
  }
}
