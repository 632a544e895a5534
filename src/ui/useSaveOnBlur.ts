import { type ChangeEvent, useState } from 'react'

type TextElement = HTMLInputElement | HTMLTextAreaElement

/**
 * Props for a field that is saved when it loses the focus. It follows `shown` until the user types, and saves only
 * typed text:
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
