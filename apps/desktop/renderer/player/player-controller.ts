import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createPacedTask } from '#application/core/paced-task.ts'
import { createPlayerService } from '#application/player/player-service.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import type { PlayerFileAvailability, PlayerFileSelection, Waveform } from '#contracts/player/player-files.ts'
import { PLAYER_REPEATS, type PlayerSettings, type PlayerTrack } from '#contracts/player/player-set.ts'
import { playlistOf, resolvePlayerControlTrack, trackOf } from '#domain/player/player-tracks.ts'
import type { AudioGraphRuntime } from '../audio/graph/audio-graph-runtime.ts'
import { type FileLoopOptions, openFileLoop } from '../audio/loops/open-file-loop.ts'
import type { MaterialSoloController } from '../audio/solo/material-solo-controller.ts'
import { bindFileDrops } from '../project/file-drops.ts'
import { closeContextMenu, openContextMenu, type MenuPlace } from '../toolkit/context-menu.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import { bindListDrag } from '../toolkit/list-drag.ts'
import { bindMenuDismissal } from '../toolkit/menu-dismissal.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { renameInPlace } from '../toolkit/rename-in-place.ts'
import { scrollByWheel } from '../toolkit/scroll-by-wheel.ts'
import { showStudioDialog } from '../toolkit/studio-dialog.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { addMusic } from './add-music.ts'
import { createPlayerTrackDecoder } from './player-track-decoder.ts'
import { bindPlayerSettingsForm } from './player-settings-form.ts'
import { createPlayerWaveform } from './player-waveform.ts'
import { createPlaylistView, isTranslatedPlaylist } from './playlist-view.ts'
import { openTrackEditor, type TrackEditor } from './track-editor.ts'
import { createTrackListView, isGone, type ShownTracks } from './track-list-view.ts'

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

const REFRESH_MS = 2_000
/** While songs are added by the thousand the set is not written for each of them. */
const STORE_PAUSE_MS = 500
const MOST_FAILURES_SHOWN = 8
const goesOn = (action: string) => action === 'advance' || action === 'auto-transition'
const UNDERSTOOD = { notice: true, acceptLabel: 'Понятно' } as const

