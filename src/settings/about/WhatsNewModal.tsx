/*
 * Renders the changelog dialog: while open, it fetches a JSON list of releases and draws one card
 * per entry, marking the one whose version equals `highlightVersion`. `useChangelog` owns the
 * loading state, and its two values decide between the spinner, the failure notice, the empty
 * notice and the cards. Each card picks its language and passes its text through
 * `insertCurrentShortcuts`, so that commands in the Markdown become the user's own keys before
 * `PageText` gets them.
 */
import clsx from 'clsx'
import { Sparkles } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { APP_VERSION } from '@/lib/appVersion'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { useLatestRelease } from '../useLatestRelease'
import { insertCurrentShortcuts } from './changelogShortcuts'
import { PageText } from './PageText'
import { fetchPageFile, getChangelogUrl } from './pageFiles'
import { getReleaseListUrl } from './versions'
import '../texts'

interface WhatsNewModalProps {
  open: boolean
  onClose(): void
  /**
   * Compared strictly with `entry.version`, so "1.4.5" marks a card but "v1.4.5" does not; the "v"
   * is added only for display. Without it, no card is marked.
   */
  highlightVersion?: string
}

export function WhatsNewModal({ open, onClose, highlightVersion }: WhatsNewModalProps) {
  const { t } = useTranslation()
  const { entries, hasFailed } = useChangelog(open)
  // The link to the list of releases needs the `htmlUrl` of a release. Without one, the footer
  // holds just the button.
  const { lastAvailableRelease } = useLatestRelease()
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('whatsNew.title')}
      description={`${t('whatsNew.currentVersion')}: v${APP_VERSION}`}
      icon={<Sparkles />}
      size="lg"
      data-swipe-blocker="whats-new"
      footer={
        <>
          {lastAvailableRelease?.htmlUrl && (
            <a
              href={getReleaseListUrl(lastAvailableRelease.htmlUrl)}
              target="_blank"
              rel="noopener noreferrer"
              className="mr-auto text-accent-strong text-sm hover:underline"
            >
              {t('whatsNew.viewAll')}
            </a>
          )}
          <Button onClick={onClose}>{t('whatsNew.gotIt')}</Button>
        </>
      }
      className="md:max-h-[85vh]! md:max-w-[672px]"
    >
      {hasFailed && <EmptyState failed title={t('whatsNew.loadFailed')} />}
      {!hasFailed && !entries && (
        <div className="grid place-items-center py-16">
          <Spinner label={t('common.loading')} className="size-5 text-tertiary" />
        </div>
      )}
      {entries?.length === 0 && <EmptyState title={t('whatsNew.empty')} />}
      {entries?.map((entry) => (
        <Entry key={entry.version} entry={entry} isNew={entry.version === highlightVersion} />
      ))}
    </Dialog>
  )
}

interface ChangelogEntry {
  version: string
  /** YYYY-MM-DD */
  date?: string
  /** Markdown in Chinese; `bodyEn` in English. Shortcuts are written as commands, such as `{new-note}`. */
  body: string
  bodyEn?: string
}

function Entry({ entry: { version, date, body, bodyEn }, isNew }: { entry: ChangelogEntry; isNew: boolean }) {
  const { t, i18n } = useTranslation()
  const isPhone = useIsPhone()
  // Languages other than English get `body`. An entry without `bodyEn` falls back to it too, but
  // an empty `bodyEn` is kept, because `??` replaces only null and undefined.
  const text = i18n.resolvedLanguage === 'en' ? (bodyEn ?? body) : body
  return (
    <section
      className={clsx('mb-3 rounded-card border px-4 py-3', isNew ? 'border-accent bg-accent-muted' : 'border-line')}
    >
      <h3 className="flex items-center gap-2">
        <span className={clsx('font-semibold text-md', isNew && 'text-accent-strong')}>v{version}</span>
        {isNew && <Badge tone="accent">{t('whatsNew.newBadge')}</Badge>}
        {date && <time className="ml-auto text-quaternary text-sm">{date}</time>}
      </h3>
      <PageText>{insertCurrentShortcuts(text, isPhone)}</PageText>
    </section>
  )
}

/** Loads the changelog when the dialog first opens. After a failure, reopening the dialog tries again. */
function useChangelog(open: boolean) {
  // Null means not loaded yet and shows the spinner; an empty list means loaded without entries
  // and shows the empty notice.
  const [entries, setEntries] = useState<readonly ChangelogEntry[] | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    // Loaded entries are kept while the component stays mounted, so reopening does not fetch them
    // again.
    if (!open || entries) return
    let isCurrent = true
    // Takes the old failure notice away, so that a new attempt shows the spinner.
    setFailed(false)
    fetchPageFile(getChangelogUrl())
      .then((response) => response.json())
      .then((file: { entries?: readonly ChangelogEntry[] } | null) => isCurrent && setEntries(file?.entries ?? []))
      .catch((error) => {
        console.error('[WhatsNewModal] load changelog failed:', error)
        if (isCurrent) setFailed(true)
      })
    // Closing before the answer arrives discards it: `entries` stays null, and the next opening
    // fetches again.
    return () => {
      isCurrent = false
    }
  }, [open, entries])

  return { entries, hasFailed }
}
