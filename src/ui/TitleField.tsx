import clsx from 'clsx'
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { fitHeight, joinLines } from './growingField'
import './texts'

/** How others reach the field's text. */
export interface TitleHandle {
  input: RefObject<HTMLTextAreaElement | null>
  /** A word is being composed: the text isn't done yet. */
  isComposing: RefObject<boolean>
}

interface TitleFieldProps {
  field: TitleHandle
  title: string
  editable: boolean
  small?: boolean
  onLeave(): void
  /** Soon after a key, and again for as long as somebody types on. */
  onTyping?(): void
  onEnter(): void
  onSave(): void
}

/** A crash takes no more than this. */
const typingDelay = 700

/** The title above a document. It keeps its own text: others write into it only when nobody is typing there. */
export function TitleField({
  field,
  title,
  editable,
  small = false,
  onLeave,
  onTyping,
  onEnter,
  onSave,
}: TitleFieldProps) {
  const { t } = useTranslation()
  const isFirstTap = useRef(false)
  const typing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(typing.current), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a title from elsewhere may have more lines
  useEffect(() => {
    const area = field.input.current
    if (!area) return
    fitHeight(area)
    const refit = () => fitHeight(area)
    window.addEventListener('resize', refit)
    return () => window.removeEventListener('resize', refit)
  }, [field.input, title, small])

  const tellSoon = () => {
    typing.current ??= setTimeout(() => {
      typing.current = undefined
      // A word being composed is no title yet.
      if (field.isComposing.current) tellSoon()
      else onTyping?.()
    }, typingDelay)
  }

  const defaultNames = [
    t('common.untitledNote'),
    t('notes.newMarkdownTitle'),
    t('tree.untitled.note'),
    t('tree.untitled.markdown'),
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
    <h1>
      <textarea
        ref={field.input}
        rows={1}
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
        onInput={({ currentTarget }) => {
          joinLines(currentTarget)
          fitHeight(currentTarget)
          tellSoon()
        }}
        onCompositionStart={() => {
          field.isComposing.current = true
        }}
        onCompositionEnd={() => {
          field.isComposing.current = false
        }}
        onBlur={({ currentTarget }) => {
          if (!currentTarget.value.trim()) currentTarget.value = ''
          clearTimeout(typing.current)
          typing.current = undefined
          onLeave()
        }}
        className={clsx(
          'field-sizing-content block w-full resize-none overflow-hidden bg-transparent font-bold text-pm-heading tracking-tight outline-none read-only:cursor-default',
          small ? 'text-xl' : 'text-3xl max-md:text-2xl',
        )}
      />
    </h1>
  )
}
