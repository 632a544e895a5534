import clsx from 'clsx'
import { Folder, KeyRound } from 'lucide-react'
import type { PersonalAccessToken } from '@/api/routes/accounts'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { formatTokenExpiry, tokenScopeLabel, tokenState, tokenTexts } from './accessTokens'

interface AccessTokenRowProps {
  token: PersonalAccessToken
  onEdit(): void
  onRevoke(): void
}

const chip = 'inline-flex items-center gap-1 rounded-button bg-surface px-1.5 py-0.5 text-secondary text-xs'

export function AccessTokenRow({ token, onEdit, onRevoke }: AccessTokenRowProps) {
  const { text } = useInlineTexts(tokenTexts)
  const { name, scopes, resourceMode, notebookResources = [], createdAt, expiresAt, lastUsedAt, lastUsedIp } = token
  const state = tokenState(token)
  const time = (value: string | null | undefined) => formatTokenExpiry(value, text)
  return (
    <li className={clsx('flex gap-4 py-3.5 max-sm:flex-col', state !== 'active' && 'opacity-70')}>
      <div className="min-w-0 flex-1 space-y-1.5">
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <KeyRound aria-hidden className="size-3.5 text-tertiary" />
          <span className="min-w-0 break-words font-medium">{name}</span>
          <Badge tone={state === 'active' ? 'success' : 'plain'}>{text(state)}</Badge>
          <Badge>{text(resourceMode)}</Badge>
        </p>
        <p className="flex flex-wrap gap-1">
          {scopes.map((scope) => (
            <span key={scope} className={chip}>
              {tokenScopeLabel(scope, text)}
            </span>
          ))}
        </p>
        {resourceMode === 'restricted' &&
          (notebookResources.length === 0 ? (
            <p className="text-danger text-sm">{text('emptyList')}</p>
          ) : (
            <p className="flex flex-wrap gap-1">
              {notebookResources.map(({ notebookId, notebookName, permission, includeDescendants }) => (
                <span key={notebookId} className={chip}>
                  <Folder aria-hidden className="size-3" />
                  {notebookName || notebookId} · {text(permission === 'write' ? 'readWrite' : 'readOnly')}
                  {includeDescendants && text('withBelow')}
                </span>
              ))}
            </p>
          ))}
        <p className="text-sm text-tertiary tabular-nums">
          {text('created') + time(createdAt)}
          {text('expires') + time(expiresAt)}
          {text('lastUsed') + (lastUsedAt ? time(lastUsedAt) : '—')}
          {lastUsedIp && ` · ${lastUsedIp}`}
        </p>
      </div>
      {state !== 'revoked' && (
        <div className="flex shrink-0 gap-2">
          <Button variant="outline" size="sm" aria-label={`${text('grant')}: ${name}`} onClick={onEdit}>
            {text('grant')}
          </Button>
          <Button
            variant="outline"
            size="sm"
            aria-label={`${text('revoke')}: ${name}`}
            onClick={onRevoke}
            className="border-danger/40 text-danger"
          >
            {text('revoke')}
          </Button>
        </div>
      )}
    </li>
  )
}
