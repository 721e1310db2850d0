import { fileURLToPath } from 'node:url'
import { ownField } from '#contracts/core/shape.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { createPictureReader, type PictureReader } from '../../adapters/frame/picture-reader.ts'
import { createStillPictures, type StillPictures } from '../../adapters/frame/still-pictures.ts'
import type { StillPictures as StillFiles } from '../../adapters/program-compositor/still-picture.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    pictureReader: PictureReader
    /** Pictures out of files, where the mixers of the programs can read them. */
    stillPictures: StillPictures
    stillFileOf: StillFiles['stillFileOf']
  }
}

/** Pages play what moves, and read what the reader doesn't know. */
const FOR_PAGES: readonly string[] = ['gif', 'bmp']

function buildStills(root: Root): void {
  if (!root.shell.capabilities.nativeFrames) return
  const script = fileURLToPath(new URL('./still-worker.js', import.meta.url))
  const reader = createPictureReader(() => root.shell.processes.fork(script, { displayName: 'ЛИР Darave 2 — изображения' }))
  const stills = createStillPictures({ reader, view: root.need('nativeFrames').view })
  root.provide('pictureReader', reader)
  root.provide('stillPictures', stills)
  const endStills = () => {
    reader.dispose()
    return stills.dispose()
  }
  root.provide('stillFileOf', (presentation) => {
    const path = locate(root, presentation)
    return path === undefined || FOR_PAGES.includes(fileExtension(path)) ? undefined : path
  })
  root.atShutdown('native-source-frames', 1, endStills, { together: true })
}

function locate(root: Root, presentation: MaterialPresentation): string | undefined {
  const [materialId, page, index, slide] = ['materialId', 'page', 'index', 'slide'].map((name) => ownField(presentation, name))
  if (typeof materialId !== 'string') return undefined
  switch (presentation.kind) {
    case 'image':
      return root.find('images')?.getRuntimeLocation(materialId)
    case 'image-folder':
      return root.find('imageFolders')?.getRuntimeLocation(materialId, 'program', Number(index))
    case 'pdf':
      return root.find('pdfs')?.getFrame(materialId, Number(page))?.runtimeLocation
    case 'pptx-static':
      return root.find('presentations')?.getFrame(materialId, Number(slide))?.runtimeLocation
    default:
      return undefined
  }
}

export const stillsSection: MainSection = {
  name: 'still pictures',
  steps: { 26: buildStills },
}
