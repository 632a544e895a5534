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
export function usePersistedDraft<T>(name: string, id = ''): readonly [T | null, (words: T | null) => void] {
  const store = openUnsentStore<T>(name)
  const [known, setKnown] = useState(find)
  const current = known.id === id ? known : find()
  if (current !== known) setKnown(current)

  /** Returns this window's text, or that of a closed window. */
  function find(): { id: string; words: T | null } {
    if (store.read(id) === null) store.listOrphaned(id).findLast((left) => store.takeOver(left))
    return { id, words: store.read(id) }
  }

  const keep = (words: T | null) => {
    if (words === null) store.delete(id)
    else store.save(id, words)
    setKnown((before) => (before.id === id ? { id, words } : before))
  }

  return [current.words, keep]
}
