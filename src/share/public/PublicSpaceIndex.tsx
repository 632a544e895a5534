/*
 * Fetches the public index once on mount and shows one of four states: a failure, a waiting line,
 * an empty notice or a grid of cards. The request settles into either `notebooks` or `error`, and
 * the render checks these in a fixed order, failure first. Each card links to `/public/` plus the
 * notebook's token, and the way back into the app appears only when a login token is stored.
 */
import { ArrowLeft, CloudOff, Globe } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type PublicNotebookSummary, publicationApi } from '@/api/routes/publication'
import { messageOf } from '@/lib/errors'
import { buildAppPathUrl, hasStoredToken } from '@/shell/paths'
import { Badge } from '@/ui/Badge'
import { EmptyState } from '@/ui/EmptyState'
import { IconText } from '@/ui/IconText'
import { WaitingLine } from '@/ui/Spinner'
import './texts'

/** Lists the published notebooks that are open to everyone. */
export function PublicSpaceIndex() {
  const { t } = useTranslation()
  // null means no answer yet, while an empty array is an answer with nothing published. The two
  // lead to the waiting line and the empty notice.
  const [notebooks, setNotebooks] = useState<readonly PublicNotebookSummary[] | null>(null)
  // '' means no failure. This has to be tested before `notebooks`, which is still null after a
  // failed request and would show the waiting line forever.
  const [error, setError] = useState('')

  // biome-ignore lint/correctness/useExhaustiveDependencies: changing the language must not reload the list
  useEffect(() => {
    publicationApi
      .getPublicIndex()
      .then(setNotebooks, (error) => setError(messageOf(error, t('publicNotebook.spaceFailed'))))
  }, [])
  return (
    <main className="h-dvh overflow-y-auto bg-bg text-base">
      <div className="mx-auto max-w-[920px] px-6 pt-12 pb-16 max-md:px-[18px] max-md:pt-6">
        <header className="mb-7 flex flex-wrap items-start justify-between gap-3">
          <div>
            <h1 className="font-bold text-2xl tracking-tight">{t('publicNotebook.space')}</h1>
            <p className="mt-1 text-tertiary">{t('publicNotebook.spaceText')}</p>
          </div>
          {hasStoredToken() && (
            <a href={buildAppPathUrl('/')} data-variant="outline" className="ui-button">
              <ArrowLeft />
              {t('publicNotebook.back')}
            </a>
          )}
        </header>
        {error ? (
          <EmptyState failed icon={<CloudOff />} title={error} />
        ) : !notebooks ? (
          <WaitingLine className="py-20">{t('publicNotebook.loadingSpace')}</WaitingLine>
        ) : notebooks.length === 0 ? (
          <EmptyState
            icon={<Globe />}
            title={t('publicNotebook.emptySpace')}
            description={t('publicNotebook.emptySpaceText')}
          />
        ) : (
          <ul className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
            {notebooks.map((notebook) => (
              <li key={notebook.token}>
                <Card notebook={notebook} />
              </li>
            ))}
          </ul>
        )}
      </div>
    </main>
  )
}

function Card({ notebook }: { notebook: PublicNotebookSummary }) {
  const { t } = useTranslation()
  const { token, name, icon, ownerDisplayName, ownerUsername, noteCount, permission } = notebook
  // Exactly 1 takes the singular text. A count of 0 or a missing one takes the general text with
  // `n` as 0, and 5 gives `n` as 5.
  const publishedBy = t(noteCount === 1 ? 'publicNotebook.publishedOne' : 'publicNotebook.publishedBy', {
    owner: ownerDisplayName || ownerUsername,
    n: noteCount || 0,
  })
  // `permission` becomes part of a text key, so 'write' looks up `publicNotebook.write`, and a new
  // permission value needs its own text.
  return (
    <a
      href={buildAppPathUrl(`/public/${token}`)}
      className="flex h-full flex-col rounded-card border border-line p-4 hover:border-line-strong hover:bg-hover"
    >
      <span className="mb-2.5 flex items-center justify-between">
        <span className="text-2xl">
          <IconText text={icon || '📚'} />
        </span>
        <Badge tone="success">{t('publicNotebook.published')}</Badge>
      </span>
      <b className="break-words font-semibold text-lg">{name}</b>
      <span className="mt-0.5 text-sm text-tertiary">{publishedBy}</span>
      <span className="mt-auto pt-2.5 text-secondary text-sm">{t(`publicNotebook.${permission}`)}</span>
    </a>
  )
}
