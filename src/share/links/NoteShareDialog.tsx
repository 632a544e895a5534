/*
 * Puts together the dialog for sharing one note: the strip with the public address, the form, and
 * the list of existing links. `useNoteShares` owns the links and the form's state, and this
 * component passes them on, so the form and the cards work on the same data. Choosing to edit on a
 * card fills the form through `shares.edit`, and other card actions go through `shares.runAction`.
 * The code here adds only layout, scrolling and the choice between loading, failed, empty and
 * filled lists.
 */
import clsx from 'clsx'
import { CloudOff, RefreshCw, X } from 'lucide-react'
import { useCallback, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { WarningLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { NoteShareLinkCard } from './NoteShareLinkCard'
import { PublicOriginStrip } from './PublicOriginStrip'
import { ShareForm } from './ShareForm'
import { useNoteShares } from './useNoteShares'
import { usePublicOrigin } from './usePublicOrigin'
import '../texts'
import './texts'

interface NoteShareDialogProps {
  noteId: string
  noteTitle: string
  /** The link to edit first. */
  initialShareId?: string
  onClose(): void
}

/** Lists the share links of a note, with a form to create and edit them. */
export function NoteShareDialog({ noteId, noteTitle, initialShareId, onClose }: NoteShareDialogProps) {
  const { t } = useTranslation()
  const { publicOrigin } = usePublicOrigin()
  const shares = useNoteShares(noteId, initialShareId)
  // Once loading is over, missing `links` means that the request failed, while an empty array
  // means that the note has no links. The two must stay apart, or a failure would read as "no
  // links".
  const { links, isLoading, form } = shares
  const formRef = useRef<HTMLFormElement>(null)
  // On phones, the form is below the list.
  const showForm = useCallback(() => formRef.current?.scrollIntoView({ block: 'nearest' }), [])
  // Covers edits that don't start with a click on a card, such as one begun through
  // `initialShareId`. An effect runs after rendering, when the ref is already set.
  useEffect(() => {
    if (form.editingId) showForm()
  }, [form.editingId, showForm])
  // `ShareForm` comes first in the markup, so narrow screens reverse the column to put the list on
  // top. Without links the order stays normal and the form is what one sees first.
  return (
    <Dialog open size="xl" title={t('shareLinks.shareNote')} isTitleHidden onOpenChange={onClose}>
      <header className="flex shrink-0 items-start gap-2 pt-4 pr-3 pb-3.5 pl-6 max-md:pl-[18px]">
        <div className="min-w-0 flex-1">
          <p aria-hidden className="font-semibold text-lg tracking-tight">
            {t('shareLinks.shareNote')}
          </p>
          <p className="truncate text-tertiary">{noteTitle}</p>
        </div>
        <IconButton label={t('common.close')} title="" size="md" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
        <PublicOriginStrip publicOrigin={publicOrigin} />
        <div className={clsx('flex', links?.length ? 'max-md:flex-col-reverse' : 'max-md:flex-col')}>
          <ShareForm {...shares} ref={formRef} />
          <section aria-busy={isLoading} className="min-w-0 flex-1 pt-[18px] pb-2.5 md:min-h-[340px]">
            <h3 className="mb-1 flex h-5 items-center justify-between pr-[18px] pl-6 font-semibold max-md:pl-[18px]">
              {t('shareLinks.existing')}
              <IconButton label={t('shareLinks.reload')} onClick={shares.load}>
                <RefreshCw />
              </IconButton>
            </h3>
            {links?.some(({ isBehindPassword }) => isBehindPassword) && (
              <WarningLine className="mx-6 mt-2 max-md:mx-[18px]">{t('share.behindPassword')}</WarningLine>
            )}
            {isLoading ? (
              <Spinner label={t('common.loading')} className="mx-auto my-14 size-5 text-tertiary" />
            ) : !links ? (
              <EmptyState
                failed
                icon={<CloudOff />}
                title={t('shareLinks.loadFailed')}
                action={<Button onClick={shares.load}>{t('shareManagement.retry')}</Button>}
                className="py-14!"
              />
            ) : links.length === 0 ? (
              <EmptyState title={t('shareLinks.none')} className="py-14!" />
            ) : (
              <ul className="divide-y divide-line">
                {links.map((link) => (
                  <NoteShareLinkCard
                    key={link.id}
                    link={link}
                    isBeingEdited={form.editingId === link.id}
                    onEdit={() => {
                      shares.edit(link)
                      // Needed besides the effect: if this link is already being edited,
                      // `editingId` doesn't change and the effect doesn't run, though the form may
                      // be scrolled out of view. With `nearest`, nothing moves if it is already
                      // visible.
                      showForm()
                    }}
                    onRun={(action) => void shares.runAction(link, action)}
                  />
                ))}
              </ul>
            )}
          </section>
        </div>
      </div>
    </Dialog>
  )
}
