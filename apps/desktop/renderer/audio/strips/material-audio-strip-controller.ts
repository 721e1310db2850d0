import type { ProcessAudioState } from '#contracts/audio/process-audio-state.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import { createAudioMaterialSettingsCommand } from '#contracts/material/audio-material-command.ts'
import { createCaptureSettingsCommand } from '#contracts/material/capture-command.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { createVideoSettingsCommand } from '#contracts/video/create-video-command.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createBeat } from '#application/core/beat.ts'
import type { StudioBridge } from '../../../preload/studio-bridge.ts'
import { setControlActive } from '../../toolkit/element.ts'
import { pageElement } from '../../toolkit/page-element.ts'
import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import { failureCode, userFacingError } from '../../toolkit/user-facing-error.ts'
import { createLevelStrip, type LevelStrip, type SoloLook } from './level-strip.ts'
import { createMaterialLevels, type MaterialLevelsOptions } from './material-levels.ts'
import { createStageRoles } from './stage-roles.ts'
import { createVolumeCommands } from './volume-commands.ts'

export interface MaterialAudioStripOptions extends Omit<MaterialLevelsOptions, 'roles' | 'settingsOf' | 'report'> {
  readonly document: Document
  readonly window: Window
  readonly bridge: Pick<
    StudioBridge,
    | 'videoEvents'
    | 'audioMaterialEvents'
    | 'captureEvents'
    | 'projectEvents'
    | 'sceneEvents'
    | 'streamScene'
    | 'videoCommands'
    | 'audioMaterialCommands'
    | 'captureCommands'
  >
  readonly graph: Pick<AudioGraphCoordinator, 'snapshot'>
  readonly idFactory: () => string
  readonly now: () => string
}

const TICK_MS = 80
/** The highest that sixteen bits can say. */
const CLIPPED = 32_767 / 32_768
const CLIP_HOLD_MS = 800
const LISTS = ['#videoMaterials', '#audioMaterials', '#captureMaterials', '#compositionMaterials']
const KINDS = [
  ['video', 'videoEvents'],
  ['audio', 'audioMaterialEvents'],
  ['capture', 'captureEvents'],
] as const
/** Comes many times a second and tells nothing new of the material itself. */
const IS_TRANSPORT = /^(video|audio-material)\.(position|playback)\.changed\.v1$/
const CARD = '.media-item[data-material-id]'
const CONTROL = '[data-material-audio-strip]'

