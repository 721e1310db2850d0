import { COMPOSITION_REMOVE } from '#contracts/composition/composition-command.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import {
  createAudioMaterialRemoveCommand,
  createAudioMaterialSettingsCommand,
} from '#contracts/material/audio-material-command.ts'
import { createCaptureRemoveCommand, createCaptureSettingsCommand } from '#contracts/material/capture-command.ts'
import { createImageRemoveCommand } from '#contracts/material/image-command.ts'
import { createImageFolderRemoveCommand, createImageFolderSettingsCommand } from '#contracts/material/image-folder-command.ts'
import { createMaterialSettingsUpdateCommand } from '#contracts/material/material-settings-command.ts'
import { createPdfRemoveCommand, createPdfSettingsUpdateCommand } from '#contracts/pdf/create-pdf-command.ts'
import { createPresentationCommand, createPresentationSettingsCommand } from '#contracts/presentation/presentation-command.ts'
import { createVideoRemoveCommand, createVideoSettingsCommand } from '#contracts/video/create-video-command.ts'
import type { StreamCatalogItem, StreamCatalogReadModel } from './stream-catalog-read-model.ts'

interface CommandPort {
  handle(command: object): Promise<unknown>
}

type Removal = Required<CommandStamp> & { readonly materialId: string; readonly projectId: string }

const KINDS = {
  image: { port: 'imageCommands', remove: createImageRemoveCommand, settings: undefined },
  pdf: { port: 'pdfCommands', remove: createPdfRemoveCommand, settings: createPdfSettingsUpdateCommand },
  'image-folder': {
    port: 'imageFolderCommands',
    remove: createImageFolderRemoveCommand,
    settings: createImageFolderSettingsCommand,
  },
  video: { port: 'videoCommands', remove: createVideoRemoveCommand, settings: createVideoSettingsCommand },
  audio: {
    port: 'audioMaterialCommands',
    remove: createAudioMaterialRemoveCommand,
    settings: createAudioMaterialSettingsCommand,
  },
  capture: { port: 'captureCommands', remove: createCaptureRemoveCommand, settings: createCaptureSettingsCommand },
  presentation: {
    port: 'presentationCommands',
    remove(removal: Removal) {
      const { materialId, projectId: _, ...stamp } = removal
      return createPresentationCommand({ ...stamp, type: 'material.pptx.remove.v1', payload: { materialId } })
    },
    settings: createPresentationSettingsCommand,
  },
  composition: {
    port: 'compositionCommands',
    remove: ({ materialId, projectId, ...stamp }: Removal) => ({
      ...stamp,
      type: COMPOSITION_REMOVE,
      payload: { projectId, materialId },
    }),
    settings: undefined,
  },
} as const

type KindPort = (typeof KINDS)[keyof typeof KINDS]['port']
export type MaterialActionPorts = Readonly<Record<KindPort | 'materialSettingsCommands', CommandPort>>

export type MaterialPatch = Readonly<Record<string, unknown>>

/** What every picture has; the rest belongs to the owner of each kind. */
const isPictureField = isOneOf([
  'name',
  'fit',
  'background',
  'scale',
  'stretchX',
  'stretchY',
  'offsetX',
  'offsetY',
  'rotate',
  'cropTop',
  'cropRight',
  'cropBottom',
  'cropLeft',
])

export interface StreamMaterialActionsOptions {
  readonly bridge: MaterialActionPorts
  readonly catalog: Pick<StreamCatalogReadModel, 'snapshot'>
  readonly idFactory: () => string
  readonly now: () => string
}

const refuse = (code: string) => codedError(code, code)

/** What the cards of a workspace can do, as commands to whoever owns the material. */
export function createStreamMaterialActions({ bridge, catalog, idFactory, now }: StreamMaterialActionsOptions) {
  function stamp(): Required<CommandStamp> {
    const commandId = idFactory()
    return { commandId, correlationId: commandId, createdAt: now() }
  }

  function itemOf(materialId: string): StreamCatalogItem {
    const item = catalog.snapshot().items.find(({ material }) => material.id === materialId)
    if (!item) throw codedError('STREAM_MATERIAL_NOT_FOUND', 'Материал отсутствует в каталоге трансляции.')
    return item
  }

  function ownerOf({ material: { kind } }: StreamCatalogItem) {
    if (!Object.hasOwn(KINDS, kind)) throw refuse('STREAM_MATERIAL_KIND_UNSUPPORTED')
    return KINDS[kind as keyof typeof KINDS]
  }

  async function remove(materialId: string): Promise<unknown> {
    const owner = ownerOf(itemOf(materialId))
    const projectId = catalog.snapshot().projectId ?? ''
    return bridge[owner.port].handle(owner.remove({ ...stamp(), materialId, projectId }))
  }

  async function update(materialId: string, patch: MaterialPatch): Promise<unknown> {
    const item = itemOf(materialId)
    if (Object.keys(patch).every(isPictureField))
      return bridge.materialSettingsCommands.handle(createMaterialSettingsUpdateCommand({ ...stamp(), materialId, patch }))
    const { port, settings } = ownerOf(item)
    if (!settings) throw refuse('STREAM_MATERIAL_SETTING_UNSUPPORTED')
    return bridge[port].handle(settings({ ...stamp(), materialId, patch }))
  }

  /** Of what is still being prepared there is nothing to show yet. */
  function assertReady(materialId: string): void {
    const { status, error } = itemOf(materialId)
    if (status === 'failed' && error) throw codedError(error.code ?? 'STREAM_MATERIAL_FAILED', error.message)
    if (status !== 'ready') throw codedError('STREAM_MATERIAL_NOT_READY', 'Сначала подготовьте материал.')
  }

  const sendShow = (type: 'pptx.open.v1' | 'pptx.control.enter.v1', materialId: string) =>
    bridge.presentationCommands.handle(createPresentationCommand({ ...stamp(), type, payload: { materialId } }))

  async function prepare(materialId: string): Promise<unknown> {
    if (itemOf(materialId).material.kind !== 'presentation') throw refuse('STREAM_MATERIAL_KIND_UNSUPPORTED')
    return sendShow('pptx.open.v1', materialId)
  }

  return Object.freeze({
    remove,
    update,
    assertReady,
    prepare,
    /** Lets the operator steer a slide show that is live. */
    steer: (materialId: string) => sendShow('pptx.control.enter.v1', materialId),
  })
}

export type StreamMaterialActions = ReturnType<typeof createStreamMaterialActions>
