import { groupBy } from '@/lib/groupBy'
import { isRecord } from '@/lib/isRecord'
import { type Archive, ArchiveError } from '../../files/zip'
import { maxDepth } from '../../notes/tree'
import { numberIn, type SiyuanNode, textIn } from './nodes'

interface SiyuanNotebook {
  /** Its folder in the archive, with a trailing slash. */
  folder: string
  name: string
  icon: string
  sortMode: number
  isEncrypted: boolean
  order: SiyuanNode
}

export interface SiyuanFile {
  id: string
  /** Path in the archive. */
  path: string
  notebook: SiyuanNotebook | undefined
  /** Id of the parent document. */
  parent: string | undefined
}

export interface SiyuanArchive {
  notebooks: SiyuanNotebook[]
  documents: SiyuanFile[]
  /** Resolves a file that a document refers to. Searches the document's folder and those above it. */
  find(path: string, document: string): string | undefined
  /** Resolves a file below `storage/`, such as a database. */
  findStored(path: string, notebook: SiyuanNotebook | undefined): string | undefined
  /** Name of the top folder. */
  name: string
}

/** Bytes per document and database. Larger ones would block other requests. */
export const maxDocumentSize = 16 * 2 ** 20
/** Characters of titles that are compared for sorting. */
const maxCompared = 50
const byName = new Intl.Collator('zh', { numeric: true }).compare
const settings = '.siyuan/conf.json'
/** Folders of the program, which contain no documents. */
const own = new Set(['.siyuan', 'storage', 'templates', 'widgets', 'plugins', 'snippets', 'public', 'emojis', 'assets'])
/** The data folder of a whole workspace, up to two levels deep. */
const dataFolder = /^(?:[^/]+\/){0,2}?data(?:-\d{14})?\/(?=[^/]+\/)/

/** SiYuan's sort modes. All others: the user's own order. */
const modes: Record<number, [mode: 'name' | 'updated' | 'created', isReversed: boolean]> = {
  0: ['name', false],
  1: ['name', true],
  2: ['updated', false],
  3: ['updated', true],
  4: ['name', false],
  5: ['name', true],
  9: ['created', false],
  10: ['created', true],
}

/** Finds notebooks and documents in an archive, which may contain a workspace, a notebook or single documents. */
export async function readLayout(archive: Archive): Promise<SiyuanArchive> {
  const { entries } = archive
  const names = [...entries.keys()]
  const isDocument = (name: string) => /[^/]\.sy$/i.test(name)
  // Ignores everything outside the data folder, such as old copies.
  const data = names.find((name) => isDocument(name) && dataFolder.test(name))
  const top = (data && dataFolder.exec(data)?.[0]) ?? ''
  const inside = names.filter((name) => name.startsWith(top))

  const notebooks: SiyuanNotebook[] = []
  for (const name of inside) {
    if (name !== settings && !name.endsWith(`/${settings}`)) continue
    const folder = name.slice(0, -settings.length)
    const about = await readJson(archive, name)
    notebooks.push({
      folder,
      name: textIn(about, 'name').trim(),
      icon: textIn(about, 'icon'),
      sortMode: numberIn(about, 'sortMode') ?? 15,
      isEncrypted: about?.encrypted === true,
      order: (await readJson(archive, `${folder}.siyuan/sort.json`)) ?? {},
    })
  }
  notebooks.sort((a, b) => a.name.slice(0, maxCompared).localeCompare(b.name.slice(0, maxCompared), 'zh'))
  const byFolder = new Map(notebooks.map((notebook) => [notebook.folder, notebook]))

  const paths = inside.filter((name) => {
    const folders = name
      .slice(top.length)
      .split('/')
      .slice(top ? 0 : 1, -1)
    return isDocument(name) && !folders.some((folder) => own.has(folder))
  })
  const known = new Set(paths)
  const documents = paths.map((path): SiyuanFile => {
    let notebook: SiyuanNotebook | undefined
    let parent: string | undefined
    for (const folder of foldersAbove(path)) {
      notebook = byFolder.get(folder)
      if (notebook) break
      if (folder) parent ??= known.has(`${folder.slice(0, -1)}.sy`) ? idOf(folder.slice(0, -1)) : undefined
    }
    return { id: idOf(path.slice(0, -3)), path, notebook, parent }
  })

  function places(path: string): string[] {
    const plain = path.replace(/^\//, '').replace(/[?#].*$/, '')
    return [...new Set([path.replace(/^\//, ''), plain, decoded(plain)])]
  }

  return {
    notebooks,
    documents,
    name: /^([^/]+)\//.exec(names.find(isDocument) ?? '')?.[1] ?? '',
    find(path, document) {
      for (const folder of foldersAbove(document)) {
        for (const place of places(path)) if (entries.has(folder + place)) return folder + place
      }
      return undefined
    },
    findStored(path, notebook) {
      return [...new Set([notebook?.folder ?? top, top, ...foldersAbove(documents[0]?.path ?? '')])]
        .map((folder) => `${folder}storage/${path}`)
        .find((place) => entries.has(place))
    },
  }
}

const idOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** All folders above a path, the nearest first, with trailing slashes. The last one is '', the top of the archive. */
function foldersAbove(path: string): string[] {
  const folders: string[] = []
  for (let end = path.lastIndexOf('/'); end > 0 && folders.length < maxDepth; end = path.lastIndexOf('/', end - 1)) {
    folders.push(path.slice(0, end + 1))
  }
  return [...folders, '']
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

export async function readJson(archive: Archive, name: string): Promise<SiyuanNode | undefined> {
  try {
    const value = await archive.entries.get(name)?.json(maxDocumentSize)
    return isRecord(value) ? value : undefined
  } catch (error) {
    if (error instanceof ArchiveError) return undefined
    throw error
  }
}

interface Titled extends SiyuanFile {
  title: string
  updated: string
}

/** Sorts parents before their children, and each level as in the source. */
export function sortDocuments<T extends Titled>(documents: readonly T[], notebooks: readonly SiyuanNotebook[]): T[] {
  const known = new Set(documents.map(({ id }) => id))
  const rootOf = (notebook: SiyuanNotebook | undefined) => `/${notebook?.folder ?? ''}`
  const below = groupBy(documents, ({ parent, notebook }) => (parent && known.has(parent) ? parent : rootOf(notebook)))
  const ordered: T[] = []
  /** Stack: the next document is the last element. */
  const left: T[] = []
  function open(key: string): void {
    left.push(...(below.get(key) ?? []).sort(compare).reverse())
    below.delete(key)
  }
  for (const notebook of [...notebooks, undefined]) {
    open(rootOf(notebook))
    for (let document = left.pop(); document; document = left.pop()) {
      ordered.push(document)
      open(document.id)
    }
  }
  return ordered
}

function compare(a: Titled, b: Titled): number {
  const { notebook } = a
  const [mode, isReversed] = modes[notebook?.sortMode ?? -1] ?? ['own', false]
  const placeOf = ({ id }: Titled) => numberIn(notebook?.order, id) ?? 0
  const created = () => a.id.localeCompare(b.id)
  if (mode === 'own') return placeOf(a) - placeOf(b) || -created()
  const difference = {
    name: () => byName(a.title.slice(0, maxCompared), b.title.slice(0, maxCompared)),
    updated: () => a.updated.localeCompare(b.updated),
    created,
  }[mode]()
  return isReversed ? -difference : difference
}
