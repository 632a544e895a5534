/*
 * A Markdown text field with formatting buttons and a preview. The parent owns the text: typing,
 * formatting and inserted reports all reach it through `onChange`. Formatting and reports get
 * there by way of `insertText`, which edits the DOM field so that an input event follows. In
 * preview the field is hidden but stays mounted, so its ref remains usable. App events can switch
 * it back to writing or add a report.
 */
import clsx from 'clsx'
import { Bold, Code, List, ListOrdered, ListTodo, type LucideIcon, Quote } from 'lucide-react'
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '@/i18n'
import { on } from '@/lib/events'
import { isComposing } from '@/lib/isComposing'
import { continueTyping, focusField } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { MomentMarkdown } from './MomentMarkdown'
import { applyDiaryMarkdownFormat, type DiaryFormat } from './markdownFormat'
import '../texts'

interface MomentTextAreaProps {
  value: string
  placeholder: string
  onChange(value: string): void
  onSubmit(): void
  onEscape?(): void
  onPaste?(event: ClipboardEvent): void
  autoFocus?: boolean
  /** Accepts text from the AI report. Only the composer does, not the editors of existing moments. */
  acceptsReports?: boolean
  /**
   * Used in place of the internal ref when given, so the parent can reach the same element.
   */
  fieldRef?: RefObject<HTMLTextAreaElement | null>
}

const formatButtons: readonly [DiaryFormat, LucideIcon, TextKey][] = [
  ['bold', Bold, 'diary.markdownBold'],
  ['bulletList', List, 'diary.markdownBulletList'],
  ['orderedList', ListOrdered, 'diary.markdownOrderedList'],
  ['taskList', ListTodo, 'diary.markdownTaskList'],
  ['quote', Quote, 'diary.markdownQuote'],
  ['inlineCode', Code, 'diary.markdownInlineCode'],
]

/**
 * In pixels. Longer text scrolls inside the field.
 */
const maxHeight = 200

