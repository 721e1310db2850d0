/*
 * Shows the playback controls that suit the open material and carries their changes to whoever
 * owns its settings. `playedAs` sorts a material into a playable kind or undefined, and `paint`
 * uses that to reveal the matching block or the placeholder. Edits of films leave through
 * `changeVideo`; the other kinds go through `change`, which looks up a port and a command builder
 * in `owners`. `reset` paints the defaults at once, and for kinds other than video it hands back a
 * function that sends them later.
 */
import { createAudioMaterialSettingsCommand } from '#contracts/material/audio-material-command.ts'
import { createImageFolderPlaybackCommand, createImageFolderSettingsCommand } from '#contracts/material/image-folder-command.ts'
import { createPdfPlaybackControlCommand, createPdfSettingsUpdateCommand } from '#contracts/pdf/create-pdf-command.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import { createPresentationCommand, createPresentationSettingsCommand } from '#contracts/presentation/presentation-command.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { element } from '../../toolkit/element.ts'
import { withPatch } from './material-records.ts'
import { createPagedPlayback, PAGED_DEFAULTS } from './paged-playback.ts'
import type { MaterialPatch } from './patch-queue.ts'
import type { CommandPort } from './setting-outcomes.ts'
import { tickLine } from './setting-fields.ts'
import type { MaterialSection, SettingsDesk } from './settings-section.ts'
import type { VideoTrim } from './video-trim.ts'

export interface PlaybackPorts {
  readonly pdf: CommandPort
  readonly presentation: CommandPort
  readonly imageFolder: CommandPort
  readonly audio: CommandPort
}

export interface PlaybackSectionOptions {
  readonly desk: SettingsDesk
  readonly ports: PlaybackPorts
  readonly trim: VideoTrim
  /** Changes of films wait for each other. */
  readonly changeVideo: (patch: MaterialPatch) => void
  /** Lays values over the record until the owner says otherwise. */
  readonly assume: (materialId: string, patch: MaterialPatch) => void
}

export interface PlaybackSection extends MaterialSection {
  /** Says that the open film still goes on as before: what plays forth and back has to be made first. */
  readonly tellFootage: (isBeingMade: boolean) => void
}

type Kind = 'audio' | 'video' | 'pdf' | 'presentation' | 'image-folder'

const NOTHING = 'Для этого материала настройки воспроизведения недоступны.'

const FOOTAGE_NOTE = 'В режиме футажа звук отключается автоматически.'
const FOOTAGE_WORK = 'Подготовка футажа…'

/**
 * The third column says how a missing setting reads: with true the box is ticked unless the record
 * holds false, with false it is ticked only when the record holds true.
 */
const VIDEO_TICKS = [
  ['autoplay', 'Автовоспроизведение при переходе в Основной экран', true],
  ['restartOnShow', 'При показе начинать с начала диапазона', false],
  ['pauseOnHide', 'Пауза после снятия с экрана', true],
  ['pingPong', 'Режим футажа: вперёд–назад', false],
  ['loop', 'Зациклить видео', false],
] as const
const AUDIO_TICKS = [
  ['autoplay', 'Автозапуск в основном экране', false],
  ['loop', 'Зациклить AUDIO', false],
] as const

/**
 * Serves twice: as the patches that `reset` applies, and through its keys as the list of kinds
 * that `playedAs` accepts. A new key therefore also needs an entry in `blocks` and, unless its
 * edits go the way of films, in `owners`.
 */
const DEFAULTS: Readonly<Record<Kind, MaterialPatch>> = {
  audio: { autoplay: true, loop: false },
  video: { autoplay: true, loop: false, pingPong: false, trimStart: 0, trimEnd: null },
  pdf: PAGED_DEFAULTS,
  presentation: PAGED_DEFAULTS,
  'image-folder': { ...PAGED_DEFAULTS, shuffle: false },
}

/** A simple deck is shown as pictures of its pages, and plays like a document. */
const isStaticDeck = ({ kind, metadata }: Material) => kind === 'presentation' && metadata?.['route'] === 'quicklook-pdf'

