import { type ChangeEvent, useEffect, useState } from 'react'
import { useLatest } from '@/lib/useLatest'

type TextElement = HTMLInputElement | HTMLTextAreaElement

/** Props for a field that is saved when it loses the focus or is closed: `<Input {...useSaveOnBlur(name, rename)} />`. */
export function useSaveOnBlur(savedValue: string, save: (draft: string) => void) {
  const [draft, setDraft] = useState<string | null>(null)
  const commit = () => {
    setDraft(null)
    if (draft !== null && draft !== savedValue) save(draft)
  }
  const latestCommit = useLatest(commit)
  useEffect(() => () => latestCommit.current(), [])
  return {
    value: draft ?? savedValue,
    onChange: (event: ChangeEvent<TextElement>) => setDraft(event.target.value),
    onBlur: commit,
  }
}
