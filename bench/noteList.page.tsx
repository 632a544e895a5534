/*
 * Renders the note list with notes from memory. The calls of the API that load notes, icons and
 * notebooks are replaced before the first render, so the measured time holds no waiting for a
 * server.
 */
import '@/allTexts'
import { createRoot } from 'react-dom/client'
import { api } from '@/api'
import type { Notebook, NoteListItem } from '@/api/records'
import { startI18n } from '@/i18n'
import { NoteList } from '@/notes/NoteList'
import { AppProvider } from '@/shell/store'
import '@/ui/styles.css'

/*
 * The page that `noteList.bench.ts` scrolls: the whole note list, with 10,000 notes in place of a server. With `?icons`,
 * half of them have an icon.
 */

const notes = Array.from(
  { length: 10_000 },
  (_, index) =>
    ({
      id: `note-${index}`,
      notebookId: 'notebook',
      title: `Note ${index}`,
      contentText: `What note ${index} says, in enough words to fill the two lines that a card has for them, and more.`,
      contentFormat: index % 3 ? 'markdown' : 'tiptap-json',
      isFavorite: index % 7 ? 0 : 1,
      updatedAt: '2026-01-01 00:00:00',
      sortOrder: index,
    }) as NoteListItem,
)

api.getNotes = async () => notes
api.getNoteIcons = async (noteIds) => {
  // `note-` has five characters, so the slice leaves the number: `note-7` has a remainder of 1 and
  // gets an icon, `note-8` gets none. Without the option the answer is an empty record.
  const some = location.search.includes('icons') ? noteIds.filter((id) => Number(id.slice(5)) % 2) : []
  return { icons: Object.fromEntries(some.map((id) => [id, '🚀'])) }
}
api.getNotebooks = async () => [{ id: 'notebook', name: 'Notebook' } as Notebook]

startI18n()
createRoot(document.getElementById('root') as HTMLElement).render(
  <AppProvider>
    <NoteList />
  </AppProvider>,
)
