import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createPacedTask } from '#application/core/paced-task.ts'
import { createPlayerService } from '#application/player/player-service.ts'
import type { PlayerFileAvailability, PlayerFileSelection, Waveform } from '#contracts/player/player-files.ts'
import type { PlayerSettings, PlayerTrack } from '#contracts/player/player-set.ts'
import { playingTrackIn } from '#domain/player/load-player-set.ts'
import { playlistOf, trackOf } from '#domain/player/player-tracks.ts'
import type { AudioGraphRuntime } from '../audio/graph/audio-graph-runtime.ts'
import { type FileLoopOptions, openFileLoop } from '../audio/loops/open-file-loop.ts'
import type { MaterialSoloController } from '../audio/solo/material-solo-controller.ts'
import { bindFileDrops } from '../project/file-drops.ts'
import { closeContextMenu, openContextMenu, type MenuPlace } from '../toolkit/context-menu.ts'
import { setControlActive } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { scrollByWheel } from '../toolkit/scroll-by-wheel.ts'
import { showStudioDialog } from '../toolkit/studio-dialog.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { addMusic, tellMusicFailures } from './add-music.ts'
import { createMusicSearch } from './music-search.ts'
import { bindPlayerSettingsForm } from './player-settings-form.ts'
import { createPlayerTrackDecoder } from './player-track-decoder.ts'
import { createPlayerTransport } from './player-transport.ts'
import { bindPlayerVolume } from './player-volume.ts'
import { createPlayerWaveform } from './player-waveform.ts'
import { bindPlaylistActions } from './playlist-actions.ts'
import { createPlaylistView, isTranslatedPlaylist } from './playlist-view.ts'
import { createRowNaming } from './row-naming.ts'
import { createSelectedTrack } from './selected-track.ts'
import { bindTrackDrag } from './track-drag.ts'
import { openTrackEditor, type TrackEditor } from './track-editor.ts'
import { createTrackListView, isGone } from './track-list-view.ts'
import { createTrackWaveforms } from './track-waveforms.ts'
import { watchMusicFiles } from './watch-music-files.ts'

export interface PlayerFiles {
  open(): Promise<readonly string[]>
  exists(path: string): Promise<boolean>
  resolve(paths: readonly string[]): Promise<readonly PlayerFileSelection[]>
  availability(paths: readonly string[]): Promise<readonly PlayerFileAvailability[]>
  subscribeChanges(listener: () => void): () => void
  pathFromFile(file: File): string
  hold(location: string): void
  letGo(location: string): void
  analyzeWaveform(location: string, points?: number): Promise<Waveform>
}

export interface PlayerControllerOptions {
  readonly document: Document
  readonly bridge: {
    readonly playerFiles: PlayerFiles
    readonly processAudio: { readonly physicalFileLoop: FileLoopOptions['request'] }
  }
  readonly audioGraph: { readonly graph: Pick<AudioGraphCoordinator, 'handle' | 'subscribe'> }
  readonly audioRuntime: AudioGraphRuntime
  /** Listening on headphones; absent where nothing can be prepared for it. */
  readonly materialSolo?: MaterialSoloController | undefined
  readonly preferences: Pick<PreferenceClient, 'get' | 'set'>
  readonly idFactory: () => string
  readonly now: () => string
}

/** While songs are added by the thousand the set is not written for each of them. */
const STORE_PAUSE_MS = 500

