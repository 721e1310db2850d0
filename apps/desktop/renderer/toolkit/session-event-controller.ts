import type { PlainRecord } from '#contracts/core/shape.ts'
import { describeEvent, type JournalInput } from './journal-event.ts'
import type { RuntimeErrorDetail } from './runtime-error.ts'
import { UNKNOWN_FAILURE, userFacingError } from './user-facing-error.ts'

export interface EventJournalEntry {
  readonly sequence: number
  readonly timestamp: string
  readonly level: string
  readonly source: string
  readonly sourceLabel: string
  readonly type: string
  readonly message: string
  readonly details: PlainRecord | null
  /** How many occurrences a merged entry stands for. */
  readonly count?: number
}

export interface EventGroup {
  readonly subscribe?: (listener: (event: unknown) => void) => () => void
}

export interface SessionEventControllerOptions {
  readonly window: Window
  /** The groups of the page's bridge that send events. */
  readonly bridge: Readonly<Record<string, unknown>>
  readonly limit?: number
}

const SOURCE_LABELS: Readonly<Record<string, string>> = {
  project: 'Проект',
  image: 'Изображение',
  imageFolder: 'Папка фото',
  pdf: 'PDF',
  presentation: 'PPTX',
  video: 'Видео',
  audio: 'Аудио',
  scene: 'Сцена',
  materialSettings: 'Материал',
  overlay: 'Оверлей',
  capture: 'Источник',
  output: 'Эфир',
  stream: 'Трансляция',
  record: 'Запись',
  updates: 'О программе и обновления',
  player: 'Плеер',
  sampler: 'Сэмплер',
  midi: 'МИДИ',
  audioGraph: 'Звуковые шины',
  materialImport: 'Добавление материалов',
}

/** Journal source to the bridge group whose events it records. */
const EVENT_GROUPS: readonly (readonly [string, string])[] = [
  ['project', 'projectEvents'],
  ['image', 'imageEvents'],
  ['imageFolder', 'imageFolderEvents'],
  ['pdf', 'pdfEvents'],
  ['presentation', 'presentationEvents'],
  ['video', 'videoEvents'],
  ['audio', 'audioMaterialEvents'],
  ['scene', 'sceneEvents'],
  ['materialSettings', 'materialSettingsEvents'],
  ['overlay', 'overlayEvents'],
  ['capture', 'captureEvents'],
  ['output', 'output'],
  ['stream', 'stream'],
  ['record', 'record'],
  ['commercial', 'commercial'],
]

/** The area in a command channel's name to the journal source of its failures. */
const COMMAND_SOURCES: Readonly<Record<string, string>> = {
  project: 'project',
  image: 'image',
  'image-folder': 'imageFolder',
  pdf: 'pdf',
  pptx: 'presentation',
  video: 'video',
  'audio-material': 'audio',
  scene: 'scene',
  'material-settings': 'materialSettings',
  overlay: 'overlay',
  capture: 'capture',
  output: 'output',
  'stream-scene': 'stream',
  stream: 'stream',
  record: 'record',
  commercial: 'commercial',
}

const MERGE_WITHIN = 2500
const DISPLAY_LOST = 'output.display.lost.v1'
const DISPLAY_STATES = [DISPLAY_LOST, 'output.display.ready.v1', 'output.display.detached.v1']
const GRAPH_COMMITTED = 'audio.graph.committed.v1'

interface FailureDetail extends Partial<Omit<RuntimeErrorDetail, 'surface'>> {
  readonly commandType?: unknown
  readonly materialId?: unknown
  readonly surface?: unknown
}

const own = (table: Readonly<Record<string, string>>, key: string) => (Object.hasOwn(table, key) ? table[key] : undefined)

function commandSource(channel: string | undefined): string {
  const area = /^lyr2:(.+):command$/.exec(channel ?? '')?.[1] ?? ''
  return own(COMMAND_SOURCES, area) ?? 'system'
}

/** The oldest entry gives way, but a failure only when nothing else is left: one large import tells thousands of news. */
function makeRoom(entries: readonly EventJournalEntry[], limit: number): readonly EventJournalEntry[] {
  if (entries.length < limit) return entries
  const oldest = Math.max(
    0,
    entries.findIndex(({ level }) => level === 'info'),
  )
  return entries.toSpliced(oldest, 1)
}

