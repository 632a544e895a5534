/*
 * Renders the moderation list from the `settings` object passed in, and hands each click back to
 * it. Nothing is stored here: a comment's flags look different only once `settings` brings other
 * values. Each row has two toggles, whose labels and values follow from the present flags, and a
 * button for deleting.
 */
import clsx from 'clsx'
import { RefreshCw, Trash2 } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatDayAndTime } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { isFlagSet } from './records'
import type { ScopeSettings } from './useScopeSettings'
import './texts'

/** Guests' comments on the published notebook, to resolve, hide or delete. */
export function CommentModeration({ settings }: { settings: ScopeSettings }) {
  const { t } = useTranslation()
  // The handlers below discard the promises of these functions with `void`, so a click neither
  // waits for the result nor handles it here.
  const { comments, refreshComments, moderateComment, deleteComment } = settings
  return (
    <section className="px-6 py-5 max-md:px-[18px]">
      <h3 className="flex items-center justify-between font-semibold">
        {t('sharingScope.moderation')}
        <IconButton label={t('sharingScope.refresh')} onClick={() => void refreshComments()}>
          <RefreshCw />
        </IconButton>
      </h3>
      {comments.length === 0 && <p className="py-4 text-center text-tertiary">{t('sharingScope.noComments')}</p>}
      <ul className="divide-y divide-line">
        {comments.map(({ id, nickname, noteTitle, content, createdAt, ...flags }) => {
          // `flags` holds the fields not picked out above. They pass through `isFlagSet` first
          // because the buttons send the opposite value: a hidden comment sends `isHidden: false`
          // and its button offers to show it.
          const isHidden = isFlagSet(flags.isHidden)
          // Independent of hiding: each button sends just its own flag, so the other one isn't
          // part of the change.
          const isResolved = isFlagSet(flags.isResolved)
          // Hidden comments stay in the list, since they could not be shown again otherwise. Only
          // their text is dimmed, not the buttons.
          return (
            <li key={id} className="py-2.5">
              <div className={clsx(isHidden && 'opacity-55')}>
                <p className="flex flex-wrap justify-between gap-x-3">
                  <span className="min-w-0 break-words font-medium">
                    {nickname} · {noteTitle}
                  </span>
                  <time className="text-sm text-tertiary">{formatDayAndTime(createdAt)}</time>
                </p>
                <p className="whitespace-pre-wrap break-words text-secondary">{content}</p>
              </div>
              <div className="-ml-2 flex items-center">
                <Button size="sm" variant="ghost" onClick={() => void moderateComment(id, { isResolved: !isResolved })}>
                  {t(isResolved ? 'sharingScope.unresolve' : 'sharingScope.resolve')}
                </Button>
                <Button size="sm" variant="ghost" onClick={() => void moderateComment(id, { isHidden: !isHidden })}>
                  {t(isHidden ? 'sharingScope.show' : 'sharingScope.hide')}
                </Button>
                <IconButton
                  danger
                  label={t('common.delete')}
                  onClick={() => void deleteComment(id)}
                  className="ml-auto"
                >
                  <Trash2 />
                </IconButton>
              </div>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
