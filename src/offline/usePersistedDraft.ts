import { useState } from 'react'
import { openUnsentStore } from './device/unsentStore'

/**
 * Keeps the text typed into a field or dialog when it is closed, when the view changes, and after a reload. The value
 * is null until the user types.
 *
 *   const [draft, setDraft] = usePersistedDraft<string>('mindmap-outline')
 *   <Textarea value={draft ?? ''} onChange={({ target }) => setDraft(target.value)} />
 *
 * Call `setDraft(null)` once the text is saved or discarded. `id`: the item that the text belongs to.
 */
export function usePersistedDraft<T>(name: string, id = ''): readonly [T | null, (value: T | null) => void] {
  const store = openUnsentStore<T>(name)
  const [loaded, setLoaded] = useState(readDraft)
  const current = loaded.id === id ? loaded : readDraft()
  if (current !== loaded) setLoaded(current)

  /** Returns this window's text, or that of a closed window. */
  function readDraft(): { id: string; value: T | null } {
    if (store.read(id) === null) store.listOrphaned(id).findLast((orphaned) => store.takeOver(orphaned))
    return { id, value: store.read(id) }
  }

  const setDraft = (value: T | null) => {
    if (value === null) store.delete(id)
    else store.save(id, value)
    setLoaded((before) => (before.id === id ? { id, value } : before))
  }

  return [current.value, setDraft]
}
