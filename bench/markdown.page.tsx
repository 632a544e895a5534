/*
 * Builds one long Markdown text and opens it in one of two editors, as the query string asks.
 * `?bare` gives plain CodeMirror, otherwise the app's own editor is rendered. The same text also
 * goes into a Yjs document, which either editor is tied to when `shared` is set.
 */
import '@/allTexts'
import { history } from '@codemirror/commands'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { defaultHighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { EditorView } from '@codemirror/view'
import { createRoot } from 'react-dom/client'
import { yCollab } from 'y-codemirror.next'
import { Awareness } from 'y-protocols/awareness'
import { Doc } from 'yjs'
import type { Note } from '@/api/records'
import type { EditorHandle } from '@/editor/saveContract'
import { startI18n } from '@/i18n'
import { MarkdownEditorInitializationRuntime } from '@/markdown/MarkdownEditor'
import { AppProvider } from '@/shell/store'
import '@/ui/styles.css'

/* The page that `markdown.bench.ts` types into: the whole editor, or the editor component with the same text. */

const textLength = 150_000

const blocks: string[] = []
// Adds 2 to each block for the blank line that joins it to the next. Blocks 0, 20, 40 and so on
// become headings, because `index % 20` is 0 there.
for (let length = 0, index = 0; length < textLength; index += 1) {
  const marker = ` ^blk_${String(index).padStart(8, '0')}-0000-4000-8000-000000000000`
  const text = `Line ${index} of a **long** note with a [link](https://example.com) and some \`code\` in it.`
  const block = `${index % 20 ? '' : '## '}${text}${marker}`
  blocks.push(block)
  length += block.length + 2
}

/**
 * The last block usually runs past the limit, so it is cut off here, perhaps in the middle of its
 * marker.
 */
const content = blocks.join('\n\n').slice(0, textLength)

const root = document.getElementById('root') as HTMLElement

const options = new URLSearchParams(location.search)
const isShared = options.has('shared')
const doc = new Doc()
const text = doc.getText('content')
text.insert(0, content)
const awareness = new Awareness(doc)

/** As the pane does it once the document has come. */
function join(editor: EditorHandle | null): void {
  // React calls a ref with null when the component goes away, and then there is nothing to join.
  if (!isShared || !editor) return
  const shared = { text, awareness, whenStored: async () => true, onEditorClosed() {} }
  // The editor may not be able to take the shared text yet, so this tries again every 50 ms until
  // the call returns something truthy.
  if (!editor.startCollaboration?.(shared)) setTimeout(() => join(editor), 50)
}

if (options.has('bare')) {
  const sheet = document.createElement('div')
  sheet.style.cssText = 'height: 100%; overflow: auto'
  root.append(sheet)
  const language = markdown({ base: markdownLanguage })
  // `yCollab` brings its own undo manager, so `history()` is used only without it. It expects the
  // editor to start with the very text of the Yjs document, which is why both are given `content`.
  const source = isShared ? yCollab(text, awareness) : history()
  const extensions = [source, language, syntaxHighlighting(defaultHighlightStyle), EditorView.lineWrapping]
  new EditorView({ parent: sheet, doc: content, extensions })
} else {
  startI18n()
  // Stored before the render, so that it is there when the editor mounts. The bare branch does not
  // look at `live`.
  if (options.has('live')) localStorage.setItem('sorna.markdown.live-preview.v1', '1')
  const note = { id: 'bench', title: 'Long', version: 1, contentFormat: 'markdown', content } as Note
  createRoot(root).render(
    <AppProvider>
      <MarkdownEditorInitializationRuntime ref={join} note={note} editable isGuest onUpdate={() => {}} />
    </AppProvider>,
  )
}
