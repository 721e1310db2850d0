import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import {
  describeMaterialImportFailure,
  failedFileName,
  type MaterialImportFailure,
} from '../material/describe-material-import-failure.ts'
import { createMaterialImportCommandRouter, type ImportSelection } from '../material/material-import-command-router.ts'
import { createMaterialImportController } from '../material/material-import-controller.ts'
import type { WaitingFiles } from '../material/materials-under-way.ts'
import { createPhysicalPagesController } from '../material/physical-pages-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'

declare module '../page-root.ts' {
  interface PageServices {
    importSelection: ImportSelection
    /** Tells of a file that could not be added, whichever tray it was for. */
    reportImportFailure: (failure: MaterialImportFailure) => void
  }
}

/** With the opening of the project that they were meant for: another may have taken its place before they were kept. */
type KeptFiles = WaitingFiles & { readonly opening?: number }

const isPresent = (id: string | null | undefined): id is string => typeof id === 'string'

/** The materials that a composition shows. */
function referencedIds({ composition }: Material): readonly string[] {
  if (!composition) return []
  const { backgroundId, frameId, windows } = composition
  return [backgroundId, frameId, ...windows.map(({ materialId }) => materialId)].filter(isPresent)
}

async function removeComposition(root: PageRoot, projectId: string, { id, name }: Material): Promise<void> {
  const question = { title: 'Удалить композицию?', acceptLabel: 'Удалить', cancelLabel: 'Отмена' }
  if ((await confirmStudioAction(root.document, name, question)) !== true) return
  try {
    await root.bridge.compositionCommands.handle({
      type: 'composition.remove.v1',
      commandId: root.idFactory(),
      createdAt: root.now(),
      payload: { projectId, materialId: id },
    })
  } catch (error) {
    root.find('journal')?.push({
      level: 'error',
      source: 'composition',
      type: 'composition.remove.failed.v1',
      message: errorMessage(error),
      details: { code: errorCode(error) },
    })
  }
}

/** Draws the composition cards again only when something they show has changed. */
function showCompositions(root: PageRoot): void {
  let shown = ''
  const unsubscribe = root.bridge.projectEvents.subscribe(({ project }: { readonly project?: ProjectDocument }) => {
    if (!project) return
    const { projectId, workspace } = project
    const compositions = workspace.materials.filter(({ kind }) => kind === 'composition')
    const ids = new Set(compositions.flatMap(referencedIds))
    const referenced = workspace.materials.filter(({ id }) => ids.has(id))
    const key = JSON.stringify([
      projectId,
      compositions,
      referenced.map(({ id, name, settings, metadata }) => [id, name, settings, metadata?.['hasAudio']]),
    ])
    if (key === shown) return
    shown = key
    root
      .need('projectView')
      .renderCompositionMaterials(compositions, new Map(referenced.map((material) => [material.id, material])), (composition) =>
        removeComposition(root, projectId, composition),
      )
  })
  root.atShutdown('interface', 92, unsubscribe)
}

function buildImportRouter(root: PageRoot): void {
  const { bridge, idFactory, now } = root
  const router = createMaterialImportCommandRouter({
    ports: {
      image: bridge.imageCommands,
      pdf: bridge.pdfCommands,
      'image-folder': bridge.imageFolderCommands,
      presentation: bridge.presentationCommands,
      video: bridge.videoCommands,
      audio: bridge.audioMaterialCommands,
    },
    idFactory,
    now,
  })
  root.provide('importSelection', router)
  root.provide('reportImportFailure', (failure) => {
    root.need('projectView').reportMaterialImportFailure(failure)
    const { location, error } = failure
    const { reason } = describeMaterialImportFailure(failure)
    const name = failedFileName(failure)
    root.need('journal').push({
      level: 'error',
      source: 'materialImport',
      type: 'material.import.failed.v1',
      message: name ? `Файл ${name} не добавлен. ${reason}` : reason,
      details: { location, code: error.code },
    })
  })
}

function buildImport(root: PageRoot): void {
  const { materialDialogs, localFiles } = root.bridge
  const controller = createMaterialImportController({
    view: root.need('projectView'),
    dialogs: materialDialogs,
    importSelection: root.need('importSelection'),
    receivingPage: root.need('projectReadModel').receivingPage,
    getSession: root.need('projectReadModel').session,
    filePath: localFiles.pathFromFile,
    underWay: root.need('materialsUnderWay'),
    onResult(result) {
      if (!result.ok) root.need('reportImportFailure')(result)
    },
  })
  root.atShutdown('interface', 20, () => controller.dispose())

  const underWay = root.need('materialsUnderWay')
  const { opening: openNow, hasFile } = root.need('projectReadModel')
  underWay.subscribe(() => {
    const waiting = underWay.waiting().filter(({ locations }) => locations.length > 0)
    const value = waiting.map((files): KeptFiles => ({ ...files, opening: openNow() }))
    root.bridge.lifecycle.keepUnfinished({ part: 'materials', value: value.length > 0 ? value : null })
  })
  root.contribute('unfinishedWork', 2, {
    part: 'materials',
    resume(lists) {
      for (const { locations, isFirstBegun, opening = openNow(), ...place } of lists as readonly KeptFiles[]) {
        // It may have arrived without anybody left to hear of it.
        const isSafe = isFirstBegun && hasFile(locations[0] ?? '')
        // Each run counts from 1: what the last one had to leave is never too old.
        const session = opening < openNow() ? null : undefined
        void controller.importLocations(isSafe ? locations.slice(1) : locations, place, session)
      }
    },
  })
}

export const materialsSection: PageSection = {
  name: 'materials',
  steps: {
    16: showCompositions,
    64(root) {
      const { document, bridge } = root
      const controller = createPhysicalPagesController({
        document,
        bridge,
        graph: root.find('audioGraph'),
        preferences: root.need('preferences'),
      })
      root.atShutdown('interface', 30, () => controller.dispose())
    },
    70: buildImportRouter,
    71: buildImport,
  },
}
