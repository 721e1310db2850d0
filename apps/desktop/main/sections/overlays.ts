import { overlayFileScheme } from '../../adapters/media-schemes/media-file-scheme.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Registries {
    /** Knows files that overlays show: pages may have those and no others. */
    overlayFiles: (path: string) => boolean
  }
}

function buildFileAddress(root: Root): void {
  const isNamed = (path: string) => root.contributions('overlayFiles').some((names) => names(path))
  root.contribute('mediaAddresses', 7, { scheme: 'file', handler: overlayFileScheme({ isNamed }) })
}

export const overlaysSection: MainSection = {
  name: 'overlays',
  steps: { 43: buildFileAddress },
}
