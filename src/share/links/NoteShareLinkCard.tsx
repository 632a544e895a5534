/*
 * Draws one share link as a list item: its permission and state, its use so far, its address, and
 * the buttons that act on it. Copying and opening are handled here, since they need only the
 * address. Everything that changes the link is handed to the parent through `onEdit` and `onRun`,
 * so the card holds no copy of the link and shows a change once the parent passes a new one.
 */
import clsx from 'clsx'
import { Check, Copy, ExternalLink, Lock, Trash2 } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { NoteShare } from '@/api/routes/sharing'
import type { TextIn } from '@/i18n'
import { formatDayAndTime } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import { useCopy } from '@/platform/useCopy'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { WarningLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import type { ShareAction } from './changeLink'
import { shareLinkPermissionLabel } from './records'
import { openInNewTab, usePublicOrigin } from './usePublicOrigin'
import './texts'

interface CardProps {
  link: NoteShare
  /**
   * Only highlights the card; the form itself is elsewhere in the dialog.
   */
  isBeingEdited: boolean
  onEdit(): void
  onRun(action: ShareAction): void
}

export function NoteShareLinkCard({ link, isBeingEdited, onEdit, onRun }: CardProps) {
  const { t } = useTranslation()
  const { publicOrigin, shareUrlOf } = usePublicOrigin()
  const { isCopied, copy } = useCopy()
  // The markup below expects this address to end with the token. It cuts off as many characters as
  // the token has and adds the token again in a stronger style: for the token `abc`, `slice(0,
  // -3)` leaves the part before it.
  const address = shareUrlOf(link)
  // A limit of 0 or none shows the count alone, such as "3"; with a limit of 10 it reads "3 / 10".
  const { shareToken, viewCount = 0, maxViews, revokedCreator } = link
  // `isActive` may be a number such as 1, so it is turned into a boolean before it picks styles
  // and labels.
  const isOn = !!link.isActive
  const expiry = parseServerDate(link.expiresAt)
  // The success message depends on the origin: if guests' access still has to be checked, the text
  // says so rather than just confirming the copy.
  const copyAddress = async () => {
    if (!(await copy(address))) toast.error(t('shareLinks.copyFailed'))
    else toast.success(t(publicOrigin.requiresAnonymousCheck ? 'shareLinks.copiedCheck' : 'shareLinks.copied'))
  }

  // `label` is a key below `shareLinks`, not the text itself, so a new button needs an entry in
  // the translations.
  const renderTextButton = (label: TextIn<'shareLinks'>, onClick: () => void) => (
    <Button size="sm" variant="ghost" onClick={onClick} className="px-2! font-normal! max-md:h-9! max-md:px-1.5!">
      {t(`shareLinks.${label}`)}
    </Button>
  )
  // `revokedCreator` is tested before `isOn`, because a link can be switched on and still not open
  // once its creator may no longer share. The card then shows the danger badge and a warning with
  // the name, while the switch button still follows `isOn`.
  return (
    <li className={clsx('px-6 pt-3 pb-2 max-md:px-[18px]', isBeingEdited && 'bg-active')}>
      <div className={clsx('flex flex-wrap items-center gap-x-1.5 gap-y-0.5', !isOn && 'text-tertiary')}>
        <span className="font-semibold">{shareLinkPermissionLabel(link.permission)}</span>
        {revokedCreator ? (
          <Badge tone="danger">{t('shareLinks.revoked')}</Badge>
        ) : (
          <Badge tone={isOn ? 'success' : 'plain'}>{t(isOn ? 'shareLinks.valid' : 'shareLinks.disabled')}</Badge>
        )}
        {link.hasPassword && (
          <Badge className="gap-0.5">
            <Lock className="size-2.5" />
            {t('shareLinks.withPassword')}
          </Badge>
        )}
        <span className="ml-auto text-sm text-tertiary tabular-nums max-md:ml-0 max-md:w-full">
          {t('shareLinks.sessions')} {viewCount}
          {maxViews ? ` / ${maxViews}` : ''}
          {expiry && ` · ${t('shareLinks.expires')} ${formatDayAndTime(expiry)}`}
        </span>
      </div>
      <p className="mt-0.5 mb-1.5 break-all text-tertiary">
        {address.slice(0, -shareToken.length)}
        <span className={clsx('font-medium', isOn && 'text-primary')}>{shareToken}</span>
      </p>
      {revokedCreator && (
        <WarningLine className="mb-1.5">{t('shareLinks.revokedHint', { name: revokedCreator })}</WarningLine>
      )}
      <div className="flex flex-wrap items-center gap-0.5">
        <Button
          size="sm"
          variant="outline"
          icon={isCopied ? <Check className="text-success" /> : <Copy className="max-md:hidden" />}
          onClick={copyAddress}
          className="mr-1.5 max-md:mr-0.5 max-md:h-8!"
        >
          {t('common.copy')}
        </Button>
        <IconButton label={t('common.open')} onClick={() => openInNewTab(address)}>
          <ExternalLink />
        </IconButton>
        {renderTextButton('edit', onEdit)}
        {renderTextButton('reset', () => onRun('reset'))}
        {renderTextButton('newLink', () => onRun('rotate'))}
        {renderTextButton(isOn ? 'disable' : 'enable', () => onRun('switch'))}
        <IconButton danger label={t('common.delete')} onClick={() => onRun('delete')} className="ml-auto text-danger">
          <Trash2 />
        </IconButton>
      </div>
    </li>
  )
}
