import type { Notebook } from '@/api/records'

const temporaryPrefix = 'temp-notebook:'

/** The server's list doesn't know the temporary notebooks yet, so they stay, behind it. */
export function mergeTemporaryNotebooks(current: readonly Notebook[], fresh: readonly Notebook[]): Notebook[] {
  const known = new Set(fresh.map(({ id }) => id))
  return [...fresh, ...current.filter(({ id }) => isTemporaryNotebookId(id) && !known.has(id))]
}

/** Made on this device, and not yet confirmed by the server. */
const isTemporaryNotebookId = (id: string | null | undefined) => id?.startsWith(temporaryPrefix) ?? false

/** Puts a notebook in the place of another one, and never twice into the list. */
export function replaceNotebookInList(list: Notebook[], id: string, notebook: Notebook): Notebook[] {
  const rest = list.filter((entry) => entry.id !== id)
  if (rest.some(({ id }) => id === notebook.id)) return rest.length === list.length ? list : rest
  if (rest.length === list.length) return [...list, notebook]
  return list.map((entry) => (entry.id === id ? notebook : entry))
}
