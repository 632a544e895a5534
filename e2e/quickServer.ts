import { mkdtemp, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { joinServer } from '../scripts/joinServer.mjs'

/*
 * Bundles the server into one file, once per test run. The tests start about a hundred servers, and compiling the
 * TypeScript files for each would take most of the time.
 */

declare module 'vitest' {
  interface ProvidedContext {
    /** The path of the bundled server. */
    server: string
  }
}

const root = fileURLToPath(new URL('..', import.meta.url))

export default async function buildServer(project: TestProject): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'sorna-journey-server-'))
  await symlink(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction')
  project.provide('server', await joinServer(root, folder))
  return () => rm(folder, { recursive: true })
}
