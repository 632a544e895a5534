/*
 * Edits a text in a dialog whose current value lives in a persisted draft rather than in component
 * state. Typing writes the draft, submitting passes it to `onSend` and then deletes it. Nothing
 * here closes the dialog after sending, so that is left to the caller.
 */
import { type SubmitEvent, useId, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { usePersistedDraft } from '@/offline'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { Textarea } from '@/ui/Textarea'
import './texts'

interface TextDialogProps {
  title: string
  label: string
  placeholder?: string
  rows: number
  className?: string
  /** The existing text, which may be cleared. Without it, text is required. */
  text?: string
  action: string
  errorText?: string
  /** The store in which unsent text is kept, and the subject that it belongs to. */
  draftKey: string
  subjectId?: string
  /** `base` is the text with which editing started. */
  onSend(text: string, base: string): Promise<void> | void
  onClose(): void
}

/** Dialog for multi-line text. Unsent text is kept until it is sent or discarded with the button. */
export function TextDialog({
  title,
  label,
  placeholder,
  rows,
  className,
  text: initialText,
  action,
  errorText,
  draftKey: storeName,
  subjectId,
  onSend,
  onClose,
}: TextDialogProps) {
  const { t } = useTranslation()
  // Connects the submit button to the form, because the footer is rendered outside of the form
  // element.
  const formId = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const [draft, saveDraft] = usePersistedDraft<{ text: string; base: string }>(storeName, subjectId)
  const { isBusy, error, send } = useSending(errorText)
  // The draft carries its own `base`. If editing started from "A", the draft is "AB" and the
  // stored text has meanwhile become "C", `onSend` still gets "AB" and "A".
  const { text, base } = draft ?? { text: initialText ?? '', base: initialText ?? '' }
  const isTextMissing = initialText === undefined && !text.trim()
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Needed besides the disabled button, because the key shortcut submits the form without it.
    if (isBusy || isTextMissing) return
    void send(async () => {
      // The draft is deleted after `onSend` has succeeded. If it rejects, the next line is skipped
      // and the text remains.
      await onSend(text, base)
      saveDraft(null)
    })
  }
  return (
    <Dialog
      open
      initialFocus={field}
      dismissible={!isBusy}
      title={title}
      onOpenChange={onClose}
      footer={
        <>
          <Button
            variant="ghost"
            disabled={isBusy}
            onClick={() => {
              // Closing in another way calls `onClose` alone and therefore keeps the draft.
              saveDraft(null)
              onClose()
            }}
          >
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={formId} busy={isBusy} disabled={isTextMissing}>
            {action}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-2">
        <Textarea
          ref={field}
          rows={rows}
          aria-label={label}
          placeholder={placeholder}
          value={text}
          onChange={(event) => saveDraft({ text: event.target.value, base })}
          onKeyDown={(event) => {
            // Enter alone starts a new line, and an Enter that confirms an input method's
            // composition must not send.
            if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
            event.preventDefault()
            // Unlike `submit()`, this fires the submit event, so the handler above runs.
            event.currentTarget.form?.requestSubmit()
          }}
          className={className}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
