import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{packages,platform,apps,tools}/**/*.test.ts'],
          // Some start tools, which take their time on a busy machine.
          testTimeout: 60_000,
        },
      },
      {
        // Needs the built components of native/.
        test: { name: 'native', include: ['native/**/*.test.ts'], testTimeout: 60_000, fileParallelism: false },
      },
      {
        // Starts the real studio and uses it through its pages: one studio at a time.
        test: {
          name: 'studio',
          include: ['tests/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 10_000 } },
          fileParallelism: false,
        },
      },
    ],
  },
})
