/*
 * Shows the version, the time of the last change and the length of a note in one line. The counts
 * come from the observable `session.stats`, so they follow the text without a change to `note`.
 */
import { useTranslation } from 'react-i18next'
import { formatDayAndTime, formatNumber } from '@/lib/formatDate'
import { useObservableValue } from '@/lib/observableValue'
import { useRichTextEditor } from './editorContext'
import './texts'

export function NoteMetadata() {
  const { t } = useTranslation()
  const { note, session } = useRichTextEditor()
  const stats = useObservableValue(session.stats)
  // Without a formatted time, that part of the line is left out.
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
