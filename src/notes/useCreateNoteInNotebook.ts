import { useCallback } from 'react'
import type { Note } from '@/api/records'
import { pickDocxFile } from '@/files/word/docxFile'
import { t } from '@/i18n'
import { loadCode, toast } from '@/shell/feedback'
import { type NoteContext, useNoteContext } from './commands/context'
import { createNote, getNewNoteFields, type NoteCreateKind } from './commands/createNote'
import { resolveDefaultNotebook } from './commands/defaultNotebook'

/** Without a notebook id, the default notebook is used. */
type CreateNoteInNotebook = (notebookId: string | undefined, kind?: NoteCreateKind) => Promise<void>

/** Creates a note from the list and tells the user its folder, because the list may show several folders. */
export function useCreateNoteInNotebook(): CreateNoteInNotebook {
  const context = useNoteContext()
  return useCallback(
    async (notebookId, kind = 'normal') => {
      const { viewMode, selectedNotebookId } = context.getState()
      const note =
        kind === 'word'
          ? await createFromWord(context, notebookId)
          : await createNote(context, { ...getNewNoteFields(kind), notebookId })
      const notebook = context.getState().notebooks.find(({ id }) => id === note?.notebookId)
      if (note && !selectedNotebookId && viewMode !== 'notebook' && notebook) {
        toast.info(t('noteList.noteCreatedInNotebook', { name: notebook.name }))
      }
    },
    [context],
  )
}

/** Opens the file chooser before loading anything, because browsers only allow it directly after a click. */
async function createFromWord(context: NoteContext, chosenId: string | undefined): Promise<Note | null> {
  const file = await pickDocxFile()
  const imports = file && (await loadImports())
  const notebookId = imports && (chosenId ?? (await resolveDefaultNotebook(context)))
  return notebookId ? imports.importWordNote(context, notebookId, file) : null
}

export const loadImports = () => loadCode(() => import('./importFiles'))
