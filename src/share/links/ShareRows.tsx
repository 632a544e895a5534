/*
 * Draws one managed share, as a table row on wide areas and as a card on narrow ones. Both get the
 * same `ShareRowProps` and are put together from the same parts for title, location, status,
 * sessions and actions, so a change to a part affects both layouts. Nothing is fetched or changed
 * here: clicks go to the callbacks in the props. A share without a token belongs to a locked
 * folder, which replaces its title and reduces its actions.
 */
import clsx from 'clsx'
import {
  Copy,
  ExternalLink,
  FileText,
  KeyRound,
  Lock,
  type LucideIcon,
  Pause,
  Pencil,
  Play,
  RotateCcw,
  Trash2,
} from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { ListedShareStatus, ManagedNoteShare } from '@/api/routes/sharing'
import { type TextIn, t } from '@/i18n'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import type { ShareAction } from './changeLink'
import {
  formatShareLinkExpiry,
  listedShareStatus,
  shareLinkPermissionLabel,
  shareStatusBadge,
  shortenShareToken,
} from './records'
import '../texts'
import './texts'

/**
 * The share and what its buttons do. The callbacks are already bound to this share, so only
 * `onAction` needs an argument, the kind of change.
 */
export interface ShareRowProps {
  share: ManagedNoteShare
  onCopy(): void
  onOpen(): void
  onOpenNote(): void
  onEdit(): void
  onAction(action: ShareAction): void
}

/** The note is in a locked folder, so the server sends neither its title nor the link. */
const isNoteHidden = ({ shareToken }: ManagedNoteShare) => !shareToken

/** Why an active link doesn't open, and what helps. */
function hintOf({ revokedCreator: name, isBehindPassword }: ManagedNoteShare): string {
  // A revoked creator comes first: if the folder has a password too, only the text about the
  // creator is shown. An empty string means that there is nothing to explain.
  if (name) return t('shareLinks.revokedHint', { name })
  return isBehindPassword ? t('share.behindPassword') : ''
}

/**
 * Colours of the dot alone. An active link has a coloured dot but ordinary text, because `Status`
 * colours the text only for the tones 'warning' and 'danger'. The record type demands an entry for
 * each status.
 */
const statusDotClasses: Record<ListedShareStatus, string> = {
  active: 'bg-success',
  disabled: 'border border-field',
  expired: 'bg-warning',
  exhausted: 'bg-danger',
  revoked: 'bg-danger',
}

/** A table row. Its actions appear on hover and focus, and always on touch screens. */
export function ShareManagementTableRow(props: ShareRowProps) {
  const { share } = props
  // Shadows the imported `t`. The hook re-renders the component when the language changes; helpers
  // outside of components, such as `hintOf`, have to use the imported one.
  const { t } = useTranslation()
  // Only the first problem that applies is named, from the note itself to its surroundings:
  // missing, in the trash, creator revoked, folder password. A trashed note in a folder with a
  // password is thus shown as "in trash".
  const noteProblem = share.noteMissing
    ? t('shareManagement.missing')
    : share.noteIsTrashed
      ? t('shareManagement.inTrash')
      : share.revokedCreator
        ? t('shareManagement.creatorRevoked')
        : share.isBehindPassword
          ? t('shareManagement.folderPassword')
          : ''
  // Becomes the tooltip of the problem. With a hint the problem is shown in the warning colour;
  // without one it stays grey and gets no `title` attribute.
  const hint = hintOf(share)
  // The cells follow the order of `columns` on the page. Security and access are hidden at the
  // same container width as their headers; if the two widths differed, the cells would shift under
  // the wrong headings.
  return (
    <tr className="ui-host h-[52px] border-line border-b hover:bg-hover [&>td]:py-1.5 [&>td]:pr-4">
      <td className="max-w-0 pl-6">
        <Title {...props} />
        <ShareLocation share={share} />
      </td>
      <td>
        <Status share={share} />
        {noteProblem && (
          <span
            title={hint || undefined}
            className={clsx('block pl-3.5 text-xs', hint ? 'text-warning' : 'text-tertiary')}
          >
            {noteProblem}
          </span>
        )}
      </td>
      <td className="whitespace-nowrap text-secondary">{shareLinkPermissionLabel(share.permission)}</td>
      <td className="@max-[1080px]:hidden whitespace-nowrap text-secondary">
        {share.hasPassword ? (
          <span className="flex items-center gap-1.5">
            <Lock className="size-3 text-tertiary" />
            {t('shareManagement.passwordSet')}
          </span>
        ) : (
          <span className="text-tertiary">{t('shareManagement.noPassword')}</span>
        )}
      </td>
      <td className="@max-[1080px]:hidden">
        <Sessions share={share} />
      </td>
      <td className="whitespace-nowrap text-secondary tabular-nums">{formatShareLinkExpiry(share.expiresAt)}</td>
      <td className="w-[236px] min-w-[236px]">
        <Actions {...props} />
      </td>
    </tr>
  )
}

