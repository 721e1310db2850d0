/*
 * Builds the fieldset that sets a capture material to an automatic mode or to a fixed size and
 * rate, with a line telling what the input delivers. It stays hidden until fill finds a material
 * that supports this; fill also copies the stored mode into the controls. The preset lists write
 * into the number fields, and applyMode reads only those fields before it sends the command
 * through change. paint derives what is hidden and disabled from the controls and the set of
 * unanswered materials. followStats works apart from all this and holds at most one subscription.
 */
import { createCaptureSettingsCommand } from '#contracts/material/capture-command.ts'
import { normalizeCaptureMode, supportsManualCaptureMode, type CaptureMode } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { CaptureInputState } from '../../capture/capture-input-stats.ts'
import { showTrouble } from '../../toolkit/setting-row.ts'
import { element } from '../../toolkit/element.ts'
import { userFacingError } from '../../toolkit/user-facing-error.ts'
import type { CommandPort } from './setting-outcomes.ts'
import { choiceList, labelledLine } from './setting-fields.ts'
import type { SettingsDesk } from './settings-section.ts'

export interface CaptureModeBlockOptions {
  readonly desk: SettingsDesk
  readonly port: CommandPort
  /** A save waits for this work. */
  readonly follow: (work: Promise<unknown>) => Promise<unknown>
  /** Whether the operator sees this block, if the material has it. */
  readonly isShown: () => boolean
  readonly subscribeStats: ((materialId: string, listener: (state: CaptureInputState) => void) => () => void) | undefined
}

const CUSTOM = 'custom'
const OTHER = [CUSTOM, 'Другое'] as const
const SIZES = [
  ['640×480', '640×480'],
  ['1280×720', '720p · 1280×720'],
  ['1920×1080', '1080p · 1920×1080'],
  ['2560×1440', '1440p · 2560×1440'],
  ['3840×2160', '4K UHD · 3840×2160'],
  OTHER,
] as const
/**
 * presetOf compares these with String(fps), so a value must have the form a number prints as: 24
 * finds "24" but would miss "24.0".
 */
const RATES = [...['23.976', '24', '25', '29.97', '30', '50', '59.94', '60'].map((rate) => [rate, rate] as const), OTHER]
const USUAL: CaptureMode = { width: 1920, height: 1080, fps: 30 }

const IDLE = 'Включите источник в предпросмотре, чтобы увидеть фактический режим.'

/**
 * A missing or zero size counts as not known yet. The outer Number drops trailing zeros: 29.97003
 * reads 29.97, and 30 reads 30 instead of 30.00.
 */
function describeInput(state: CaptureInputState | undefined): string {
  if (!state) return IDLE
  const { status, width, height, fps } = state
  if (status === 'unavailable') return 'Нет сигнала'
  if (width && height)
    return fps
      ? `Фактический режим: ${width}×${height} · ${Number(fps.toFixed(2))} кадров/с`
      : `Фактическое разрешение: ${width}×${height}`
  return status === 'measuring' || status === 'live' ? 'Ожидаем кадры источника…' : IDLE
}

const modeOf = ({ settings }: Material) => (settings['captureMode'] ?? null) as CaptureMode | null
/**
 * Lets two mode objects be compared by value: 1920 by 1080 at 30 becomes "1920:1080:30".
 */
const keyOf = (mode: CaptureMode | null) => (mode ? `${mode.width}:${mode.height}:${mode.fps}` : 'auto')
/**
 * A select goes blank when given a value it does not list. A stored 1920×1200 therefore selects
 * "custom", and paint then shows the number fields holding it.
 */
const presetOf = (select: HTMLSelectElement, value: string) =>
  [...select.options].some((option) => option.value === value) ? value : CUSTOM

