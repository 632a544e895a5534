/*
 * Connects the loading view to the store's loading state, the retry action and the way back to the
 * note list.
 */
import { useEffect } from 'react'
import { on } from '@/lib/events'
import { useNoteLoader } from '@/notes/useNoteLoader'
import { SYNC_SNAPSHOT_APPLIED_EVENT } from '@/offline'
import { useAppActions, useAppValue } from '@/shell/store'
import { NoteLoadingView } from './NoteLoadingView'

export function NoteLoad({ mode = 'page' }: { mode?: 'page' | 'overlay' }) {
  const state = useAppValue(({ noteLoadingState }) => noteLoadingState)
  const { retryNoteLoad } = useNoteLoader()
  const { setMobileView } = useAppActions()

  const hasFailed = state.error !== null
  // Listens only while an error is shown: applied sync data may contain the note, so the load is
  // tried again without a click.
  useEffect(() => {
    if (!hasFailed) return
    return on(SYNC_SNAPSHOT_APPLIED_EVENT, () => void retryNoteLoad())
  }, [hasFailed, retryNoteLoad])
  return (
    <NoteLoadingView
      state={state}
      mode={mode}
      onRetry={() => void retryNoteLoad()}
      onBack={() => setMobileView('list')}
    />
  )
}
