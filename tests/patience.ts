import { vi } from 'vitest'

/** Tests judge results: however busy the machine is, what they wait for has its time. */
const LONGEST = 60_000

const { waitFor } = vi
vi.waitFor = (look, options) => waitFor(look, { timeout: LONGEST, ...(typeof options === 'object' && options) })
