/*
 * Shows the stored plain text of a note without starting an editor, and still offers its parent
 * the handle of one through `ref`. The text comes straight from `note`, and nothing here changes
 * it. The only way on is the button, which is missing for notes in the trash.
 */
import { useImperativeHandle } from 'react'
import { useTranslation } from 'react-i18next'
import { announce } from '@/lib/events'
import { Button } from '@/ui/Button'
import type { MarkdownEditorInputs } from './MarkdownEditor'

/**
 * Only announces the wish: nothing here waits for the conversion or learns how it ended.
 */
function requestMarkdown(noteId: string) {
  announce('sorna:request-note-format-conversion', { noteId, targetFormat: 'markdown' })
}

/** A rich-text note too large for any editor: its plain text, to read and to copy. The note itself stays as it is. */
export function LargeRichTextText({ ref, note }: MarkdownEditorInputs) {
  const { t } = useTranslation()
  // Nothing can be typed here, so there is nothing to flush or discard, and the snapshot is the
  // note as received. `[note]` renews the handle; without it, the snapshot would stay that of an
  // earlier note.
  useImperativeHandle(
    ref,
    () => ({
      flushSave: () => {},
      discardPending: () => {},
      getSnapshot: () => ({ content: note.content, contentText: note.contentText, title: note.title }),
      isReady: () => true,
      // `false`: the text was not appended.
      appendMarkdown: () => false,
    }),
    [note],
  )
  return (
    <div className="h-full overflow-y-auto bg-bg">
      <div className="mx-auto max-w-[768px] px-6 py-7">
        <h1 className="font-bold text-3xl text-pm-heading">{note.title}</h1>
        <div className="my-4 rounded-card bg-warning-muted px-3 py-2 text-secondary text-sm">
          <p>{t('markdown.largeDocument.richTextSafeModeDesc')}</p>
          {!note.isTrashed && (
            <div className="mt-2 flex flex-wrap items-center gap-3">
              <p>{t('fixed.markdown.largeNoteWayOut')}</p>
              <Button size="sm" variant="outline" onClick={() => requestMarkdown(note.id)}>
                {t('fixed.markdown.largeNoteConvert')}
              </Button>
            </div>
          )}
        </div>
        <div className="whitespace-pre-wrap break-words text-lg text-pm-text leading-relaxed">
          {note.contentText || t('markdown.largeDocument.noPlainText')}
        </div>
      </div>
    </div>
  )
}
