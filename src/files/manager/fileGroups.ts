import type { AttachmentFolder, LibraryFile } from '@/api/routes/files'
import { t } from '@/i18n'
import '../texts'

export type FileGroupMode = 'flat' | 'notebook' | 'folder'

interface FileGroup {
  key: string
  label: string
  icon?: string | null
  items: LibraryFile[]
}

const unfiled = '__unarchived__'
const orphan = '__orphan__'

/** Returns no groups for a flat list or until the folders are loaded. Files of deleted folders count as unfiled. */
export function buildFileGroups(
  mode: FileGroupMode,
  items: readonly LibraryFile[],
  folders: readonly AttachmentFolder[] | undefined,
): FileGroup[] | undefined {
  if (mode === 'folder') {
    if (!folders) return undefined
    const groups = folders.map(({ id, name }): FileGroup => ({ key: id, label: name, items: [] }))
    const rest: FileGroup = { key: unfiled, label: t('files.unfiledFiles'), items: [] }
    for (const item of items) (groups.find(({ key }) => key === item.folderId) ?? rest).items.push(item)
    return [...groups.sort(byLabel), rest]
  }
  if (mode !== 'notebook') return undefined
  const groups = new Map<string, FileGroup>()
  for (const item of items) {
    const group = notebookOf(item)
    const known = groups.get(group.key) ?? group
    known.items.push(item)
    groups.set(known.key, known)
  }
  const isLast = ({ key }: FileGroup) => (key.startsWith('__') ? 1 : 0)
  return [...groups.values()].sort((a, b) => isLast(a) - isLast(b) || byLabel(a, b))
}

const byLabel = (a: FileGroup, b: FileGroup) => a.label.localeCompare(b.label)

function notebookOf({ primaryNote }: LibraryFile): FileGroup {
  if (!primaryNote) return { key: orphan, label: t('files.orphanAttachments'), items: [] }
  const { notebookId, notebookName, notebookIcon } = primaryNote
  if (!notebookId) return { key: unfiled, label: t('files.unfiledAttachments'), items: [] }
  return { key: notebookId, label: notebookName || t('files.unnamedNotebook'), icon: notebookIcon, items: [] }
}
