/*
 * Creates notes on a shortcut, on an event from elsewhere in the app, or from an opened file. All
 * three ways end in `create`, which uses the file's name and text if there is one.
 */
import { useEffect } from 'react'
import { t } from '@/i18n'
import { on, type SornaEvents } from '@/lib/events'
import { type NoteContext, useNoteContext } from '@/notes/commands'
import { createNote } from '@/notes/commands/createNote'
import { toast } from '@/shell/feedback'
import { useShortcutKeys } from '@/shell/shortcuts'
import { getTopDialog } from '@/ui/returnFocus'
import { isSplashShown } from '../startup/splash'

export function useNewNote(): void {
  const context = useNoteContext()
  // A dialog would keep the focus, and cover the note.
  useShortcutKeys('new-note', () => getTopDialog() === null && !isSplashShown() && void create(context))

  useEffect(() => {
    const stopNewNotes = on('sorna:new-note', () => void create(context))
    const stopFiles = on('sorna:open-file', (file) => {
      if (file) void create(context, file)
    })
    return () => {
      stopNewNotes()
      stopFiles()
    }
  }, [context])
}

type OpenedFile = SornaEvents['sorna:open-file']

async function create(context: NoteContext, file?: OpenedFile): Promise<void> {
  if (!file) {
    await createNote(context, { title: t('common.untitledNote') }, { showsFolderInList: true })
    return
  }
  const { name, content } = file
  // The file's text is stored unchanged, both as Markdown content and as plain text.
  const fields = { title: titleOfFile(name), content, contentText: content, contentFormat: 'markdown' } as const
  const options = { showsFolderInList: true, hasText: true, failureKey: 'noteList.openFileFailed' } as const
  // Success is announced only if a note was created. `failureKey` names the text for the other
  // case.
  if (await createNote(context, fields, options)) toast.success(t('noteList.openFileSuccess', { name }))
}

/**
 * `Plan.MD` becomes `Plan`, and `a.md.txt` becomes `a.md`. A file named just `.md` keeps its name,
 * as the title would be empty.
 */
const titleOfFile = (name: string) => name.replace(/\.(md|markdown|txt)$/i, '') || name
