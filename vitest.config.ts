import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      { test: { name: 'unit', include: ['{src,test,scripts}/**/*.test.{ts,tsx,mjs}'], testTimeout: 20_000 } },
      // Whole applications with a browser each: one file at a time, or they would starve one another.
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          fileParallelism: false,
        },
      },
    ],
  },
})
