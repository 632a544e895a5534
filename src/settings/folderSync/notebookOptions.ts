/*
 * Builds one list of notebooks to choose from, each labelled with its space. A map keyed by
 * notebook id collects them in order of loading: the personal space, or the current one if that
 * fails, then the listed workspaces.
 */
import { api } from '@/api'
import type { Notebook } from '@/api/records'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import './texts'

export interface NotebookOption {
  id: string
  label: string
}

/** Notebooks of all spaces, the personal one first. Spaces that fail to load are left out. */
export async function loadNotebookOptions(): Promise<NotebookOption[]> {
  const options = new Map<string, NotebookOption>()
  function add(notebooks: readonly Notebook[], scope: string): void {
    for (const { id, name } of notebooks) {
      // The first label wins, so a notebook that a later space lists again keeps its place and
      // name.
      if (id && !options.has(id)) options.set(id, { id, label: `${scope} / ${name}` })
    }
  }
  // Started before the notebooks are awaited, so both requests overlap.
  const workspaces = api.getWorkspaces().catch(() => [])
  try {
    add(await api.getNotebooks(personalWorkspace), t('folderSyncPage.personal'))
  } catch {
    add(await api.getNotebooks(getCurrentWorkspace()).catch(() => []), t('folderSyncPage.currentSpace'))
  }
  const list = await workspaces
  const notebooks = await Promise.all(list.map(({ id }) => api.getNotebooks(id).catch(() => [])))
  // Promise.all keeps the order of the list, so the index pairs each result with its space.
  for (const [index, { name }] of list.entries()) add(notebooks[index] ?? [], name)
  return [...options.values()]
}
