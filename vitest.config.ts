import { defineConfig } from 'vitest/config'

/** A busy machine takes its time, above all where tools are started: only what never comes is a fault. */
const PATIENT = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 60_000 } },
  setupFiles: ['tests/patience.ts'],
}

/** These measure how smoothly or how fast something goes, and have the machine for themselves. */
const ALONE = ['encoding', 'frame-roads', 'mixer', 'music', 'show', 'stream-workspace'].map((name) => `tests/${name}.test.ts`)

export default defineConfig({
  test: {
    projects: [
      { test: { ...PATIENT, name: 'unit', include: ['{packages,platform,apps,tools}/**/*.test.ts'] } },
      // Needs the built components of native/.
      { test: { ...PATIENT, name: 'native', include: ['native/**/*.test.ts'], fileParallelism: false } },
      // Start the real studio and use it through its pages: two studios side by side, then one after another.
      {
        test: {
          ...PATIENT,
          name: 'studio',
          include: ['tests/**/*.test.ts'],
          exclude: ALONE,
          maxWorkers: 2,
          sequence: { groupOrder: 1 },
        },
      },
      { test: { ...PATIENT, name: 'studio-alone', include: ALONE, maxWorkers: 1, sequence: { groupOrder: 2 } } },
    ],
  },
})