function Status({ share }: { share: ManagedNoteShare }) {
  // Uses the listed status, in which a revoked creator outranks the link's own state. An otherwise
  // active link is then shown as revoked.
  const status = listedShareStatus(share)
  const { label, tone } = shareStatusBadge(status)
  return (
    <span
      className={clsx(
        'flex items-center gap-2 whitespace-nowrap',
        tone === 'warning' ? 'text-warning' : tone === 'danger' ? 'text-danger' : 'text-secondary',
      )}
    >
      <i aria-hidden className={clsx('size-1.5 rounded-full', statusDotClasses[status])} />
      {label}
    </span>
  )
}

/**
 * Second line of the title: the shortened token, with the full one as a tooltip, then workspace
 * and notebook. Without a token that part is left out, without a workspace name the text for the
 * personal space is used, and without a notebook the slash disappears too.
 */
function ShareLocation({ share }: { share: ManagedNoteShare }) {
  const { t } = useTranslation()
  const { shareToken, workspaceName, notebookName } = share
  return (
    <span className="flex min-w-0 gap-2.5 text-tertiary text-xs">
      {shareToken && (
        <span title={shareToken} className="whitespace-nowrap font-mono">
          {shortenShareToken(shareToken)}
        </span>
      )}
      <span className="truncate">
        {workspaceName || t('shareManagement.personalSpace')}
        {notebookName && ` / ${notebookName}`}
      </span>
    </span>
  )
}

function Title({ share, onOpenNote, className }: Pick<ShareRowProps, 'share' | 'onOpenNote'> & { className?: string }) {
  const { t } = useTranslation()
  // An empty title is treated like a missing note. This affects only the colour; the title remains
  // a button, and its callback decides what a click does.
  const isNoteDeleted = share.noteMissing || !share.noteTitle
  // Has to come before the normal title. A hidden share has no title either, so it would otherwise
  // be presented as a deleted note.
  if (isNoteHidden(share)) {
    return (
      <span title={t('shareManagement.behindPasswordHint')} className={clsx('flex items-center gap-1.5', className)}>
        <Lock className="size-3 shrink-0 text-tertiary" />
        <span className="truncate font-semibold text-secondary">{t('shareManagement.behindPassword')}</span>
      </span>
    )
  }
  // The explicit type keeps the button from submitting, should it ever be placed inside a form.
  return (
    <button
      type="button"
      onClick={onOpenNote}
      className={clsx(
        'block max-w-full truncate text-left font-semibold hover:underline',
        isNoteDeleted && 'text-tertiary',
        className,
      )}
    >
      {share.noteTitle ? <IconText text={share.noteTitle} /> : t('shareManagement.noteDeleted')}
    </button>
  )
}

/**
 * Sessions used and allowed, such as "3 / 5". A missing count is shown as 0 and a missing limit as
 * the text for unlimited.
 */
function Sessions({ share }: { share: ManagedNoteShare }) {
  const { t } = useTranslation()
  return (
    <span className="whitespace-nowrap text-tertiary tabular-nums">
      <b className="font-medium text-primary">{share.viewCount ?? 0}</b> /{' '}
      {share.maxViews ?? t('shareManagement.unlimited')}
    </span>
  )
}

/**
 * The narrow layout. It spells out in a grid what the table spreads over columns, and gives the
 * actions larger buttons.
 */
