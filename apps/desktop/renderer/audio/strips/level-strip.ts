import { element, setControlActive } from '../../toolkit/element.ts'
import type { StereoPeaks } from '../graph/level-meters.ts'

/** The lowest level that a bar shows, in decibels. */
const LOWEST = -60
const OVERLOAD = 'Перегрузка звука'
const CHANNELS = ['Левый', 'Правый'] as const

const decibels = (level: number): number => (level > 0 && level < Infinity ? 20 * Math.log10(level) : -Infinity)
const shownDecibels = (level: number): number => Math.min(0, Math.max(LOWEST, decibels(level)))

/** How high the bar of a level stands, in percent. */
export const meterPercent = (level: number): number => (shownDecibels(level) / -LOWEST + 1) * 100

/** What stands on a strip that has no sound of its own to set: where the composition is heard. */
export interface StripPlace {
  readonly name: string
  readonly short: string
}

export interface SoloLook {
  readonly pressed: boolean
  readonly busy: boolean
  readonly title: string
}

/** The level of a material on its card: two bars, a fader between them, and a word above when it is too loud. */
export function createLevelStrip(document: Document, { hasFader }: { readonly hasFader: boolean }) {
  // Its text changes many times a second: only the letters are exchanged, so that nobody who watches the cards is woken.
  const word = document.createTextNode('')
  const peak = element(document, 'span', { class: 'level-peak', title: OVERLOAD }, word)
  const bars = CHANNELS.map((channel) => {
    const range = { 'aria-valuemin': LOWEST, 'aria-valuemax': 0, 'aria-valuenow': LOWEST }
    return element(document, 'i', { class: 'level-bar', role: 'meter', 'aria-label': `${channel} канал`, ...range })
  })
  const [left = '', right = ''] = bars
  const range = { type: 'range', min: 0, max: 100, step: 1, class: 'fader', 'aria-label': 'Громкость материала' }
  const fader = hasFader ? element(document, 'input', range) : null
  const strip = element(document, 'div', { class: 'level-strip', 'data-material-control': 'level' }, peak, left, fader, right)
  let solo: HTMLButtonElement | undefined
  let shownPlace: string | undefined

  function showBar(bar: HTMLElement, level: number): void {
    const height = `${meterPercent(level).toFixed(1)}%`
    if (bar.style.getPropertyValue('--level') === height) return
    bar.style.setProperty('--level', height)
    bar.setAttribute('aria-valuenow', shownDecibels(level).toFixed(1))
  }

  return {
    element: strip,
    fader,
    setVolume(percent: number): void {
      if (!fader) return
      fader.value = String(percent)
      fader.title = `Громкость: ${Math.round(percent)}%`
    },
    showLevel(peaks: StereoPeaks, isClipped: boolean, place?: StripPlace): void {
      word.data = isClipped ? 'Пик' : (place?.short ?? '')
      peak.classList.toggle('is-clipped', isClipped)
      if (place) peak.title = isClipped ? `Перегрузка · ${place.name}` : `Уровень звука · ${place.name}`
      for (const [index, bar] of bars.entries()) {
        showBar(bar, peaks[index] ?? 0)
        if (place && place.name !== shownPlace) bar.setAttribute('aria-label', `${CHANNELS[index]} канал · ${place.name}`)
      }
      shownPlace = place?.name
    },
    /** Null takes the button away. */
    showSolo(look: SoloLook | null): void {
      if (!look) {
        solo?.remove()
        solo = undefined
        return
      }
      if (!solo) {
        solo = element(document, 'button', { type: 'button', 'data-level-solo': true }, 'Соло')
        strip.append(solo)
      }
      setControlActive(solo, look.pressed)
      solo.setAttribute('aria-busy', String(look.busy))
      solo.title = look.title
    },
  }
}

export type LevelStrip = ReturnType<typeof createLevelStrip>
