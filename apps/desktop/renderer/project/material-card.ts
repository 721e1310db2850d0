import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import { interfaceSourceText } from '../../localization/page-source-texts.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import {
  paintMaterialThumbnail,
  type MaterialStatus,
  type ShownMaterial,
  type ThumbnailFrame,
} from '../material/paint-material-thumbnail.ts'
import { clockText } from '../toolkit/clock-text.ts'
import { element } from '../toolkit/element.ts'
import { materialErrorText } from './material-error-text.ts'
import {
  createMaterialFooter,
  drawFooterControl,
  FOOTER_CONTROLS,
  type FooterControl,
  type FooterControlState,
} from './material-footer.ts'

/** What is shown of a material right now: a page, a picture of a folder, a film. Each kind fills its own fields. */
export interface MaterialFrame extends ThumbnailFrame {
  /** Pixels of a picture. */
  readonly width?: number
  readonly height?: number
  readonly page?: number
  readonly pageCount?: number
  readonly index?: number
  readonly count?: number
  readonly slide?: number
  readonly slideCount?: number
  readonly duration?: number
}

export interface MaterialCardEntry {
  readonly material: ShownMaterial
  readonly status: MaterialStatus
  readonly frame?: MaterialFrame | null | undefined
  readonly error?: { readonly code?: string | null | undefined; readonly message: string } | null | undefined
  /** Where its file was looked for. */
  readonly location?: string | undefined
}

export type CardKind = 'image' | 'pdf' | 'image-folder' | 'presentation' | 'video' | 'audio'

type FooterState = { readonly [Control in FooterControl]?: FooterControlState }

/** All that a card shows beside its picture. */
interface CardLook {
  readonly status: MaterialStatus
  readonly name: string
  readonly detail: string | null
  readonly error: string | null
  readonly location: string
  readonly footer: FooterState
}

interface KindLook {
  readonly detail: (frame: MaterialFrame) => string | null
  readonly footer: (material: ShownMaterial) => FooterState
}

const KIND_LABELS = { composition: 'Композиция', presentation: 'PPTX', capture: 'Источник' } as const

const isOn = ({ settings }: ShownMaterial, name: string): boolean => settings?.[name] === true

/** The loop of pages and pictures is switched through their own playback. */
const pageLoop = (material: ShownMaterial, mark: string): FooterState => ({
  loop: {
    available: true,
    active: isOn(material, 'loop'),
    marks: { [mark]: 'toggle-loop', 'data-material-id': material.id },
  },
})

function videoSound(material: ShownMaterial): FooterControlState {
  if (material.metadata?.['hasAudio'] !== true) return { available: false, marks: { 'data-video-audio-action': null } }
  const marks = { 'data-video-audio-action': 'toggle-mute' }
  if (isOn(material, 'pingPong')) {
    return { available: false, active: false, title: 'В режиме футажа звук отключается автоматически.', marks }
  }
  const muted = isOn(material, 'muted')
  return { available: true, active: !muted, title: muted ? 'Включить звук VIDEO' : 'Заглушить VIDEO', marks }
}

const KINDS: Readonly<Record<CardKind, KindLook>> = {
  image: { detail: () => null, footer: () => ({}) },
  pdf: {
    detail: ({ page, pageCount }) => `${page} / ${pageCount}`,
    footer: (material) => pageLoop(material, 'data-pdf-playback'),
  },
  'image-folder': {
    detail: ({ index, count }) => `${index} / ${count}`,
    footer: (material) => pageLoop(material, 'data-image-folder-playback'),
  },
  presentation: {
    detail: ({ slide, slideCount }) => `${slide} / ${slideCount}`,
    footer: (material) => (isLiveSlideShow(material) ? { loop: { available: false } } : pageLoop(material, 'data-pptx-playback')),
  },
  video: {
    detail: ({ duration }) => clockText(duration),
    footer(material) {
      const hasAudio = material.metadata?.['hasAudio'] === true
      return {
        sound: videoSound(material),
        mixer: { available: hasAudio, marks: { 'data-material-audio-strip': hasAudio ? material.id : null } },
        loop: { available: true, active: isOn(material, 'loop') },
      }
    },
  },
  audio: {
    detail: () => null,
    footer: (material) => ({
      sound: {
        available: true,
        active: !isOn(material, 'muted'),
        marks: { 'data-audio-material-action': 'toggle-mute' },
      },
      mixer: { available: true, marks: { 'data-material-audio-strip': material.id } },
      loop: {
        available: true,
        active: isOn(material, 'loop'),
        marks: { 'data-audio-material-action': 'toggle-loop' },
      },
    }),
  },
}

