import { ownEntry } from '#contracts/core/shape.ts'
import { DEFAULT_PAD_COLOR, type SamplerSet } from '#contracts/sampler/sampler-set.ts'
import { element, setControlTitle } from '../toolkit/element.ts'

export const PAD = '[data-pad]'

/** The pads of one bank. They stay the same elements whatever they play: fingers may lie on them. */
export function createPadGrid(document: Document, readProgress: (bankId: string, slotId: string) => number | null) {
  const grid = element(document, 'div', { class: 'sampler-pads' })
  const window = document.defaultView ?? globalThis.window
  let frame: number | undefined
  let playing: readonly { readonly pad: HTMLElement; readonly bankId: string; readonly slotId: string }[] = []

  function createPad(key: number): HTMLButtonElement {
    const name = element(document, 'span', { translate: 'no' })
    return element(document, 'button', { type: 'button', class: 'sampler-pad', 'data-pad': key }, name)
  }

  /** Fills the pads that play, as long as one of them tells how far it is. */
  function follow(): void {
    frame = undefined
    let isFollowing = false
    for (const { pad, bankId, slotId } of playing) {
      const progress = readProgress(bankId, slotId)
      if (progress === null) continue
      isFollowing = true
      pad.style.setProperty('--pad-progress', String(progress))
    }
    if (isFollowing) frame = window.requestAnimationFrame(follow)
  }

  function rest(): void {
    if (frame !== undefined) window.cancelAnimationFrame(frame)
    frame = undefined
  }

  return {
    grid,
    rest,
    /** While none plays nothing changes on the page, which would be drawn anew for it. */
    blink: (isLit: boolean): void => void grid.classList.toggle('is-dim', !isLit && playing.length > 0),
    draw({ banks, activeBankId: bankId, slotCount }: SamplerSet): void {
      const slots = banks.find(({ id }) => id === bankId)?.slots
      while (grid.children.length < slotCount) grid.append(createPad(grid.children.length + 1))
      const sounding = []
      for (const pad of grid.children) {
        if (!(pad instanceof HTMLElement)) continue
        const slotId = pad.dataset['pad'] ?? ''
        const slot = ownEntry(slots, slotId)
        const isPlaying = slot?.status === 'playing'
        const isMissing = slot?.status === 'missing'
        const name = slot?.name ?? ''
        if (pad.firstElementChild) pad.firstElementChild.textContent = name
        pad.classList.toggle('is-free', !slot)
        pad.classList.toggle('is-playing', isPlaying)
        pad.classList.toggle('is-unavailable', isMissing)
        pad.style.setProperty('--pad-color', slot?.color ?? DEFAULT_PAD_COLOR)
        pad.toggleAttribute('data-material-name-title', slot !== undefined && !isMissing)
        const title = isMissing ? `${name} — файл недоступен` : name
        setControlTitle(pad, slot ? title : `Свободный пэд ${slotId}`)
        if (isPlaying) sounding.push({ pad, bankId, slotId })
        else pad.style.removeProperty('--pad-progress')
      }
      playing = sounding
      if (playing.length > 0) frame ??= window.requestAnimationFrame(follow)
    },
  }
}
