import { type Content, Editor, Extension } from '@tiptap/core'
import type { EditorProps } from '@tiptap/pm/view'
import { t } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { rememberSelectedText } from '@/shell/selectedText'
import { taskCaptureAttributes } from '@/shell/taskCapture'
import { getActiveListKind } from './activeList'
import { withBlockIds } from './blockIds'
import { handleImageClick } from './commands/images'
import { copiedFootnotes } from './copiedFootnotes'
import { copiedPictures, restorePictures } from './copiedPictures'
import { clearCut } from './cutLines'
import { dragEvents } from './dragEvents'
import type { EditorSession } from './editorSession'
import { emptyBlockId } from './emptyBlockId'
import { editorExtensions } from './extensions'
import { handleLinkClick } from './linkClicks'
import { handleDrop } from './media/insertFiles'
import { awaitsComponents } from './nodes/componentNodeView'
import { parseRichTextContent } from './parseRichTextContent'
import { handlePaste, handleTextDrop } from './paste/handlePaste'
import { getCachedPlainText } from './plainText'
import { mapNoteLinkTrigger } from './viewState/noteLinkTrigger'
import './texts'

interface EditorSettings {
  session: EditorSession
  content: string
  editable: boolean
  onDocumentChange(): void
}

export function createEditor({ session, content, editable, onDocumentChange }: EditorSettings): Editor {
  return new NoteEditor({
    extensions: [...editorExtensions(session), sessionUpdater(session), emptyBlockId, copiedFootnotes, copiedPictures],
    editable,
    // The content is parsed here because the editor's schema exists only now.
    onBeforeCreate({ editor }) {
      const document = withBlockIds(parseRichTextContent(content, editor.schema), session.getNote().id)
      editor.options.content = document as unknown as Content
    },
    onUpdate: onDocumentChange,
    editorProps: editorProps(session),
    // Its delete events aren't used, and cost a document traversal for each change.
    enableCoreExtensions: { delete: false },
    // A read-only text must be focusable, too, or it couldn't be scrolled by keyboard.
    coreExtensionOptions: { tabindex: { value: '0' } },
  })
}

class NoteEditor extends Editor {
  /** Mounting redraws the whole text for React components; skipped if there are none. */
  override createNodeViews() {
    // In development, React mounts the editor twice. Unmounting has removed all node views.
    const wasUnmounted = Object.keys(this.view.props.nodeViews ?? {}).length === 0
    if (wasUnmounted || awaitsComponents(this)) super.createNodeViews()
  }
}

/** Updates the session's anchors and observable values after each transaction. */
function sessionUpdater(session: EditorSession) {
  return Extension.create({
    name: 'sornaChanges',
    onTransaction({ editor, transaction, appendedTransactions }) {
      session.anchors.map([transaction, ...appendedTransactions])
      mapNoteLinkTrigger([transaction, ...appendedTransactions], session)
      session.listKind.set(getActiveListKind(editor.state))
    },
    onDestroy() {
      const { doc, selection } = this.editor.state
      rememberSelectedText(session.getNote().id, getCachedPlainText(doc.cut(selection.from, selection.to).content))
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
    transformPastedHTML: restorePictures,
    clipboardTextSerializer: (slice) => getCachedPlainText(slice.content),
    handleDOMEvents: {
      copy: clearCut,
      click: (view, event) => handleLinkClick(session, event) || (!view.editable && handleImageClick(session, event)),
      // ProseMirror would consume Escape, which closes popups and dialogs outside the editor.
      keydown: (_view, event) => event.key === 'Escape' && !isComposing(event),
      dblclick: (view, event) => view.editable && handleImageClick(session, event),
      ...dragEvents,
    },
    handlePaste: (view, event, slice) => handlePaste(session, view, event, slice),
    handleDrop: (view, event, slice, moved) =>
      handleDrop(session, view, event, moved) || (!moved && handleTextDrop(session, view, event, slice)),
  }
}
