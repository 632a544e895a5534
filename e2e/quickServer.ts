import { mkdtemp, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build } from 'vite'
import type { TestProject } from 'vitest/node'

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
  await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    resolve: { alias: { '@': join(root, 'src') } },
    plugins: [{ name: 'own-places', transform: keepPlace }],
    build: { ssr: 'server/main.ts', outDir: folder, emptyOutDir: false },
  })
  project.provide('server', join(folder, 'main.js'))
  return () => rm(folder, { recursive: true })
}

/** Modules find their threads beside themselves. */
const keepPlace = (code: string, id: string) =>
  code.replaceAll('import.meta.url', JSON.stringify(pathToFileURL(id).href))
