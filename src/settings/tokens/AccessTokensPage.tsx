/*
 * Lists the user's access tokens and runs the dialogs that create, change, reveal and revoke them.
 * `useAccessTokens` owns the loaded list, and the page reloads it after each change instead of
 * patching it locally. Three pieces of state decide which dialog is open: the create flag, the
 * token being edited and the token just created. A successful create closes its form and passes
 * the server's answer to the reveal dialog. Editing sends the settings it started from along with
 * the new ones, so that a conflict can be shown in the open form.
 */
import { KeyRound, Plus } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { PersonalAccessToken, TokenNotebookOption } from '@/api/routes/accounts'
import {
  type CreatedToken,
  changeTokenNotebooks,
  createAccessToken,
  getTokenNotebookOptions,
} from '@/api/routes/tokens'
import { messageOf } from '@/lib/errors'
import { useLoad } from '@/lib/useLoad'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { showTheirsOnConflict } from '@/shell/mergeableForm'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { WarningLine } from '@/ui/Field'
import { WaitingLine } from '@/ui/Spinner'
import { LoadFailed } from '../security/LoadFailed'
import { AccessTokenDialog } from './AccessTokenDialog'
import { AccessTokenRow } from './AccessTokenRow'
import { type AccessTokenForm, createTokenForm } from './accessTokens'
import { TokenRevealDialog } from './TokenRevealDialog'
import { TokenUsageOverview } from './TokenUsageOverview'
import './texts'

export function AccessTokensPage() {
  const { t } = useTranslation()
  const { tokens, availableScopes, isLoading, hasFailed, load } = useAccessTokens()
  // Shared by the create and edit dialogs. It is loaded anew whenever one of them opens, and until
  // the answer arrives the dialog shows the options from the last time, or none at first.
  const [notebooks, setNotebooks] = useState<readonly TokenNotebookOption[]>([])
  const [isCreateOpen, setCreateOpen] = useState(false)
  const [editedToken, setEditedToken] = useState<PersonalAccessToken | null>(null)
  const [created, setCreated] = useState<CreatedToken | null>(null)

  // Catches its own failure, which is why the callers can start it with `void`. After a failed
  // load the dialog stays open with the options it had.
  const loadNotebooks = async () => {
    try {
      setNotebooks(await getTokenNotebookOptions())
    } catch (error) {
      toast.error(messageOf(error, t('accessTokens.notebooksFailed')))
    }
  }

  const openCreate = () => {
    setCreateOpen(true)
    void loadNotebooks()
  }

  const openEdit = (token: PersonalAccessToken) => {
    setEditedToken(token)
    void loadNotebooks()
  }

  const create = async (form: AccessTokenForm) => {
    // A rejection leaves this function here, before any state changes, so the form stays open with
    // its input and the dialog that called `onSubmit` receives the error.
    const answer = await createAccessToken(form)
    setCreateOpen(false)
    // The answer holds the token text for the reveal dialog. It stays in this state until that
    // dialog closes, and showing it doesn't wait for the list to reload.
    setCreated(answer)
    void load()
  }

  const edit = async (
    token: PersonalAccessToken,
    { resourceMode, notebookResources }: AccessTokenForm,
    replaceForm: (savedForm: AccessTokenForm) => void,
  ) => {
    // The settings as they were when the form was filled, not the ones just entered. They go with
    // the request as the state that the change is based on.
    const base = { resourceMode: token.resourceMode, notebookResources: token.notebookResources ?? [] }
    const showSavedSettings = async () => {
      // `load` gives null when it fails, and the token may be gone from the list. In both cases
      // the form is left as it is.
      const savedToken = (await load())?.find(({ id }) => id === token.id)
      if (!savedToken) return
      // Replacing the edited token matters as much as refilling the form: the next submit takes
      // its `base` from here, and with the old token it would start from outdated settings again.
      setEditedToken(savedToken)
      replaceForm(toForm(savedToken))
    }
    const save = changeTokenNotebooks(token.id, { resourceMode, notebookResources }, base)
    // The reload runs after success and failure alike. If the save rejects, the lines below are
    // skipped, so the dialog stays open and no success is reported.
    const stored = await showTheirsOnConflict(save, showSavedSettings).finally(() => void load())
    // The server may store fewer notebooks than were asked for. With A and B requested and only A
    // stored, B is missing from the set and the warning appears instead of the success message. In
    // unrestricted mode the list isn't compared.
    const grantedIds = new Set(stored.notebookResources.map(({ notebookId }) => notebookId))
    const isFullyGranted =
      resourceMode === 'unrestricted' || notebookResources.every((entry) => grantedIds.has(entry.notebookId))
    if (isFullyGranted) toast.success(t('accessTokens.updated'))
    else toast.warning(t('accessTokens.someTaken'))
    setEditedToken(null)
  }

  const revoke = async ({ id, name }: PersonalAccessToken) => {
    const isConfirmed = await showConfirmDialog({
      title: t('accessTokens.revokeTitle'),
      description: t('accessTokens.revokeText', { name }),
      confirmText: t('accessTokens.revoke'),
      danger: true,
    })
    if (!isConfirmed) return
    try {
      await api.tokens.revoke(id)
      toast.success(t('accessTokens.revokeDone'))
      // Reloading brings the row back with its new state. It is reached only after the revoke
      // succeeded; a failure leaves the list untouched.
      void load()
    } catch (error) {
      toast.error(messageOf(error, t('accessTokens.revokeFailed')))
    }
  }
  // A reload keeps the existing rows visible and marks them busy; the waiting line is for loading
  // with no tokens at hand. After a failure the retry view takes the place of the rows, even if
  // older tokens are still in state.
  return (
    <>
      <header className="flex items-start gap-4 max-sm:flex-col">
        <div className="flex-1">
          <h3 className="font-semibold text-md">{t('accessTokens.title')}</h3>
          <p className="mt-0.5 text-sm text-tertiary">{t('accessTokens.subtitle')}</p>
        </div>
        <Button icon={<Plus />} disabled={availableScopes.length === 0} onClick={openCreate}>
          {t('accessTokens.create')}
        </Button>
      </header>
      <WarningLine className="mt-4">{t('accessTokens.enforced')}</WarningLine>
      {tokens.length > 0 && <TokenUsageOverview />}
      {isLoading && tokens.length === 0 ? (
        <WaitingLine className="py-10">{t('accessTokens.loading')}</WaitingLine>
      ) : hasFailed ? (
        <LoadFailed onRetry={load} />
      ) : tokens.length === 0 ? (
        <EmptyState
          icon={<KeyRound />}
          title={t('accessTokens.empty')}
          description={t('accessTokens.emptyHint')}
          className="mt-4 rounded-card border border-line border-dashed"
        />
      ) : (
        <ul aria-busy={isLoading} className="mt-2 divide-y divide-line">
          {tokens.map((token) => (
            <AccessTokenRow
              key={token.id}
              token={token}
              onEdit={() => openEdit(token)}
              onRevoke={() => void revoke(token)}
            />
          ))}
        </ul>
      )}

      {isCreateOpen && (
        <AccessTokenDialog
          title={t('accessTokens.createTitle')}
          initial={createTokenForm(availableScopes)}
          availableScopes={availableScopes}
          notebooks={notebooks}
          onClose={() => setCreateOpen(false)}
          onSubmit={create}
        />
      )}
      {editedToken && (
        <AccessTokenDialog
          resourceOnly
          title={t('accessTokens.editTitle', { name: editedToken.name })}
          initial={toForm(editedToken)}
          availableScopes={availableScopes}
          notebooks={notebooks}
          onClose={() => setEditedToken(null)}
          onSubmit={(form, replaceForm) => edit(editedToken, form, replaceForm)}
        />
      )}
      {created && <TokenRevealDialog created={created} onClose={() => setCreated(null)} />}
    </>
  )
}

