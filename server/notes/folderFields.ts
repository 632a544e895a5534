import type { Database, NodeKey, Resource } from '../types'

export interface StoredNotebook extends Resource {
  node: NodeKey
  id: string
  name: string
  icon: string
  parentId: string | null
  treeParent: NodeKey | null
  sortOrder: number
  isDeleted: 0 | 1
  isExpanded: 0 | 1
  passwordHash: string | null
  createdAt: string
  updatedAt: string
}

/**
 * What happens to each column of a folder outside of this server. The compiler asks for every new one:
 * - `content` is exported, and set by imports, by updates from the same source, and by their undo.
 * - `packaged` is exported, and only set when an import creates the folder.
 * - `local` never leaves this server.
 */
const columns = {
  name: 'content',
  icon: 'content',
  sortOrder: 'packaged',
  createdAt: 'packaged',
  updatedAt: 'packaged',
  id: 'local',
  node: 'local',
  userId: 'local',
  workspaceId: 'local',
  parentId: 'local',
  treeParent: 'local',
  isDeleted: 'local',
  isExpanded: 'local',
  passwordHash: 'local',
} as const satisfies Record<keyof StoredNotebook, 'content' | 'packaged' | 'local'>

type Column = keyof typeof columns
type ColumnsOf<Kind> = { [Name in Column]: (typeof columns)[Name] extends Kind ? Name : never }[Column]

export type FolderContent = Pick<StoredNotebook, ColumnsOf<'content'>>
export type PackagedFolder = Pick<StoredNotebook, ColumnsOf<'content' | 'packaged'>>

const isContent = (name: Column): name is ColumnsOf<'content'> => columns[name] === 'content'
const contentColumns = (Object.keys(columns) as Column[]).filter(isContent)

/** Column list for SQL. */
export const packagedColumns = (Object.keys(columns) as Column[]).filter((name) => columns[name] !== 'local').join(', ')

export const contentOf = (folder: FolderContent): FolderContent =>
  Object.fromEntries(contentColumns.map((name) => [name, folder[name]])) as unknown as FolderContent

export function writeFolderContent(db: Database, id: string, content: Partial<FolderContent>): void {
  const names = contentColumns.filter((name) => content[name] !== undefined)
  if (names.length === 0) return
  const assignments = names.map((name) => `${name} = ?`).join(', ')
  db.prepare(`UPDATE notebooks SET ${assignments} WHERE id = ?`).run(...names.map((name) => content[name]), id)
}
