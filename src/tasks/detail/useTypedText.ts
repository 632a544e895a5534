import { useEffect, useRef, useState } from 'react'
import { taskOffline } from '../offline/install'
import { useLatest } from '../page/useLatest'

interface TypedTextOptions {
  taskId: string
  field: 'title' | 'description'
  stored: string
  save(text: string): Promise<boolean>
}

/**
 * A text that is saved whenever somebody leaves it: for another field, another task, another screen, or for good. An
 * answer of the server never replaces what is being typed.
 */
export function useTypedText({ taskId, field, stored, save }: TypedTextOptions) {
  const [typed, setTyped] = useState<string | null>(null)
  const text = typed ?? stored
  const latest = useLatest({ typed, stored, save })
  const sent = useRef<string | null>(null)

  const commit = useRef(async () => {
    const { typed: now, stored: before, save: send } = latest.current
    if (now === null || now === sent.current) return
    if (now === before || (field === 'title' && !now.trim())) {
      setTyped(null)
      return
    }
    sent.current = now
    const isSaved = await send(field === 'title' ? now.trim() : now)
    // What was typed since is saved when its turn comes; what failed stays in the field.
    if (isSaved && latest.current.typed === now) setTyped(null)
    sent.current = null
  }).current

  useEffect(() => {
    const keep = () => {
      const { typed: now, stored: before } = latest.current
      if (now === null || now === before || now === sent.current || (field === 'title' && !now.trim())) return
      void taskOffline()?.then((offline) => offline.keepUpdate(taskId, { [field]: now }))
    }
    window.addEventListener('pagehide', keep)
    return () => {
      window.removeEventListener('pagehide', keep)
      void commit()
    }
  }, [taskId, field, commit, latest])

  return { text, change: setTyped, commit }
}
