import { useState } from 'react'
import { openUnsentStore } from './device/unsentStore'

/**
 * What is typed into a box or a dialog, for as long as nobody is done with it: a press beside it, a look at another view and
 * a reload leave it as it is. It is null until somebody types.
 *
 *   const [typed, keep] = usePersistedDraft<string>('mindmap-outline')
 *   <Textarea value={typed ?? ''} onChange={({ target }) => keep(target.value)} />
 *
 * `keep(null)` once the words are elsewhere, or taken back. `id`: which of several things they are about.
 */
export function usePersistedDraft<T>(name: string, id = ''): readonly [T | null, (words: T | null) => void] {
  const shelf = openUnsentStore<T>(name)
  const [known, setKnown] = useState(find)
  const current = known.id === id ? known : find()
  if (current !== known) setKnown(current)

  /** This window's own, or what one has left that is gone. */
  function find(): { id: string; words: T | null } {
    if (shelf.read(id) === null) shelf.listLeft(id).findLast((left) => shelf.takeOver(left))
    return { id, words: shelf.read(id) }
  }

  const keep = (words: T | null) => {
    if (words === null) shelf.drop(id)
    else shelf.keep(id, words)
    setKnown((before) => (before.id === id ? { id, words } : before))
  }

  return [current.words, keep]
}
