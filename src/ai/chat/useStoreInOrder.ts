import { useCallback, useRef } from 'react'
import { toast } from '@/shell/feedback'
import { aiFailureText } from '../failure'

export type StoreInOrder = ReturnType<typeof useStoreInOrder>

/** Runs writes in order, so that no answer is stored before its question. They return `false` after a shown error. */
export function useStoreInOrder() {
  const writes = useRef<Promise<unknown>>(Promise.resolve())
  return useCallback((write: () => Promise<unknown>, undo?: () => void): Promise<boolean> => {
    const done = writes.current.then(async () => {
      try {
        await write()
        return true
      } catch (error) {
        undo?.()
        toast.error(aiFailureText(error))
        return false
      }
    })
    writes.current = done
    return done
  }, [])
}
