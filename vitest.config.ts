import { defineConfig } from 'vitest/config'

/** A busy machine takes its time, above all where tools are started: only what never comes is a fault. */
const PATIENT = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 60_000 } },
  setupFiles: ['tests/patience.ts'],
}

export default defineConfig({
  test: {
    projects: [
      { test: { ...PATIENT, name: 'unit', include: ['{packages,platform,apps,tools}/**/*.test.ts'] } },
      // Needs the built components of native/.
      { test: { ...PATIENT, name: 'native', include: ['native/**/*.test.ts'], fileParallelism: false } },
      // Starts the real studio and uses it through its pages: one studio at a time.
      { test: { ...PATIENT, name: 'studio', include: ['tests/**/*.test.ts'], fileParallelism: false } },
    ],
  },
})
