import { basename, dirname, join, parse } from 'node:path'

/** Names that some operating systems give to devices, with whatever ending: no file can have them there. */
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]/g

/** The name of a path's last part, changed as little as needed for a file that every operating system can hold. */
export function assetName(path: string): string {
  const name =
    basename(path)
      .replace(FORBIDDEN, '_')
      .replace(/[. ]+$/, '') || 'media'
  return DEVICE_NAME.test(name) ? `_${name}` : name
}

/** The folder beside a project file that holds copies of the media it uses. */
export const projectAssetDirectory = (projectFile: string): string =>
  join(dirname(projectFile), assetName(`${parse(projectFile).name || 'Zazodo'}.assets`))
