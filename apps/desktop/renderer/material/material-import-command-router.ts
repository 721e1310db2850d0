import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { createAudioMaterialImportCommand } from '#contracts/material/audio-material-command.ts'
import { createImageCommand } from '#contracts/material/image-command.ts'
import { createImageFolderImportCommand } from '#contracts/material/image-folder-command.ts'
import { materialImportPayload, type MaterialImportPayload } from '#contracts/material/material-import.ts'
import type { MaterialFileKind } from '#contracts/material/material-selection.ts'
import { createPdfImportCommand } from '#contracts/pdf/create-pdf-command.ts'
import { createPresentationImportCommand } from '#contracts/presentation/presentation-command.ts'
import { createVideoImportCommand } from '#contracts/video/create-video-command.ts'

type ImportCommand = Required<CommandStamp> & MaterialImportPayload

const COMMANDS: Readonly<Record<MaterialFileKind, (command: ImportCommand) => object>> = {
  image: createImageCommand,
  pdf: createPdfImportCommand,
  'image-folder': createImageFolderImportCommand,
  presentation: createPresentationImportCommand,
  video: createVideoImportCommand,
  audio: ({ commandId, createdAt, ...file }) =>
    createAudioMaterialImportCommand({ commandId, createdAt, ...materialImportPayload(file) }),
}

export interface MaterialImportCommandRouterOptions {
  /** The services of all kinds; a kind without one cannot be imported. */
  readonly ports: { readonly [Kind in MaterialFileKind]?: { handle(command: object): Promise<unknown> } }
  readonly idFactory: () => string
  readonly now: () => string
}

/** Sends a chosen file to the service of its kind. */
export function createMaterialImportCommandRouter({ ports, idFactory, now }: MaterialImportCommandRouterOptions) {
  return async function importSelection(
    { location, kind }: { readonly location: string; readonly kind: MaterialFileKind },
    { catalogScope = 'studio', pageId }: Omit<MaterialImportPayload, 'location'> = {},
  ): Promise<unknown> {
    const port = ports[kind]
    if (!port) throw new Error('MATERIAL_IMPORT_KIND_UNSUPPORTED')
    const commandId = idFactory()
    const stamp = { commandId, correlationId: commandId, createdAt: now() }
    return port.handle(COMMANDS[kind]({ ...stamp, location, catalogScope, pageId }))
  }
}

export type ImportSelection = ReturnType<typeof createMaterialImportCommandRouter>