const closest = (target: EventTarget | null, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null
const volumeOf = ({ settings }: Material): number => Number(settings['volume'] ?? 100)

/** The level strips on the cards: how loud each material is, and the fader that sets it. */
export function createMaterialAudioStripController(options: MaterialAudioStripOptions) {
  const { document, window, bridge, graph, solo, idFactory, now } = options
  const clock = () => window.performance.now()
  const materials = new Map<string, Material>()
  const open = new Set<string>()
  const strips = new Map<HTMLElement, LevelStrip>()
  const clippedUntil = new Map<string, number>()
  const soloErrors = new Map<string, string>()
  const ending = new AbortController()
  const { signal } = ending
  let dragged: HTMLElement | null = null

  const report = (error: unknown) =>
    reportRuntimeError(document, {
      source: 'materialSettings',
      code: failureCode(error) ?? 'MATERIAL_LEVEL_FAILED',
      message: userFacingError(error),
    })
  const roles = createStageRoles(clock)
  const levels = createMaterialLevels({ ...options, roles, settingsOf: (id) => materials.get(id)?.settings, report })
  const volumes = createVolumeCommands({
    window,
    send: sendVolume,
    onSettled: paint,
    onFailure(materialId, error) {
      const material = materials.get(materialId)
      for (const strip of stripsOf(materialId)) strip.setVolume(material ? volumeOf(material) : 100)
      report(error)
    },
  })

  const stamp = () => ({ commandId: idFactory(), createdAt: now() })

  function sendVolume(materialId: string, volume: number): Promise<unknown> | undefined {
    const command = { ...stamp(), materialId, patch: { volume } }
    switch (materials.get(materialId)?.kind) {
      case undefined:
        return undefined
      case 'capture':
        return bridge.captureCommands.handle(createCaptureSettingsCommand(command))
      case 'audio':
        return bridge.audioMaterialCommands.handle(createAudioMaterialSettingsCommand(command))
      default:
        return bridge.videoCommands.handle(createVideoSettingsCommand(command))
    }
  }

  /* ------------------------------------------------------------ cards */

  const cardsOf = (materialId: string) =>
    document.querySelectorAll<HTMLElement>(`.media-item[data-material-id="${CSS.escape(materialId)}"]`)
  const idOf = (card: HTMLElement) => card.dataset['materialId'] ?? ''
  const stripsOf = (materialId: string) => [...strips].flatMap(([card, strip]) => (idOf(card) === materialId ? [strip] : []))

  function soloLookOf(material: Material): SoloLook | null {
    if (!solo?.supports(material)) return null
    const { materialId, phase, deviceId } = solo.snapshot()
    const pressed = materialId === material.id
    const usual = pressed
      ? 'Остановить прослушивание'
      : deviceId
        ? 'Прослушать в наушниках'
        : 'Выберите выход «Наушники» в настройках звука'
    return { pressed, busy: pressed && phase === 'loading', title: soloErrors.get(material.id) ?? usual }
  }

  function paintCard(card: HTMLElement): void {
    const id = idOf(card)
    const control = card.querySelector<HTMLButtonElement>(CONTROL)
    const material = materials.get(id)
    const isOpen = open.has(id) && material !== undefined && control !== null && !control.disabled
    card.classList.toggle('audio-strip-open', isOpen)
    if (control) setControlActive(control, isOpen)
    let strip = strips.get(card)
    if (!isOpen) {
      strip?.element.remove()
      strips.delete(card)
      return
    }
    if (!strip) {
      strip = createLevelStrip(document, { hasFader: material.kind !== 'composition' })
      strips.set(card, strip)
      metering.keep(TICK_MS)
      card.append(strip.element)
    }
    const isHeld = card === dragged || (volumes.isInFlight(id) && volumes.pending(id) === undefined)
    if (!isHeld) strip.setVolume(volumes.pending(id) ?? volumeOf(material))
    strip.showSolo(soloLookOf(material))
  }

  function paint(materialId: string): void {
    if (!signal.aborted) cardsOf(materialId).forEach(paintCard)
  }

  function toggle(materialId: string): void {
    if (open.delete(materialId)) clippedUntil.delete(materialId)
    else open.add(materialId)
    paint(materialId)
  }

  /* ------------------------------------------------------------ what is known */

  function forget(materialId: string): void {
    materials.delete(materialId)
    open.delete(materialId)
    volumes.forget(materialId)
    clippedUntil.delete(materialId)
    soloErrors.delete(materialId)
    solo?.stop(materialId)
    paint(materialId)
  }

  function follow(kind: Material['kind'], event: DomainEvent): void {
    const material = ownField(event, 'material')
    if (event.type.endsWith('.removed.v1')) forget(String(ownField(event, 'materialId')))
    else if (event.type.endsWith('.library.reset.v1')) {
      for (const known of [...materials.values()]) if (known.kind === kind) forget(known.id)
    } else if (isRecord(material) && material['kind'] === kind) {
      const { id } = material as unknown as Material
      if (IS_TRANSPORT.test(event.type) && materials.has(id)) return
      materials.set(id, material as unknown as Material)
      if (open.has(id)) paint(id)
    }
  }

  function followPreviewVideo(event: DomainEvent): void {
    if (!IS_TRANSPORT.test(event.type) || ownField(event, 'surface') !== 'preview') return
    roles.followPreviewVideo(String(ownField(ownField(event, 'material'), 'id')), ownField(event, 'state') as object)
  }

  function followProject({ project }: { readonly project?: ProjectDocument }): void {
    if (!project) return
    const compositions = project.workspace.materials.filter(({ kind }) => kind === 'composition')
    const ids = new Set(compositions.map(({ id }) => id))
    for (const known of [...materials.values()]) if (known.kind === 'composition' && !ids.has(known.id)) forget(known.id)
    for (const composition of compositions) {
      materials.set(composition.id, composition)
      if (open.has(composition.id)) paint(composition.id)
    }
  }

  /* ------------------------------------------------------------ the operator's hand */

  async function muteCapture(materialId: string): Promise<void> {
    const material = materials.get(materialId)
    if (!material) return
    const patch = { muted: material.settings['muted'] !== true }
    try {
      await bridge.captureCommands.handle(createCaptureSettingsCommand({ ...stamp(), materialId, patch }))
    } catch (error) {
      report(error)
    }
  }

  async function toggleSolo(materialId: string): Promise<void> {
    const material = materials.get(materialId)
    if (!solo || !material) return
    soloErrors.delete(materialId)
    if (solo.snapshot().materialId === materialId) {
      solo.stop(materialId)
      return
    }
    try {
      await solo.toggle(material)
    } catch (error) {
      soloErrors.set(materialId, userFacingError(error))
      paint(materialId)
      report(error)
    }
  }

  function press({ target }: MouseEvent): void {
    const card = closest(target, CARD)
    if (!card) return
    const materialId = idOf(card)
    const control = closest(target, CONTROL)
    const capture = closest(target, '[data-capture-mute]')
    if (control instanceof HTMLButtonElement && !control.disabled) toggle(materialId)
    else if (capture) void muteCapture(capture.dataset['captureMute'] ?? materialId)
    else if (closest(target, '[data-level-solo]')) void toggleSolo(materialId)
  }

  function moveFader(event: Event): void {
    const { target } = event
    const card = closest(target, '.level-strip') && closest(target, CARD)
    if (!card || !(target instanceof HTMLInputElement)) return
    event.stopPropagation()
    const volume = Math.min(100, Math.max(0, target.valueAsNumber))
    if (!materials.has(idOf(card)) || Number.isNaN(volume)) return
    strips.get(card)?.setVolume(volume)
    volumes.set(idOf(card), volume)
  }

  /** A card that can be dragged would follow the hand on its fader. */
  function hold({ target }: PointerEvent): void {
    letGo()
    const fader = closest(target, '.level-strip .fader')
    dragged = fader && closest(fader, CARD)
    if (dragged) dragged.draggable = false
  }

  function letGo(): void {
    const card = dragged
    dragged = null
    if (!card) return
    card.draggable = true
    paintCard(card)
  }

  /* ------------------------------------------------------------ the bars */

  const isRendered = (card: HTMLElement) => card.isConnected && card.checkVisibility({ contentVisibilityAuto: true })

  function tick(): void {
    let sources: ReturnType<typeof graph.snapshot>['sources'] | undefined
    const shown = new Map<string, LevelStrip[]>()
    for (const [card, strip] of strips) {
      if (!card.isConnected) strips.delete(card)
      else if (isRendered(card)) shown.set(idOf(card), [...(shown.get(idOf(card)) ?? []), strip])
    }
    for (const [id, own] of shown) {
      const material = materials.get(id)
      if (!material) continue
      const { peaks, place } = levels.read(material, () => (sources ??= graph.snapshot().sources))
      const time = clock()
      if (Math.max(...peaks) >= CLIPPED) clippedUntil.set(id, time + CLIP_HOLD_MS)
      const isClipped = (clippedUntil.get(id) ?? 0) > time
      if (!isClipped) clippedUntil.delete(id)
      for (const strip of own) strip.showLevel(peaks, isClipped, place)
    }
    levels.tidy()
    if (strips.size === 0) metering.keep(0)
  }
  const metering = createBeat(tick)

  /* ------------------------------------------------------------ */

  document.addEventListener('click', press, { signal })
  for (const name of ['input', 'change']) document.addEventListener(name, moveFader, { signal, capture: true })
  document.addEventListener('pointerdown', hold, { signal, capture: true })
  for (const name of ['pointerup', 'pointercancel'] as const) document.addEventListener(name, letGo, { signal, capture: true })
  window.addEventListener('blur', letGo, { signal })
  window.addEventListener(
    'message',
    ({ source, data }: MessageEvent<unknown>) => {
      if (source === window && isRecord(data) && data['type'] === 'lyr2-process-audio-state')
        levels.followApplication(data as unknown as ProcessAudioState)
    },
    { signal },
  )

  // Cards that are made anew get their open strips back.
  const observer = new MutationObserver((records) => {
    const added = records.flatMap(({ addedNodes }) => [...addedNodes])
    for (const card of added) if (card instanceof HTMLElement && open.has(idOf(card))) paintCard(card)
  })
  for (const list of LISTS) observer.observe(pageElement(document, list), { childList: true })

  let soloing: string | null = null
  const unsubscribe = [
    ...KINDS.map(([kind, events]) => bridge[events].subscribe((event: DomainEvent) => follow(kind, event))),
    bridge.videoEvents.subscribe(followPreviewVideo),
    bridge.projectEvents.subscribe(followProject),
    bridge.sceneEvents.subscribe(roles.followScene),
    bridge.streamScene.subscribe(roles.followStream),
    solo?.subscribe(({ materialId }) => {
      if (materialId === null && soloing === null) soloErrors.clear()
      const touched = materialId === null && soloing === null ? [...open] : [soloing, materialId]
      soloing = materialId
      for (const id of touched) if (id !== null) paint(id)
    }),
  ]

  return Object.freeze({
    dispose(): void {
      if (signal.aborted) return
      metering.keep(0)
      letGo()
      ending.abort()
      observer.disconnect()
      for (const end of unsubscribe) end?.()
      volumes.dispose()
      open.clear()
      for (const card of [...strips.keys()]) paintCard(card)
      levels.tidy()
      levels.tidy()
    },
  })
}
