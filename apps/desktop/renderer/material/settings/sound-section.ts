import { materialAudioRoutes, type MaterialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import type { MaterialAudioDestination } from '#contracts/audio/audio-destination.ts'
import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import type { DeckLinkDevice } from '#contracts/capture/deck-link.ts'
import { textOf } from '#contracts/core/shape.ts'
import { createAudioMaterialSettingsCommand } from '#contracts/material/audio-material-command.ts'
import { createCaptureSettingsCommand } from '#contracts/material/capture-command.ts'
import { createMaterialSettingsUpdateCommand } from '#contracts/material/material-settings-command.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { resolveCaptureDevicePair } from '../../capture/capture-device-pair.ts'
import { resolveDeckLinkSource, usesDeckLinkAudio } from '../../capture/deck-link-devices.ts'
import { element, setControlActive } from '../../toolkit/element.ts'
import { offerChoices } from '../../toolkit/setting-row.ts'
import { withPatch } from './material-records.ts'
import type { MaterialPatch } from './patch-queue.ts'
import type { CommandPort } from './setting-outcomes.ts'
import { labelledLine, tickLine, writeField } from './setting-fields.ts'
import type { MaterialSection, SettingsDesk } from './settings-section.ts'

export interface SoundSectionOptions {
  readonly desk: SettingsDesk
  readonly ports: {
    readonly common: CommandPort
    readonly audio: CommandPort
    readonly capture: CommandPort
  }
  /** Changes of films wait for each other. */
  readonly changeVideo: (patch: MaterialPatch) => void
  /** Lays values over the record until the owner says otherwise. */
  readonly assume: (materialId: string, patch: MaterialPatch) => void
  readonly mediaDevices: Pick<MediaDevices, 'enumerateDevices'> | undefined
  readonly listDeckLink: () => Promise<readonly DeckLinkDevice[]>
}

const ROUTES = [
  ['air', 'Эфир'],
  ['record', 'Запись'],
  ['stream', 'Трансляция'],
  ['monitor', 'Мониторинг'],
  ['conference', 'В конференцию'],
] as const satisfies readonly (readonly [MaterialAudioDestination, string])[]

const NO_SOUND = 'Без звука'
const LOUD = { muted: false, volume: 100 }

const hasLevel = ({ kind, metadata }: Material) =>
  kind === 'audio' || kind === 'capture' || (kind === 'video' && metadata?.['hasAudio'] === true)
const isDevice = (material: Material) => material.kind === 'capture' && captureSourceOf(material).captureKind === 'device'
const volumeOf = ({ settings }: Material) => Math.min(100, Math.max(0, Number(settings['volume'] ?? 100)))
const soundOf = (material: Material) => ({ volume: volumeOf(material), muted: material.settings['muted'] === true })

/** Lets a film that sounds follow at once, without its owner. */
export function hearFilm(document: Document, film: Material, { volume, muted }: MaterialPatch = soundOf(film)): void {
  const detail = {
    materialId: film.id,
    ...(volume !== undefined && { volume }),
    ...(muted !== undefined && { muted: muted === true || film.settings['pingPong'] === true }),
  }
  document.dispatchEvent(new CustomEvent('lyr-video-audio-preview-settings', { detail }))
}

/** Where the sound of the open material goes, and how loud it is. */
export function createSoundSection({
  desk,
  ports,
  changeVideo,
  assume,
  mediaDevices,
  listDeckLink,
}: SoundSectionOptions): MaterialSection {
  const { document, opened, send, stamp } = desk

  const routes = ROUTES.map(([key, title]) => {
    const button = element(document, 'button', { type: 'button', 'data-material-audio-route': key }, title)
    button.addEventListener('click', () => {
      const now = materialAudioRoutes(opened()?.material.settings['audioRoutes'])
      send({ audioRoutes: { ...now, [key]: !now[key] } satisfies MaterialAudioRoutes }, { final: true })
      showRoutes(opened()?.material)
    })
    return { key, button }
  })

  const input = element(document, 'select', { 'data-video-sound-setting': 'audioDeviceId' })
  const inputLine = labelledLine(document, 'Аудиовход', input)
  inputLine.classList.add('capture-audio-device-row')
  const { box: muted, line: mutedLine } = tickLine(document, NO_SOUND, { 'data-video-sound-setting': 'muted' })
  mutedLine.append(element(document, 'small', { class: 'field-note' }, 'Заглушить материал'))
  const volume = element(document, 'input', {
    type: 'range',
    min: 0,
    max: 100,
    step: 1,
    'data-video-sound-setting': 'volume',
  })
  const volumeText = element(document, 'output', { 'data-video-volume-value': true })
  const level = element(
    document,
    'div',
    { class: 'video-sound-settings' },
    inputLine,
    mutedLine,
    labelledLine(document, 'Громкость', volume, volumeText),
    element(document, 'p', { class: 'field-note' }, 'Звук идёт через единую шину материалов.'),
  )
  const unavailable = element(
    document,
    'p',
    { class: 'empty-place', 'data-sound-unavailable': true },
    'Для этого материала звуковые настройки недоступны.',
  )

  /* ------------------------------------------------------------ the sound that comes with a camera */

  /** The newest filling of the list: devices answer late, and another material may be open by then. */
  let filling = 0
  let offered: string | undefined
  let groupOf = new Map<string, string>()

  async function offerInputs(material: Material): Promise<void> {
    const own = (filling += 1)
    // Another material's inputs must not be seen meanwhile.
    if (offered !== material.id) inputLine.hidden = true
    offered = material.id
    if (!isDevice(material)) return
    const [devices = [], cards] = await Promise.all([mediaDevices?.enumerateDevices(), listDeckLink().catch(() => [])])
    if (own !== filling) return
    const card = resolveDeckLinkSource(cards, captureSourceOf(material))
    const isEmbedded = card !== null && usesDeckLinkAudio(material, card)
    const chosen = isEmbedded ? card.id : resolveCaptureDevicePair(devices, material).audio?.deviceId
    const stored = textOf(material.settings['audioDeviceId'])
    const inputs = devices.filter(({ kind }) => kind === 'audioinput')
    groupOf = new Map(inputs.map(({ deviceId, groupId }) => [deviceId, groupId]))
    if (card) groupOf.set(card.id, card.id)
    const isGone = chosen === undefined && stored !== ''
    offerChoices(
      input,
      [
        { value: '', text: NO_SOUND },
        ...(card?.embeddedAudio ? [{ value: card.id, text: `${card.name} — HDMI / SDI`, isOwnName: true }] : []),
        ...inputs.map(({ deviceId: value, label }, index) =>
          label === '' ? { value, text: `Аудиовход ${index + 1}` } : { value, text: label, isOwnName: true },
        ),
        ...(isGone ? [{ value: stored, text: 'Выбранный аудиовход недоступен.', disabled: true }] : []),
      ],
      chosen ?? stored,
    )
    inputLine.hidden = false
  }

  /* ------------------------------------------------------------ */

  function showRoutes(material: Material | undefined): void {
    const wanted = materialAudioRoutes(material?.settings['audioRoutes'])
    for (const { key, button } of routes) setControlActive(button, wanted[key])
  }

  function paint(material: Material): void {
    showRoutes(material)
    level.hidden = !hasLevel(material)
    unavailable.hidden = !level.hidden || material.kind === 'presentation'
    if (level.hidden) return
    if (offered !== material.id || unanswered?.materialId !== material.id) {
      muted.checked = material.settings['muted'] === true
      writeField(volume, String(volumeOf(material)))
      volumeText.textContent = `${Math.round(volumeOf(material))}%`
    }
    offerInputs(material).catch(() => undefined)
  }

  const command = (materialId: string, patch: MaterialPatch) => ({ ...stamp(), materialId, patch })
  const tellAudio = (id: string, patch: MaterialPatch) =>
    ports.audio.handle(createAudioMaterialSettingsCommand(command(id, patch)))
  const tellCapture = (id: string, patch: MaterialPatch) => ports.capture.handle(createCaptureSettingsCommand(command(id, patch)))

  /** The newest change: until its owner answers it, what he tells is older than what the operator sees here. */
  let unanswered: { readonly materialId: string } | undefined

  async function change(patch: MaterialPatch): Promise<void> {
    const before = opened()?.material
    if (!before || !hasLevel(before)) return
    const { id, kind } = before
    if (kind === 'video') {
      hearFilm(document, before, patch)
      changeVideo(patch)
      return
    }
    const own = { materialId: id }
    unanswered = own
    const isRefused = await (kind === 'audio' ? tellAudio : tellCapture)(id, patch).then(
      () => false,
      () => true,
    )
    if (unanswered === own) unanswered = undefined
    const now = opened()?.material
    if (isRefused && now?.id === id) paint(now)
  }

  for (const type of ['input', 'change'])
    volume.addEventListener(type, () => {
      volumeText.textContent = `${Math.round(volume.valueAsNumber)}%`
      void change({ volume: volume.valueAsNumber })
    })
  muted.addEventListener('change', () => void change({ muted: muted.checked }))
  input.addEventListener('change', () => {
    void change({ audioDeviceId: input.value, audioGroupId: groupOf.get(input.value) ?? '' })
  })

  return {
    page: [
      element(document, 'h3', {}, 'Куда отправлять звук этого материала'),
      element(document, 'div', { class: 'preset-line', role: 'group' }, ...routes.map(({ button }) => button)),
      element(document, 'p', { class: 'field-note' }, 'Каждый маршрут настраивается отдельно для этого материала.'),
      level,
      unavailable,
    ],
    fill: ({ material }) => paint(material),
    reset(material) {
      if (!hasLevel(material)) return undefined
      const { id, kind } = material
      unanswered = undefined
      if (kind === 'video') changeVideo(LOUD)
      else assume(id, LOUD)
      paint(withPatch(material, LOUD))
      return async () => {
        const patch = { audioRoutes: materialAudioRoutes() }
        await ports.common.handle(createMaterialSettingsUpdateCommand({ ...stamp(), materialId: id, patch }))
        if (kind === 'audio') await tellAudio(id, LOUD)
        else if (kind === 'capture') await tellCapture(id, LOUD)
      }
    },
  }
}
