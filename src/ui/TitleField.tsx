import clsx from 'clsx'
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { isTouchDevice } from '@/platform/isTouchDevice'

/** How others reach the field's text. */
export interface TitleHandle {
  input: RefObject<HTMLInputElement | null>
  /** A word is being composed: the text isn't done yet. */
  isComposing: RefObject<boolean>
}

export interface TitleFieldProps {
  field: TitleHandle
  title: string
  editable: boolean
  small?: boolean
  onLeave(title: string): void
  /** Half a second after the last key, while the writer is still there. */
  onPause?: (() => void) | undefined
  onEnter(): void
  onSave(): void
}

/** The title above a document. It keeps its own text: others write into it only when nobody is typing there. */
export function TitleField({
  field,
  title,
  editable,
  small = false,
  onLeave,
  onPause,
  onEnter,
  onSave,
}: TitleFieldProps) {
  const { t } = useTranslation()
  const isFirstTap = useRef(false)
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(pause.current), [])
  const waitForPause = () => {
    clearTimeout(pause.current)
    // A word being composed is no title yet.
    pause.current = setTimeout(() => (field.isComposing.current ? waitForPause() : onPause?.()), 500)
  }
  const defaultNames = [
    t('common.untitledNote'),
    t('fixed.notes.newMarkdownTitle'),
    t('fixed.tree.untitled.note'),
    t('fixed.tree.untitled.markdown'),
  ]
  const handleKey = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return
    const isSave = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 's'
    if (event.key !== 'Enter' && !isSave) return
    event.preventDefault()
    if (isSave) onSave()
    else onEnter()
  }
  return (
    <input
      ref={field.input}
      defaultValue={title}
      placeholder={t('tiptap.titlePlaceholder')}
      aria-label={t('tiptap.titlePlaceholder')}
      readOnly={!editable}
      spellCheck={false}
      maxLength={1000}
      autoComplete="off"
      onFocus={() => {
        isFirstTap.current = isTouchDevice()
      }}
      onClick={({ currentTarget }) => {
        // On a touch screen nothing has selected the name that a new note was given.
        if (isFirstTap.current && defaultNames.includes(currentTarget.value)) currentTarget.select()
        isFirstTap.current = false
      }}
      onKeyDown={handleKey}
      onInput={waitForPause}
      onCompositionStart={() => {
        field.isComposing.current = true
      }}
      onCompositionEnd={() => {
        field.isComposing.current = false
      }}
      onBlur={(event) => {
        clearTimeout(pause.current)
        onLeave(event.currentTarget.value)
      }}
      className={clsx(
        'w-full bg-transparent font-bold text-pm-heading tracking-tight outline-none read-only:cursor-default',
        small ? 'text-xl' : 'text-3xl max-md:text-2xl',
      )}
    />
  )
}
