import type { Environment } from 'vitest/runtime'

/** Modules are read as for a browser. The page itself comes anew for each file: `testSetup.ts`. */
export default {
  name: 'page',
  viteEnvironment: 'client',
  setup: () => ({ teardown() {} }),
} satisfies Environment
