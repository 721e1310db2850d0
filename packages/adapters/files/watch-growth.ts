import { stat } from 'node:fs/promises'
import { patiently } from '#application/core/patiently.ts'
import { withinReach } from './within-reach.ts'

/** A busy disk may take long to answer. One that says nothing for so long gets on with nothing. */
const PATIENCE_MS = 60_000

/** Tells at each call whether somebody has written into a file since the one before. */
export function watchGrowth(path: string): () => Promise<boolean> {
  let before = ''
  return async () => {
    const { size, mtimeMs } = await patiently(() => withinReach(path, () => stat(path)), PATIENCE_MS)
    const now = `${size} ${mtimeMs}`
    const hasChanged = now !== before
    before = now
    return hasChanged
  }
}
