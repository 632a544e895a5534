import clsx from 'clsx'
import { type ClipboardEvent, type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { getShortcutKey } from '@/lib/shortcutKey'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { fitHeight, maxTitleLength, useFitHeight, useOneLine } from './growingField'
import './texts'

/** Access to the field for its owner. */
export interface TitleHandle {
  input: RefObject<HTMLTextAreaElement | null>
  /** true during IME composition, while the text is incomplete. */
  isComposing: RefObject<boolean>
}

interface TitleFieldProps {
  field: TitleHandle
  title: string
  editable: boolean
  small?: boolean
  onLeave(): void
  /** Called regularly while the user types. */
  onTyping?(): void
  onEnter(): void
  onSave(): void
}

/** Milliseconds between calls of `onTyping`, and the most that a crash can lose. */
const typingDelay = 700

/** The title of a document, an uncontrolled field. The owner writes into it only while the user isn't typing. */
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
  const typingTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(typingTimer.current), [])
  useFitHeight(field.input)
  useOneLine(field.input)

  const notifySoon = () => {
    typingTimer.current ??= setTimeout(() => {
      typingTimer.current = undefined
      // Wait for the end of the IME composition.
      if (field.isComposing.current) notifySoon()
      else onTyping?.()
    }, typingDelay)
  }

  const defaultNames = [
    t('common.untitledNote'),
    t('notes.newMarkdownTitle'),
    t('tree.untitled.note'),
    t('tree.untitled.markdown'),
  ]
  /** What has no room in the title is pasted below it, and so is all but a short line into a note without a name. */
  const paste = (event: ClipboardEvent<HTMLTextAreaElement>) => {
    const { clipboardData, currentTarget } = event
    const { value, selectionStart, selectionEnd } = currentTarget
    const text = clipboardData.getData('text/plain')
    const hasRoom = value.length - selectionEnd + selectionStart + text.length <= maxTitleLength
    const isShortLine = /^.+$/.test(text.trim()) && text.trim().length <= maxTitleLength
    const isTitle = defaultNames.includes(value) ? isShortLine : text !== '' && hasRoom
    if (!editable || isTitle) return
    onEnter()
    if (document.activeElement === currentTarget) return // the text isn't there yet
    event.preventDefault()
    // Firefox ignores this field of the constructor of `ClipboardEvent`.
    const pasteEvent = Object.defineProperty(new Event('paste', { bubbles: true, cancelable: true }), 'clipboardData', {
      value: clipboardData,
    })
    document.activeElement?.dispatchEvent(pasteEvent)
  }
  const handleKey = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return
    const isSave = (event.ctrlKey || event.metaKey) && getShortcutKey(event) === 's'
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
        maxLength={maxTitleLength}
        autoComplete="off"
        onFocus={() => {
          isFirstTap.current = isTouchDevice()
        }}
        onClick={({ currentTarget }) => {
          // The first tap on a touch screen selects the default name of a new note. Elsewhere it is selected already.
          if (isFirstTap.current && defaultNames.includes(currentTarget.value)) currentTarget.select()
          isFirstTap.current = false
        }}
        onKeyDown={handleKey}
        onPaste={paste}
        onInput={({ currentTarget }) => {
          fitHeight(currentTarget)
          notifySoon()
        }}
        onCompositionStart={() => {
          field.isComposing.current = true
        }}
        onCompositionEnd={() => {
          field.isComposing.current = false
        }}
        onBlur={({ currentTarget }) => {
          if (!currentTarget.value.trim()) currentTarget.value = ''
          // The draft on this device may still have text that was deleted since.
          if (typingTimer.current) onTyping?.()
          clearTimeout(typingTimer.current)
          typingTimer.current = undefined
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
