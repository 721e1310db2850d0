import { searchableError } from '../toolkit/user-facing-error.ts'

/** Whether a removal was refused because the project does not hold the material: then only its card is there to go. */
export const isUnknownMaterial = (error: unknown): boolean => /[A-Z]_(NOT_FOUND|MISSING)\b/.test(searchableError(error))
