/*
 * Passes pasted and dropped files through one function, which filters out folders and warns about
 * them.
 */
import { useEffect, useEffectEvent } from 'react'
import { t } from '@/i18n'
import { getDroppedFolders } from '@/lib/droppedFolders'
import { toast } from '@/shell/feedback'
import { useFileDrop } from '@/ui/useFileDrop'
import '../texts'

/** Accepts files pasted anywhere but in a text field, and those dropped on the element that gets the `handlers`. */
export function useIncomingFiles(onFiles: (files: readonly File[]) => unknown, disabled: boolean) {
  const receive = (files: readonly File[], folders: readonly File[]) => {
    if (folders.length > 0) toast.warning(t('files.noFolders'))
    // The folders are also contained in `files`. Three entries with one folder give a warning and
    // two files; folders alone give just the warning.
    if (files.length > folders.length) onFiles(files.filter((file) => !folders.includes(file)))
  }
  // The window listener is registered once, yet this effect event sees the current `disabled` and
  // `onFiles`.
  const handlePaste = useEffectEvent((event: ClipboardEvent) => {
    const isField = event.target instanceof Element && event.target.closest('input, textarea, [contenteditable="true"]')
    const { clipboardData } = event
    if (disabled || isField || !clipboardData?.files.length) return
    // Reached only when files are taken over, so pasting text keeps its normal behaviour.
    event.preventDefault()
    receive([...clipboardData.files], getDroppedFolders(clipboardData))
  })

  useEffect(() => {
    const onPaste = (event: ClipboardEvent) => handlePaste(event)
    window.addEventListener('paste', onPaste)
    return () => window.removeEventListener('paste', onPaste)
  }, [])
  return useFileDrop(receive, disabled)
}
