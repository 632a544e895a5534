/*
 * Lists saved accounts and lets the user switch to one or remove it. `useSavedAccounts` loads the
 * list and loads it again whenever the account history event arrives. A click on a row runs
 * `switchAccount`, whose result decides between a callback, a page reload, an error message and
 * doing nothing. While a switch is running, `switchingTo` holds the account's id and disables the
 * buttons of the visible rows.
 */
import clsx from 'clsx'
import { ArrowRight, X } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { User } from '@/api/records'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { listAccountHistory, removeAccountHistoryRecord, type SavedAccount } from './accountHistory'
import { findCurrentAccountId, switchToAccount } from './accountSwitch'
import { isAccountHistoryAvailable } from './hasAccountHistory'
import './texts'

interface AccountHistoryListProps {
  /** With a title, only the two newest accounts are shown until the list is unfolded. */
  title?: string
  /**
   * Called before the switch is attempted, so also when it then fails.
   */
  onBeforeSwitch?(): void
  /** By default, the page reloads with the new account. */
  onSwitched?(token: string, user: User): void
  /** The account has to sign in again. By default, the page reloads and asks for the password. */
  onRequiresReauth?(account: SavedAccount, message?: string): void
}

/**
 * Two accounts are shown without a fold button; with three, the third is hidden until the user
 * unfolds the list.
 */
const maxCollapsed = 2

