import { errorMessage } from '#contracts/core/coded-error.ts'
import { captureSourceOf, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { MaterialStatus } from '../material/paint-material-thumbnail.ts'
import { paintMaterialThumbnail } from '../material/paint-material-thumbnail.ts'
import { appendMaterialKindLabel, createMaterialCard } from '../project/material-card.ts'
import { drawFooterControl } from '../project/material-footer.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { isLive, lacksSound, type AcquiredCapture } from './acquired-capture.ts'
import { CAPTURE_PROBLEM, type CaptureProblem } from './capture-problems.ts'

export interface CaptureMaterialCardsOptions {
  readonly document: Document
  readonly materials: ReadonlyMap<string, Material>
  readonly findCapture: (materialId: string) => AcquiredCapture | undefined
  readonly findEntry: (material: Material) => CaptureSourceEntry | undefined
  /** Whether the first picture of the material is being made. */
  readonly isPreparing: (materialId: string) => boolean
  /** Whether a captured screen brings the sound of this machine. */
  readonly hearsScreens: () => Promise<boolean>
  readonly remove: (materialId: string) => unknown
}

const AWAY = 'Источник отключён. Выберите доступное окно в источниках.'
const RECOVERING = 'Источник временно недоступен. Восстанавливаем изображение.'
const NO_SIGNAL = 'Нет видеосигнала.'
const NO_SCREEN_SOUND = 'Звуковой сервер не отвечает. Звук вернётся, как только он запустится.'
const NO_MICROPHONE = 'Микрофон этой камеры отключён. Она идёт без звука, пока он не вернётся.'
const NO_PROGRAM = 'Не удалось определить приложение выбранного окна. Оно идёт без звука.'
const DIMMED = '0.48'

/** The live sources among the materials. */
export function createCaptureMaterialCards({
  document,
  materials,
  findCapture,
  findEntry,
  isPreparing,
  hearsScreens,
  remove,
}: CaptureMaterialCardsOptions) {
  const list = pageElement(document, '#captureMaterials')
  const cards = new Map<string, HTMLElement>()
  const clicks = new AbortController()
  /** Windows on air whose program can't be found. */
  const silentWindows = new Set<string>()
  /** What was said of each source last. */
  const problems = new Map<string, string>()
  let hasScreenSound = true

  function paintPreview(card: HTMLElement, material: Material): void {
    const area = card.querySelector<HTMLElement>('.media-preview')
    const isAway = card.classList.contains('unavailable')
    const status: MaterialStatus = isAway ? 'unavailable' : isPreparing(material.id) ? 'preparing' : 'ready'
    if (area) paintMaterialThumbnail(area, { material, frame: findEntry(material), status })
  }

  /** Says it on the card and wherever else the source is seen; empty when nothing is wrong. */
  function tell(card: HTMLElement, problem: string): void {
    card.title = problem
    card.toggleAttribute('data-problem', problem !== '')
    const detail: CaptureProblem = { materialId: card.dataset['materialId'] ?? '', problem }
    problems.set(detail.materialId, problem)
    document.dispatchEvent(new CustomEvent(CAPTURE_PROBLEM, { detail }))
  }

  /** Why a source goes without its sound; empty when it doesn't. */
  function silenceOf(materialId: string): string {
    const [material, capture] = [materials.get(materialId), findCapture(materialId)]
    if (silentWindows.has(materialId)) return NO_PROGRAM
    return material && capture && lacksSound(material, capture) ? NO_MICROPHONE : ''
  }

  function drawHealth(card: HTMLElement, ok: boolean, title: string): void {
    card.classList.toggle('unavailable', !ok)
    card.classList.toggle('ready', ok)
    // The device is there, and yet its last picture stands still.
    card.toggleAttribute('data-no-signal', findCapture(card.dataset['materialId'] ?? '')?.noVideoSignal === true)
    card.style.opacity = ok ? '' : DIMMED
    tell(card, title)
  }

  const isScreen = (material: Material) => captureSourceOf(material).captureKind === 'screen'

  function drawText(card: HTMLElement, material: Material): void {
    const { id, name, settings } = material
    const title = card.querySelector('.media-title-name')
    if (title) title.textContent = name
    const sound = card.querySelector<HTMLButtonElement>("[data-material-control='sound']")
    const mixer = card.querySelector<HTMLButtonElement>("[data-material-control='mixer']")
    if (!sound || !mixer) return
    const available = hasScreenSound || !isScreen(material)
    const isMuted = settings['muted'] === true
    drawFooterControl(sound, 'sound', {
      available,
      active: available && !isMuted,
      title: available ? (isMuted ? 'Включить звук материала' : 'Заглушить материал') : NO_SCREEN_SOUND,
      marks: { 'data-capture-mute': id },
    })
    drawFooterControl(mixer, 'mixer', {
      available,
      ...(!available && { title: NO_SCREEN_SOUND }),
      marks: { 'data-material-audio-strip': id },
    })
  }

  /** The sound server may come and go. */
  async function lookForScreenSound(): Promise<void> {
    const screens = () => [...materials.values()].filter(isScreen)
    if (screens().length === 0) return
    hasScreenSound = await hearsScreens()
    for (const material of screens()) {
      const card = cards.get(material.id)
      if (card) drawText(card, material)
    }
  }

  function createCard(material: Material): HTMLElement {
    const card = createMaterialCard(document, { material, status: 'ready' })
    appendMaterialKindLabel(card, 'capture')
    if (captureSourceOf(material).captureKind === 'browser') card.classList.add('browser-material-card')
    return card
  }

  function draw(material: Material): void {
    const card = cards.get(material.id) ?? createCard(material)
    cards.set(material.id, card)
    drawText(card, material)
    const capture = findCapture(material.id)
    const isAway = capture !== undefined && !isLive(capture)
    // Whatever is known of its loss says more, and must not come and go beside the stages.
    const loss = (card.classList.contains('unavailable') && problems.get(material.id)) || AWAY
    drawHealth(card, !isAway, capture?.noVideoSignal ? NO_SIGNAL : isAway ? loss : silenceOf(material.id))
    paintPreview(card, material)
  }

  list.addEventListener(
    'click',
    ({ target }) => {
      if (!(target instanceof Element)) return
      const materialId = target.closest<HTMLElement>('[data-material-id]')?.dataset['materialId']
      if (materialId !== undefined && target.closest("[data-material-control='remove']")) remove(materialId)
    },
    { signal: clicks.signal },
  )

  return Object.freeze({
    render(): void {
      for (const [id, card] of cards) {
        if (materials.has(id)) continue
        cards.delete(id)
        silentWindows.delete(id)
        tell(card, '')
        problems.delete(id)
        card.remove()
      }
      for (const material of materials.values()) draw(material)
      const wanted = [...materials.keys()].flatMap((id) => cards.get(id) ?? [])
      for (const [index, card] of wanted.entries()) {
        const present = list.children[index] ?? null
        if (present !== card) list.insertBefore(card, present)
      }
      lookForScreenSound().catch(() => undefined)
    },
    /** Its name and its sound have changed, nothing else. False when there is no such card. */
    refresh(material: Material): boolean {
      const card = cards.get(material.id)
      if (card) drawText(card, material)
      // Another microphone may have been chosen in place of the one that is away, or none.
      if (card && problems.get(material.id) === NO_MICROPHONE) tell(card, silenceOf(material.id))
      return card !== undefined
    },
    repaint(materialId: string): void {
      const [card, material] = [cards.get(materialId), materials.get(materialId)]
      if (card && material) paintPreview(card, material)
    },
    setHealth(materialId: string, ok: boolean): void {
      const card = cards.get(materialId)
      if (!card) return
      const hasSignal = !findCapture(materialId)?.noVideoSignal
      const title = hasSignal
        ? ok
          ? silenceOf(materialId)
          : RECOVERING
        : 'Нет видеосигнала. Показываем последний доступный кадр.'
      drawHealth(card, ok, title)
    },
    /** Whether the program was found whose sound belongs to the picture. */
    setProgramFound(materialId: string, isFound: boolean): void {
      if (isFound) silentWindows.delete(materialId)
      else silentWindows.add(materialId)
      const [card, capture] = [cards.get(materialId), findCapture(materialId)]
      if (card && capture && isLive(capture)) tell(card, silenceOf(materialId))
    },
    setHint(materialId: string, error: unknown): void {
      const card = cards.get(materialId)
      if (!card) return
      // Only the operator knows which of several windows is meant.
      const [, question] = /CAPTURE_SOURCE_AMBIGUOUS: (.+)/.exec(errorMessage(error)) ?? []
      tell(card, question ?? userFacingError(error))
    },
    dispose(): void {
      clicks.abort()
      for (const card of cards.values()) card.remove()
      cards.clear()
    },
  })
}

export type CaptureMaterialCards = ReturnType<typeof createCaptureMaterialCards>
