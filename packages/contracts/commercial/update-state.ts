export interface UpdateState {
  readonly state: 'idle' | 'checking' | 'available' | 'downloading' | 'verified' | 'installing' | 'failed'
  readonly currentVersion: string
  readonly version?: string
  readonly available?: boolean
  readonly releaseNotes?: readonly string[]
  readonly publishedAt?: string
  /** 0 to 1. */
  readonly progress?: number
  /** Only an installed studio looks for updates. */
  readonly development?: boolean
  readonly feedUnavailable?: boolean
  readonly error?: string
}

const PUBLIC = [
  'state',
  'currentVersion',
  'version',
  'available',
  'releaseNotes',
  'publishedAt',
  'progress',
  'development',
  'feedUnavailable',
  'error',
] as const

/** What pages may know of it: not where the installer lies. */
export function publicUpdateState(state: UpdateState): UpdateState {
  const members = PUBLIC.flatMap((name) => (state[name] === undefined ? [] : [[name, structuredClone(state[name])]]))
  return Object.fromEntries(members) as UpdateState
}

export interface UpdatePresentation {
  readonly text: string
  readonly action: 'update.download.v1' | 'update.open.v1' | null
  readonly label: string
  /** Whether the operator may look for updates now. */
  readonly check: boolean
}

const textOf = ({ state, version, progress = 0, error, development, feedUnavailable, available }: UpdateState): string => {
  switch (state) {
    case 'available':
      return `Доступна версия ${version}`
    case 'checking':
      return 'Проверяем обновления…'
    case 'downloading':
      return `Загрузка: ${Math.round(progress * 100)}%`
    case 'verified':
      return 'Обновление скачано и проверено. Откройте установщик, чтобы установить его.'
    case 'installing':
      return 'Установщик открыт. Завершите установку и запустите новую версию.'
    case 'failed':
      // What a hotel's login page or a broken line makes of it says nothing to an operator.
      return `Не удалось обновить: ${error && /[А-яЁё]/.test(error) ? error : 'попробуйте ещё раз'}`
    case 'idle':
      if (development) return 'Проверка обновлений доступна в установленной версии программы.'
      if (feedUnavailable) return 'Список обновлений пока недоступен.'
      return available === false ? 'Установлена актуальная версия.' : 'Обновления ещё не проверялись.'
  }
}

export function updatePresentation(update: UpdateState): UpdatePresentation {
  const { state } = update
  const isThere = state === 'verified' || state === 'installing'
  return {
    text: textOf(update),
    action: state === 'available' ? 'update.download.v1' : isThere ? 'update.open.v1' : null,
    label: isThere ? 'Открыть установщик' : 'Скачать обновление',
    check: state !== 'checking' && state !== 'downloading',
  }
}