/**
 * Fills the edit form from a stored token. `expiresInDays` has no counterpart to restore and is
 * null; `edit` reads just the mode and the notebooks, so neither it nor the other copied fields
 * are sent.
 */
function toForm({ notebookResources = [], ...token }: PersonalAccessToken): AccessTokenForm {
  return { ...token, notebookResources, expiresInDays: null }
}

function useAccessTokens() {
  const { t } = useTranslation()
  // Empty scopes at the start also keep the create button disabled until a load has delivered
  // some.
  const [{ tokens, availableScopes }, setLoaded] = useState<Awaited<ReturnType<typeof api.tokens.list>>>({
    tokens: [],
    availableScopes: [],
  })
  // Starts as true so that the first render shows the waiting line and not the empty state.
  const [isLoading, setLoading] = useState(true)
  const [hasFailed, setFailed] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language is no reason to load again
  const load = useLoad(async (isLatest) => {
    setLoading(true)
    try {
      const { tokens = [], availableScopes = [] } = await api.tokens.list()
      // An outdated answer must not overwrite a newer one, and it leaves the loading flag to the
      // newer run. The tokens are still returned, because `showSavedSettings` needs them even if
      // another load has started since.
      if (!isLatest()) return tokens
      setLoaded({ tokens, availableScopes })
      setFailed(false)
      setLoading(false)
      return tokens
    } catch (error) {
      if (!isLatest()) return null
      setFailed(true)
      toast.error(messageOf(error, t('accessTokens.loadFailed')))
      setLoading(false)
      return null
    }
  }, [])

  return { tokens, availableScopes, isLoading, hasFailed, load }
}