const closest = (target: EventTarget | null, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

/** The pane of the music player, and the player itself for everybody else in the page. */
export function createPlayerController(options: PlayerControllerOptions) {
  const { document, bridge, audioGraph, audioRuntime, materialSolo, preferences, idFactory, now } = options
  const files = bridge.playerFiles
  const window = document.defaultView ?? globalThis.window
  const pane = pageElement(document, '#playerWorkspacePane')
  const part = <Type extends HTMLElement = HTMLElement>(selector: string) => pageElement<Type>(pane, selector)
  const trackList = part('#musicTrackList')
  const playlistList = part('#musicPlaylistList')
  const listening = new AbortController()
  const { signal } = listening
  let editor: TrackEditor | undefined
  let frame: number | undefined

  /* ------------------------------------------------------------ the player */

  const decoder = createPlayerTrackDecoder({
    document,
    audioRuntime,
    files,
    openLoop: (location, signal, onError) =>
      openFileLoop({
        context: audioRuntime.getProcessingContext(),
        window,
        request: bridge.processAudio.physicalFileLoop,
        source: { location },
        signal,
        onError,
      }),
    onClock(trackId, position, duration) {
      player.observePlayback(trackId, position, duration)
      if (!pane.hidden && trackId === selected.id()) drawWaveform()
    },
    onEnded: (trackId) =>
      act(async () => {
        await player.ended(trackId)
        // Who has picked another one meanwhile wants to play that next.
        if ([trackId, null].includes(selected.id())) await selected.selectCurrent()
      }),
  })
  const stored = preferences.get('player')
  const player = createPlayerService({
    decoder,
    audioGraph: audioGraph.graph,
    pathResolver: { resolve: (location) => location, exists: files.exists },
    idFactory,
    now,
    initialState: stored,
    schedule: (task, ms) => setTimeout(task, ms),
    cancelSchedule: clearTimeout,
  })
  const storing = createPacedTask(() => void preferences.set('player', player.snapshot()), STORE_PAUSE_MS)
  /** What the page before this one was playing when it ended. Whoever comes after this page must not take it for its own. */
  const interrupted = playingTrackIn(stored)
  if (interrupted !== undefined) storing.ask()

  const send = (type: string, fields: object = {}) => player.handle({ type, commandId: idFactory(), createdAt: now(), ...fields })

  /** Does what the operator asked for, and tells him when that failed. */
  function act(work: () => unknown): void {
    void (async () => {
      try {
        await work()
      } catch (error) {
        if (signal.aborted) return
        console.error('[LYR2 PLAYER ACTION FAILED]', error)
        await showStudioDialog(document, {
          title: 'Плеер',
          text: userFacingError(error),
          notice: true,
          acceptLabel: 'Понятно',
        })
      }
    })()
  }
  const command = (type: string, fields: object) => act(() => send(type, fields))

  const waveforms = createTrackWaveforms({ player, files, onFound: render })
  const selected = createSelectedTrack({ player, waveforms, onChange: render })
  const lookForFiles = watchMusicFiles({ window, signal, player, files })
  const { control, movePlaylist, updateSettings } = createPlayerTransport({ player, send, selected })

  /* ------------------------------------------------------------ music that is added */

  async function add(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return
    const { activePlaylistId: playlistId } = player.snapshot()
    const before = selected.id()
    const isOver = () => signal.aborted
    const { resolve } = files
    const { trackId, failures } = await addMusic({ paths, playlistId, resolve, send, expect: decoder.expect, isOver })
    if (isOver()) return
    // Who has turned to another song or playlist meanwhile wants to play from there.
    const isStillHere = selected.id() === before && player.snapshot().activePlaylistId === playlistId
    if (trackId !== undefined && isStillHere) selected.select(trackId)
    lookForFiles()
    tellMusicFailures(document, failures)
    await selected.warm()
  }
  const chooseMusic = () => act(async () => add(await files.open()))

  /* ------------------------------------------------------------ the pane */

  const tracks = createTrackListView(document, trackList)
  const playlists = createPlaylistView(document, playlistList)
  const search = createMusicSearch({ pane, signal, onChange: render })
  const naming = createRowNaming(render)
  const waveform = createPlayerWaveform({
    document,
    onSeek: (trackId, position) => command('player.seek.v1', { trackId, position }),
    onCue: (trackId, index) => command('player.cue.play.v1', { trackId, index }),
    onAdd: chooseMusic,
  })
  const changeSettings = (patch: Partial<PlayerSettings>) => act(() => updateSettings(patch))
  const drawSettings = bindPlayerSettingsForm(document, { signal, onChange: changeSettings })
  bindPlayerVolume({ pane, signal, graph: audioGraph.graph, preferences, player, changeSettings })

  function drawWaveform(): void {
    const track = trackOf(player.snapshot(), selected.id())
    const analysis = track && waveforms.of(track.id)
    waveform.draw({ track, analysis, duration: track?.duration || analysis?.duration || 0 })
  }

  function draw(): void {
    frame = undefined
    if (signal.aborted || naming.isOpen() || pane.hidden) return
    const set = player.snapshot()
    const selectedTrackId = selected.id()
    drawSettings(set.settings)
    playlists.draw(set)
    const durationOf = (trackId: string) => waveforms.of(trackId)?.duration
    tracks.draw({ set, selectedTrackId, query: search.query(), scope: search.scope(), durationOf })
    const playlist = playlistOf(set, set.activePlaylistId)
    const title = part('#musicTracksTitle')
    title.textContent = playlist?.name || 'Плейлист'
    title.translate = !playlist || isTranslatedPlaylist(playlist)
    const track = trackOf(set, selectedTrackId)
    setControlActive(part('[data-player-command=play]'), track?.status === 'playing')
    setControlActive(part('[data-player-command=pause]'), track?.status === 'paused')
    setControlActive(part('#musicLoopTrackBtn'), set.settings.repeat === 'track' || track?.loop === true)
    drawWaveform()
  }

  /** Much can happen between two pictures of the page; it is drawn once for each. */
  function render(): void {
    frame ??= window.requestAnimationFrame(draw)
  }

  function edit(trackId: string): void {
    const track = trackOf(player.snapshot(), trackId)
    if (!track) return
    editor?.close()
    const own = openTrackEditor({
      document,
      track,
      duration: track.duration || waveforms.of(trackId)?.duration || 0,
      analyse: () => waveforms.analyse(trackId),
      save(next) {
        selected.select(trackId)
        return send('player.track.edit.v1', { trackId, edit: next })
      },
      solo: materialSolo,
      onClose({ returnFocus }) {
        editor = undefined
        pane.classList.remove('is-editing')
        if (returnFocus && !pane.hidden) tracks.nameButton(trackId)?.focus()
      },
    })
    editor = own
    pane.classList.add('is-editing')
    part('#musicTracks').after(own.element)
    own.begin()
  }

  function openTrackMenu(track: PlayerTrack, at: MenuPlace): void {
    openContextMenu(document, {
      label: 'Действия с треком',
      at,
      items: [
        {
          label: 'Переименовать трек',
          act: () =>
            naming.open(tracks.nameOf(track.id), track.name, (name) =>
              command('player.track.rename.v1', { trackId: track.id, name }),
            ),
        },
        { label: 'Настроить трек', act: () => edit(track.id), disabled: isGone(track) },
      ],
    })
  }

  /* ------------------------------------------------------------ what the operator does */

  const on = <Name extends keyof HTMLElementEventMap>(
    target: HTMLElement,
    name: Name,
    follow: (event: HTMLElementEventMap[Name]) => void,
  ) => target.addEventListener(name, follow, { signal })
  const trackAt = (target: EventTarget | null) =>
    trackOf(player.snapshot(), closest(target, '[data-track-id]')?.dataset['trackId'] ?? null)

  on(trackList, 'click', ({ target }) => {
    const group = closest(target, '[data-group-id]')
    const track = trackAt(target)
    if (group) {
      command('player.group.collapse.v1', { groupId: group.dataset['groupId'], collapsed: group.ariaExpanded === 'true' })
    } else if (track && closest(target, '.music-track-select')) {
      selected.select(track.id)
      act(selected.warm)
    } else if (track && closest(target, 'button')) command('player.track.remove.v1', { trackId: track.id })
  })
  on(trackList, 'dblclick', ({ target }) => {
    const track = closest(target, '.music-track-select') && trackAt(target)
    if (track) command('player.play.v1', { trackId: track.id })
    else if (!closest(target, '[data-track-id], [data-group-id], input')) chooseMusic()
  })
  on(trackList, 'change', ({ target }) => {
    const track = trackAt(target)
    if (track && target instanceof HTMLInputElement && target.type === 'checkbox')
      command('player.track.mark.v1', { trackId: track.id, used: !target.checked })
  })
  on(trackList, 'contextmenu', (event) => {
    const button = closest(event.target, '.music-track-select')
    const track = trackAt(button)
    if (!button || !track) return
    event.preventDefault()
    const { left, bottom } = button.getBoundingClientRect()
    // A key asks for the menu without a place.
    openTrackMenu(track, event.clientX || event.clientY ? event : { clientX: left, clientY: bottom })
  })
  bindTrackDrag({ list: trackList, signal, canDrag: () => !naming.isOpen() && search.query().trim() === '', command })
  bindPlaylistActions({ pane, signal, player, command, naming })
  for (const list of [playlistList, trackList]) scrollByWheel(list, signal)
  const endDrops = bindFileDrops(part('#musicTracks'), (dropped) =>
    act(() => add(dropped.map((file) => files.pathFromFile(file)).filter(Boolean))),
  )
  for (const button of pane.querySelectorAll<HTMLElement>('[data-player-command]'))
    on(button, 'click', () => act(() => control(button.dataset['playerCommand'] ?? '')))

  /* ------------------------------------------------------------ from start to end */

  const unregister = getStudioWorkspaceNavigation(document).register('player', {
    pane,
    button: document.querySelector<HTMLButtonElement>('#playerModeBtn'),
    expandButton: part('#auxWorkspaceExpandBtn'),
    onEnter() {
      draw()
      act(selected.warm)
    },
    onLeave() {
      closeContextMenu(document)
      editor?.stopListening()
    },
  })
  const endings = [
    player.subscribe((event) => {
      storing.ask()
      render()
      act(() => selected.follow(event))
    }),
    endDrops,
    unregister,
    tracks.dispose,
    waveform.dispose,
  ]

  return Object.freeze({
    control,
    updateSettings,
    movePlaylist,
    /** Nobody may be there who would begin the music anew after the page was lost. */
    goOn(): void {
      const track = trackOf(player.snapshot(), interrupted ?? null)
      if (!track) return
      selected.select(track.id)
      command('player.play.v1', { trackId: track.id })
    },
    async restoreProfile(set: unknown): Promise<void> {
      closeContextMenu(document)
      editor?.close()
      await player.restoreProfile(set)
      waveforms.clear()
      storing.hurry()
      selected.select(null)
      lookForFiles()
    },
    subscribe: player.subscribe,
    snapshot: player.snapshot,
    async dispose(): Promise<void> {
      if (signal.aborted) return
      editor?.close()
      listening.abort()
      closeContextMenu(document)
      if (frame !== undefined) window.cancelAnimationFrame(frame)
      storing.hurry()
      storing.dispose()
      for (const end of endings) end()
      await player.dispose()
      decoder.dispose()
    },
  })
}

export type PlayerController = ReturnType<typeof createPlayerController>
