/*
 * Renders the sticky bar above a shared note, in both reading and editing mode. It holds no state
 * of its own: the note, comments and new-version flag come from `shared`, the session and save
 * state from `editing`, and clicks go back through callbacks or `editing` methods. An open session
 * swaps the edit button for the guest's name and the save state. Several parts exist in a wide and
 * a narrow form, and CSS classes alone decide which one is visible. `Action` is the button used
 * for most entries, and it shrinks to an icon on narrow screens.
 */
import clsx from 'clsx'
import { Check, CircleAlert, ListTree, MessageSquare, Pencil, RefreshCw, UserRound } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDay } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import { Badge } from '@/ui/Badge'
import { Button, type ButtonProps } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Spinner } from '@/ui/Spinner'
import type { GuestEditing, GuestSaveState } from './useGuestEditing'
import type { SharedNote } from './useSharedNote'
import './texts'
import '../texts'

interface HeaderProps {
  ownerName: string
  shared: SharedNote
  editing: GuestEditing
  viewerName: string
  /**
   * The page's own heading shows the title while it is in view, so the header repeats it only on
   * request.
   */
  isTitleShown: boolean
  canComment: boolean
  canEdit: boolean
  areCommentsOpen: boolean
  onToggleComments(): void
  /**
   * Leaving this out removes the outline button. `SharedNoteView` does so while there are no
   * headings to list.
   */
  onOpenOutline?(): void
  onRename(): void
}

/** The owner, the guest's permission and actions, and the save state while editing. */
export function SharedNoteHeader({
  ownerName,
  shared,
  editing,
  viewerName,
  isTitleShown,
  canComment,
  canEdit,
  areCommentsOpen,
  onToggleComments,
  onOpenOutline,
  onRename,
}: HeaderProps) {
  const { t } = useTranslation()
  // `hasNewVersion` drives two controls: a small button in the bar on wide screens, and a
  // full-width strip below it on narrow ones. Both call `refresh`.
  const { note, comments, hasNewVersion } = shared
  // `message` is shown in two cases: whenever no session is open, and during a session only if
  // `saveState` is 'failed'. Other messages that arrive while the guest types stay hidden.
  // `nickname` labels the rename button, which the note's author doesn't get.
  const { session, saveState, message, nickname, isAuthor } = editing
  // The date is left out if there is no note yet or its time gives no date.
  const updated = parseServerDate(note?.updatedAt)
  // The session alone decides the mode. `canEdit` only offers the start button, so it has no
  // effect once a session is open.
  const isEditing = session !== null
  // Falls back to the weakest permission while there is no note. The value also picks the text of
  // the badge, so each permission needs a text under `guestPage`.
  const permission = note?.permission ?? 'view'
  // Called twice with opposite breakpoint classes: below the title for narrow screens, and at the
  // end of the bar for wide ones. One of the two is visible at any width.
  const renderBadge = (className: string) => (
    <Badge className={clsx('h-[18px]! px-1.5! text-xs!', className)}>{t(`guestPage.${permission}`)}</Badge>
  )

  // `void` marks the promise as deliberately not awaited, since a click handler has no use for the
  // result.
  const refresh = () => void editing.refreshGuestContent()
  return (
    <div className="sticky top-0 z-20 border-line border-b bg-bg">
      <header className="flex h-[55px] items-center gap-1.5 pr-4 pl-6 max-md:gap-0 max-md:pr-1 max-md:pl-4">
        <div className="min-w-0 flex-1 leading-[17px]">
          {isTitleShown && <b className="block truncate font-semibold">{note?.title || t('guestPage.untitled')}</b>}
          <span className="flex min-w-0 items-center gap-1.5 text-sm text-tertiary">
            <span className="truncate">
              {t('guestPage.sharedBy', { name: ownerName })}
              {updated && (
                <span className="max-md:hidden">
                  {t('guestPage.updatedOn')}
                  {formatDay(updated)}
                </span>
              )}
            </span>
            {renderBadge('md:hidden')}
          </span>
        </div>
        {onOpenOutline && (
          <Action
            label={t('share.outline.open')}
            icon={<ListTree />}
            onClick={onOpenOutline}
            isIconOnly
            className="lg:hidden!"
          />
        )}
        {hasNewVersion && (
          <Button
            size="sm"
            variant="ghost"
            icon={<RefreshCw />}
            onClick={refresh}
            className="text-accent-strong! max-md:hidden!"
          >
            {t('guestPage.newVersion')}
          </Button>
        )}
        {canComment && (
          <Action
            label={t('guestPage.comments')}
            icon={<MessageSquare />}
            count={comments.length}
            aria-pressed={areCommentsOpen}
            onClick={onToggleComments}
          />
        )}
        {isEditing && (
          <>
            {isAuthor ? (
              <span title={t('guestPage.youAreAuthor')} className="truncate px-2 text-secondary text-sm max-md:hidden">
                {t('guestPage.authorOf', { name: viewerName || t('guestPage.author') })}
              </span>
            ) : (
              <Action label={nickname} title={t('guestPage.changeName')} icon={<UserRound />} onClick={onRename} />
            )}
            <SaveBadge state={saveState} />
          </>
        )}
        {!isEditing && canEdit && (
          <Action
            label={t('guestPage.startEditing')}
            icon={<Pencil />}
            variant="outline"
            busy={editing.isOpening}
            onClick={() => void editing.startGuestEditing()}
          />
        )}
        {renderBadge('ml-1.5 max-md:hidden')}
      </header>
      {(!isEditing || saveState === 'failed') && <ErrorLine text={message} className="mx-6 mb-2 max-md:mx-4" />}
      {hasNewVersion && (
        <button
          type="button"
          onClick={refresh}
          className="flex h-10 w-full items-center justify-center gap-1.5 bg-accent-muted font-medium text-accent-strong md:hidden"
        >
          <RefreshCw className="size-[15px]" />
          {t('guestPage.newVersion')}
        </button>
      )}
    </div>
  )
}

