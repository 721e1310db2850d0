import { isRecord, ownField, textOf } from '#contracts/core/shape.ts'
import type { MemoryPressure, SystemHealthSample } from '#contracts/health/system-health-sample.ts'
import { isShowing } from '#contracts/output/output-snapshot.ts'
import { element } from '../toolkit/element.ts'

export interface SystemHealthControllerOptions {
  readonly document: Document
  readonly window: Window & typeof globalThis
  readonly health: { read(): Promise<SystemHealthSample> }
  readonly audioGraph: {
    listOutputDevices(options: { readonly labelDisplays: boolean }): Promise<readonly unknown[]>
    snapshot(): { readonly status: string }
    subscribe(listener: () => void): () => void
  }
  /** Its device may be away: that others are there doesn't help the audience. */
  readonly isHallSilent: () => boolean
  readonly output: {
    command(request: { readonly type: 'physical-status' }): Promise<unknown>
    subscribe(listener: (event: unknown) => void): () => void
  }
  readonly intervalMs?: number
}

type State = 'ok' | 'warning' | 'error' | 'checking'

const SEPARATOR = ' · '
const STALE_MS = 15_000
const GIB = 1024 ** 3
/** So many high readings in a row are a load; one alone is a spike. */
const ENOUGH = 3
const [HIGH, TOO_HIGH] = [85, 95]

const PRESSURES: Readonly<Record<MemoryPressure, readonly [state: State, text: string]>> = {
  normal: ['ok', 'Давление памяти: нормальное'],
  warning: ['warning', 'Давление памяти: повышенное'],
  critical: ['error', 'Давление памяти: критическое'],
  unknown: ['checking', 'Давление памяти: данные недоступны'],
}
const SYSTEM_TEXTS: Readonly<Record<State, string>> = {
  ok: 'Система: готова',
  warning: 'Система: нагрузка',
  error: 'Система: перегрузка',
  checking: 'Система: проверяем',
}
const RAM_UNKNOWN = 'Память компьютера: данные недоступны'
const RAM_DELAYED = 'Показан последний замер RAM. Обновление задерживается.'

interface AirRow {
  readonly state: 'live' | 'lost' | 'detached'
  readonly text: string
}

const AIR_TEXTS = { live: 'в эфире', lost: 'экран потерян', detached: 'выключен' } as const

/** The outputs as the header names them: the main one always, the others while they are in use. */
export function airStatusRows(outputs: readonly unknown[]): readonly AirRow[] {
  const rows = outputs.filter(isRecord).flatMap(({ id, state, connected, displayName }): readonly AirRow[] => {
    if (id !== 'main' && state === 'detached') return []
    const isLive = connected === true && isShowing(state)
    const own = isLive ? 'live' : state === 'lost' ? 'lost' : 'detached'
    const name = id === 'main' ? 'Основной' : `Выход ${textOf(id).at(-1)}`
    const parts = [name, connected === true ? textOf(displayName) : '', AIR_TEXTS[own]]
    return [{ state: own, text: parts.filter(Boolean).join(SEPARATOR) }]
  })
  return rows.length > 0 ? rows : [{ state: 'detached', text: 'Выключен' }]
}

/** A percentage that was read some time ago. */
interface Remembered {
  readonly value: number
  readonly at: number
}

interface Shown {
  readonly value: number | null
  readonly stale: boolean
}

