/*
 * Renders one access token as a list item with its name, badges, scope chips, dates and buttons,
 * plus the notebook grants of a restricted token. The state from `getTokenState` steers the row:
 * anything but active is dimmed, and a revoked token loses both buttons while an expired one keeps
 * them. The row changes nothing itself, since the buttons just call the parent's callbacks.
 */
import clsx from 'clsx'
import { Folder, KeyRound } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { PersonalAccessToken } from '@/api/routes/accounts'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { formatTokenExpiry, getTokenState, tokenScopeLabel } from './accessTokens'
import './texts'

interface AccessTokenRowProps {
  token: PersonalAccessToken
  onEdit(): void
  onRevoke(): void
}

const chipClasses = 'inline-flex items-center gap-1 rounded-button bg-surface px-1.5 py-0.5 text-secondary text-xs'

export function AccessTokenRow({ token, onEdit, onRevoke }: AccessTokenRowProps) {
  const { t } = useTranslation()
  // The default stands in for a missing notebook list, so that reading its `length` can't fail. A
  // restricted token without a list therefore shows the `emptyList` text in the danger colour,
  // just like one with an empty list.
  const { name, scopes, resourceMode, notebookResources = [], createdAt, expiresAt, lastUsedAt, lastUsedIp } = token
  // Worked out from the clock at each render. No timer runs here, so a token that expires while
  // the page is open changes its badge at the next render.
  const state = getTokenState(token)
  // A missing value becomes the `accessTokens.never` text, which suits `expiresAt`. For
  // `lastUsedAt` the row tests the value first and writes a dash, so an unused token doesn't get
  // that text.
  const time = (value: string | null | undefined) => formatTokenExpiry(value)
  return (
    <li className={clsx('flex gap-4 py-3.5 max-sm:flex-col', state !== 'active' && 'opacity-70')}>
      <div className="min-w-0 flex-1 space-y-1.5">
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <KeyRound className="size-3.5 text-tertiary" />
          <span className="min-w-0 break-words font-medium">{name}</span>
          <Badge tone={state === 'active' ? 'success' : 'plain'}>{t(`accessTokens.${state}`)}</Badge>
          <Badge>{t(`accessTokens.${resourceMode}`)}</Badge>
        </p>
        <p className="flex flex-wrap gap-1">
          {scopes.map((scope) => (
            <span key={scope} className={chipClasses}>
              {tokenScopeLabel(scope)}
            </span>
          ))}
        </p>
        {resourceMode === 'restricted' &&
          (notebookResources.length === 0 ? (
            <p className="text-danger text-sm">{t('accessTokens.emptyList')}</p>
          ) : (
            <p className="flex flex-wrap gap-1">
              {notebookResources.map(({ notebookId, notebookName, permission, includeDescendants }) => (
                <span key={notebookId} className={chipClasses}>
                  <Folder className="size-3" />
                  {notebookName || notebookId} ·{' '}
                  {t(permission === 'write' ? 'accessTokens.readWrite' : 'accessTokens.readOnly')}
                  {includeDescendants && t('accessTokens.withBelow')}
                </span>
              ))}
            </p>
          ))}
        <p className="text-sm text-tertiary tabular-nums">
          {t('accessTokens.created', { time: time(createdAt) })}
          {t('accessTokens.expires', { time: time(expiresAt) })}
          {t('accessTokens.lastUsed', { time: lastUsedAt ? time(lastUsedAt) : '—' })}
          {lastUsedIp && ` · ${lastUsedIp}`}
        </p>
      </div>
      {state !== 'revoked' && (
        <div className="flex shrink-0 gap-2">
          <Button size="sm" variant="outline" aria-label={`${t('accessTokens.grant')}: ${name}`} onClick={onEdit}>
            {t('accessTokens.grant')}
          </Button>
          <Button
            size="sm"
            variant="outline"
            aria-label={`${t('accessTokens.revoke')}: ${name}`}
            onClick={onRevoke}
            className="border-danger/40 text-danger"
          >
            {t('accessTokens.revoke')}
          </Button>
        </div>
      )}
    </li>
  )
}
