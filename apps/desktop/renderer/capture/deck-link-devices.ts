import { captureSourceOf, type CaptureSource, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import type { DeckLinkDevice } from '#contracts/capture/deck-link.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { textOf } from '#contracts/core/shape.ts'
import { isDeckLinkCaptureSource } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'

type Source = Pick<CaptureSource, 'captureId' | 'deviceLabel'>

/** Pages and projects may name a card with or without its maker. */
const plainName = (name: string) =>
  name
    .trim()
    .replace(/^blackmagic(?:\s+design)?\s+/i, '')
    .toLowerCase()

/** The card that a source means; null when it means none, or several of one name. */
export function resolveDeckLinkSource(devices: readonly DeckLinkDevice[], source: Source): DeckLinkDevice | null {
  if (!isDeckLinkCaptureSource(source)) return null
  const { captureId, deviceLabel } = source
  if (captureId.startsWith('decklink:')) return devices.find(({ id }) => id === captureId) ?? null
  const [device, second] = devices.filter(({ name }) => plainName(name) === plainName(deviceLabel))
  return device && !second ? device : null
}

/** As above, for opening it: a source that can only be a DeckLink is refused when it isn't there. */
export function requireDeckLinkSource(devices: readonly DeckLinkDevice[], source: Source): DeckLinkDevice | null {
  const device = resolveDeckLinkSource(devices, source)
  if (device || !(source.captureId.startsWith('decklink:') || /\b(?:decklink|ultrastudio)\b/i.test(source.deviceLabel)))
    return device
  const message = 'Устройство DeckLink недоступно или его имя совпадает с другим входом.'
  throw codedError('CAPTURE_SOURCE_UNAVAILABLE', message)
}

/** What the operator can choose: a card that is a camera of the browser, too, is listed once. */
export function mergeDeckLinkDevices(
  cameras: readonly CaptureSourceEntry[],
  deckLinkDevices: readonly DeckLinkDevice[],
): readonly CaptureSourceEntry[] {
  const names = new Set(deckLinkDevices.map(({ name }) => plainName(name)))
  return [
    ...cameras.filter(({ name, continuityCamera }) => continuityCamera || !names.has(plainName(name))),
    ...deckLinkDevices.map(({ id, name, embeddedAudio }): CaptureSourceEntry => {
      const sound = embeddedAudio ? id : ''
      return {
        id,
        kind: 'device',
        name,
        deviceLabel: name,
        deviceGroupId: id,
        audioDeviceId: sound,
        audioGroupId: sound,
        thumbnailUrl: '',
      }
    }),
  ]
}

/** Whether the sound chosen for a material is the one that comes with the card's picture. */
export function usesDeckLinkAudio(material: Pick<Material, 'source' | 'settings'>, device: DeckLinkDevice): boolean {
  const [audioDeviceId, audioGroupId] = [material.settings['audioDeviceId'], material.settings['audioGroupId']].map(textOf)
  if (!device.embeddedAudio || !(audioDeviceId || audioGroupId)) return false
  return audioDeviceId === device.id || (audioGroupId !== '' && audioGroupId === captureSourceOf(material).deviceGroupId)
}
