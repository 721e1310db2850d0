import type { PageOutputs } from '#platform/sound/page-outputs.ts'

/** What the page can ask the sound server itself about its outputs. */
export type OutputServer = Pick<PageOutputs, 'onServer' | 'usualDevice' | 'nameOutput' | 'byName' | 'openChannels'>

/** For a page that knows nothing but its browser. */
export const NO_OUTPUT_SERVER: OutputServer = {
  onServer: () => () => undefined,
  usualDevice: async () => undefined,
  nameOutput: async () => undefined,
  byName: (open) => open(),
  openChannels: async () => undefined,
}
