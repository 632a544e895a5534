import { type ChangeEvent, useState } from 'react'

type TextElement = HTMLInputElement | HTMLTextAreaElement

/** Props for a field that is saved when it loses the focus: `<Input {...useSaveOnBlur(name, rename)} />`. */
export function useSaveOnBlur(savedValue: string, save: (draft: string) => void) {
  const [draft, setDraft] = useState<string | null>(null)
  return {
    value: draft ?? savedValue,
    onChange: (event: ChangeEvent<TextElement>) => setDraft(event.target.value),
    onBlur: () => {
      setDraft(null)
      if (draft !== null && draft !== savedValue) save(draft)
    },
  }
}
