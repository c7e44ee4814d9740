import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      { test: { name: 'unit', include: ['src/**/*.test.ts', 'sample/**/*.test.ts', 'scripts/**/*.test.ts'] } },
      {
        test: {
          name: 'end-to-end',
          include: ['test/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 120_000,
          fileParallelism: true,
          maxWorkers: 3,
          // After the unit tests, whose number of workers is another.
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          name: 'bench',
          include: ['test/bench/*.bench.ts'],
          fileParallelism: false,
          pool: 'forks',
          execArgv: ['--expose-gc'],
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
