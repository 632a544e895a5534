import type { KeyboardEvent, Ref } from 'react'
import { useTranslation } from 'react-i18next'
import { currentLanguage } from '@/i18n'
import { parseServerDate } from '@/lib/serverTime'
import { useRichTextEditor } from './editorContext'
import { useValue } from './viewState/value'

export interface TitleBlockProps {
  ref: Ref<HTMLInputElement>
  onComposing(isComposing: boolean): void
  onCommit(title: string): void
}

/** The field keeps its own text: the note's title is written into it only when nobody is typing there. */
export function TitleBlock({ ref, onComposing, onCommit }: TitleBlockProps) {
  const { t } = useTranslation()
  const { editor, session, note, editable, isCompact } = useRichTextEditor()

  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    const isSave = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 's'
    if (event.key !== 'Enter' && !isSave) return
    event.preventDefault()
    if (isSave) {
      if (editable) session.saveNow()
      return
    }
    editor.commands.setTextSelection(0)
    editor.view.focus()
  }

  return (
    <header data-mobile-editor-title className="pb-3">
      <input
        ref={ref}
        defaultValue={note.title}
        placeholder={t('tiptap.titlePlaceholder')}
        aria-label={t('tiptap.titlePlaceholder')}
        readOnly={!editable}
        spellCheck={false}
        autoComplete="off"
        onCompositionStart={() => onComposing(true)}
        onCompositionEnd={() => onComposing(false)}
        onBlur={(event) => onCommit(event.currentTarget.value)}
        onKeyDown={handleKey}
        className={`w-full bg-transparent font-bold tracking-tight text-pm-heading outline-none read-only:cursor-default ${
          isCompact ? 'text-xl' : 'text-3xl max-md:text-2xl'
        }`}
      />
      {!isCompact && <Metadata />}
    </header>
  )
}

function Metadata() {
  const { t } = useTranslation()
  const { note, session } = useRichTextEditor()
  const stats = useValue(session.stats)
  const time = parseServerDate(note.updatedAt)
  return (
    <p
      data-mobile-editor-metadata
      className="mt-2 flex flex-wrap gap-x-3.5 text-sm text-tertiary tabular-nums max-md:gap-x-2.5"
    >
      <span>{t('tiptap.version') + note.version}</span>
      {time && <span>{t('tiptap.updatedAt') + formatTime(time)}</span>}
      <span>
        {stats.words.toLocaleString()}
        {t('tiptap.words')} · {stats.charsNoSpace.toLocaleString()}
        {t('tiptap.chars')}
      </span>
    </p>
  )
}

const formatTime = (time: Date) => time.toLocaleString(currentLanguage(), { dateStyle: 'medium', timeStyle: 'short' })
