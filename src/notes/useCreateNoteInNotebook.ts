import { useCallback } from 'react'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { useNoteContext } from './commands/context'
import { createNote, type NoteCreateKind, newNote } from './commands/createNote'

export type CreateNoteInNotebook = (notebookId: string, kind?: NoteCreateKind) => Promise<void>

/** For the list, which may show many folders at once: it says where the note went. */
export function useCreateNoteInNotebook(): CreateNoteInNotebook {
  const context = useNoteContext()
  return useCallback(
    async (notebookId, kind = 'normal') => {
      const { viewMode, selectedNotebookId, notebooks } = context.getState()
      const note =
        kind === 'word'
          ? await (await import('./importFiles')).importWordNote(context, notebookId)
          : await createNote(context, newNote(notebookId, kind))
      const notebook = notebooks.find(({ id }) => id === notebookId)
      if (note && !selectedNotebookId && viewMode !== 'notebook' && notebook) {
        toast.info(t('noteList.noteCreatedInNotebook', { name: notebook.name }))
      }
    },
    [context],
  )
}
