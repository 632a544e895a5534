/*
 * Draws the head of a note: the title field and, outside the compact layout, a line with version,
 * time and counts. The note, session and editor come from the editor context, so it has to be
 * rendered inside that provider.
 */
import { useTranslation } from 'react-i18next'
import { formatDayAndTime, formatNumber } from '@/lib/formatDate'
import { useObservableValue } from '@/lib/observableValue'
import { TitleField, type TitleHandle } from '@/ui/TitleField'
import { useRichTextEditor } from './editorContext'
import './texts'

interface TitleBlockProps {
  field: TitleHandle
  onLeave(): void
  onTyping?(): void
}

export function TitleBlock({ field, onLeave, onTyping }: TitleBlockProps) {
  const { editor, session, note, editable, isCompact } = useRichTextEditor()
  return (
    <header data-mobile-editor-title className="pb-3">
      <TitleField
        field={field}
        title={note.title}
        editable={editable}
        small={isCompact}
        onLeave={onLeave}
        onTyping={onTyping}
        onEnter={() => {
          // The caret is set before the focus moves, so typing continues at the start of the text
          // and not at an earlier selection.
          editor.commands.setTextSelection(0)
          editor.view.focus()
        }}
        onSave={() => editable && session.saveNow()}
      />
      {!isCompact && <Metadata />}
    </header>
  )
}

/**
 * Subscribes to the counts in a component of its own, so that new counts don't redraw the title
 * field.
 */
function Metadata() {
  const { t } = useTranslation()
  const { note, session } = useRichTextEditor()
  const stats = useObservableValue(session.stats)
  const time = formatDayAndTime(note.updatedAt)
  return (
    <p
      data-mobile-editor-metadata
      className="mt-2 flex flex-wrap gap-x-3.5 text-sm text-tertiary tabular-nums max-md:gap-x-2.5"
    >
      <span>{t('tiptap.version', { version: note.version })}</span>
      {time && <span>{t('tiptap.updatedAt', { time })}</span>}
      <span>
        {formatNumber(stats.words)}
        {t('tiptap.words', { count: stats.words })} · {formatNumber(stats.charsNoSpace)}
        {t('tiptap.chars', { count: stats.charsNoSpace })}
      </span>
    </p>
  )
}
