import { type ChangeEvent, useState } from 'react'

type TextElement = HTMLInputElement | HTMLTextAreaElement

/**
 * A field that is saved when it is left. It follows what it shows until somebody types in it, whoever changes that, and saves
 * only what was typed:
 *
 *   <Input {...useSaveOnBlur(name, rename)} />
 */
export function useSaveOnBlur(shown: string, save: (typed: string) => void) {
  const [typed, setTyped] = useState<string | null>(null)
  return {
    value: typed ?? shown,
    onChange: (event: ChangeEvent<TextElement>) => setTyped(event.target.value),
    onBlur: () => {
      setTyped(null)
      if (typed !== null && typed !== shown) save(typed)
    },
  }
}
