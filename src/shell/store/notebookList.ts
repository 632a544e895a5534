import type { Notebook } from '@/api/records'

const temporaryPrefix = 'temp-notebook:'

/** Appends the temporary notebooks, which aren't in the server's list yet. */
export function mergeTemporaryNotebooks(current: readonly Notebook[], fresh: readonly Notebook[]): Notebook[] {
  const freshIds = new Set(fresh.map(({ id }) => id))
  return [...fresh, ...current.filter(({ id }) => isTemporaryNotebookId(id) && !freshIds.has(id))]
}

/** Created on this device and not confirmed by the server. */
const isTemporaryNotebookId = (id: string | null | undefined) => id?.startsWith(temporaryPrefix) ?? false

/** Replaces a notebook by id, or appends it. Never adds a duplicate. */
export function replaceNotebookInList(list: Notebook[], id: string, notebook: Notebook): Notebook[] {
  const rest = list.filter((entry) => entry.id !== id)
  if (rest.some(({ id }) => id === notebook.id)) return rest.length === list.length ? list : rest
  if (rest.length === list.length) return [...list, notebook]
  return list.map((entry) => (entry.id === id ? notebook : entry))
}
