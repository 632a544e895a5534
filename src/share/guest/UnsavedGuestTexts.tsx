/*
 * Lists texts of a guest that aren't in the note, and lets the guest continue, read, copy or drop
 * each one. The component changes no draft itself: continuing and dropping are passed to the
 * parent, which owns the list. Its only state is the draft open in the dialog. Reading and copying
 * share `getReadableText`, so both give the same body text.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDayAndTime } from '@/lib/formatDate'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import type { GuestDraft } from './guestDrafts'
import './texts'

interface UnsavedGuestTextsProps {
  /**
   * `writtenAt` serves as the React key, so it has to differ between the drafts in this list.
   */
  drafts: readonly GuestDraft[]
  /** The stored title of the note. undefined if the guest can't read it. */
  savedTitle: string | undefined
  /**
   * Decides for each draft whether the button to go on editing is offered.
   */
  isContinuable(draft: GuestDraft): boolean
  onContinue(draft: GuestDraft): void
  /**
   * Called only after the guest has confirmed.
   */
  onDrop(draft: GuestDraft): void
}

export function UnsavedGuestTexts({ drafts, savedTitle, isContinuable, onContinue, onDrop }: UnsavedGuestTextsProps) {
  const { t } = useTranslation()
  // Holds the draft itself, not its position, so the dialog doesn't switch to another text when
  // the list changes.
  const [shownDraft, setShownDraft] = useState<GuestDraft | null>(null)

  // Adds the title only if it differs from the stored one. With "Barrel" stored, a draft titled
  // "Barrel and hose" with the text "Water it" gives the title, a blank line and the text. If the
  // stored title is unknown, the draft's title is included. Empty parts are filtered out, so an
  // untitled draft doesn't start with blank lines.
  const getCopyText = (draft: GuestDraft) => {
    const title = draft.title === savedTitle ? '' : draft.title
    return [title, getReadableText(draft)].filter(Boolean).join('\n\n')
  }

  // The clipboard function reports failure through its result, which is why both outcomes show a
  // message. The dialog's button uses this too.
  const copy = async (draft: GuestDraft) => {
    if (await copyTextToClipboard(getCopyText(draft))) toast.success(t('guestPage.textCopied'))
    else toast.error(t('guestPage.copyFailed'))
  }

  // Asks first, and leaves the draft alone if the guest declines.
  const drop = async (draft: GuestDraft) => {
    const isConfirmed = await showConfirmDialog({
      title: t('guestPage.dropTitle'),
      description: t('guestPage.dropText'),
      confirmText: t('guestPage.drop'),
      danger: true,
    })
    if (isConfirmed) onDrop(draft)
  }
  return (
    <>
      {drafts.map((draft) => (
        <section
          key={draft.writtenAt}
          className="mx-auto mb-4 flex w-full max-w-[720px] flex-wrap items-center gap-x-4 gap-y-2 rounded-card bg-warning-muted px-3.5 py-2.5 text-left"
        >
          <div className="min-w-48 flex-1">
            <p className="font-medium">{t('guestPage.asideTitle')}</p>
            <p className="text-sm text-tertiary">
              {formatDayAndTime(draft.writtenAt)} · {t('guestPage.asideText')}
            </p>
          </div>
          <div className="flex flex-wrap gap-1">
            {isContinuable(draft) && (
              <Button size="sm" variant="outline" onClick={() => onContinue(draft)}>
                {t('guestPage.goOn')}
              </Button>
            )}
            <Button size="sm" variant="ghost" onClick={() => setShownDraft(draft)}>
              {t('guestPage.showText')}
            </Button>
            <Button size="sm" variant="ghost" onClick={() => void copy(draft)}>
              {t('guestPage.copyText')}
            </Button>
            <Button size="sm" variant="ghost" onClick={() => void drop(draft)}>
              {t('guestPage.drop')}
            </Button>
          </div>
        </section>
      ))}
      {shownDraft && (
        <Dialog
          open
          size="lg"
          title={shownDraft.title || t('guestPage.asideTitle')}
          onOpenChange={() => setShownDraft(null)}
          footer={<Button onClick={() => void copy(shownDraft)}>{t('guestPage.copyText')}</Button>}
        >
          <p className="select-text whitespace-pre-wrap break-words leading-relaxed">{getReadableText(shownDraft)}</p>
        </Dialog>
      )}
    </>
  )
}

/**
 * Markdown is readable in its source form. The content of other formats is markup or data, so
 * their plain text is used, which loses the formatting.
 */
function getReadableText({ contentFormat, content, contentText }: GuestDraft): string {
  return contentFormat === 'markdown' ? content : contentText
}
