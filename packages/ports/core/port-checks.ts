/**
 * What a service needs of each collaborator, tested when the service is built: a missing method is named at the start and
 * not in the middle of a show. Every check gives back the very collaborator it was given.
 */
export const assertAudioRuntimePort = portCheck(['prepare', 'commit', 'rollback', 'dispose'], named('AudioRuntimePort'))
export const assertAudioDecoderPort = portCheck(
  ['prepare', 'release', 'play', 'pause', 'stop', 'seek', 'setLoop'],
  named('AudioDecoderPort'),
)
export const assertPlayerAudioGraphPort = portCheck(['handle'], () => 'AudioGraphPort.handle обязателен.')
export const assertMediaPathResolverPort = portCheck(['resolve', 'exists'], named('MediaPathResolverPort'))

export const assertImageSourcePort = portCheck(['prepare'], () => 'ImageSourcePort должен реализовывать prepare(location).')
export const assertImageFolderSourcePort = portCheck(['list'], () => 'Нужен ImageFolderSourcePort с list().')
export const assertPdfDocumentPort = portCheck(['open'], () => 'PdfDocumentPort должен предоставлять open(location).')
export const assertVideoSourcePort = portCheck(
  ['probe', 'prepare', 'preparePingPong', 'dispose'],
  (method) => `VideoSourcePort должен реализовывать ${method}().`,
)
export const assertPresentationControllerPort = portCheck(
  ['analyze', 'prepare', 'open', 'changeSlide', 'controlPlayback', 'close'],
  named('PresentationControllerPort'),
)
export const assertPresentationSurfaceManager = portCheck(
  ['prepare', 'computeLayout', 'snapshot'],
  (method) => `PresentationSurfaceManager должен предоставлять ${method}().`,
)

export const assertSceneSourceResolver = portCheck(['resolve'], named('SceneSourceResolver'))
export const assertPreviewSurfacePort = portCheck(
  ['prepare'],
  () => 'PreviewSurfacePort должен реализовывать prepare(source, revision).',
)

export const assertDisplayOutputPort = portCheck(
  ['listDisplays', 'prepare', 'commit', 'present', 'setCover', 'updateTransform', 'dispose'],
  coded('DISPLAY_OUTPUT_PORT'),
)
export const assertStreamOutputPort = portCheck(
  ['configure', 'prepare', 'commit', 'stop', 'updateDestinations', 'diagnostics'],
  coded('STREAM_OUTPUT_PORT'),
)
export const assertRecordOutputPort = portCheck(
  ['configure', 'prepare', 'commit', 'stop', 'diagnostics'],
  coded('RECORD_OUTPUT_PORT'),
)
export const assertStreamSecretStorePort = portCheck(['publicState', 'save', 'resolve'], coded('STREAM_SECRET_STORE'))

export const assertMidiBackendPort = portCheck(
  ['start', 'snapshot', 'claim', 'release', 'subscribeDevices', 'subscribeMessages'],
  named('MidiBackend'),
)

export const assertProjectRepository = portCheck(['read', 'writeAtomic'], named('ProjectRepository'))
export const assertRecentProjectsRepository = portCheck(['load', 'save'], named('RecentProjectsRepository'))
export const assertProjectCommandPort = portCheck(['handle'], () => 'ProjectCommandPort должен реализовывать handle(command).')
export const assertProjectDialogPort = portCheck(
  ['openProject', 'saveProject'],
  () => 'ProjectDialogPort должен реализовывать openProject() и saveProject().',
)

/** The first method of the list that is missing decides the refusal. */
function portCheck(methods: readonly string[], refusal: (method: string) => string) {
  return <Port>(port: Port): Port => {
    const members = port as Readonly<Record<string, unknown>> | null | undefined
    for (const method of methods) if (typeof members?.[method] !== 'function') throw new TypeError(refusal(method))
    return port
  }
}

function named(port: string) {
  return (method: string) => `${port} должен реализовать ${method}().`
}

function coded(port: string) {
  return (method: string) => `${port}_${method.toUpperCase()}_REQUIRED`
}
