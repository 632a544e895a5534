/*
 * Opens a long rich text note in the full pane with its saving, or with `?bare` in the editor
 * alone. Requests through `fetch` are answered on the spot from one note in memory, so the pane's
 * own work is measured without a network.
 */
import '@/allTexts'
import { useLayoutEffect } from 'react'
import { createRoot } from 'react-dom/client'
import type { Note } from '@/api/records'
import { registerApiServices } from '@/api/services'
import { RichTextNoteEditor } from '@/editor/RichTextNoteEditor'
import { startI18n } from '@/i18n'
import { installSaveChain, offlineServices, startOffline } from '@/offline'
import { NoteEditorHost } from '@/pane/NoteEditorHost'
import { AppProvider, useAppActions } from '@/shell/store'
import '@/ui/styles.css'

/* The page that `pane.bench.ts` types into: the pane with all that it does to keep the text, or its editor alone. */

const blocks = 5000

/**
 * Blocks 0, 50, 100 and so on are headings, the rest paragraphs. Each has an id made from its
 * index, so no two are the same.
 */
const content = JSON.stringify({
  type: 'doc',
  content: Array.from({ length: blocks }, (_, index) => ({
    type: index % 50 ? 'paragraph' : 'heading',
    attrs: { ...(index % 50 ? {} : { level: 2 }), blockId: `blk_${String(index).padStart(36, '0')}` },
    content: [{ type: 'text', text: `Line ${index} of a long, long note` }],
  })),
})

const time = '2026-01-01 00:00:00'
const flags = { isPinned: 0, isFavorite: 0, isLocked: 0, isArchived: 0, isTrashed: 0 } as const
let stored: Note = {
  id: 'bench',
  userId: 'u',
  notebookId: 'nb',
  title: 'Long',
  content,
  contentText: '',
  version: 1,
  contentFormat: 'tiptap-json',
  createdAt: time,
  updatedAt: time,
  ...flags,
}

/** Every save is taken at once. */
window.fetch = async (_address, { method, body } = {}) => {
  // The version comes last in the spread, so it goes up by exactly one with each save, whatever
  // the body holds.
  if (method === 'PUT') stored = { ...stored, ...JSON.parse(String(body)), version: stored.version + 1 }
  // A save is answered with the whole note as it now stands, any other request with an empty list.
  return Response.json(method === 'PUT' ? stored : [])
}

/**
 * A component only because the actions come from a hook, which has to run inside the provider. It
 * sets the note in a layout effect, before the first paint.
 */
function OpenNote() {
  const { setActiveNote } = useAppActions()
  useLayoutEffect(() => setActiveNote(stored), [setActiveNote])
  return null
}

startI18n()
const root = createRoot(document.getElementById('root') as HTMLElement)
if (location.search === '?bare') {
  root.render(
    <AppProvider>
      <RichTextNoteEditor note={stored} editable onUpdate={() => {}} />
    </AppProvider>,
  )
} else {
  // The services and the save chain are in place before anything is rendered, so the pane finds
  // them from its first moment.
  registerApiServices(offlineServices)
  startOffline()
  installSaveChain()
  root.render(
    <AppProvider>
      <div className="flex h-full">
        <NoteEditorHost />
      </div>
      <OpenNote />
    </AppProvider>,
  )
}