const closest = (target: EventTarget | null, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

/** The level that the mixer keeps for a bus, in percent; nothing when it keeps none. */
export function busVolume(state: unknown, bus: string): number | undefined {
  const level = ownField(ownField(ownField(state, 'buses'), bus), 'level')
  return typeof level === 'number' && Number.isFinite(level) ? level * 100 : undefined
}

/** The pane of the music player, and the player itself for everybody else in the page. */
export function createPlayerController(options: PlayerControllerOptions) {
  const { document, bridge, audioGraph, audioRuntime, materialSolo, preferences, idFactory, now } = options
  const files = bridge.playerFiles
  const window = document.defaultView ?? globalThis.window
  const pane = pageElement(document, '#playerWorkspacePane')
  const part = <Type extends HTMLElement = HTMLElement>(selector: string) => pageElement<Type>(pane, selector)
  const trackList = part('#musicTrackList')
  const playlistList = part('#musicPlaylistList')
  const search = part<HTMLInputElement>('#musicSearch')
  const scopeMenu = part('#musicScopeMenu')
  const scopeButton = part<HTMLButtonElement>('#musicScopeBtn')
  const volume = part<HTMLInputElement>('#musicVolume')
  const listening = new AbortController()
  const { signal } = listening

  let selectedTrackId: string | null = null
  /** The track that played when the service last told of a change. */
  let current: string | null = null
  let scope: ShownTracks['scope'] = 'playlist'
  let isRenaming = false
  let editor: TrackEditor | undefined
  let frame: number | undefined
  const analyses = new Map<string, Waveform>()
  const analysing = new Map<string, Promise<void>>()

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
      service.observePlayback(trackId, position, duration)
      if (trackId === selectedTrackId && !pane.hidden) drawWaveform()
    },
    onEnded: (trackId) =>
      act(async () => {
        await service.ended(trackId)
        // Who has picked another one meanwhile wants to play that next.
        if (selectedTrackId === trackId || selectedTrackId === null) await selectCurrent()
      }),
  })
  const stored = preferences.get('player')
  const savedVolume = busVolume(preferences.get('audio'), 'player')
  const service = createPlayerService({
    decoder,
    audioGraph: audioGraph.graph,
    pathResolver: { resolve: (location) => location, exists: files.exists },
    idFactory,
    now,
    initialState:
      isRecord(stored) && savedVolume !== undefined
        ? { ...stored, settings: { ...(isRecord(stored['settings']) && stored['settings']), volume: savedVolume } }
        : stored,
    schedule: (task, ms) => setTimeout(task, ms),
    cancelSchedule: clearTimeout,
  })
  const storing = createPacedTask(() => void preferences.set('player', service.snapshot()), STORE_PAUSE_MS)

  const send = (type: string, fields: object = {}) =>
    service.handle({ type, commandId: idFactory(), createdAt: now(), ...fields })

  /** Does what the operator asked for, and tells him when that failed. */
  function act(work: () => unknown): void {
    void (async () => {
      try {
        await work()
      } catch (error) {
        if (signal.aborted) return
        console.error('[LYR2 PLAYER ACTION FAILED]', error)
        await showStudioDialog(document, { title: 'Плеер', text: userFacingError(error), ...UNDERSTOOD })
      }
    })()
  }

  const selected = (): PlayerTrack | undefined => trackOf(service.snapshot(), selectedTrackId)

  function select(trackId: string | null): void {
    selectedTrackId = trackId
    render()
  }

  /** Has the file at hand that the play button means. */
  async function warm(): Promise<void> {
    const trackId = resolvePlayerControlTrack(service.snapshot(), { action: 'play', selectedTrackId })
    if (trackId === null) return
    await service.preload(trackId)
    if (trackId === selectedTrackId) await analyse(trackId)
  }

  async function selectCurrent(): Promise<void> {
    select(service.snapshot().activeTrackId ?? selectedTrackId)
    await warm()
  }

  async function analyse(trackId: string): Promise<void> {
    const track = trackOf(service.snapshot(), trackId)
    if (!track || isGone(track) || analyses.has(trackId)) return
    const work = analysing.get(trackId) ?? analyseAnew(track).finally(() => analysing.delete(trackId))
    analysing.set(trackId, work)
    await work
  }

  async function analyseAnew({ id, location }: PlayerTrack): Promise<void> {
    try {
      const analysis = await files.analyzeWaveform(location, 240)
      if (trackOf(service.snapshot(), id)?.location !== location) return
      analyses.set(id, analysis)
      render()
    } catch (error) {
      console.error('[LYR2 PLAYER WAVEFORM FAILED]', id, errorMessage(error))
    }
  }

  /* ------------------------------------------------------------ the transport */

  async function toggleLoop(): Promise<void> {
    const { activeTrackId, settings } = service.snapshot()
    const target = trackOf(service.snapshot(), selectedTrackId ?? activeTrackId)
    if (target?.loop) await send('player.loop.set.v1', { trackId: target.id, enabled: false })
    await updateSettings({ repeat: settings.repeat === 'track' || target?.loop ? 'off' : 'track' })
  }

  async function control(action: string): Promise<unknown> {
    const state = service.snapshot()
    switch (action) {
      case 'previous':
      case 'next':
        await service.advance(action === 'next' ? 1 : -1)
        return selectCurrent()
      case 'playPause':
        return control(trackOf(state, state.activeTrackId)?.status === 'playing' ? 'pause' : 'play')
      case 'shuffle':
        return updateSettings({ shuffle: !state.settings.shuffle })
      case 'repeat': {
        const next = PLAYER_REPEATS[(PLAYER_REPEATS.indexOf(state.settings.repeat) + 1) % PLAYER_REPEATS.length] ?? 'off'
        return updateSettings({ repeat: next })
      }
      case 'loop':
      case 'loopTrack':
        return toggleLoop()
      case 'play':
      case 'pause':
      case 'stop': {
        const trackId = resolvePlayerControlTrack(state, { action, selectedTrackId })
        if (trackId === null) return false
        select(trackId)
        await send(`player.${action}.v1`, { trackId })
        if (action === 'play') await analyse(trackId)
        return true
      }
      default:
        return false
    }
  }

  const updateSettings = (patch: Partial<PlayerSettings>) => send('player.settings.update.v1', { patch })

  async function choosePlaylist(type: string, fields: object): Promise<void> {
    await send(type, fields)
    select(null)
  }

  async function movePlaylist(step: number): Promise<void> {
    const { playlists, activePlaylistId } = service.snapshot()
    const present = playlists.findIndex(({ id }) => id === activePlaylistId)
    const next = playlists.at((present + step) % playlists.length)
    if (next) await choosePlaylist('player.playlist.select.v1', { playlistId: next.id })
  }

  /* ------------------------------------------------------------ music that comes and goes */

  async function add(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return
    const { activePlaylistId: playlistId } = service.snapshot()
    const before = selectedTrackId
    const isOver = () => signal.aborted
    const { resolve } = files
    const { trackId, failures } = await addMusic({ paths, playlistId, resolve, send, expect: decoder.expect, isOver })
    if (isOver()) return
    // Who has turned to another song or playlist meanwhile wants to play from there.
    const isStillHere = selectedTrackId === before && service.snapshot().activePlaylistId === playlistId
    if (trackId !== undefined && isStillHere) select(trackId)
    refresh.force()
    const told = failures
      .slice(0, MOST_FAILURES_SHOWN)
      .map(({ file, message }) => `Файл ${file} не добавлен. ${userFacingError(message)}`)
    if (told.length > 0) {
      // Each line is translated by itself.
      const text = element(document, 'span', {}, 'Не удалось добавить часть файлов:', ...told.map((line) => `\n${line}`))
      void showStudioDialog(document, { title: 'Добавление музыки', text, ...UNDERSTOOD })
    }
    await warm()
  }
  const chooseMusic = () => act(async () => add(await files.open()))

  const refresh = createRefresh(async () => {
    const locations = service.snapshot().tracks.map(({ location }) => location)
    if (locations.length === 0) return
    try {
      await service.refreshAvailability(await files.availability([...new Set(locations)]))
    } catch (error) {
      console.error('[LYR2 PLAYER AVAILABILITY FAILED]', errorMessage(error))
    }
  })

  /* ------------------------------------------------------------ the pane */

  const tracks = createTrackListView(document, trackList)
  const playlists = createPlaylistView(document, playlistList)
  const waveform = createPlayerWaveform({
    document,
    onSeek: (trackId, position) => act(() => send('player.seek.v1', { trackId, position })),
    onCue: (trackId, index) => act(() => send('player.cue.play.v1', { trackId, index })),
    onAdd: chooseMusic,
  })
  const drawSettings = bindPlayerSettingsForm(document, { signal, onChange: (patch) => act(() => updateSettings(patch)) })

  function drawWaveform(): void {
    const track = selected()
    const analysis = track && analyses.get(track.id)
    waveform.draw({ track, analysis, duration: track?.duration || analysis?.duration || 0 })
  }

  function showVolume(percent: number): void {
    volume.value = String(percent)
    part('#musicVolumeValue').textContent = `${Math.round(percent)}%`
  }

  function draw(): void {
    frame = undefined
    if (signal.aborted || isRenaming || pane.hidden) return
    const set = service.snapshot()
    if (!trackOf(set, selectedTrackId)) selectedTrackId = null
    drawSettings(set.settings)
    playlists.draw(set)
    const durationOf = (trackId: string) => analyses.get(trackId)?.duration
    tracks.draw({ set, selectedTrackId, query: search.value, scope, durationOf })
    const playlist = playlistOf(set, set.activePlaylistId)
    const title = part('#musicTracksTitle')
    title.textContent = playlist?.name || 'Плейлист'
    title.translate = !playlist || isTranslatedPlaylist(playlist)
    const track = selected()
    setControlActive(part('[data-player-command=play]'), track?.status === 'playing')
    setControlActive(part('[data-player-command=pause]'), track?.status === 'paused')
    setControlActive(part('#musicLoopTrackBtn'), set.settings.repeat === 'track' || track?.loop === true)
    setControlActive(scopeButton, scope === 'all')
    drawWaveform()
  }

  /** Much can happen between two pictures of the page; it is drawn once for each. */
  function render(): void {
    frame ??= window.requestAnimationFrame(draw)
  }

  function rename(text: HTMLElement | null | undefined, name: string, commit: (name: string) => unknown): void {
    if (!text) return
    const row = text.closest<HTMLElement>('[draggable]')
    isRenaming = true
    if (row) row.draggable = false
    renameInPlace(text, {
      name,
      attributes: { 'aria-label': 'Новое название', class: 'music-rename' },
      onCommit: (written) => written !== name && act(() => commit(written)),
      onEnd() {
        isRenaming = false
        if (row) row.draggable = true
        render()
      },
    })
  }

  function edit(trackId: string): void {
    const track = trackOf(service.snapshot(), trackId)
    if (!track) return
    editor?.close()
    const own = openTrackEditor({
      document,
      track,
      duration: track.duration || analyses.get(track.id)?.duration || 0,
      async analyse() {
        await analyse(track.id)
        return analyses.get(track.id)
      },
      save(next) {
        select(track.id)
        return send('player.track.edit.v1', { trackId: track.id, edit: next })
      },
      solo: materialSolo,
      onClose({ returnFocus }) {
        editor = undefined
        pane.classList.remove('is-editing')
        if (returnFocus && !pane.hidden) tracks.nameButton(track.id)?.focus()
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
            rename(tracks.nameOf(track.id), track.name, (name) => send('player.track.rename.v1', { trackId: track.id, name })),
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
    trackOf(service.snapshot(), closest(target, '[data-track-id]')?.dataset['trackId'] ?? null)

  function pressTrack({ target }: MouseEvent): void {
    const groupId = closest(target, '[data-group-id]')?.dataset['groupId']
    if (groupId !== undefined) {
      const collapsed = closest(target, '[data-group-id]')?.ariaExpanded === 'true'
      act(() => send('player.group.collapse.v1', { groupId, collapsed }))
      return
    }
    const track = trackAt(target)
    if (!track) return
    if (closest(target, '.music-track-select')) {
      select(track.id)
      act(warm)
    } else if (closest(target, 'button')) act(() => send('player.track.remove.v1', { trackId: track.id }))
  }

  on(trackList, 'click', pressTrack)
  on(trackList, 'dblclick', ({ target }) => {
    const track = closest(target, '.music-track-select') && trackAt(target)
    if (track) {
      act(async () => {
        await send('player.play.v1', { trackId: track.id })
        await analyse(track.id)
      })
    } else if (!closest(target, '[data-track-id], [data-group-id], input')) chooseMusic()
  })
  on(trackList, 'change', ({ target }) => {
    const track = trackAt(target)
    if (track && target instanceof HTMLInputElement && target.type === 'checkbox')
      act(() => send('player.track.mark.v1', { trackId: track.id, used: !target.checked }))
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

  on(playlistList, 'click', ({ target }) => {
    const playlistId = closest(target, '[data-playlist-id]')?.dataset['playlistId']
    if (playlistId === undefined) return
    const isRemoval = closest(target, '.music-playlist-remove') !== null
    if (isRemoval || closest(target, '.music-playlist-select'))
      act(() => choosePlaylist(`player.playlist.${isRemoval ? 'remove' : 'select'}.v1`, { playlistId }))
  })
  on(playlistList, 'contextmenu', (event) => {
    const entry = closest(event.target, '[data-playlist-id]')
    const playlist = service.snapshot().playlists.find(({ id }) => id === entry?.dataset['playlistId'])
    if (!entry || !playlist) return
    event.preventDefault()
    rename(entry.querySelector<HTMLElement>('.music-playlist-name'), playlist.name, (name) =>
      send('player.playlist.rename.v1', { playlistId: playlist.id, name }),
    )
  })
  on(part('#musicPlaylistAdd'), 'click', () =>
    act(() => choosePlaylist('player.playlist.add.v1', { name: `Плейлист ${service.snapshot().playlists.length + 1}` })),
  )

  const [PLAYLIST, TRACK, GROUP] = ['text/player-playlist', 'text/player-track', 'text/player-group'] as const
  bindListDrag({
    list: playlistList,
    rowOf(target) {
      const element = target.closest<HTMLElement>('[data-playlist-id]')
      return element ? { type: PLAYLIST, id: element.dataset['playlistId'] ?? '', element } : undefined
    },
    canDrag: () => !isRenaming,
    takes: () => 'beside',
    onDrop: ({ id }, target, after) =>
      act(() => send('player.playlist.reorder.v1', { playlistId: id, targetId: target.id, after })),
    signal,
  })
  bindListDrag({
    list: trackList,
    rowOf(target) {
      const element = target.closest<HTMLElement>('[data-track-id], [data-group-id]')
      const { trackId, groupId } = element?.dataset ?? {}
      return element ? { type: trackId ? TRACK : GROUP, id: trackId ?? groupId ?? '', element } : undefined
    },
    canDrag: () => !isRenaming && search.value.trim() === '',
    takes(dragged, target) {
      if (dragged.type === target.type) return 'beside'
      return target.type === GROUP ? 'inside' : undefined
    },
    onDrop: (dragged, { type, id: targetId }, after) =>
      act(() => {
        if (type === TRACK) return send('player.track.reorder.v1', { trackId: dragged.id, targetId, after })
        if (dragged.type === TRACK) return send('player.track.group.v1', { trackId: dragged.id, groupId: targetId })
        return send('player.group.reorder.v1', { groupId: dragged.id, targetId, after })
      }),
    signal,
  })
  const endDrops = bindFileDrops(part('#musicTracks'), (dropped) =>
    act(() => add(dropped.map((file) => files.pathFromFile(file)).filter(Boolean))),
  )
  for (const list of [playlistList, trackList]) scrollByWheel(list, signal)

  for (const button of pane.querySelectorAll<HTMLElement>('[data-player-command]'))
    on(button, 'click', () => act(() => control(button.dataset['playerCommand'] ?? '')))
  on(volume, 'input', () => {
    showVolume(Number(volume.value))
    act(() => updateSettings({ volume: Number(volume.value) }))
  })
  on(search, 'input', render)
  on(part('#musicSearchClear'), 'click', () => {
    search.value = ''
    render()
  })
  const showScopes = (isOpen: boolean) => {
    scopeMenu.hidden = !isOpen
  }
  on(scopeButton, 'click', () => showScopes(scopeMenu.hidden !== false))
  bindMenuDismissal({ menu: scopeMenu, opener: scopeButton, close: () => showScopes(false), signal })
  for (const [selector, wanted] of [
    ['#musicScopePlaylist', 'playlist'],
    ['#musicScopeAll', 'all'],
  ] as const)
    on(part(selector), 'click', () => {
      scope = wanted
      showScopes(false)
      render()
    })

  /* ------------------------------------------------------------ from start to end */

  const unregister = getStudioWorkspaceNavigation(document).register('player', {
    pane,
    button: document.querySelector<HTMLButtonElement>('#playerModeBtn'),
    expandButton: part('#auxWorkspaceExpandBtn'),
    onEnter() {
      draw()
      act(warm)
    },
    onLeave() {
      closeContextMenu(document)
      editor?.stopListening()
    },
  })
  const timer = window.setInterval(refresh.ask, REFRESH_MS)
  window.addEventListener('focus', refresh.force, { signal })
  const endings = [
    service.subscribe((event) => {
      storing.ask()
      render()
      if (event.type !== 'player.state.changed.v1') return
      // Who watches the song that plays sees the next one, too; who has picked another keeps it.
      if (goesOn(event.action) && selectedTrackId === current) act(selectCurrent)
      current = event.state.activeTrackId
    }),
    audioGraph.graph.subscribe(({ state }) => {
      const percent = busVolume(state, 'player')
      if (percent === undefined) return
      service.syncBusLevel(percent / 100)
      showVolume(percent)
    }),
    files.subscribeChanges(refresh.force),
    endDrops,
    unregister,
    tracks.dispose,
    waveform.dispose,
  ]
  const { settings } = service.snapshot()
  showVolume(settings.volume)
  act(() => updateSettings({ volume: savedVolume ?? settings.volume }))
  refresh.force()

  return Object.freeze({
    control,
    updateSettings,
    movePlaylist,
    async restoreProfile(set: unknown): Promise<void> {
      closeContextMenu(document)
      editor?.close()
      await service.restoreProfile(set)
      analyses.clear()
      storing.hurry()
      select(null)
      refresh.force()
    },
    subscribe: service.subscribe,
    snapshot: service.snapshot,
    async dispose(): Promise<void> {
      if (signal.aborted) return
      editor?.close()
      listening.abort()
      closeContextMenu(document)
      window.clearInterval(timer)
      if (frame !== undefined) window.cancelAnimationFrame(frame)
      storing.hurry()
      storing.dispose()
      for (const end of endings) end()
      await service.dispose()
      decoder.dispose()
    },
  })
}

export type PlayerController = ReturnType<typeof createPlayerController>

/** One look at a time. Who needs a fresh one gets it after the one that is on its way. */
function createRefresh(look: () => Promise<void>) {
  let isRunning = false
  let isWanted = false

  async function run(): Promise<void> {
    isRunning = true
    do {
      isWanted = false
      await look()
    } while (isWanted)
    isRunning = false
  }

  return {
    ask: (): void => void (isRunning || run()),
    force: (): void => {
      isWanted = true
      if (!isRunning) void run()
    },
  }
}
