import { createMaterialSettingsUpdateCommand } from '#contracts/material/material-settings-command.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { MICROPHONE_SOURCE } from '#domain/audio/hardware-audio-inputs.ts'
import type { AudioGraphController } from '../../audio/audio-graph-controller.ts'
import type { IndependentMediaAudioController } from '../../audio/independent/independent-media-audio-controller.ts'
import { offerChoices, showTrouble } from '../../toolkit/setting-row.ts'
import type { OverlayController } from '../../overlay/overlay-controller.ts'
import { element, setControlActive } from '../../toolkit/element.ts'
import type { MaterialRecord } from './material-records.ts'
import type { CommandPort } from './setting-outcomes.ts'
import { labelledLine, tickLine } from './setting-fields.ts'
import type { MaterialSection, SettingsDesk } from './settings-section.ts'

export interface ExtraSectionOptions {
  readonly desk: SettingsDesk
  readonly ports: { readonly common: CommandPort; readonly video: CommandPort }
  readonly audioGraph: Pick<AudioGraphController, 'snapshot'>
  readonly independentAudio: Pick<IndependentMediaAudioController, 'toggleMaterial' | 'isEnabled'> | undefined
  readonly overlayController: Pick<OverlayController, 'assignMaterial' | 'flush' | 'show' | 'snapshot'> | undefined
  /** What fails here and is no setting must not stop a save. */
  readonly tellFailure: (error: unknown, materialId: string) => void
  readonly close: () => void
}

const SLOTS = [1, 2, 3, 4, 5, 6, 7, 8]
/** Inputs that belong to a material already. */
const LINKED = 'material-input:'
/** A song stands ready on every stage. It is chosen where it is heard. */
const SILENT_SONG = /^audio:(?:physical-|.*preview:)/

const SOUND_ON = 'Включить независимый звук'
const SOUND_OFF = 'Выключить независимый звук'
const COPY = 'Создать независимую копию видео'

function isSinglePage({ settings, metadata }: Material): boolean {
  const counts = [settings['pageCount'], metadata?.['pageCount'], metadata?.['totalPages']]
  return Number(counts.find((count) => Number(count) !== 0 && count !== undefined)) === 1
}

const fitsOverlay = (material: Material) =>
  ['capture', 'image', 'video'].includes(material.kind) || (material.kind === 'pdf' && isSinglePage(material))

