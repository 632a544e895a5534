/*
 * Turns an editor tab into a call that opens its note, passing along the title, notebook and
 * format the tab already holds. An empty title becomes the translated placeholder.
 */
import { useCallback } from 'react'
import { t } from '@/i18n'
import { useOpenNote } from '@/notes/commands/openNote'
import type { NoteTab } from '@/shell/store'

export function useOpenTab(): (tab: NoteTab, options?: { isPreviousSaved?: boolean }) => void {
  const openNote = useOpenNote()
  return useCallback(
    ({ id, title, notebookId = '', contentFormat }, { isPreviousSaved = false } = {}) => {
      const summary = { title: title || t('editorTabs.noTitle'), notebookId, ...(contentFormat && { contentFormat }) }
      openNote(id, { summary, isPreviousSaved })
    },
    [openNote],
  )
}
