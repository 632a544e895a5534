import { type Content, Editor, Extension } from '@tiptap/core'
import type { EditorProps } from '@tiptap/pm/view'
import { t } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { keepSelectedText } from '@/shell/selectedText'
import { taskCaptureAttributes } from '@/shell/taskCapture'
import { getActiveListKind } from './activeList'
import { withBlockIds } from './blockIds'
import { handleImageClick } from './commands/images'
import { copiedFootnotes, dropWithFootnotes } from './copiedFootnotes'
import { copiedPictures, restorePictures } from './copiedPictures'
import { forgetCut } from './cutLines'
import type { EditorSession } from './editorSession'
import { emptyBlockId } from './emptyBlockId'
import { editorExtensions } from './extensions'
import { handleLinkClick } from './linkClicks'
import { handleDrop } from './media/insertFiles'
import { awaitsComponents } from './nodes/componentNodeView'
import { parseRichTextContent } from './parseRichTextContent'
import { handlePaste } from './paste/handlePaste'
import { restoreMathInHtml } from './paste/normalizeHtml'
import { keepPastedFiles } from './paste/pastedFiles'
import { getCachedPlainText } from './plainText'
import { moveNoteLinkPicker } from './viewState/noteLinkTrigger'
import './texts'

interface EditorSettings {
  session: EditorSession
  /** The note's text as it is stored. */
  content: string
  editable: boolean
  onDocumentChange(): void
}

/** The one place where editors are made: their extensions, their answers to the page, and what follows every change. */
export function createEditor({ session, content, editable, onDocumentChange }: EditorSettings): Editor {
  return new NoteEditor({
    extensions: [...editorExtensions(session), sessionFollower(session), emptyBlockId, copiedFootnotes, copiedPictures],
    editable,
    // Parsed with the editor's own schema, which exists by then.
    onBeforeCreate({ editor }) {
      const document = withBlockIds(parseRichTextContent(content, editor.schema), session.getNote().id)
      editor.options.content = document as unknown as Content
    },
    onUpdate: onDocumentChange,
    editorProps: editorProps(session),
    // Reports what was deleted, for nobody here, at the price of a walk per change.
    enableCoreExtensions: { delete: false },
    // A locked text takes the focus, too: else no key would scroll it.
    coreExtensionOptions: { tabindex: { value: '0' } },
  })
}

class NoteEditor extends Editor {
  /** The page that takes the editor in has all of the text drawn again for the sake of components: not without any. */
  override createNodeViews() {
    if (awaitsComponents(this)) super.createNodeViews()
  }
}

/** Keeps what the session knows of the document in step with it. */
function sessionFollower(session: EditorSession) {
  return Extension.create({
    name: 'sornaChanges',
    onTransaction({ editor, transaction, appendedTransactions }) {
      session.anchors.map([transaction, ...appendedTransactions])
      moveNoteLinkPicker([transaction, ...appendedTransactions], session)
      session.listKind.set(getActiveListKind(editor.state))
    },
    onDestroy() {
      const { doc, selection } = this.editor.state
      keepSelectedText(session.getNote().id, getCachedPlainText(doc.cut(selection.from, selection.to).content))
    },
  })
}

function editorProps(session: EditorSession): EditorProps {
  return {
    attributes: () => ({
      class: 'note-text',
      spellcheck: 'false',
      'aria-label': t('editor.noteText'),
      ...taskCaptureAttributes(session.getNote()),
    }),
    // What is dropped here from a page goes no other way.
    transformPastedHTML: (html) => restoreMathInHtml(restorePictures(html)),
    clipboardTextSerializer: (slice) => getCachedPlainText(slice.content),
    handleDOMEvents: {
      copy: forgetCut,
      click: (view, event) => handleLinkClick(session, event) || (!view.editable && handleImageClick(session, event)),
      // The text has no use for it, but would keep it from whatever it ends outside.
      keydown: (_view, event) => event.key === 'Escape' && !isComposing(event),
      dblclick: (view, event) => view.editable && handleImageClick(session, event),
    },
    handlePaste: (view, event, slice) => handlePaste(session, view, event, slice),
    handleDrop(view, event, slice, moved) {
      if (handleDrop(session, view, event, moved)) return true
      if (moved) return false
      const html = event.dataTransfer?.getData('text/html') ?? ''
      // Once it stands in the text.
      queueMicrotask(() => void keepPastedFiles(session, html))
      return dropWithFootnotes(view, event, slice)
    },
  }
}
