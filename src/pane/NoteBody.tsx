/*
 * Shows the text of a note in the editor or viewer that suits its kind, and connects it to the
 * controller. The branches exclude each other, so at most one of them is mounted, and all take the
 * same `inputs`. The controller can also hide the whole body or cover it with a status while the
 * note is being converted.
 */
import clsx from 'clsx'
import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'
import type { NoteEditorInputs } from '@/editor/saveContract'
import { LargeRichTextSafeViewer } from '@/markdown/large/LargeRichTextSafeViewer'
import { useNoteSearchQuery } from '@/notes/noteSearchQuery'
import { Spinner } from '@/ui/Spinner'
import type { NoteController } from './controller'
import { EditorErrorBoundary } from './EditorErrorBoundary'
import { getEditorKind } from './editorMode'
import { HtmlPreview, MarkdownEditor, RichTextEditor } from './editors'

interface NoteBodyProps extends Pick<NoteEditorInputs, 'startAt' | 'onHeadingsChange' | 'onEditorReady'> {
  note: Note
  controller: NoteController
  /** Set to false to make the text read-only although the controller allows editing. */
  editable?: boolean
}

/**
 * `editable` follows the controller if it is left out or undefined.
 */
export function NoteBody({ note, controller, editable = controller.isEditable, ...editorProps }: NoteBodyProps) {
  const { t } = useTranslation()
  const { editorRef, handleUpdate, onTitleTyping, onTagsChange, openNote, mirrorUpdate, isHtmlView } = controller
  const kind = getEditorKind(note)
  const searchQuery = useNoteSearchQuery(note.id)
  // Both kinds count as rich text here, so `isHtmlView` alone chooses between preview and editor.
  // An "html-preview" note therefore opens in the rich text editor once that view is switched off.
  const isRichText = kind === 'tiptap' || kind === 'html-preview'
  // Every branch receives the same `editorRef`, which lets the controller reach whichever editor
  // is mounted.
  const inputs = {
    ref: editorRef,
    note,
    editable,
    onTagsChange,
    onTitleTyping,
    onUpdate: handleUpdate,
    ...editorProps,
  }
  return (
    <div className={clsx('relative flex min-h-0 min-w-0 flex-1 flex-col', controller.isHeldBack && 'invisible')}>
      <EditorErrorBoundary resetKey={note.id}>
        {kind === 'large-text' && <LargeRichTextSafeViewer {...inputs} searchQuery={searchQuery} />}
        {kind === 'markdown' && (
          <MarkdownEditor
            {...inputs}
            searchQuery={searchQuery}
            onLocalUpdate={mirrorUpdate}
            mayCollaborate={controller.mayCollaborate}
          />
        )}
        {isRichText && isHtmlView && <HtmlPreview {...inputs} />}
        {isRichText && !isHtmlView && <RichTextEditor {...inputs} onOpenNote={openNote} searchQuery={searchQuery} />}
      </EditorErrorBoundary>
      {controller.isConverting && (
        <div role="status" className="absolute inset-0 z-20 flex items-center justify-center gap-2 bg-bg/80">
          <Spinner />
          {t('editor.modeSwitch.switchingLabel')}
        </div>
      )}
    </div>
  )
}