/** What each card shows, so that an unchanged one is left alone. */
const drawn = new WeakMap<HTMLElement, { readonly look: CardLook; readonly preview: HTMLElement | null }>()

function lookOf({ material, status, frame, error, location = '' }: MaterialCardEntry, kind: CardKind): CardLook {
  const { detail, footer } = KINDS[kind]
  return {
    status,
    name: kind === 'video' && error && material.kind === undefined ? 'Файл видео недоступен' : material.name,
    detail: frame && (!error || status === 'ready') ? detail(frame) : null,
    error: error ? materialErrorText(error) : null,
    location,
    footer: footer(material),
  }
}

/** A line that is there only while it says something. */
function drawLine(parent: HTMLElement, selector: string, attributes: Record<string, string>, text: string | null): void {
  const line = parent.querySelector(`:scope > ${selector}`)
  if (text === null) line?.remove()
  else if (line) line.textContent = text
  else parent.append(element(parent.ownerDocument, 'span', attributes, text))
}

const part = <Type extends HTMLElement>(card: HTMLElement, selector: string) => card.querySelector<Type>(`:scope > ${selector}`)

/** Brings a card up to date. What already shows stays untouched, so that thousands of cards cost nothing. */
export function drawMaterialCard(card: HTMLElement, entry: MaterialCardEntry, kind: CardKind): void {
  const look = lookOf(entry, kind)
  const before = drawn.get(card)
  const preview = before ? before.preview : part(card, '.media-preview')
  if (!deepEqual(look, before?.look)) {
    drawn.set(card, { look, preview })
    if (before) card.classList.remove(before.look.status)
    card.classList.add(look.status)
    const title = part(card, '.media-title')
    const name = title?.querySelector('.media-title-name')
    // What the studio itself calls it is translated, on the card as in its tooltip.
    const { material } = entry
    const isOwnName = material.kind === undefined || look.name !== material.name || isStudioMadeName(look.name)
    for (const named of [card, name]) named?.toggleAttribute('data-localize-display-name', isOwnName)
    if (name && interfaceSourceText(name) !== look.name) name.textContent = look.name
    if (title) drawLine(title, '.media-title-duration', { class: 'media-title-duration' }, look.detail)
    for (const control of FOOTER_CONTROLS) {
      const state = look.footer[control]
      const button = part<HTMLButtonElement>(card, `.media-footer > [data-material-control='${control}']`)
      if (state && button) drawFooterControl(button, control, state)
    }
    drawLine(card, '[data-material-error]', { 'data-material-error': '' }, look.error)
    part(card, '[data-material-error]')?.setAttribute('title', [look.error, look.location].filter(Boolean).join(' · '))
  }
  if (preview) paintMaterialThumbnail(preview, { ...entry, ...(kind === 'video' || kind === 'audio' ? { kind } : {}) })
}

export function createCardOf(document: Document, entry: MaterialCardEntry, kind: CardKind): HTMLElement {
  const { material } = entry
  const remove = { type: 'button', class: 'icon-button', 'data-material-control': 'remove' }
  const words = 'Убрать материал'
  const card = element(
    document,
    'div',
    // The keyboard reaches a card like a button; its own buttons follow it.
    { class: 'media-item', role: 'group', tabindex: 0, 'data-material-id': material.id, 'data-surface-id': 'material-card' },
    kind === 'video' ? element(document, 'span', { class: 'media-order-badge', 'aria-hidden': 'true' }) : null,
    element(document, 'button', { ...remove, title: words, 'aria-label': words }, '×'),
    element(document, 'div', { class: kind === 'audio' ? 'media-preview audio-material-preview' : 'media-preview' }),
    element(document, 'div', { class: 'media-title' }, element(document, 'span', { class: 'media-title-name', dir: 'auto' })),
    createMaterialFooter(document, material),
  )
  drawMaterialCard(card, entry, kind)
  return card
}

export interface MaterialCardOptions {
  readonly pdf?: boolean
  readonly imageFolder?: boolean
  readonly video?: boolean
}

/** A card like every other in the tray, for lists that other controllers keep. */
export function createMaterialCard(
  document: Document,
  entry: MaterialCardEntry,
  { pdf = false, imageFolder = false, video = false }: MaterialCardOptions = {},
): HTMLElement {
  return createCardOf(document, entry, pdf ? 'pdf' : imageFolder ? 'image-folder' : video ? 'video' : 'image')
}

/** Says what kind of material a card stands for, where its picture does not. */
export function appendMaterialKindLabel(card: HTMLElement, kind: keyof typeof KIND_LABELS): void {
  card.append(element(card.ownerDocument, 'span', { 'data-material-kind': kind }, KIND_LABELS[kind]))
}
