/*
 * Sorts files into labelled groups by folder or by the notebook of their primary note. Files
 * without such a place go into fallback groups, which come after the named ones.
 */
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

/**
 * The leading `__` is what `getSortRank` checks to put the fallback groups last, so new fallback
 * keys need it too.
 */
const unfiledKey = '__unarchived__'
const orphanKey = '__orphan__'

/** Returns no groups for a flat list or until the folders are loaded. Files of deleted folders count as unfiled. */
export function buildFileGroups(
  mode: FileGroupMode,
  items: readonly LibraryFile[],
  folders: readonly AttachmentFolder[] | undefined,
): FileGroup[] | undefined {
  if (mode === 'folder') {
    if (!folders) return undefined
    // Starting from the folders keeps empty ones in the result, while notebook groups exist only
    // if a file belongs to them.
    const groups = folders.map(({ id, name }): FileGroup => ({ key: id, label: name, items: [] }))
    const unfiledGroup: FileGroup = { key: unfiledKey, label: t('files.unfiledFiles'), items: [] }
    for (const item of items) (groups.find(({ key }) => key === item.folderId) ?? unfiledGroup).items.push(item)
    return [...groups.sort(byLabel), unfiledGroup]
  }
  if (mode !== 'notebook') return undefined
  const groups = new Map<string, FileGroup>()
  for (const item of items) {
    // Built for each file, but kept only if its key is new; otherwise the file joins the existing
    // group.
    const group = createNotebookGroup(item)
    const existing = groups.get(group.key) ?? group
    existing.items.push(item)
    groups.set(existing.key, existing)
  }
  const getSortRank = ({ key }: FileGroup) => (key.startsWith('__') ? 1 : 0)
  return [...groups.values()].sort((a, b) => getSortRank(a) - getSortRank(b) || byLabel(a, b))
}

const byLabel = (a: FileGroup, b: FileGroup) => a.label.localeCompare(b.label)

function createNotebookGroup({ primaryNote }: LibraryFile): FileGroup {
  if (!primaryNote) return { key: orphanKey, label: t('files.orphanAttachments'), items: [] }
  const { notebookId, notebookName, notebookIcon } = primaryNote
  if (!notebookId) return { key: unfiledKey, label: t('files.unfiledAttachments'), items: [] }
  return { key: notebookId, label: notebookName || t('files.unnamedNotebook'), icon: notebookIcon, items: [] }
}
