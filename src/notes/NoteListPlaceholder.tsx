/*
 * Fills the list when it has no rows and tells the user why. The first matching cause wins, in the
 * order loading, failure, hidden notes, empty trash, and finally a view without notes. A failure
 * offers a retry or signing out, and the last case offers a new note if the user may create one.
 */
import clsx from 'clsx'
import { FileText, Lock, Trash2, TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { broadcastLogout, getServerUrl, isAndroidInvalidServerUrl, isNativeMobileShell } from '@/api'
import { clearRememberedCredentials } from '@/auth/rememberLogin'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Skeleton } from '@/ui/Skeleton'

interface NoteListPlaceholderProps {
  loading: boolean
  hasFailed: boolean
  /** All notes of the view are in locked folders. */
  isHidden: boolean
  isInTrash: boolean
  /** The view is unfiltered: not only favorites, search results or the notes of one day. */
  isUnfiltered: boolean
  /** The list is filtered by two or more tags. */
  isTagCombination: boolean
  onRetry(): void
  /**
   * Without it, both the button and the general hint for an empty list are left out.
   */
  onCreate?(): void
}

export function NoteListPlaceholder({
  loading,
  hasFailed,
  isHidden,
  isInTrash,
  isUnfiltered,
  isTagCombination,
  onRetry,
  onCreate,
}: NoteListPlaceholderProps) {
  const { t } = useTranslation()
  // Tested before the failure, so a retry replaces the error with the cards while it is loading.
  if (loading) return <LoadingCards />
  if (hasFailed) return <LoadFailure onRetry={onRetry} />
  if (isHidden) {
    return (
      <EmptyState
        icon={<Lock />}
        title={t('noteList.onlyLockedFolders')}
        description={t('noteList.onlyLockedFoldersHint')}
      />
    )
  }
  if (isInTrash) {
    return (
      <EmptyState icon={<Trash2 />} title={t('noteList.trashEmptyTitle')} description={t('noteList.trashEmptyHint')} />
    )
  }
  // A combination of tags has its own title and hint. Otherwise the hint needs an unfiltered view
  // as well as `onCreate`, while the button needs only `onCreate` and so also appears among
  // favorites.
  return (
    <EmptyState
      icon={<FileText />}
      title={t(isTagCombination ? 'noteList.noNotesForTagCombo' : 'common.noNotes')}
      description={
        isTagCombination
          ? t('noteList.noNotesForTagComboHint')
          : onCreate && isUnfiltered
            ? t('common.noNotesHint')
            : undefined
      }
      action={
        onCreate && (
          <Button variant="outline" onClick={onCreate}>
            {t('common.newNote')}
          </Button>
        )
      }
    />
  )
}

/** Placeholder cards, delayed so that they don't flicker before fast responses. */
function LoadingCards() {
  // `backwards` applies the first frame of the animation during the delay. Without it, the cards
  // would be visible for 150 ms and then start to fade in. If the rows arrive after 100 ms, the
  // cards are never seen.
  return (
    <div aria-busy className="animate-fade-in [animation-delay:150ms] [animation-fill-mode:backwards]">
      {['w-1/2', 'w-2/3', 'w-2/5', 'w-3/5', 'w-1/2'].map((width, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the placeholders never change
        <div key={index} className="mb-1 flex h-[86px] flex-col gap-2 px-3 pt-3">
          <Skeleton className={clsx('h-3', width)} />
          <Skeleton className="h-2.5 w-full" />
          <Skeleton className="h-2.5 w-4/5" />
        </div>
      ))}
    </div>
  )
}

function LoadFailure({ onRetry }: { onRetry(): void }) {
  const { t } = useTranslation()
  const address = getServerUrl()
  const signOut = async () => {
    // Both steps are awaited because the reload would cut them off. The remembered credentials go
    // first, so that they are gone by the time the logout is announced. If either step rejects,
    // the page isn't reloaded.
    await clearRememberedCredentials()
    await broadcastLogout('android_server_unreachable')
    location.reload()
  }
  return (
    <EmptyState
      failed
      icon={<TriangleAlert />}
      title={t('noteList.loadErrorTitle')}
      description={
        <>
          {t('noteList.loadErrorDesc')}
          {isNativeMobileShell() && address && isAndroidInvalidServerUrl(address) && (
            <span className="mt-2 block">{t('noteList.androidLocalhostServerError')}</span>
          )}
        </>
      }
      action={
        <>
          <Button onClick={onRetry}>{t('noteList.retryLoad')}</Button>
          <Button variant="outline" onClick={signOut}>
            {t('noteList.reloginOrChangeServer')}
          </Button>
        </>
      }
    />
  )
}
