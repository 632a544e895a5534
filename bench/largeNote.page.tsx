/*
 * Times the change from one very large note to the next, in the app's Markdown editor or, with
 * bare in the address, in a plain CodeMirror view. Both show the same text in the same element.
 * The measuring starts as soon as the page loads, and the promise in window.opened gives the bench
 * its result.
 */
import '@/allTexts'
import { history } from '@codemirror/commands'
import { EditorView, lineNumbers } from '@codemirror/view'
import { createRoot } from 'react-dom/client'
import type { Note } from '@/api/records'
import { startI18n } from '@/i18n'
import { MarkdownEditorInitializationRuntime } from '@/markdown/MarkdownEditor'
import { applyLargeRichTextPolicy } from '@/notes/largeNotePolicy'
import { AppProvider } from '@/shell/store'
import '@/ui/styles.css'

/* The page that `largeNote.bench.ts` opens: a very large Markdown note, or the editor component with the same text. */

declare global {
  interface Window {
    /** Milliseconds until the text was painted. */
    opened: Promise<number>
  }
}

const length = 750_000

const line = (index: number) =>
  `${index % 20 ? '' : '## '}Line ${index} of a **long** note with a [link](https://example.com) and some \`code\` in it.`

/**
 * This makes 9,375 lines. Even the shortest has 83 characters, so the joined text is longer than
 * needed and the cut brings it to exactly 750,000.
 */
const content = Array.from({ length: length / 80 }, (_, index) => line(index))
  .join('\n\n')
  .slice(0, length)

const root = document.getElementById('root') as HTMLElement
startI18n()

const theme = EditorView.theme({ '&': { height: '100%' }, '.cm-scroller': { overflow: 'auto' } })
const bareExtensions = [history(), lineNumbers(), theme]
const isBare = new URLSearchParams(location.search).has('bare')
/**
 * The bare editor writes into the root element itself, so React must not take hold of it.
 */
const react = isBare ? null : createRoot(root)
let bare: EditorView | undefined

/** As the note loader hands it over. */
const noteOf = (title: string) =>
  applyLargeRichTextPolicy({
    id: title,
    title,
    version: 1,
    contentFormat: 'markdown',
    content: `${title} ${content}`,
  } as Note)

/**
 * The bare view is destroyed and built anew for each note, while React renders the next note into
 * the tree it already has.
 */
function open(note: Note): void {
  bare?.destroy()
  if (!react) {
    bare = new EditorView({ parent: root, doc: note.content, extensions: bareExtensions })
    return
  }
  react.render(
    <AppProvider>
      <MarkdownEditorInitializationRuntime note={note} editable isGuest onUpdate={() => {}} />
    </AppProvider>,
  )
}

const nextFrame = () => new Promise(requestAnimationFrame)

/**
 * Relies on noteOf putting the title in front of the text, so the first line tells which note is
 * showing. The extra frame gives the browser time to paint it.
 */
async function isShown(begin: string): Promise<void> {
  while (!root.querySelector('.cm-line')?.textContent?.startsWith(begin)) await nextFrame()
  await nextFrame()
}

/** As people do it: from one note to the next. */
async function measure(): Promise<number> {
  const [first, second] = [noteOf('First'), noteOf('Second')]
  open(first)
  await isShown('First')
  // A second of rest, so that work left over from the first note does not fall into the measured
  // time.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  const begin = performance.now()
  open(second)
  await isShown('Second')
  return performance.now() - begin
}

window.opened = measure()
