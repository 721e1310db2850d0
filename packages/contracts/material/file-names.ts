/** The last part of a path of any system. */
export const fileNameOf = (path: string): string => path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)

/** A name up to its last dot. */
export const withoutExtension = (name: string): string => name.replace(/\.[^.]*$/s, '')
