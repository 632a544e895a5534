import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

const alias = { '@': fileURLToPath(new URL('./src', import.meta.url)) }

/** A busy machine lets tests wait for long, the first of a file for its modules, too. */
const patience = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 15_000 } } }

export default defineConfig({
  test: {
    projects: [
      {
        resolve: { alias },
        test: {
          name: 'client',
          environment: 'jsdom',
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: ['src/lib/**'],
          setupFiles: ['src/testSetup.ts'],
          ...patience,
        },
      },
      {
        resolve: { alias },
        test: { name: 'lib', environment: 'node', include: ['src/lib/**/*.test.ts'], ...patience },
      },
      {
        resolve: { alias },
        test: {
          name: 'server',
          environment: 'node',
          include: ['server/**/*.test.ts'],
          setupFiles: ['server/testSetup.ts'],
          ...patience,
        },
      },
    ],
  },
})
