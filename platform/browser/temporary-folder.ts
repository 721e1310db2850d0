import { tmpdir } from 'node:os'

const LONGEST = 30

/** Where browsers keep what ends with them. The names of their sockets must stay short. */
export const temporaryFolder = (): string => (tmpdir().length > LONGEST ? '/tmp' : tmpdir())
