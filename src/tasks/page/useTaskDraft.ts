import { useState } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { taskDraft } from '../offline/taskDrafts'

export function useTaskDraft() {
  const [line] = useState(() => taskDraft())
  const [setTyped] = useState(() => (next: string | ((text: string) => string)) => {
    line.set(typeof next === 'string' ? next : next(line.get()))
  })
  return [useObservableValue(line), setTyped] as const
}