/** The operator's record of what happened since the page opened. Errors stand in it as sentences an operator can read. */
export function createSessionEventController({ window, bridge, limit = 1000 }: SessionEventControllerOptions) {
  let entries: readonly EventJournalEntry[] = []
  let lastSequence = 0
  const subscribers = new Set<(entry: EventJournalEntry) => void>()
  const detachers = new Set<() => void>()
  const listeners = new AbortController()

  function push({
    level = 'info',
    source = 'system',
    type = 'event',
    message = '',
    isReadable = level !== 'error',
    details = null,
  }: JournalInput) {
    const now = Date.now()
    const text = isReadable ? message || type : userFacingError(message)
    const repeated = findRepeated(entries, { level, source, type, message: text, details })
    const merged = repeated && now - Date.parse(repeated.timestamp) <= MERGE_WITHIN ? repeated : undefined
    const entry: EventJournalEntry = Object.freeze({
      sequence: (lastSequence += 1),
      timestamp: new Date(now).toISOString(),
      level,
      source,
      sourceLabel: own(SOURCE_LABELS, source) ?? 'Система',
      type,
      message: text,
      // Where no sentence fits, only the words that the failure came with tell anything.
      details: text === UNKNOWN_FAILURE && message !== text ? { message, ...details } : details,
      ...(merged && { count: (merged.count ?? 1) + 1 }),
    })
    entries = [
      ...makeRoom(
        entries.filter((kept) => kept !== merged),
        limit,
      ),
      entry,
    ]
    deliver(entry)
    return entry
  }

  function deliver(entry: EventJournalEntry): void {
    const audience = [...subscribers]
    for (const subscriber of audience) {
      try {
        subscriber(structuredClone(entry))
      } catch (error) {
        console.error('Ошибка обработчика журнала.', error)
      }
    }
  }

  function attach(source: string, group: unknown): () => void {
    const unsubscribe = (group as EventGroup | null | undefined)?.subscribe?.((event) => {
      const described = describeEvent(source, event)
      if (described) push(described)
    })
    if (!unsubscribe) return () => {}
    const detach = () => {
      if (detachers.delete(detach)) unsubscribe()
    }
    detachers.add(detach)
    return detach
  }

  function clear(): void {
    entries = []
    push({ type: 'session.log.cleared.v1', message: 'Журнал очищен' })
  }

  function dispose(): void {
    listeners.abort()
    for (const detach of detachers) detach()
    subscribers.clear()
  }

  const { signal } = listeners
  window.addEventListener(
    'error',
    // The event's own text begins with words of the browser; the error says it in ours.
    ({ error, message }) => {
      const text = (error as Error | null)?.message || message || 'Ошибка интерфейса'
      push({ level: 'error', type: 'renderer.error', message: text })
    },
    { signal },
  )
  window.addEventListener(
    'unhandledrejection',
    ({ reason }: PromiseRejectionEvent) => {
      const message = String((reason as Error | null)?.message || reason || 'Необработанная ошибка')
      push({ level: 'error', type: 'renderer.rejection', message })
    },
    { signal },
  )
  window.document.addEventListener(
    'lyr-runtime-error',
    (event) => {
      const {
        source = 'system',
        message = 'Ошибка выполнения.',
        code = '',
        isReadable = false,
        details,
      } = (event as CustomEvent<FailureDetail>).detail ?? {}
      push({ level: 'error', source, type: 'runtime.failed.v1', message, isReadable, details: { code, ...details } })
    },
    { signal },
  )
  window.addEventListener(
    'message',
    (event: MessageEvent<{ type?: string; detail?: FailureDetail } | null>) => {
      if (event.source !== window || event.data?.type !== 'lyr2-command-failed') return
      const { source, commandType, materialId, surface, message = 'Команда не выполнена.' } = event.data.detail ?? {}
      const details = { commandType, materialId, surface }
      push({ level: 'error', source: commandSource(source), type: 'command.failed.v1', message, details })
    },
    { signal },
  )
  for (const [source, group] of EVENT_GROUPS) attach(source, bridge[group])
  push({ type: 'session.started.v1', message: 'ЛИР Vozora запущена' })

  return Object.freeze({
    push,
    attach,
    snapshot: () => entries.map((entry) => ({ ...entry })),
    subscribe(listener: (entry: EventJournalEntry) => void): () => void {
      subscribers.add(listener)
      return () => subscribers.delete(listener)
    },
    clear,
    dispose,
  })
}

export type SessionEventController = ReturnType<typeof createSessionEventController>

/** The entry that the new one only repeats: the same loss of one output, or the last change of the sound buses. */
function findRepeated(
  entries: readonly EventJournalEntry[],
  { level, source, type, message, details }: Required<Omit<JournalInput, 'isReadable'>>,
): EventJournalEntry | undefined {
  const same = (entry: EventJournalEntry, field: string) => entry.details?.[field] === details?.[field]
  if (source === 'output' && type === DISPLAY_LOST) {
    const latest = entries.findLast(
      (entry) => entry.source === 'output' && DISPLAY_STATES.includes(entry.type) && same(entry, 'outputId'),
    )
    const repeats =
      latest?.type === DISPLAY_LOST && same(latest, 'reason') && same(latest, 'preferredDisplayId') && latest.message === message
    return repeats ? latest : undefined
  }
  if (source === 'audioGraph' && type === GRAPH_COMMITTED && level === 'info') {
    const last = entries.at(-1)
    return last?.source === source && last.type === type && same(last, 'commandType') ? last : undefined
  }
  return undefined
}
