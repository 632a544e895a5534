import { mkdtemp, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { joinServer } from '../scripts/joinServer.mjs'

/*
 * Journeys start a hundred servers, and reading its TypeScript anew takes longer than all else that a server does in
 * them: here it becomes one file, once for each run.
 */

declare module 'vitest' {
  interface ProvidedContext {
    /** Where that file is. */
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