/** What else can be done with the open material: a sound that comes with it, a sound of its own, a copy, an overlay. */
export function createExtraSection({
  desk,
  ports,
  audioGraph,
  independentAudio,
  overlayController,
  tellFailure,
  close,
}: ExtraSectionOptions): MaterialSection {
  const { document, opened, stamp } = desk

  /* ------------------------------------------------------------ an input that is heard with it */

  const input = element(document, 'select', { 'data-material-audio-input': true })
  const { box: independent, line: independentLine } = tickLine(document, 'Аудиовход работает независимо от показа материала', {
    'data-material-audio-input-independent': true,
  })

  function offerInputs({ settings }: Material): void {
    const chosen = textOf(settings['audioInputSourceId'])
    const entries = Object.entries(audioGraph.snapshot().sources)
      .filter(([key]) => !key.startsWith(LINKED) && !SILENT_SONG.test(key))
      .map(([key, { routeKey, name }]) =>
        key === MICROPHONE_SOURCE
          ? { value: key, text: 'Микрофон' }
          : { value: routeKey ?? key, text: name ?? key, isOwnName: true },
      )
    const isGone = chosen !== '' && !entries.some(({ value }) => value === chosen)
    const gone = isGone ? [{ value: chosen, text: 'Сохранённый аудиовход не подключён' }] : []
    offerChoices(input, [{ value: '', text: 'Не назначен' }, ...entries, ...gone], chosen)
    independent.checked = settings['audioInputIndependent'] === true
  }

  async function link(): Promise<void> {
    const materialId = opened()?.material.id
    if (materialId === undefined) return
    const patch = { audioInputSourceId: input.value, audioInputIndependent: independent.checked }
    try {
      await ports.common.handle(createMaterialSettingsUpdateCommand({ ...stamp(), materialId, patch }))
    } catch {
      // The refusal has been told already.
      const now = opened()?.material
      if (now?.id === materialId) offerInputs(now)
    }
  }
  for (const control of [input, independent]) control.addEventListener('change', () => void link())

  /* ------------------------------------------------------------ a sound of its own */

  const sound = element(
    document,
    'button',
    { type: 'button', 'data-independent-material-audio': true },
    'Включить / выключить независимый звук',
  )

  function showSound(isOn: boolean): void {
    sound.textContent = isOn ? SOUND_OFF : SOUND_ON
    setControlActive(sound, isOn)
  }

  async function toggleSound(): Promise<void> {
    const material = opened()?.material
    if (!material || !independentAudio) return
    sound.disabled = true
    sound.textContent = 'Подготовка звука…'
    try {
      await independentAudio.toggleMaterial(structuredClone(material))
    } catch (error) {
      tellFailure(error, material.id)
    }
    sound.disabled = false
    showSound(independentAudio.isEnabled(opened()?.material.id ?? material.id))
  }
  sound.addEventListener('click', () => void toggleSound())

  /* ------------------------------------------------------------ a copy */

  const copy = element(document, 'button', { type: 'button', 'data-material-independent-copy': true }, COPY)

  async function duplicate(): Promise<void> {
    const material = opened()?.material
    if (material?.kind !== 'video') return
    const { id: materialId } = material
    const { commandId, createdAt } = stamp()
    copy.disabled = true
    try {
      await ports.video.handle({
        type: 'material.video.duplicate.v1',
        version: 1,
        commandId,
        createdAt,
        payload: { materialId },
      })
      if (opened()?.material.id === materialId) copy.textContent = 'Независимая копия добавлена'
    } catch (error) {
      tellFailure(error, materialId)
    } finally {
      copy.disabled = false
    }
  }
  copy.addEventListener('click', () => void duplicate())

  /* ------------------------------------------------------------ an overlay */

  const trouble = element(document, 'p', { role: 'status' })
  const slots = SLOTS.map((slot) => {
    const title = `Назначить в оверлей ${slot}`
    const attributes = { type: 'button', 'data-material-overlay-slot': slot, 'aria-label': title }
    const button = element(document, 'button', attributes, String(slot))
    button.addEventListener('click', () => void assign(slot))
    return button
  })
  const overlays = element(
    document,
    'fieldset',
    { class: 'material-overlay-slots' },
    element(document, 'legend', { class: 'field-note' }, 'Назначить в оверлей'),
    element(document, 'div', { class: 'preset-line' }, ...slots),
    trouble,
  )

  async function saveCapture({ material }: MaterialRecord, slot: number): Promise<boolean> {
    for (const button of slots) button.disabled = true
    try {
      await overlayController?.flush()
    } finally {
      for (const button of slots) button.disabled = false
    }
    if (opened()?.material.id !== material.id) return false
    const held = ownField(overlayController?.snapshot().slots[slot - 1]?.source, 'materialId')
    if (held === material.id) return true
    showTrouble(trouble, 'Не удалось сохранить назначение оверлея.')
    return false
  }

  async function assign(slot: number): Promise<void> {
    const record = opened()
    if (!record || !overlayController) return
    const { material, previewUrl, frame } = record
    const isCapture = material.kind === 'capture'
    showTrouble(trouble, '')
    if (isCapture && overlayController.snapshot().slots[slot - 1]?.visible) {
      showTrouble(trouble, 'Сначала скройте этот оверлей.')
      return
    }
    if (!overlayController.assignMaterial(slot, { ...material, previewUrl, frame })) {
      showTrouble(trouble, 'Материал пока недоступен для оверлея.')
      return
    }
    // What the overlays refuse they tell themselves.
    if (isCapture && !(await saveCapture(record, slot).catch(() => false))) return
    close()
    await overlayController.show()
  }

  return {
    page: [
      labelledLine(document, 'Аудиовход материала', input),
      independentLine,
      element(document, 'div', { class: 'preset-line' }, sound, copy),
      overlays,
    ],
    fill({ material }) {
      const { id, kind } = material
      offerInputs(material)
      sound.hidden = !independentAudio || !['video', 'audio', 'capture'].includes(kind)
      if (!sound.disabled) showSound(independentAudio?.isEnabled(id) === true)
      copy.hidden = kind !== 'video'
      copy.textContent = COPY
      overlays.hidden = !overlayController || !fitsOverlay(material)
      showTrouble(trouble, '')
    },
  }
}
