/*
 * Asks for a Markdown outline and hands the raw text to the caller's `onImport`. The submit button
 * sits in the footer outside the form, so the two are joined by a generated form id. `useSending`
 * runs the import and supplies the busy flag and the error line. While the import runs, the dialog
 * can't be dismissed and Cancel is disabled. Success doesn't close the dialog here: the caller has
 * to remove it.
 */
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { Textarea } from '@/ui/Textarea'
import './texts'

/** An outline has many lines: it needs more than one line to be pasted into. */
export function ImportDialog({ onImport, onClose }: { onImport(text: string): Promise<void>; onClose(): void }) {
  const { t } = useTranslation()
  const formId = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useState('')
  const { isBusy, error, send } = useSending(t('mindMap.importFailed'))
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // The busy check keeps a second submit from starting a second import. Blank text is ignored,
    // but other text is passed on untrimmed.
    if (!isBusy && text.trim()) void send(() => onImport(text))
  }
  return (
    <Dialog
      open
      initialFocus={field}
      dismissible={!isBusy}
      title={t('mindMap.enterMarkdown')}
      onOpenChange={onClose}
      footer={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={formId} busy={isBusy} disabled={!text.trim()}>
            {t('mindMap.importAction')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-2">
        <Textarea
          ref={field}
          rows={12}
          aria-label={t('mindMap.outlineField')}
          placeholder={'# …\n## …\n- …'}
          value={text}
          onChange={(event) => setText(event.target.value)}
          className="font-mono"
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
