import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

/** Journeys in a real browser. Each file has a server and a data folder of its own; those of one process share a browser. */
export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  test: {
    environment: 'node',
    isolate: false,
    include: ['e2e/**/*.test.ts'],
    globalSetup: 'e2e/quickServer.ts',
    testTimeout: 120_000,
    hookTimeout: 60_000,
    // What a slow machine brings late has still come.
    expect: { poll: { timeout: 15_000 } },
    // The unit tests have the rest. More at once slow one another down until time itself becomes the fault.
    maxWorkers: Math.max(2, Math.floor((availableParallelism() * 3) / 4)),
  },
})