export function MomentTextArea({
  value,
  placeholder,
  onChange,
  onSubmit,
  onEscape,
  onPaste,
  autoFocus = false,
  acceptsReports = false,
  fieldRef,
}: MomentTextAreaProps) {
  const { t } = useTranslation()
  const internalRef = useRef<HTMLTextAreaElement>(null)
  const textareaRef = fieldRef ?? internalRef
  const [isPreview, setPreview] = useState(false)
  /** On phones, formatting buttons are shown after the first use. */
  const [wasFocused, setWasFocused] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the height follows the text
  useLayoutEffect(() => {
    const area = textareaRef.current
    // A hidden field measures 0, so nothing is done in preview. `isPreview` is a dependency so
    // that the height is measured again on return.
    if (!area || isPreview) return
    // `scrollHeight` is never less than the current height, so without this reset the field would
    // grow but not shrink when text is deleted. A content height of 90 then gives 90px, and 320
    // gives 200px.
    area.style.height = 'auto'
    area.style.height = `${Math.min(maxHeight, area.scrollHeight)}px`
  }, [value, isPreview])

  useEffect(() => {
    if (autoFocus && textareaRef.current) focusField(textareaRef.current)
  }, [autoFocus, textareaRef])

  useEffect(() => {
    // Several of these fields may be mounted at once, so this event names its text area and the
    // others ignore it.
    const unsubscribers = [
      on('sorna:diary-force-write', (detail) => detail?.textarea === textareaRef.current && setPreview(false)),
      on('sorna:diary-use-report', (detail) => {
        const area = textareaRef.current
        if (!acceptsReports || !area || !detail?.content) return
        setPreview(false)
        area.style.display = ''
        // Adds the report below existing text.
        const end = area.value.length
        // With "Lunch" in the field, `end` is 5 and the report goes in there after a blank line.
        // If the field is empty or holds only whitespace, the report is added without that gap.
        insertText(area, end, end, (area.value.trim() && '\n\n') + detail.content)
        // Waits for the next frame so that scrolling aims at the field's size after the insertion.
        requestAnimationFrame(() => area.scrollIntoView({ behavior: 'smooth', block: 'center' }))
      }),
    ]
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
  }, [textareaRef, acceptsReports])

  const applyFormat = (name: DiaryFormat) => {
    const area = textareaRef.current
    if (!area) return
    const sample = { inline: t('diary.markdownSampleText'), block: t('diary.markdownSampleBlock') }
    // Reads text and selection from the element, since the offsets must fit the text that is
    // actually in the field.
    const edit = applyDiaryMarkdownFormat(area.value, area.selectionStart, area.selectionEnd, name, sample)
    insertText(area, edit.from, edit.to, edit.insert)
    // Must follow the insertion, which leaves the caret behind the new text. These offsets count
    // in the edited text.
    area.setSelectionRange(edit.selectionStart, edit.selectionEnd)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and must neither submit
    // nor close anything.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault()
      onSubmit()
    } else if (event.key === 'Escape' && onEscape) {
      event.preventDefault()
      // Keeps surrounding React handlers from acting on the same Escape. Without `onEscape`, the
      // key is passed on untouched.
      event.stopPropagation()
      onEscape()
    }
  }
  return (
    <div>
      <textarea
        ref={textareaRef}
        rows={2}
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        data-sorna-diary-enhanced
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onFocus={() => setWasFocused(true)}
        className={clsx(
          'min-h-[52px] w-full resize-none bg-transparent leading-relaxed outline-none placeholder:text-quaternary',
          isPreview && 'hidden',
        )}
      />
      <div data-sorna-diary-enhancer-host>
        <div className="sorna-diary-markdown-enhancer">
          {isPreview && (
            <div className="min-h-[52px]">
              {value.trim() ? (
                <MomentMarkdown content={value} />
              ) : (
                <span className="text-quaternary">{t('diary.markdownPreviewEmpty')}</span>
              )}
            </div>
          )}
          <div
            className={clsx(
              'flex flex-wrap items-center justify-end gap-0.5 pt-1',
              !wasFocused && value === '' && 'max-md:hidden',
            )}
          >
            <div className="flex flex-1 gap-0.5 max-md:gap-0">
              {formatButtons.map(([name, Icon, labelKey]) => (
                <IconButton
                  key={name}
                  label={t(labelKey)}
                  disabled={isPreview}
                  // Keeps the selection in the text.
                  onMouseDown={(event) => event.preventDefault()}
                  onClick={() => applyFormat(name)}
                >
                  <Icon />
                </IconButton>
              ))}
            </div>
            <SegmentedChoice
              look="raised"
              small
              value={isPreview ? 'preview' : 'write'}
              options={[
                { value: 'write', label: t('diary.markdownWrite') },
                { value: 'preview', label: t('diary.markdownPreview') },
              ]}
              onChange={(shown) => {
                // Rendered synchronously because a field with `display: none` can't take focus;
                // with a normal update it would still be hidden when the next line runs on the way
                // back to writing.
                flushSync(() => setPreview(shown === 'preview'))
                continueTyping(textareaRef.current)
              }}
              className="max-md:[&>button]:px-1.5!"
            />
          </div>
        </div>
      </div>
    </div>
  )
}

/** Inserts text as if typed, so that it can be undone. No newer API does that in a text area. */
function insertText(area: HTMLTextAreaElement, from: number, to: number, text: string): void {
  // `execCommand` takes no target: it replaces the selection of the focused element, so focus and
  // range have to be set first.
  area.focus()
  area.setSelectionRange(from, to)
  if (!document.execCommand('insertText', false, text)) {
    // Fallback for when the command is refused. `setRangeText` fires no event, so the bubbling
    // `input` event is sent by hand; without it React wouldn't call `onChange` and the parent
    // would keep the old text.
    area.setRangeText(text, from, to, 'end')
    area.dispatchEvent(new Event('input', { bubbles: true }))
  }
}
