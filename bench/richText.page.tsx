/*
 * Opens one long document in the app's editor or, with exactly `?bare`, in plain Tiptap. A promise
 * on the window settles once all blocks are drawn; it tells the opening time and also holds back
 * the search until there is a text to search. Search and annotations are left out when `bare`
 * comes with them, which gives the app's editor a twin to be compared with.
 */
import '@/allTexts'
import { Editor } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import { createRoot } from 'react-dom/client'
import type { Note } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { RichTextNoteEditor } from '@/editor/RichTextNoteEditor'
import { dispatchSearch } from '@/editor/search/replaceMatches'
import { startI18n } from '@/i18n'
import { useHighlights } from '@/share/comments/useHighlights'
import { AppProvider } from '@/shell/store'
import '@/ui/styles.css'

/* The page that `richText.bench.ts` types into: the whole editor, or the framework's own with the same document. */

const blocks = 5000

const content = JSON.stringify({
  type: 'doc',
  content: Array.from({ length: blocks }, (_, index) => ({
    type: index % 50 ? 'paragraph' : 'heading',
    attrs: { ...(index % 50 ? {} : { level: 2 }), blockId: `blk_${String(index).padStart(36, '0')}` },
    content: [{ type: 'text', text: `Line ${index} of a long, long note` }],
  })),
})

declare global {
  interface Window {
    /** Milliseconds until the whole note was painted. */
    opened: Promise<number>
  }
}

const begin = performance.now()
const nextFrame = () => new Promise(requestAnimationFrame)
// Looks once per frame whether all 5,000 blocks are in the document; before the editor exists the
// count is 0. Frame callbacks run ahead of the painting, so one more frame is awaited for the
// blocks to be painted.
window.opened = (async () => {
  do await nextFrame()
  while ((document.querySelector('.ProseMirror')?.childElementCount ?? 0) < blocks)
  await nextFrame()
  return performance.now() - begin
})()

/**
 * Takes every 25th line, from 0 to 4975. `start` and `end` are the same in all 200, so only the
 * quote tells one place from another.
 */
const comments = Array.from({ length: 200 }, (_, index) => {
  const quote = `Line ${index * 25} of a long`
  const anchor = { version: 1, kind: 'text', editor: 'tiptap', quote, prefix: '', suffix: '', start: 0, end: 1 }
  return { id: String(index), parentId: null, isResolved: 0, anchorData: JSON.stringify(anchor) } as NoteComment
})

/**
 * Draws nothing; it gives the hook a component to run in, inside the provider.
 */
function Annotations({ noteId }: { noteId: string }) {
  useHighlights(noteId, comments, null)
  return null
}

const root = document.getElementById('root') as HTMLElement

const wishes = new URLSearchParams(location.search)

// Compares the whole query string, so `?search&bare` does not match and goes on to the app's
// editor.
if (location.search === '?bare') {
  const sheet = document.createElement('div')
  sheet.style.cssText = 'height: 100%; overflow: auto'
  root.append(sheet)
  // Parsed first, because Tiptap would read a string as HTML.
  new Editor({ element: sheet, extensions: [StarterKit], content: JSON.parse(content) })
} else {
  startI18n()
  const note = { id: 'bench', title: 'Long', version: 1, updatedAt: '2026-01-01 00:00:00', content } as Note
  // The twin is the same editor without them.
  const isAnnotated = wishes.has('annotations') && !wishes.has('bare')
  createRoot(root).render(
    <AppProvider>
      <RichTextNoteEditor note={note} editable onUpdate={() => {}} />
      {isAnnotated && <Annotations noteId={note.id} />}
    </AppProvider>,
  )
  // Every fifth line; the twin is the same editor with nothing searched.
  if (wishes.has('search') && !wishes.has('bare')) {
    void window.opened.then(() => {
      // Tiptap keeps its editor on the element that it makes editable.
      const { editor } = document.querySelector('.ProseMirror') as Element & { editor: Editor }
      // The pattern needs a 0 or a 5 as the last digit. 2500 fits, with `\d*` taking 250, and so
      // do 1,000 of the 5,000 lines.
      dispatchSearch(editor, { query: 'Line \\d*[05] of', useRegex: true })
    })
  }
}
