import { useCallback } from 'react'
import type { Note } from '@/api/records'
import { pickDocxFile } from '@/files/word/docxFile'
import { t } from '@/i18n'
import { loadCode, toast } from '@/shell/feedback'
import { type NoteContext, useNoteContext } from './commands/context'
import { createNote, type NoteCreateKind, newNote } from './commands/createNote'

type CreateNoteInNotebook = (notebookId: string, kind?: NoteCreateKind) => Promise<void>

/** For the list, which may show many folders at once: it says where the note went. */
export function useCreateNoteInNotebook(): CreateNoteInNotebook {
  const context = useNoteContext()
  return useCallback(
    async (notebookId, kind = 'normal') => {
      const { viewMode, selectedNotebookId, notebooks } = context.getState()
      const note =
        kind === 'word'
          ? await createFromWord(context, notebookId)
          : await createNote(context, newNote(notebookId, kind))
      const notebook = notebooks.find(({ id }) => id === notebookId)
      if (note && !selectedNotebookId && viewMode !== 'notebook' && notebook) {
        toast.info(t('noteList.noteCreatedInNotebook', { name: notebook.name }))
      }
    },
    [context],
  )
}

/** The file comes first: after a load, browsers may open no chooser any more. */
async function createFromWord(context: NoteContext, notebookId: string): Promise<Note | null> {
  const file = await pickDocxFile()
  const imports = file && (await loadImports())
  return imports ? imports.importWordNote(context, notebookId, file) : null
}

export const loadImports = () => loadCode(() => import('./importFiles'))
