/*
 * Binds a component to one draft object, obtained on the first render, and returns its text with a
 * setter that stays the same.
 */
import { useState } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { taskDraft } from '../offline/taskDrafts'

export function useTaskDraft() {
  const [draft] = useState(() => taskDraft())
  const [setDraft] = useState(() => (next: string | ((text: string) => string)) => {
    draft.set(typeof next === 'string' ? next : next(draft.get()))
  })
  return [useObservableValue(draft), setDraft] as const
}