export function ShareManagementCard(props: ShareRowProps) {
  const { share } = props
  const { t } = useTranslation()
  // Pairs of translation key and content. The key also serves as the React key, so it must not
  // occur twice.
  const values: [TextIn<'shareManagement'>, ReactNode][] = [
    ['permission', shareLinkPermissionLabel(share.permission)],
    ['password', t(share.hasPassword ? 'shareManagement.isSet' : 'shareManagement.isNotSet')],
    ['sessions', <Sessions key="sessions" share={share} />],
    ['expiry', formatShareLinkExpiry(share.expiresAt)],
  ]
  // Same precedence as in the table row, but with the full explanation as the text, since the card
  // has no tooltip for it.
  const noteProblem = share.noteMissing
    ? t('shareManagement.missingHint')
    : share.noteIsTrashed
      ? t('shareManagement.trashHint')
      : hintOf(share)
  return (
    <li className="border-line border-b px-4 pt-3.5 pb-1">
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <Title {...props} className="text-lg" />
          <ShareLocation share={share} />
        </div>
        <Status share={share} />
      </div>
      <dl className="mt-2 grid grid-cols-2 gap-x-3 gap-y-1.5">
        {values.map(([label, value]) => (
          <div key={label}>
            <dt className="text-tertiary text-xs">{t(`shareManagement.${label}`)}</dt>
            <dd className="text-secondary">{value}</dd>
          </div>
        ))}
      </dl>
      {noteProblem && <p className="mt-2 text-sm text-tertiary">{noteProblem}</p>}
      <Actions {...props} size="lg" className="-mx-2.5 mt-1 justify-between" />
    </li>
  )
}

/**
 * The row of buttons for one share. `size` and `className` are set only by the card; the table row
 * uses the defaults.
 */
function Actions({
  share,
  size,
  className,
  onCopy,
  onOpen,
  onOpenNote,
  onEdit,
  onAction,
}: ShareRowProps & { size?: 'lg'; className?: string }) {
  const { t } = useTranslation()
  // `isActive` is a 0 or 1 in requests, so it is turned into a real boolean before choosing the
  // label and icon.
  const isOn = !!share.isActive
  type Action = [TextIn<'shareManagement'>, LucideIcon, () => void]
  // In display order. The first entry of each tuple is more than a text: the filter below and the
  // danger colour compare against 'switchOff' and 'remove', so renaming a key means changing those
  // places too. Both switch labels send the same 'switch' action, and `changeLink` derives the
  // direction from the share.
  const all: Action[] = [
    ['copy', Copy, onCopy],
    ['open', ExternalLink, onOpen],
    ['openNote', FileText, onOpenNote],
    ['edit', Pencil, onEdit],
    [isOn ? 'switchOff' : 'switchOn', isOn ? Pause : Play, () => onAction('switch')],
    ['reset', RotateCcw, () => onAction('reset')],
    ['rotate', KeyRound, () => onAction('rotate')],
    ['remove', Trash2, () => onAction('delete')],
  ]
  // While the folder is locked, the link can only be switched off or deleted.
  const actions = isNoteHidden(share) ? all.filter(([label]) => ['switchOff', 'remove'].includes(label)) : all
  // For a locked folder, an active link leaves two buttons here. One that is already off has the
  // label 'switchOn', which the filter drops, so only deleting remains.
  return (
    <div className={clsx('flex gap-px', className)}>
      {actions.map(([label, Icon, run], index) => (
        <ShareRowActionButton
          key={label}
          label={t(`shareManagement.${label}`)}
          size={size}
          danger={label === 'remove'}
          onClick={run}
          className={clsx(index > 0 && 'ui-tools')}
        >
          <Icon />
        </ShareRowActionButton>
      ))}
    </div>
  )
}

function ShareRowActionButton({ danger, className, ...rest }: ComponentProps<typeof IconButton>) {
  // `danger` is passed on and also adds a text colour. `className` is appended, so a caller adds
  // classes instead of replacing that colour.
  return <IconButton {...rest} danger={danger} className={clsx(danger && 'text-danger', className)} />
}
