import { DECK_LINK_CHANNELS } from '#contracts/capture/deck-link.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { PROJECT_SHELL_CHANNELS as channels } from '#contracts/channels/project-shell-channels.ts'
import { SYSTEM_HEALTH_CHANNEL } from '#contracts/health/system-health-sample.ts'
import { createEventFanout } from '#application/core/event-fanout.ts'
import type { PageLink } from '#platform/page/page-link.ts'
import { bridgeMembers } from './bridge-members.ts'

export interface StudioBridgeOptions {
  readonly link: PageLink
  readonly pathFromFile: (file: File) => string
  /** Posts a message to the page's own window. */
  readonly post: (message: unknown) => void
}

/** All that the operator page can ask of the main process, as the page's `lyrStudio2`. What does not apply here is null. */
export function createStudioBridge({ link, pathFromFile, post }: StudioBridgeOptions) {
  const { capabilities, traceFrames } = link.environment
  const { ask, request, notice } = bridgeMembers(link)
  const { subscribe } = createEventFanout({ receive: link.on })
  const subscription =
    (channel: string) =>
    <Payload = unknown>(listener: (payload: Payload) => void) =>
      subscribe(channel, listener)
  const nativePresentation = link.pageArguments.includes('--lyr2-native-presentation')

  /** The event journal of the page hears of these failures too, whoever handles them. */
  function journalledRequest(channel: string) {
    const send = request(channel)
    return async <Answer = unknown>(command: CommandFields): Promise<Answer> => {
      try {
        return await send<Answer>(command)
      } catch (error) {
        post({ type: 'lyr2-command-failed', detail: commandFailure(channel, command, error) })
        throw error
      }
    }
  }

  const restoreRecording = request(channels.recordRecoveryRestore)
  const analyzeWaveform = request('player-waveform-analyze')

  return freezeGroups({
    traceAudioOutputs: traceFrames,
    macAudioClock: capabilities.mixerClock ? ask('lyr2:audio:mixer-clock') : null,
    programCardPreview: nativePresentation ? notice('lyr2:program-card:request') : null,
    bundles: {
      settingsSnapshot: ask('lyr2:bundle:settings-read'),
      applyExtraSettings: request('lyr2:bundle:settings-apply'),
      save: request('lyr2:bundle:save'),
      open: ask('lyr2:bundle:open'),
      applyMaterials: request('lyr2:bundle:materials'),
    },
    sceneAudio: {
      subscribe: subscription('lyr2:scene-audio:transaction'),
      acknowledge: notice('lyr2:scene-audio:ack'),
    },
    audioPreparation: {
      subscribe: subscription('lyr2:audio:preparation'),
      acknowledge: notice('lyr2:audio:prepared'),
    },
    audioSources: { reportFailure: notice('lyr2:stream:audio-source-error') },
    nativePresentation: {
      enabled: nativePresentation,
      layout: notice('lyr2:native-presentation:layout'),
      previewLayout: (layout: object) => link.send('lyr2:native-presentation:layout', { ...layout, view: 'settings' }),
      subscribePreview: subscription('lyr2:native-presentation:settings-ready'),
      subscribe: subscription('lyr2:native-presentation:ready'),
    },
    finalComposition: {
      enabled: link.pageArguments.includes('--lyr2-final-composition'),
      previewMaterial: notice('lyr2:composition:material-preview'),
    },
    captureFrames: {
      refreshScene: request('lyr2:capture:refresh-scene'),
      acknowledge: notice('lyr2:capture:frame-source-ack'),
    },
    capturePreparation: {
      subscribe: subscription('lyr2:capture:preparation'),
      acknowledge: notice('lyr2:capture:prepared'),
    },
    permissions: {
      status: ask('lyr2:permissions:status'),
      request: request('lyr2:permissions:request'),
    },
    lifecycle: {
      hasUnsavedChanges: ask('lyr2:lifecycle:has-unsaved-changes'),
      subscribeCloseRequest: subscription('lyr2:lifecycle:request-close'),
      completeCloseRequest: notice('lyr2:lifecycle:close-decision'),
      unfinishedWork: ask('lyr2:lifecycle:unfinished-work'),
      keepUnfinished: notice('lyr2:lifecycle:keep-unfinished'),
      rendererReady: ask('lyr2:lifecycle:renderer-ready'),
      subscribeEnding: subscription('lyr2:lifecycle:ending'),
      subscribePrepareClose: subscription('lyr2:lifecycle:prepare-close'),
      completeClose: notice('lyr2:lifecycle:closed'),
    },
    preferences: {
      read: request('lyr2:preferences:read'),
      write: (name: string, value: unknown) => link.invoke('lyr2:preferences:write', name, value),
    },
    hardwareAudio: {
      setup: ask('lyr2:hardware-audio:setup'),
      list: ask('lyr2:hardware-audio:list'),
      start: request('lyr2:hardware-audio:start'),
      connect: request('lyr2:hardware-audio:connect'),
      stop: request('lyr2:hardware-audio:stop'),
    },
    processAudio: {
      prepareMaterialFile: request('lyr2:material-audio:file'),
      physicalFileLoop: request('lyr2:material-audio:physical-loop'),
      observeMaterial: request('lyr2:material-audio:observation'),
      independent: request('lyr2:process-audio:independent'),
      list: ask('lyr2:process-audio:list'),
      capture: request('lyr2:process-audio:capture'),
      configure: request('lyr2:process-audio:configure'),
      snapshot: ask('lyr2:process-audio:snapshot'),
      recover: request('lyr2:process-audio:recover'),
      songs: ask('lyr2:process-audio:songs'),
      ack: notice('lyr2:process-audio:ack'),
    },
    systemHealth: { read: ask(SYSTEM_HEALTH_CHANNEL) },
    projectCommands: { handle: request(channels.command), requirePreviousCopy: request(channels.previousCopy) },
    projectDialogs: {
      openProject: ask(channels.openDialog),
      saveProject: request(channels.saveDialog),
    },
    projectEvents: { subscribe: subscription(channels.projectEvent) },
    recentProjects: { subscribe: subscription(channels.recentProjects) },
    imageCommands: { handle: request(channels.imageCommand) },
    imageDialogs: { openImage: ask(channels.imageDialog) },
    imageEvents: { subscribe: subscription(channels.imageEvent) },
    imageFolderCommands: { handle: request(channels.imageFolderCommand) },
    imageFolderDialogs: { openFolder: ask(channels.imageFolderDialog) },
    imageFolderEvents: { subscribe: subscription(channels.imageFolderEvent) },
    pdfCommands: { handle: journalledRequest(channels.pdfCommand) },
    pdfDialogs: { openPdf: ask(channels.pdfDialog) },
    pdfEvents: { subscribe: subscription(channels.pdfEvent) },
    presentationCommands: { handle: journalledRequest(channels.presentationCommand) },
    presentationFiles: { exportPdf: request(channels.presentationExportPdf) },
    presentationEvents: { subscribe: subscription(channels.presentationEvent) },
    pptxNative: { setStudioScene: notice('lyr2:pptx:native-scene') },
    videoCommands: { handle: request(channels.videoCommand) },
    videoDialogs: { openVideo: ask(channels.videoDialog) },
    videoEvents: { subscribe: subscription(channels.videoEvent) },
    audioMaterialCommands: { handle: request(channels.audioMaterialCommand) },
    audioMaterialEvents: { subscribe: subscription(channels.audioMaterialEvent) },
    materialDialogs: {
      openMaterial: ask(channels.materialDialog),
      openOverlay: request(channels.overlayDialog),
      resolvePaths: request(channels.materialResolve),
    },
    compositionCommands: { handle: request(channels.compositionCommand) },
    sceneCommands: { handle: request(channels.sceneCommand) },
    sceneEvents: { subscribe: subscription(channels.sceneEvent) },
    materialSettingsCommands: { handle: request(channels.materialSettingsCommand) },
    materialSettingsEvents: { subscribe: subscription(channels.materialSettingsEvent) },
    streamOverlayCommands: { handle: request(channels.streamOverlayCommand) },
    streamOverlayEvents: { subscribe: subscription(channels.streamOverlayEvent) },
    overlayCommands: { handle: request(channels.overlayCommand) },
    overlayEvents: { subscribe: subscription(channels.overlayEvent) },
    captureCommands: { handle: request(channels.captureCommand) },
    deckLink: capabilities.deckLink
      ? {
          list: ask(DECK_LINK_CHANNELS.list),
          open: request(DECK_LINK_CHANNELS.open),
        }
      : null,
    captureSources: {
      thumbnail: request(channels.captureThumbnail),
      list: ask(channels.captureSources),
      select: request(channels.captureSelect),
      seesScreens: capabilities.screenCapture,
      /** Whether a captured screen brings the sound of this machine. */
      hearsScreens: ask(channels.captureScreenSound),
    },
    managedBrowser: {
      open: request(channels.managedBrowserOpen),
      close: request(channels.managedBrowserClose),
    },
    clicker: {
      configure: request(channels.clickerConfigure),
      setContext: request(channels.clickerContext),
      subscribe: subscription(channels.clickerEvent),
    },
    captureEvents: { subscribe: subscription(channels.captureEvent) },
    output: {
      subscribeAudio: subscription('lyr2:physical:audio'),
      command: request(channels.outputCommand),
      subscribe: subscription(channels.outputEvent),
    },
    directionViews: {
      connect: (directionId: string) => link.invoke('lyr2:direction:views', { type: 'connect', directionId }),
      disconnect: () => link.invoke('lyr2:direction:views', { type: 'disconnect' }),
      preview: (directionId: string, destinations: unknown) =>
        link.invoke('lyr2:direction:views', { type: 'preview', directionId, destinations }),
      layout: (directionId: string, layout: unknown) => link.send('lyr2:direction:layout', { directionId, layout }),
      subscribe: subscription('lyr2:direction:scene'),
      subscribeReady: subscription('lyr2:direction:ready'),
      subscribeOutput: subscription('lyr2:direction:output'),
    },
    streamViews: {
      connect: () => link.invoke('lyr2:stream:views', { type: 'connect' }),
      disconnect: () => link.invoke('lyr2:stream:views', { type: 'disconnect' }),
    },
    streamScene: {
      command: request(channels.streamSceneCommand),
      subscribe: subscription(channels.streamSceneEvent),
    },
    streamSettings: {
      read: ask(channels.streamSettingsRead),
      save: request(channels.streamSettingsSave),
    },
    stream: {
      command: request(channels.streamCommand),
      subscribe: subscription(channels.streamEvent),
    },
    recordSettings: {
      supportsHevc: capabilities.hevc,
      read: ask(channels.recordSettingsRead),
      save: request(channels.recordSettingsSave),
      pickDirectory: ask(channels.recordDirectoryPick),
    },
    recordRecovery: {
      list: ask(channels.recordRecoveryList),
      restore: <Answer = unknown>({ id, container }: { readonly id: string; readonly container: string }) =>
        restoreRecording<Answer>({ id, container }),
    },
    record: {
      command: request(channels.recordCommand),
      subscribe: subscription(channels.recordEvent),
    },
    commercial: {
      command: request(channels.commercialCommand),
      subscribe: subscription(channels.commercialEvent),
    },
    playerFiles: {
      open: ask('player-files-open'),
      exists: request('player-file-exists'),
      resolve: request('player-files-resolve'),
      availability: request('player-files-availability'),
      subscribeChanges: subscription('player-files-changed'),
      pathFromFile,
      /** A file that plays goes on playing when it is deleted or moved. */
      hold: (location: string) => link.send('player-file-hold', location),
      letGo: (location: string) => link.send('player-file-let-go', location),
      analyzeWaveform: <Answer = unknown>(location: string, points = 240) => analyzeWaveform<Answer>({ location, points }),
    },
    localFiles: { pathFromFile },
    windowControls: {
      nativeTitleBarHidden: capabilities.hiddenTitleBar,
      toggleSimpleFullscreen: () => link.send('main-window-simple-fullscreen-toggle'),
      pointerPosition: ask('main-window-pointer-position'),
      subscribeCameraCutout: subscription('main-window-camera-cutout'),
    },
  })
}

export type StudioBridge = ReturnType<typeof createStudioBridge>

interface CommandFields {
  readonly type?: unknown
  readonly payload?: unknown
}

function commandFailure(source: string, { type, payload }: CommandFields, error: unknown) {
  return {
    source,
    commandType: type ?? '',
    materialId: ownField(payload, 'materialId') ?? '',
    surface: ownField(payload, 'surface') ?? '',
    message: errorMessage(error),
  }
}

function freezeGroups<Groups extends object>(groups: Groups): Readonly<Groups> {
  for (const group of Object.values(groups)) Object.freeze(group)
  return Object.freeze(groups)
}
