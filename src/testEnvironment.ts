import type { Environment } from 'vitest/runtime'

/** Resolves modules as for a browser. `testSetup.ts` creates a new page for each file. */
export default {
  name: 'page',
  viteEnvironment: 'client',
  setup: () => ({ teardown() {} }),
} satisfies Environment
