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

/** Maximum size of a document or database, in bytes. Parsing larger ones would block other requests. */
export const maxDocumentSize = 16 * 2 ** 20
/** Sorting compares only this many characters of a title. */
const maxComparedLength = 50
const compareNames = new Intl.Collator('zh', { numeric: true }).compare
const notebookConfig = '.siyuan/conf.json'
/** Folders for settings, plugins and attachments, which contain no documents. */
const systemFolders = new Set([
  '.siyuan',
  'storage',
  'templates',
  'widgets',
  'plugins',
  'snippets',
  'public',
  'emojis',
  'assets',
])
/** The data folder of an exported workspace, inside at most two other folders. */
const dataFolder = /^(?:[^/]+\/){0,2}?data(?:-\d{14})?\/(?=[^/]+\/)/

/** SiYuan's numeric sort modes. All others mean the user's custom order. */
const sortModes: Record<number, [mode: 'name' | 'updated' | 'created', isReversed: boolean]> = {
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
  const documentInData = names.find((name) => isDocument(name) && dataFolder.test(name))
  const dataRoot = (documentInData && dataFolder.exec(documentInData)?.[0]) ?? ''
  const dataEntries = names.filter((name) => name.startsWith(dataRoot))

  const notebooks: SiyuanNotebook[] = []
  for (const name of dataEntries) {
    if (name !== notebookConfig && !name.endsWith(`/${notebookConfig}`)) continue
    const folder = name.slice(0, -notebookConfig.length)
    const config = await readJson(archive, name)
    notebooks.push({
      folder,
      name: textIn(config, 'name').trim(),
      icon: textIn(config, 'icon'),
      sortMode: numberIn(config, 'sortMode') ?? 15,
      isEncrypted: config?.encrypted === true,
      order: (await readJson(archive, `${folder}.siyuan/sort.json`)) ?? {},
    })
  }
  notebooks.sort((a, b) => a.name.slice(0, maxComparedLength).localeCompare(b.name.slice(0, maxComparedLength), 'zh'))
  const byFolder = new Map(notebooks.map((notebook) => [notebook.folder, notebook]))

  const paths = dataEntries.filter((name) => {
    const folders = name
      .slice(dataRoot.length)
      .split('/')
      .slice(dataRoot ? 0 : 1, -1)
    return isDocument(name) && !folders.some((folder) => systemFolders.has(folder))
  })
  const documentPaths = new Set(paths)
  const documents = paths.map((path): SiyuanFile => {
    let notebook: SiyuanNotebook | undefined
    let parent: string | undefined
    for (const folder of ancestorFolders(path)) {
      notebook = byFolder.get(folder)
      if (notebook) break
      if (folder) parent ??= documentPaths.has(`${folder.slice(0, -1)}.sy`) ? idOf(folder.slice(0, -1)) : undefined
    }
    return { id: idOf(path.slice(0, -3)), path, notebook, parent }
  })

  function candidatePaths(path: string): string[] {
    const withoutQuery = path.replace(/^\//, '').replace(/[?#].*$/, '')
    return [...new Set([path.replace(/^\//, ''), withoutQuery, decodeIfValid(withoutQuery)])]
  }

  return {
    notebooks,
    documents,
    name: /^([^/]+)\//.exec(names.find(isDocument) ?? '')?.[1] ?? '',
    find(path, document) {
      for (const folder of ancestorFolders(document)) {
        for (const candidate of candidatePaths(path)) if (entries.has(folder + candidate)) return folder + candidate
      }
      return undefined
    },
    findStored(path, notebook) {
      return [...new Set([notebook?.folder ?? dataRoot, dataRoot, ...ancestorFolders(documents[0]?.path ?? '')])]
        .map((folder) => `${folder}storage/${path}`)
        .find((candidate) => entries.has(candidate))
    },
  }
}

const idOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** All folders above a path, the nearest first, with trailing slashes. The last one is '', the top of the archive. */
function ancestorFolders(path: string): string[] {
  const folders: string[] = []
  for (let end = path.lastIndexOf('/'); end > 0 && folders.length < maxDepth; end = path.lastIndexOf('/', end - 1)) {
    folders.push(path.slice(0, end + 1))
  }
  return [...folders, '']
}

function decodeIfValid(path: string): string {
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

interface SortableDocument extends SiyuanFile {
  title: string
  updated: string
}

/** Sorts parents before their children, and siblings by the sort mode of their notebook. */
export function sortDocuments<T extends SortableDocument>(
  documents: readonly T[],
  notebooks: readonly SiyuanNotebook[],
): T[] {
  const documentIds = new Set(documents.map(({ id }) => id))
  const notebookKey = (notebook: SiyuanNotebook | undefined) => `/${notebook?.folder ?? ''}`
  const childrenByParent = groupBy(documents, ({ parent, notebook }) =>
    parent && documentIds.has(parent) ? parent : notebookKey(notebook),
  )
  const ordered: T[] = []
  const stack: T[] = []
  function pushChildren(key: string): void {
    stack.push(...(childrenByParent.get(key) ?? []).sort(compareDocuments).reverse())
    childrenByParent.delete(key)
  }
  for (const notebook of [...notebooks, undefined]) {
    pushChildren(notebookKey(notebook))
    for (let document = stack.pop(); document; document = stack.pop()) {
      ordered.push(document)
      pushChildren(document.id)
    }
  }
  return ordered
}

function compareDocuments(a: SortableDocument, b: SortableDocument): number {
  const { notebook } = a
  const [mode, isReversed] = sortModes[notebook?.sortMode ?? -1] ?? ['custom', false]
  const positionOf = ({ id }: SortableDocument) => numberIn(notebook?.order, id) ?? 0
  const created = () => a.id.localeCompare(b.id)
  if (mode === 'custom') return positionOf(a) - positionOf(b) || -created()
  const difference = {
    name: () => compareNames(a.title.slice(0, maxComparedLength), b.title.slice(0, maxComparedLength)),
    updated: () => a.updated.localeCompare(b.updated),
    created,
  }[mode]()
  return isReversed ? -difference : difference
}
