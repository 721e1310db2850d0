import type { SchemeHandler } from '../../adapters/media-schemes/scheme-answers.ts'
import type { MainSection } from '../root.ts'

declare module '../root.ts' {
  interface Registries {
    /** Who answers the pages' requests for pictures and films of one kind. */
    mediaAddresses: { readonly scheme: string; readonly handler: SchemeHandler }
  }
}

export const mediaAddressesSection: MainSection = {
  name: 'media addresses',
  steps: {
    62(root) {
      for (const { scheme, handler } of root.contributions('mediaAddresses'))
        root.atShutdown('protocols', 1, root.shell.schemes.handle(scheme, handler), { together: true })
    },
  },
}