const isPercent = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** Keeps the header's signs of the machine, the sound, the network and the outputs current. */
export function createSystemHealthController(options: SystemHealthControllerOptions) {
  const { document, window, health, audioGraph, isHallSilent, output, intervalMs = 2000 } = options
  const ending = new AbortController()
  const { signal } = ending
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)
  const [system, audio, network] = ['#systemHealth', '#audioHealth', '#networkHealth'].map(find)
  const [cpu, ram, temperature, air] = ['#cpuMeter', '#ramMeter', '#chipTemperature', '#airStatus'].map(find)

  function showItem(item: HTMLElement | null | undefined, state: State, text: string, title = text): void {
    if (!item) return
    if (item.textContent !== text) item.textContent = text
    item.dataset['state'] = state
    item.dataset['lyrHealthLabel'] = text
    item.title = title
  }

  /* ------------------------------------------------------------ meters */

  /** In the page's language, which the operator can change at any time. */
  const share = (value: number) => value.toLocaleString(document.documentElement.lang || 'ru-RU', { maximumFractionDigits: 1 })
  const percent = ({ value, stale }: Shown, format: (value: number) => string) =>
    value === null ? '—' : `${stale ? '≈' : ''}${format(value)}%`

  function showMeter(meter: HTMLElement | null | undefined, label: string, total: Shown, studio: Shown, title: string): void {
    const [totalText, studioText] = [meter?.querySelector('.meter-total'), meter?.querySelector('.meter-studio')]
    if (!meter || !totalText || !studioText) return
    const level = Math.min(100, Math.max(0, total.value ?? 0))
    totalText.textContent = `${label} ${percent(total, () => String(Math.round(level)))}`
    studioText.textContent = `ЛИРDarave ${percent(studio, share)}`
    meter.style.setProperty('--total', `${level}%`)
    meter.style.setProperty('--studio', `${Math.min(level, studio.value ?? 0)}%`)
    meter.title = title
  }

  function showTemperature(value: number | null): void {
    const text = temperature?.querySelector('.meter-value')
    if (!temperature || !text) return
    const isKnown = value !== null && value > 0 && value <= 140
    text.textContent = isKnown ? `${Math.round(value)}\u00a0°C` : '—'
    temperature.dataset['state'] = !isKnown ? 'unavailable' : value < 70 ? 'normal' : value < 90 ? 'warm' : 'hot'
    temperature.title = isKnown ? 'Наибольшее показание датчиков кристалла чипа' : 'Температура чипа недоступна'
  }

  /* ------------------------------------------------------------ the machine */

  let high = 0
  let tooHigh = 0
  const remembered: { system?: Remembered; studio?: Remembered } = {}

  function cpuVerdict(load: number | null): State {
    high = isPercent(load) && load >= HIGH ? high + 1 : 0
    tooHigh = isPercent(load) && load >= TOO_HIGH ? tooHigh + 1 : 0
    return tooHigh >= ENOUGH ? 'error' : high >= ENOUGH ? 'warning' : 'ok'
  }

  function remember(name: 'system' | 'studio', value: number | null, isStale: boolean): Shown {
    if (isPercent(value) && !isStale) remembered[name] = { value, at: performance.now() }
    return { value, stale: isStale }
  }

  function recall(name: 'system' | 'studio'): Shown {
    const known = remembered[name]
    return known && performance.now() - known.at <= STALE_MS ? { value: known.value, stale: true } : { value: null, stale: false }
  }

  function ramTitle({ memoryUsedBytes, memoryTotalBytes, memoryOccupiedBytes }: SystemHealthSample, pressure: string): string {
    const gib = (bytes: number) => (bytes / GIB).toFixed(1)
    const isKnown = isPercent(memoryUsedBytes) && isPercent(memoryTotalBytes)
    const usual = isKnown
      ? `Память компьютера: ${gib(memoryUsedBytes)} из ${gib(memoryTotalBytes)} ГиБ. Файловый кэш исключён. ${pressure}`
      : RAM_UNKNOWN
    return isPercent(memoryOccupiedBytes) ? `${usual}${SEPARATOR}Занято ${gib(memoryOccupiedBytes)} ГиБ вместе с кэшем.` : usual
  }

  function showSample(sample: SystemHealthSample): void {
    const { cpuPercent, studioCpuPercent, studioCpuSingleCorePercent, studioMemoryBytes, memoryTotalBytes, diagnostics } = sample
    const [pressureState, pressure] = PRESSURES[sample.memoryPressure] ?? PRESSURES.unknown
    const verdict = cpuVerdict(cpuPercent)
    const states: readonly State[] = [pressureState, verdict, isPercent(cpuPercent) ? 'ok' : 'checking']
    const state = (['error', 'warning', 'checking'] as const).find((one) => states.includes(one)) ?? 'ok'
    const load = isPercent(cpuPercent) ? `CPU компьютера: ${Math.round(cpuPercent)}%` : 'CPU: данные недоступны'
    const confirmed = 'Высокая загрузка CPU подтверждена тремя последовательными измерениями'
    const parts = [load, pressure, ...(verdict === 'ok' ? [] : [confirmed])]
    showItem(system, state, SYSTEM_TEXTS[state], parts.join(SEPARATOR))

    const single = isPercent(studioCpuSingleCorePercent)
      ? `${SEPARATOR}CPU Студии в процентах одного ядра — ${Math.round(studioCpuSingleCorePercent)}%.`
      : ''
    const fresh = (value: number | null): Shown => ({ value, stale: false })
    showMeter(cpu, 'CPU', fresh(cpuPercent), fresh(studioCpuPercent), load + single)

    const isShareKnown =
      isPercent(studioMemoryBytes) && studioMemoryBytes >= 0 && isPercent(memoryTotalBytes) && memoryTotalBytes > 0
    const studioShare = isShareKnown ? Math.min(100, (studioMemoryBytes / memoryTotalBytes) * 100) : null
    const total = remember('system', sample.ramPercent, diagnostics.systemRam?.state === 'stale')
    const studio = remember('studio', studioShare, diagnostics.studioRam?.state === 'stale')
    const delayed = total.stale || studio.stale ? SEPARATOR + RAM_DELAYED : ''
    showMeter(ram, 'RAM', total, studio, ramTitle(sample, pressure) + delayed)
    showTemperature(sample.chipTemperatureCelsius)
    if (window.navigator.onLine) showItem(network, sample.network.state, sample.network.label)
    else showItem(network, 'error', 'Сеть: нет подключения')
  }

  function showNothing(): void {
    high = tooHigh = 0
    const nothing: Shown = { value: null, stale: false }
    showMeter(cpu, 'CPU', nothing, nothing, 'CPU: данные недоступны')
    const [total, studio] = [recall('system'), recall('studio')]
    showMeter(ram, 'RAM', total, studio, total.stale || studio.stale ? RAM_DELAYED : RAM_UNKNOWN)
    showTemperature(null)
    showItem(system, 'checking', 'Система: данные недоступны')
  }

  let isSampling = false
  async function refresh(): Promise<void> {
    if (signal.aborted || isSampling) return
    isSampling = true
    try {
      const sample = await health.read()
      if (!signal.aborted) showSample(sample)
    } catch {
      if (!signal.aborted) showNothing()
    } finally {
      isSampling = false
    }
  }

  /* ------------------------------------------------------------ sound */

  let isListing = false
  let devices: readonly unknown[] = []
  /** Only then they are asked for: each time the browser starts a process that looks for cameras too. */
  let haveChanged = true
  async function refreshAudio(): Promise<void> {
    if (signal.aborted || isListing) return
    isListing = true
    try {
      while (haveChanged) {
        haveChanged = false
        devices = await audioGraph.listOutputDevices({ labelDisplays: false })
      }
      if (signal.aborted) return
      if (audioGraph.snapshot().status === 'error') showItem(audio, 'error', 'Звук: ошибка')
      else if (devices.length > 0 && !isHallSilent()) showItem(audio, 'ok', 'Звук: готов')
      else showItem(audio, 'error', 'Звук: нет выхода')
    } catch {
      haveChanged = true
      if (!signal.aborted) showItem(audio, 'warning', 'Звук: данные недоступны')
    } finally {
      isListing = false
    }
  }

  function devicesChanged(): void {
    haveChanged = true
    void refreshAudio()
  }

  /* ------------------------------------------------------------ outputs */

  let shownAir = ''
  let knownOutputs = ''
  let isAsking = false
  let asksAgain = false

  async function refreshAir(): Promise<void> {
    asksAgain = isAsking
    if (signal.aborted || isAsking) return
    isAsking = true
    const outputs = await output.command({ type: 'physical-status' }).catch(() => undefined)
    isAsking = false
    if (signal.aborted) return
    if (Array.isArray(outputs)) {
      const rows = airStatusRows(outputs)
      const text = JSON.stringify(rows)
      if (text !== shownAir)
        air?.replaceChildren(
          ...rows.map((row) => element(document, 'li', { 'data-state': row.state, title: row.text }, row.text)),
        )
      shownAir = text
    }
    if (asksAgain) await refreshAir()
  }

  function followOutputs(event: unknown): void {
    const type = textOf(ownField(event, 'type'))
    if (type === 'physical.outputs.changed.v1') {
      const outputs = ownField(event, 'outputs')
      const key = JSON.stringify(
        (Array.isArray(outputs) ? outputs : []).map((one) => ['id', 'state', 'displayId'].map((name) => ownField(one, name))),
      )
      if (key === knownOutputs && ownField(event, 'reason') !== 'display-inventory') return
      knownOutputs = key
    } else if (!type.startsWith('output.display.')) return
    void refreshAir()
  }

  const ends = [audioGraph.subscribe(() => void refreshAudio()), output.subscribe(followOutputs)]
  for (const news of ['online', 'offline']) window.addEventListener(news, () => void refresh(), { signal })
  window.navigator.mediaDevices?.addEventListener('devicechange', devicesChanged, { signal })
  document.addEventListener('lyr-audio-output-state', devicesChanged, { signal })

  function look(): void {
    void refresh()
    void refreshAudio()
  }
  const timer = setInterval(look, intervalMs)
  look()
  void refreshAir()

  return Object.freeze({
    refresh,
    dispose(): void {
      ending.abort()
      clearInterval(timer)
      for (const end of ends) end()
    },
  })
}