/**
 * A presentation counts only when it is a static deck; other decks get the placeholder.
 * `Object.hasOwn` keeps inherited names such as "toString" from passing as a kind, which is what
 * makes the cast sound.
 */
function playedAs(material: Material): Kind | undefined {
  const { kind } = material
  if (kind === 'presentation') return isStaticDeck(material) ? kind : undefined
  return Object.hasOwn(DEFAULTS, kind) ? (kind as Kind) : undefined
}

/** How the open material plays once it is shown. */
export function createPlaybackSection({ desk, ports, trim, changeVideo, assume }: PlaybackSectionOptions): PlaybackSection {
  const { document, opened, stamp } = desk

  /** How each other kind is told its settings, and how its pages stop turning. */
  const owners: Readonly<
    Record<
      Exclude<Kind, 'video'>,
      {
        readonly port: CommandPort
        readonly settings: (materialId: string, patch: MaterialPatch) => object
        /**
         * Left out for audio, whose reset then ends after the settings command.
         */
        readonly pause?: (materialId: string, surface: DirectionStage) => object
      }
    >
  > = {
    audio: {
      port: ports.audio,
      // `stamp()` is called anew for each command, so two commands do not share one result of it.
      // It is spread first, so the fields named after it win over equal ones in the stamp.
      settings: (materialId, patch) => createAudioMaterialSettingsCommand({ ...stamp(), materialId, patch }),
    },
    pdf: {
      port: ports.pdf,
      settings: (materialId, patch) => createPdfSettingsUpdateCommand({ ...stamp(), materialId, patch }),
      pause: (materialId, surface) => createPdfPlaybackControlCommand({ ...stamp(), materialId, surface, action: 'pause' }),
    },
    presentation: {
      port: ports.presentation,
      settings: (materialId, patch) => createPresentationSettingsCommand({ ...stamp(), materialId, patch }),
      pause: (materialId, surface) =>
        createPresentationCommand({
          ...stamp(),
          type: 'pptx.playback.control.v1',
          payload: { materialId, surface, action: 'pause' },
        }),
    },
    'image-folder': {
      port: ports.imageFolder,
      settings: (materialId, patch) => createImageFolderSettingsCommand({ ...stamp(), materialId, patch }),
      pause: (materialId, surface) => createImageFolderPlaybackCommand({ ...stamp(), materialId, surface, action: 'pause' }),
    },
  }

  /** What is refused, here or by the owner, is taken back; what he accepted meanwhile stays. */
  async function change(patch: MaterialPatch): Promise<void> {
    // The material is taken before the wait and kept, because another one may be open by the time
    // the port answers. With nothing open, an unplayable material or a film, the patch is dropped
    // here.
    const material = opened()?.material
    const kind = material && playedAs(material)
    if (!kind || kind === 'video') return
    try {
      const { port, settings } = owners[kind]
      await port.handle(settings(material.id, patch))
    } catch {
      // Reads the open material afresh and repaints only if it is still the same one. Painting the
      // object captured earlier could bring back values that have changed during the wait, or show
      // the settings of a material that is no longer open.
      const now = opened()?.material
      if (now?.id === material.id) paint(now)
    }
  }
  // The promise can be dropped because `change` catches both a failing port and a throw while the
  // command is built.
  const changeSoon = (patch: MaterialPatch) => void change(patch)

  // Makes one line per row and wires it to `tell`, which receives a patch with just the changed
  // key. `show` is the way back, from record to box; setting `checked` from code fires no change
  // event, so painting does not send anything.
  function ticksOf(rows: typeof VIDEO_TICKS | typeof AUDIO_TICKS, mark: string, tell: (patch: MaterialPatch) => void) {
    return rows.map(([key, words, isUsual]) => {
      const { box, line } = tickLine(document, words, { [mark]: key })
      box.addEventListener('change', () => tell({ [key]: box.checked }))
      // For an empty record `pauseOnHide` comes out ticked and `pingPong` unticked.
      const show = ({ settings }: Material) => void (box.checked = isUsual ? settings[key] !== false : settings[key] === true)
      return { key, line, show }
    })
  }

  const audioTicks = ticksOf(AUDIO_TICKS, 'data-audio-setting', changeSoon)
  const videoTicks = ticksOf(VIDEO_TICKS, 'data-video-setting', changeVideo)
  const note = element(document, 'p', { class: 'field-note', role: 'status' }, FOOTAGE_NOTE)
  // One set of controls serves both documents and static decks. It need not know which is open,
  // since `change` picks the owner from the open material at the moment of the edit.
  const pages = createPagedPlayback(document, {
    className: 'pdf-playback-settings',
    mark: 'data-pdf-setting',
    canShuffle: false,
    change: changeSoon,
  })
  const pictures = createPagedPlayback(document, {
    className: 'image-folder-playback-settings',
    mark: 'data-image-folder-setting',
    canShuffle: true,
    change: changeSoon,
  })
  // The kinds of the blocks do not overlap, so `paint` shows one block at most.
  const blocks: readonly {
    readonly kinds: readonly Kind[]
    readonly root: HTMLElement
    readonly fill: (material: Material) => void
  }[] = [
    {
      kinds: ['audio'],
      root: element(document, 'div', { class: 'audio-playback-settings' }, ...audioTicks.map(({ line }) => line)),
      fill: (material) => audioTicks.forEach(({ show }) => show(material)),
    },
    {
      kinds: ['video'],
      root: element(
        document,
        'div',
        { class: 'video-playback-settings' },
        ...videoTicks.flatMap(({ key, line }) => (key === 'pingPong' ? [line, note] : [line])),
        trim.root,
      ),
      // The trim controls live in this block and are filled along with the ticks, so both show the
      // same record.
      fill(material) {
        videoTicks.forEach(({ show }) => show(material))
        trim.fill(material)
      },
    },
    { kinds: ['pdf', 'presentation'], ...pages },
    { kinds: ['image-folder'], ...pictures },
  ]
  const placeholder = element(document, 'p', { class: 'empty-place', 'data-playback-copy': true })

  // Hidden blocks are not filled and keep their old values; that does no harm because a block is
  // filled in the same pass that reveals it.
  function paint(material: Material): void {
    const kind = playedAs(material)
    for (const { kinds, root, fill } of blocks) {
      root.hidden = kind === undefined || !kinds.includes(kind)
      if (!root.hidden) fill(material)
    }
    placeholder.hidden = kind !== undefined
    // The text is emptied as well as hidden, so the message is present only while it applies.
    placeholder.textContent = kind === undefined ? NOTHING : ''
  }

  return {
    page: [...blocks.map(({ root }) => root), placeholder],
    fill: ({ material }) => paint(material),
    tellFootage: (isBeingMade) => void (note.textContent = isBeingMade ? FOOTAGE_WORK : FOOTAGE_NOTE),
    // Returns undefined when nothing is left to send: for unplayable materials, and for films,
    // whose defaults have already gone to `changeVideo`. `material` is the record from before the
    // reset, so the defaults are laid over it for painting.
    reset(material) {
      const kind = playedAs(material)
      if (!kind) return undefined
      if (kind === 'video') {
        changeVideo(DEFAULTS.video)
        paint(withPatch(material, DEFAULTS.video))
        return undefined
      }
      const { port, settings, pause } = owners[kind]
      assume(material.id, DEFAULTS[kind])
      paint(withPatch(material, DEFAULTS[kind]))
      // Runs only when the caller calls it. The steps go strictly in turn: a document gets its
      // settings, then a pause on preview, then a pause on program, while audio gets the settings
      // alone. A rejection skips the remaining steps and reaches the caller.
      return async () => {
        await port.handle(settings(material.id, DEFAULTS[kind]))
        if (!pause) return
        for (const surface of ['preview', 'program'] as const) await port.handle(pause(material.id, surface))
      }
    },
  }
}