export function AccountHistoryList({ title, onBeforeSwitch, onSwitched, onRequiresReauth }: AccountHistoryListProps) {
  const { t } = useTranslation()
  const { accounts, reload } = useSavedAccounts()
  const [isOpen, setOpen] = useState(false)
  const [switchingTo, setSwitchingTo] = useState<string | null>(null)
  const canFold = title !== undefined && accounts.length > maxCollapsed
  // Resets the state during rendering: if removals leave two accounts, a list that grows again
  // later starts folded.
  if (!canFold && isOpen) setOpen(false)
  // Has to stay below the hooks, which must run in every render. Without accounts no heading is
  // left over either.
  if (accounts.length === 0) return null

  // Searches the whole list, since the current account may be among the folded ones.
  const currentAccountId = findCurrentAccountId(accounts)
  const visibleAccounts = canFold && !isOpen ? accounts.slice(0, maxCollapsed) : accounts

  const switchAccount = async (account: SavedAccount) => {
    setSwitchingTo(account.id)
    onBeforeSwitch?.()
    const result = await switchToAccount(account)
    setSwitchingTo(null)
    // The result 'stayed' ends without a message. Statuses that aren't named here show their own
    // message or, if it is empty, a general connection error.
    if (result.status === 'switched') {
      if (onSwitched) onSwitched(result.token, result.user)
      else location.reload()
    } else if (result.status === 'requires_reauth') {
      if (!onRequiresReauth) {
        location.reload()
        return
      }
      // The callback comes first, then the list is read again, so that the badge asking for a new
      // sign-in can reflect the outcome.
      onRequiresReauth(account, result.message)
      void reload()
    } else if (result.status === 'storage_error') toast.error(t('auth.loginHistory.storageFailed'))
    else if (result.status !== 'stayed') toast.error(result.message || t('auth.loginHistory.connectFailed'))
  }

  // Doesn't touch the shown list itself: the row goes away when the history event makes
  // `useSavedAccounts` load again. A cancelled question changes nothing.
  const remove = async ({ id, username }: SavedAccount) => {
    const question = { title: t('auth.loginHistory.removeConfirm', { username }), danger: true }
    if (!(await showConfirmDialog(question))) return
    if (!(await removeAccountHistoryRecord(id)).ok) toast.error(t('auth.loginHistory.removeFailed'))
  }
  return (
    <section data-account-login-history aria-label={title ?? t('auth.loginHistory.title')}>
      {title && (
        <header className="mb-1.5 flex h-6 items-center gap-1.5 text-sm">
          <h2 className="font-medium text-secondary">{title}</h2>
          <span className="text-tertiary">{accounts.length}</span>
          {canFold && (
            <button
              type="button"
              aria-expanded={isOpen}
              onClick={() => setOpen(!isOpen)}
              className="ml-auto text-accent-strong hover:underline"
            >
              {t(isOpen ? 'auth.loginHistory.collapse' : 'auth.loginHistory.showAll')}
            </button>
          )}
        </header>
      )}
      <ul className={clsx('flex flex-col gap-0.5', title && 'max-h-60 overflow-y-auto')}>
        {visibleAccounts.map((account) => (
          <li key={account.id} className="group relative flex items-center">
            <AccountButton
              account={account}
              isCurrent={account.id === currentAccountId}
              isSwitching={account.id === switchingTo}
              disabled={switchingTo !== null}
              onClick={() => void switchAccount(account)}
            />
            {account.id !== currentAccountId && (
              <IconButton
                label={t('auth.loginHistory.remove')}
                disabled={switchingTo !== null}
                onClick={() => void remove(account)}
                className="shrink-0"
              >
                <X />
              </IconButton>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}

interface AccountButtonProps {
  account: SavedAccount
  isCurrent: boolean
  isSwitching: boolean
  /**
   * True while a switch to any account is running, not just to this one.
   */
  disabled: boolean
  onClick(): void
}

/**
 * The current account can't be clicked and has no arrow. During a switch, the spinner takes the
 * arrow's place in the chosen row, while the other rows keep theirs.
 */
function AccountButton({ account, isCurrent, isSwitching, disabled, onClick }: AccountButtonProps) {
  const { t } = useTranslation()
  return (
    <button
      type="button"
      disabled={isCurrent || disabled}
      aria-busy={isSwitching || undefined}
      onClick={onClick}
      className="flex min-h-11 min-w-0 flex-1 items-center gap-2.5 rounded-button px-2 py-1.5 text-left enabled:hover:bg-hover"
    >
      <Picture account={account} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5">
          <span className="truncate font-medium text-primary">{account.displayName || account.username}</span>
          {isCurrent && <Badge tone="accent">{t('common.current')}</Badge>}
          {account.requiresReauth && <Badge tone="warning">{t('auth.loginHistory.reauth')}</Badge>}
        </span>
        <span className="block truncate text-sm text-tertiary">
          @{account.username} · {accountServerLabel(account.serverUrl)}
        </span>
      </span>
      {isSwitching ? <Spinner className="size-4" /> : !isCurrent && <ArrowRight className="size-4 text-tertiary" />}
    </button>
  )
}

/** Falls back to an initial: pictures from other servers may fail to load. */
function Picture({ account }: { account: SavedAccount }) {
  // Stays set while the row is mounted, so a failed picture isn't requested over and over.
  const [isBroken, setBroken] = useState(false)
  const shape = 'size-8 shrink-0 rounded-full'
  if (account.avatarUrl && !isBroken) {
    return (
      <img src={account.avatarUrl} alt="" onError={() => setBroken(true)} className={clsx(shape, 'object-cover')} />
    )
  }
  return (
    <span aria-hidden className={clsx(shape, 'grid place-items-center bg-active font-medium text-accent-strong')}>
      {accountInitial(account)}
    </span>
  )
}

function accountInitial({ displayName, username }: Pick<SavedAccount, 'displayName' | 'username'>): string {
  // Destructuring takes the first whole character, so an emoji made of two code units isn't cut in
  // half. A display name ' anna ' gives 'A'; if it is blank, the username is used, and if both are
  // blank, nothing is left to take and '?' stands in.
  const [first = '?'] = (displayName.trim() || username.trim()).toUpperCase()
  return first
}

function accountServerLabel(serverUrl: string): string {
  // Text that can't be parsed is shown as it is, because `new URL` would throw. Otherwise the
  // protocol is dropped: port 8443 on host `nas` gives `nas:8443`, and with the path `/notes` it
  // gives `nas:8443/notes`.
  if (!URL.canParse(serverUrl)) return serverUrl
  const { host, pathname } = new URL(serverUrl)
  return pathname === '/' ? host : host + pathname
}

function useSavedAccounts() {
  const [accounts, setAccounts] = useState<readonly SavedAccount[]>([])
  // Created once, so that `reload` keeps its identity and the effect below doesn't subscribe again
  // on each render.
  const [startRequest] = useState(trackLatestRequest)
  const reload = useCallback(async () => {
    if (!isAccountHistoryAvailable()) return
    // Has to be taken before the wait. If two loads overlap, the older one finds that it isn't the
    // latest and its result is dropped, even if it arrives last.
    const isLatest = startRequest()
    const loaded = await listAccountHistory()
    if (isLatest()) setAccounts(loaded)
  }, [startRequest])

  // Returns what `on` gives back as the cleanup, which ends the subscription on unmount.
  useEffect(() => {
    void reload()
    return on('sorna:account-history-changed', () => void reload())
  }, [reload])

  return { accounts, reload }
}