/**
 * Accepts everything that `Button` does, such as `busy`, `title` or `onClick`, and hands it on.
 * `label` is required because it also names the button when its text is hidden.
 */
interface ActionProps extends ButtonProps {
  label: string
  icon: ReactNode
  count?: number
  /** Always without a text label. */
  isIconOnly?: boolean
}

/**
 * Below the `md` breakpoint the label is hidden by CSS, so `aria-label` always carries it,
 * followed by the count: 3 comments are announced as the label and "3", while 0 adds nothing and
 * hides the number. `rest` is spread after `aria-label`, so a caller could replace it. `className`
 * comes after `rest` and is merged, so that the caller's classes are added to the base ones.
 */
function Action({ label, count = 0, isIconOnly = false, variant = 'ghost', className, ...rest }: ActionProps) {
  return (
    <Button
      size="sm"
      variant={variant}
      aria-label={count > 0 ? `${label} ${count}` : label}
      {...rest}
      className={clsx(
        'relative max-w-48 max-md:size-10! max-md:border-0! max-md:bg-transparent! max-md:p-0! max-md:[&_svg]:size-5!',
        className,
      )}
    >
      {!isIconOnly && <span className="truncate leading-5 max-md:hidden">{label}</span>}
      {count > 0 && (
        <span className="tabular-nums max-md:absolute max-md:top-[5px] max-md:right-[3px] max-md:min-w-3.5 max-md:rounded-full max-md:bg-accent-strong max-md:px-[3px] max-md:text-[9px] max-md:text-inverse max-md:leading-3.5">
          {count}
        </span>
      )}
    </Button>
  )
}

/**
 * Uses the status role so that screen readers announce a change of state without moving the focus.
 */
function SaveBadge({ state }: { state: GuestSaveState }) {
  const { t } = useTranslation()
  // The lookup needs an entry for every `GuestSaveState`. 'idle' shares the green check with
  // 'saved', but each state has its own text.
  const Icon = { saving: Spinner, saved: Check, idle: Check, failed: CircleAlert }[state]
  return (
    <span
      role="status"
      className={clsx('flex items-center gap-1 px-1 text-sm', state === 'failed' ? 'text-danger' : 'text-tertiary')}
    >
      <Icon aria-hidden className={clsx('size-[15px]', (state === 'saved' || state === 'idle') && 'text-success')} />
      {t(`guestPage.${state}`)}
    </span>
  )
}
