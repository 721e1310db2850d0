export const MAX_MANIFEST_BYTES = 32 * 1024 * 1024

/** Few long reads keep a disk busier than many short ones. */
export const CHUNK_BYTES = 512 * 1024

const PACKING_LIMIT_MS = 60 * 60 * 1000

/** A show's media may take long, but a disk that hangs must not hold anybody for ever. */
export const packingLimit = (signal?: AbortSignal): AbortSignal =>
  AbortSignal.any([AbortSignal.timeout(PACKING_LIMIT_MS), ...(signal ? [signal] : [])])

export const tooLarge = () => new Error('Описание набора слишком большое.')

export const noSpace = (cause?: unknown) => new Error('На диске не хватает места для материалов набора.', { cause })
