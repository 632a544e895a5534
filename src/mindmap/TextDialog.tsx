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
  /** What is there already, which may be emptied. Without it, something has to be written. */
  text?: string
  action: string
  failed?: string
  /** Where what is typed waits while somebody looks elsewhere, and what it is about. */
  shelf: string
  about?: string
  /** `base`: what stood there when somebody began to write. */
  onSend(text: string, base: string): Promise<void> | void
  onClose(): void
}

/** For words of several lines. Only sending them, or the button that takes them back, ends what was typed. */
export function TextDialog({
  title,
  label,
  placeholder,
  rows,
  className,
  text: shown,
  action,
  failed,
  shelf,
  about,
  onSend,
  onClose,
}: TextDialogProps) {
  const { t } = useTranslation()
  const formId = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const [typed, keep] = usePersistedDraft<{ text: string; base: string }>(shelf, about)
  const { isBusy, error, send } = useSending(failed)
  const { text, base } = typed ?? { text: shown ?? '', base: shown ?? '' }
  const isMissing = shown === undefined && !text.trim()
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (isBusy || isMissing) return
    void send(async () => {
      await onSend(text, base)
      keep(null)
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
              keep(null)
              onClose()
            }}
          >
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={formId} busy={isBusy} disabled={isMissing}>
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
          onChange={(event) => keep({ text: event.target.value, base })}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
            event.preventDefault()
            event.currentTarget.form?.requestSubmit()
          }}
          className={className}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
