import { useState } from 'react'
import { createIdempotentSave } from '@/api/idempotentSave'
import { useLatest } from '@/lib/useLatest'

interface Named {
  id: string
  name: string
}

/**
 * `createIdempotentSave` for a form beside the list of what it makes. Once the list shows what was made without an answer, another
 * name in the form means another one, and corrects nothing.
 */
export function useIdempotentSave<Words extends { name: string }, Made>(
  list: readonly Named[],
  make: (words: Words) => Promise<Made>,
  correct: (made: Made, words: Words) => Promise<Made>,
): (words: Words) => Promise<Made> {
  const shown = useLatest(list)
  const [save] = useState(() => {
    let current = createIdempotentSave(make, correct)
    let knownIds: ReadonlySet<string> | null = null
    const names = new Set<string>()

    function begin(): void {
      current = createIdempotentSave(make, correct)
      knownIds = null
      names.clear()
    }

    return async function save(words: Words): Promise<Made> {
      if (shown.current.some(({ id, name }) => names.has(name) && !knownIds?.has(id))) begin()
      knownIds ??= new Set(shown.current.map(({ id }) => id))
      names.add(words.name)
      const made = await current(words)
      begin()
      return made
    }
  })
  return save
}
