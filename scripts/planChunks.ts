import type { Rolldown } from 'vite'
import { groupBy } from '../src/lib/groupBy.ts'

/*
 * By itself, the bundler creates a chunk for each combination of dynamic imports that share modules: hundreds of tiny
 * files. Without HTTP/2, browsers request only six at a time, which is slow on distant connections. This plan merges such
 * chunks if that saves more requests than it adds unneeded code.
 */

type Modules = ReadonlyMap<string, Pick<Rolldown.ModuleInfo, 'id' | 'code' | 'importedIds' | 'dynamicallyImportedIds'>>

interface Chunk {
  /** The dynamic imports that load it, one bit for each. */
  users: bigint
  /** Characters of source code. */
  size: number
  imports: ReadonlySet<Chunk>
}

/** Characters of source code that load as long as one more request takes. */
const requestCost = 100_000

/** Returns the names of the chunks, by module id, of all modules that several dynamic imports share. */
export function planChunks(modules: Modules, entry: string): ReadonlyMap<string, string> {
  const usersOf = findUsers(modules, entry)
  const sets = [...groupBy(usersOf.keys(), (id) => usersOf.get(id))].filter(([users]) => count(users) > 1)
  const chunks: Chunk[] = []
  const chunkOf = new Map<string, Chunk>()
  // The most used modules first: they never import modules that are used less.
  for (const [users, ids] of sets.sort(([a], [b]) => count(b) - count(a))) {
    const infos = ids.flatMap((id) => modules.get(id) ?? [])
    const size = infos.reduce((sum, { code }) => sum + (code?.length ?? 0), 0)
    const imports = new Set(infos.flatMap(({ importedIds }) => importedIds.flatMap((id) => chunkOf.get(id) ?? [])))
    let chunk = findBestChunk(chunks, { users, size, imports })
    if (!chunk) {
      chunk = { users: 0n, size: 0, imports: new Set() }
      chunks.push(chunk)
    }
    chunk.users |= users
    chunk.size += size
    chunk.imports = new Set([...chunk.imports, ...imports].filter((imported) => imported !== chunk))
    for (const id of ids) chunkOf.set(id, chunk)
  }
  return new Map([...chunkOf].map(([id, chunk]) => [id, `shared${chunks.indexOf(chunk)}`]))
}

/** The chunk with which merging saves most, if any does. */
function findBestChunk(chunks: readonly Chunk[], { users, size, imports }: Chunk): Chunk | undefined {
  let best: Chunk | undefined
  let mostSaved = 0
  // A chunk only imports earlier ones, so that no two import each other.
  for (const chunk of chunks.slice(Math.max(0, ...[...imports].map((imported) => chunks.indexOf(imported))))) {
    // Merging must not make any user load further chunks.
    const allUsers = users | chunk.users
    const allImports = [...imports, ...chunk.imports].filter((imported) => imported !== chunk)
    if (allImports.some((imported) => (allUsers & ~imported.users) !== 0n)) continue
    const unneeded = size * count(chunk.users & ~users) + chunk.size * count(users & ~chunk.users)
    const saved = requestCost * count(users & chunk.users) - unneeded
    if (saved > mostSaved) [best, mostSaved] = [chunk, saved]
  }
  return best
}

/** The dynamic imports that load each module, one bit for each. Without modules that the entry loads itself. */
function findUsers(modules: Modules, entry: string): ReadonlyMap<string, bigint> {
  const initial = withImports(entry, modules)
  const users = new Map<string, bigint>()
  const dynamicImports = new Set([...modules.values()].flatMap((module) => module.dynamicallyImportedIds))
  for (const [index, imported] of [...dynamicImports].entries()) {
    for (const id of withImports(imported, modules)) {
      if (!initial.has(id)) users.set(id, (users.get(id) ?? 0n) | (1n << BigInt(index)))
    }
  }
  return users
}

function withImports(id: string, modules: Modules): ReadonlySet<string> {
  const found = new Set([id])
  for (const one of found) for (const imported of modules.get(one)?.importedIds ?? []) found.add(imported)
  return found
}

const count = (bits: bigint): number => bits.toString(2).replaceAll('0', '').length