/** Lets the operator fix the size and rate of a camera, and says what it really delivers. */
export function createCaptureModeBlock({ desk, port, follow, isShown, subscribeStats }: CaptureModeBlockOptions) {
  const { document, opened, stamp } = desk
  const mark = (name: string) => ({ [`data-capture-mode-${name}`]: true })
  // The limits only guide the browser's field. Nothing here asks it whether the input is valid;
  // normalizeCaptureMode decides that on applying.
  const number = (name: string, label: string, limits: { readonly max: number; readonly step: number | 'any' }) => {
    const input = element(document, 'input', { type: 'number', min: 1, ...limits, required: true, ...mark(name) })
    return { input, line: labelledLine(document, label, element(document, 'span'), input) }
  }

  const type = choiceList(document, { ...mark('type'), 'aria-label': 'Режим захвата' }, [
    ['auto', 'Авто'],
    ['manual', 'Вручную'],
  ])
  const size = choiceList(document, mark('resolution'), SIZES)
  const rate = choiceList(document, mark('fps-preset'), RATES)
  const width = number('width', 'Ширина', { max: 8192, step: 1 })
  const height = number('height', 'Высота', { max: 8192, step: 1 })
  const fps = number('fps', 'Своя частота кадров', { max: 60, step: 'any' })
  const sizeRow = element(document, 'div', mark('size'), width.line, height.line)
  const rateRow = element(document, 'div', mark('custom-fps'), fps.line)
  const manual = element(
    document,
    'div',
    mark('manual'),
    labelledLine(document, 'Разрешение', size),
    sizeRow,
    labelledLine(document, 'Кадров/с', rate),
    rateRow,
  )
  const apply = element(document, 'button', { type: 'button', ...mark('apply') }, 'Применить')
  const trouble = element(document, 'p', { role: 'status', ...mark('error') })
  const actual = element(document, 'p', { class: 'field-note', ...mark('actual') }, IDLE)
  const root = element(
    document,
    'fieldset',
    { class: 'material-capture-mode', hidden: true },
    element(document, 'legend', {}, 'Режим захвата'),
    element(document, 'div', { class: 'setting-line' }, element(document, 'span'), type),
    manual,
    apply,
    trouble,
    actual,
  )

  // Ids of materials whose command is still unanswered. It is a set because another material can
  // be opened and applied meanwhile.
  const applying = new Set<string>()
  // The stored mode last copied into the controls, which may differ from what they show now.
  let filled: { readonly materialId: string; readonly key: string } | undefined
  let measured: { readonly materialId: string; readonly end: () => void } | undefined

  const capable = () => {
    const material = opened()?.material
    return material?.kind === 'capture' && supportsManualCaptureMode(material.source) ? material : undefined
  }

  const tellTrouble = (text: string) => showTrouble(trouble, text)

  // Hidden number fields are disabled too, but keep their values, and chosenMode still reads them.
  function paint(): void {
    const isApplying = applying.has(opened()?.material.id ?? '')
    const isManual = type.value === 'manual'
    const isFree = isManual && !isApplying
    manual.hidden = !isManual
    sizeRow.hidden = size.value !== CUSTOM
    rateRow.hidden = rate.value !== CUSTOM
    for (const control of [apply, type]) control.disabled = isApplying
    for (const control of [size, rate]) control.disabled = !isFree
    for (const { input } of [width, height]) input.disabled = !isFree || sizeRow.hidden
    fps.input.disabled = !isFree || rateRow.hidden
    apply.textContent = isApplying ? 'Применяем…' : 'Применить'
  }

  /** What the operator has chosen and not applied yet stays, unless the stored mode is another one by now. */
  function fill(restore = false): void {
    const material = capable()
    root.hidden = material === undefined
    if (!material) return
    const mode = modeOf(material)
    const next = { materialId: material.id, key: keyOf(mode) }
    if (filled?.materialId !== next.materialId) tellTrouble('')
    // Say 1920:1080:30 is stored and the operator has picked 1280×720 without applying it. Another
    // fill with the same key keeps 1280×720; if the stored rate becomes 24, the key differs and
    // the pick is overwritten. `restore` overwrites it in any case.
    if (restore || filled?.materialId !== next.materialId || filled.key !== next.key) {
      filled = next
      type.value = mode ? 'manual' : 'auto'
      // An automatic mode has no numbers, so the usual ones stand ready for a switch to manual.
      const shown = mode ?? USUAL
      size.value = presetOf(size, `${shown.width}×${shown.height}`)
      rate.value = presetOf(rate, String(shown.fps))
      width.input.value = String(shown.width)
      height.input.value = String(shown.height)
      fps.input.value = String(shown.fps)
    }
    paint()
  }

  /** Throws what the contract says of an impossible mode. */
  const chosenMode = () =>
    type.value === 'auto'
      ? null
      : normalizeCaptureMode({
          width: width.input.valueAsNumber,
          height: height.input.valueAsNumber,
          fps: fps.input.valueAsNumber,
        })

  async function change(materialId: string, captureMode: CaptureMode | null): Promise<void> {
    const isOpen = () => opened()?.material.id === materialId
    try {
      await port.handle(createCaptureSettingsCommand({ ...stamp(), materialId, patch: { captureMode } }))
    } catch (error) {
      // Another material may have been opened during the wait; its controls and message must not
      // be touched by this failure.
      if (!isOpen()) return
      // Goes before the message, because fill clears the trouble text when it meets a material it
      // was not last filled from.
      fill(true)
      tellTrouble(userFacingError(error, 'Не удалось применить режим захвата.'))
    } finally {
      applying.delete(materialId)
      // The fill above painted while the id was still in the set, so only this second paint frees
      // the controls.
      if (isOpen()) paint()
    }
  }

  function applyMode(): void {
    const material = capable()
    if (!material || applying.has(material.id)) return
    let mode: CaptureMode | null
    try {
      mode = chosenMode()
    } catch {
      tellTrouble('Укажите целые ширину и высоту до 8192 и частоту от 1 до 60 кадров/с.')
      return
    }
    tellTrouble('')
    // Must come before change is called. That function runs at once up to its await, and if it
    // failed there, its delete would precede this add and the material would stay locked.
    applying.add(material.id)
    paint()
    void follow(change(material.id, mode))
  }

  function showInput(state?: CaptureInputState): void {
    const text = describeInput(state)
    if (actual.textContent !== text) actual.textContent = text
  }

  /** A source is measured only while somebody looks. */
  function followStats(): void {
    const materialId = isShown() ? capable()?.id : undefined
    // Also returns when both are undefined, so repeated calls neither subscribe again nor reset
    // the text.
    if (measured?.materialId === materialId) return
    measured?.end()
    measured = undefined
    // Without an argument this puts back the idle text, so the former source's figures do not
    // linger.
    showInput()
    if (materialId === undefined) return
    // Told once while it subscribes, before there is a way to end it.
    let isWanted = true
    const unsubscribe = subscribeStats?.(materialId, (state) => {
      if (isWanted) showInput(state)
    })
    // The flag falls first: a report arriving during or after unsubscribing can no longer
    // overwrite the line of the next material.
    const end = () => {
      isWanted = false
      unsubscribe?.()
    }
    measured = { materialId, end }
  }

  type.addEventListener('change', () => {
    tellTrouble('')
    paint()
  })
  manual.addEventListener('input', () => tellTrouble(''))
  manual.addEventListener('change', () => {
    // Copies a preset into the fields that chosenMode reads: "1280×720" splits into 1280 and 720.
    // The separator is the × sign used in SIZES, not the letter x. With "custom" the previous
    // numbers remain as a starting point.
    if (size.value !== CUSTOM) [width.input.value, height.input.value] = size.value.split('×') as [string, string]
    if (rate.value !== CUSTOM) fps.input.value = rate.value
    paint()
  })
  apply.addEventListener('click', applyMode)

  return Object.freeze({
    root,
    fill,
    followStats,
    /** The next opening shows what is stored. */
    forget: () => void (filled = undefined),
    resetMode(): void {
      const material = capable()
      // applyMode checks this as well, but by then the type would already read automatic while
      // another mode is still being applied.
      if (!material || applying.has(material.id)) return
      type.value = 'auto'
      applyMode()
    },
    // Ends the measuring only; a command already sent runs on.
    dispose: () => measured?.end(),
  })
}
