/*
 * Lets the user compare import strategies for a package and answers the waiting request with the
 * choice. `PackageReviewDialog` holds the state: the chosen strategy and a cache of plans, one per
 * strategy, filled on demand through `question.loadPreview`. Everything below it is drawn from the
 * current plan and from the fixed texts in `strategyInfos`, so switching the strategy changes all
 * sections at once. Each way out calls `answer`, either with a refusal or with the strategy and
 * the plan on screen.
 */
import clsx from 'clsx'
import {
  CircleCheck,
  CopyPlus,
  FolderTree,
  History,
  type LucideIcon,
  RefreshCw,
  ShieldCheck,
  TriangleAlert,
} from 'lucide-react'
import { type CSSProperties, type ReactNode, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type {
  PackageConflictEntry,
  PackageCounts,
  PackageImportPreview,
  PackageImportStrategy,
} from '@/api/routes/packageImports'
import type { QueuedDialog } from '@/lib/dialogQueue'
import { messageOf } from '@/lib/errors'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'
import { Tooltip } from '@/ui/Tooltip'
import { VirtualRows } from '@/ui/VirtualRows'
import { openImportHistory, type PackageReview, type PackageReviewDecision } from './dialogs'
import { countOrZero, formatImportTime } from './reportValues'
import { actionTexts, type ReviewText } from './reviewTexts'
import '../texts'

/**
 * What differs between strategies apart from the plan itself. The `ReviewText` values are keys
 * below `packageReview.` and not finished texts, so they follow the language at render time.
 */
interface StrategyInfo {
  icon: LucideIcon
  /** Colour of the card, its summary and the button. */
  color: string
  title: ReviewText
  description: ReviewText
  planTitle: ReviewText
  planDescription: ReviewText
  noPlan: ReviewText
  confirm: ReviewText
  safety: ReviewText[]
  /**
   * Pairs of a label and the count it shows. The two names may differ: `createdNotes` shows the
   * count `notes`. An empty list hides the summary section.
   */
  summary: (readonly [ReviewText, keyof PackageCounts])[]
}

/**
 * The `Record` type makes the compiler demand an entry for each strategy. Pass these objects on as
 * they are: `Summary` recognizes `sync` by identity, which a copy would break.
 */
const strategyInfos: Readonly<Record<PackageImportStrategy, StrategyInfo>> = {
  copy: {
    icon: CopyPlus,
    color: 'var(--color-accent-secondary)',
    title: 'copyTitle',
    description: 'copyDesc',
    planTitle: 'copyPlanTitle',
    planDescription: 'copyPlanDesc',
    noPlan: 'copyNoPlan',
    confirm: 'copyConfirm',
    safety: ['copySafety', 'newIds', 'rollBack'],
    summary: [],
  },
  merge: {
    icon: FolderTree,
    color: 'var(--syntax-word)',
    title: 'mergeTitle',
    description: 'mergeDesc',
    planTitle: 'mergePlanTitle',
    planDescription: 'mergePlanDesc',
    noPlan: 'mergeNoPlan',
    confirm: 'mergeConfirm',
    safety: ['mergeSafety', 'newIds', 'rollBack'],
    summary: [
      ['createdDirectories', 'notebooks'],
      ['mergedDirectories', 'mergedNotebooks'],
      ['renamedNotes', 'renamedNotes'],
    ],
  },
  sync: {
    icon: RefreshCw,
    color: 'var(--color-accent-strong)',
    title: 'syncTitle',
    description: 'syncDesc',
    planTitle: 'syncPlanTitle',
    planDescription: 'syncPlanDesc',
    noPlan: 'syncNoPlan',
    confirm: 'syncConfirm',
    safety: ['syncSafety', 'localWins', 'noDeletion', 'rollBack'],
    summary: [
      ['createdDirectories', 'notebooks'],
      ['createdNotes', 'notes'],
      ['updatedDirectories', 'updatedNotebooks'],
      ['updatedNotes', 'updatedNotes'],
      ['unchangedNotes', 'unchangedNotes'],
      ['localConflicts', 'localConflicts'],
    ],
  },
}

/**
 * The order of the cards. This list is separate from `strategyInfos`, and the compiler doesn't
 * notice a strategy that is missing here; it would just have no card.
 */
const strategies: readonly PackageImportStrategy[] = ['copy', 'merge', 'sync']
/** `h-8` in pixels. */
const rowHeight = 32

/** Shows a package's content and what each import strategy would do. Nothing is written before the user confirms. */
export function PackageReviewDialog({ request }: { request: QueuedDialog<PackageReview, PackageReviewDecision> }) {
  const { t } = useTranslation()
  const { question, answer } = request
  const initialPreview = question.preview
  // The strategy asked for by the caller wins over the one the preview was made with; without
  // either it is `copy`, which the cards mark with a badge.
  const [strategy, setStrategy] = useState(question.initialStrategy ?? initialPreview.strategy ?? 'copy')
  // The preview that came with the request is filed under the starting strategy, so returning to
  // that card later loads nothing. Like any initial state this is read on the first render only,
  // so another request needs a new component.
  const [plans, setPlans] = useState<Partial<Record<PackageImportStrategy, PackageImportPreview>>>({
    [strategy]: initialPreview,
  })
  const [isLoading, setLoading] = useState(false)
  const [loadError, setLoadError] = useState('')

  // While a plan loads, or after loading failed, there is none for the chosen strategy and the
  // first preview stays visible, so the layout doesn't collapse. It can't be confirmed under the
  // wrong strategy after a failure, because the load error disables the button.
  const plan = plans[strategy] ?? initialPreview
  const strategyInfo = strategyInfos[strategy]
  // Errors of the plan and a failed load are treated alike: one entry is enough to disable the
  // confirm button. Warnings are kept apart and don't block the import.
  const errors = [...(plan.errors ?? []), ...(loadError ? [loadError] : [])]
  const StrategyIcon = strategyInfo.icon

  const selectStrategy = async (next: PackageImportStrategy) => {
    // One load at a time. Otherwise the answer to an earlier choice could end the loading state of
    // a later one.
    if (next === strategy || isLoading) return
    // Set before loading, so the spinner appears on the card just chosen.
    setStrategy(next)
    // Cleared before the return below; an old load error would otherwise keep the button disabled
    // for a plan that is already in the cache.
    setLoadError('')
    // Cached plans are shown at once. A failed load stores nothing, so choosing another card and
    // coming back requests the plan again.
    if (plans[next] || !question.loadPreview) return
    setLoading(true)
    try {
      const loaded = await question.loadPreview(next)
      // Merges into the latest plans rather than those of the render in which the click happened.
      setPlans((before) => ({ ...before, [next]: loaded }))
    } catch (error) {
      // The chosen strategy stays as it is, and the message joins the errors shown under the
      // problems.
      setLoadError(`${t('packageReview.loadFailed')}${t('common.colon')}${messageOf(error)}`)
    }
    // Reached after success and failure alike, since the `catch` doesn't throw again. Without it
    // the cards would stay locked.
    setLoading(false)
  }
  // `open` is constant: the dialog stays until its owner stops rendering it after the answer.
  // `--way` hands the strategy's colour to the summary and the confirm button, while each card
  // sets its own. While a plan loads, cancelling is blocked too. Opening the history doesn't
  // answer the request, so the review remains underneath. Without `loadPreview` there are no
  // cards, as no other plan could be obtained.
  return (
    <Dialog
      open
      size="xl"
      style={{ '--way': strategyInfo.color } as CSSProperties}
      dismissible={!isLoading}
      onOpenChange={() => answer({ accepted: false })}
      title={<span id="round-trip-import-review-title">{t('packageReview.title')}</span>}
      description={t('packageReview.subtitle')}
      closeLabel={t('packageReview.cancel')}
      headerEnd={
        <Tooltip content={t('packageReview.historyHint')}>
          <Button
            size="sm"
            variant="ghost"
            aria-label={t('packageReview.history')}
            icon={<History className="size-4" />}
            onClick={() => openImportHistory()}
          >
            <span className="max-md:hidden">{t('packageReview.history')}</span>
          </Button>
        </Tooltip>
      }
      footer={
        <>
          <Button
            variant="outline"
            disabled={isLoading}
            onClick={() => answer({ accepted: false })}
            className="max-md:flex-auto"
          >
            {t('packageReview.cancel')}
          </Button>
          <Button
            busy={isLoading}
            disabled={errors.length > 0}
            icon={<StrategyIcon className="size-4" />}
            onClick={() => answer({ accepted: true, strategy, plan })}
            className="bg-(--way)! max-md:flex-auto"
          >
            {t(`packageReview.${isLoading ? 'loadingPlan' : strategyInfo.confirm}`)}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <PackageProperties question={question} plan={plan} />
        {question.loadPreview && (
          <StrategyCards
            initialPreview={initialPreview}
            strategy={strategy}
            loading={isLoading}
            onChoose={(next) => void selectStrategy(next)}
          />
        )}
        <PackageContents plan={plan} />
        <div className="grid gap-x-8 gap-y-5 md:grid-cols-[minmax(0,1fr)_320px]">
          <div className="flex min-w-0 flex-col gap-5">
            <Summary strategyInfo={strategyInfo} counts={plan.counts ?? {}} />
            <Conflicts strategyInfo={strategyInfo} entries={plan.conflicts ?? []} count={plan.conflictCount} />
          </div>
          <div className="flex min-w-0 flex-col gap-5 text-sm">
            <Problems errors={errors} warnings={plan.warnings ?? []} />
            <section>
              <Heading icon={<ShieldCheck className="text-tertiary" />}>{t('packageReview.safetyTitle')}</Heading>
              <Lines>{strategyInfo.safety.map((key) => t(`packageReview.${key}`))}</Lines>
            </section>
          </div>
        </div>
      </div>
    </Dialog>
  )
}

function PackageProperties({ question, plan }: { question: PackageReview; plan: PackageImportPreview }) {
  const { t } = useTranslation()
  // A plan may lack `package`; the empty object lets each field fall back on its own.
  const packageInfo = plan.package ?? {}
  const kind = t(
    packageInfo.packageKind === 'markdown' ? 'packageReview.packageKindMarkdown' : 'packageReview.packageKindSorna',
  )
  // The schema is added only if it is known: format 2 with schema 5 reads `v2 · schema 5`, and a
  // missing format reads `v?`.
  const schema = packageInfo.schemaVersion ? ` · schema ${packageInfo.schemaVersion}` : ''
  // Values are nodes because the target is drawn with `IconText`. Only plain strings get a
  // `title`, which shows the full value when the cell cuts it off. The source instance is left out
  // of this list, as it needs a full row and appears only if present.
  const properties: [string, ReactNode][] = [
    [t('packageReview.packageFile'), question.fileName],
    [
      t('packageReview.target'),
      <IconText key="target" text={question.targetLabel || t('packageReview.currentSpace')} />,
    ],
    [t('packageReview.protocol'), `${kind} · v${packageInfo.formatVersion ?? '?'}${schema}`],
    [t('packageReview.exportedAt'), formatImportTime(packageInfo.exportedAt)],
  ]
  return (
    <dl className="grid gap-x-8 gap-y-1.5 border-line border-t pt-3 text-sm md:grid-cols-2">
      {properties.map(([label, value]) => (
        <div key={label} className="flex min-w-0 gap-3">
          <dt className="w-24 shrink-0 text-tertiary">{label}</dt>
          <dd title={typeof value === 'string' ? value : undefined} className="truncate">
            {value}
          </dd>
        </div>
      ))}
      {packageInfo.sourceInstanceId && (
        <div className="flex min-w-0 gap-3 md:col-span-2">
          <dt className="w-24 shrink-0 text-tertiary">{t('packageReview.sourceInstance')}</dt>
          <dd className="truncate font-mono text-xs leading-5">{packageInfo.sourceInstanceId}</dd>
        </div>
      )}
    </dl>
  )
}

/**
 * `initialPreview` is passed instead of the current plan, so whether `sync` can be chosen doesn't
 * change as other plans load.
 */
interface StrategyCardsProps {
  initialPreview: PackageImportPreview
  strategy: PackageImportStrategy
  loading: boolean
  onChoose(strategy: PackageImportStrategy): void
}

function StrategyCards({ initialPreview, strategy, loading, onChoose }: StrategyCardsProps) {
  const { t } = useTranslation()
  const colon = t('common.colon')
  const syncInfo = initialPreview.package?.sync
  // Missing sync information counts as unavailable. The `sync` card is then disabled and gives the
  // reason, or a general text if there is none.
  const canSync = !!syncInfo?.available
  // All cards are disabled while a plan loads, which matches the guard in `selectStrategy`. The
  // chosen one keeps its full opacity when disabled, so the selection stays clear, and swaps its
  // icon for the spinner.
  return (
    <section aria-label={t('packageReview.strategyTitle')}>
      <Heading>{t('packageReview.strategyTitle')}</Heading>
      <div className="mt-2 grid gap-2.5 md:grid-cols-3">
        {strategies.map((key) => {
          const { icon: Icon, title, description, color } = strategyInfos[key]
          const isChosen = key === strategy
          return (
            <button
              key={key}
              type="button"
              aria-pressed={isChosen}
              disabled={loading || (key === 'sync' && !canSync)}
              onClick={() => onChoose(key)}
              style={{ '--way': color } as CSSProperties}
              className={clsx(
                'flex flex-col gap-1.5 rounded-card border p-3 text-left text-sm text-tertiary disabled:cursor-not-allowed',
                isChosen
                  ? 'border-(--way) bg-[color-mix(in_srgb,var(--way)_6%,transparent)] ring-(--way) ring-1 ring-inset'
                  : 'border-line enabled:hover:bg-hover disabled:opacity-50',
              )}
            >
              <span className="flex items-center gap-2 text-base text-primary">
                {loading && isChosen ? (
                  <Spinner className="size-4 shrink-0 text-(--way)" />
                ) : (
                  <Icon className={clsx('size-4 shrink-0', isChosen ? 'text-(--way)' : 'text-tertiary')} />
                )}
                <span className="font-medium">{t(`packageReview.${title}`)}</span>
                {key === 'copy' && <Badge tone="success">{t('packageReview.copyBadge')}</Badge>}
              </span>
              <span>{t(`packageReview.${description}`)}</span>
              {key === 'sync' && (
                <span className="font-medium text-secondary">
                  {canSync
                    ? `${t('packageReview.linkedResources')}${colon}${countOrZero(syncInfo.linkedResources)}`
                    : syncInfo?.reason || t('packageReview.syncUnavailable')}
                </span>
              )}
            </button>
          )
        })}
      </div>
    </section>
  )
}

function PackageContents({ plan }: { plan: PackageImportPreview }) {
  const { t } = useTranslation()
  // Describes what the package contains, so its own counts come before those of the plan, which
  // `Summary` shows. The fallback takes the whole object: if the package has counts but no `tags`
  // among them, the plan isn't asked for that number.
  const counts = plan.package?.counts ?? plan.counts ?? {}
  const formats = plan.package?.formatStats ?? {}
  return (
    <section className="flex flex-wrap items-center gap-x-6 gap-y-3 border-line border-y py-2.5">
      {(['notebooks', 'notes', 'tags', 'attachments'] as const).map((key) => (
        <Statistic key={key} label={t(`packageReview.${key}`)} value={countOrZero(counts[key])} />
      ))}
      <div className="min-w-0 md:border-line md:border-l md:pl-6">
        <h4 className="text-tertiary text-xs">{t('packageReview.formatTitle')}</h4>
        <p className="flex flex-wrap gap-x-4 text-secondary">
          {(['markdown', 'richText', 'html'] as const).map((key) => (
            <span key={key}>
              {t(`packageReview.${key}`)}{' '}
              <strong className="font-semibold text-primary">{countOrZero(formats[key])}</strong>
            </span>
          ))}
        </p>
      </div>
    </section>
  )
}

function Statistic({ label, value, isWarning }: { label: string; value: number; isWarning?: boolean }) {
  // Zero is greyed out even for a warning: 0 local conflicts look quiet, 3 take the warning
  // colour.
  const tone = value === 0 ? 'text-tertiary' : isWarning ? 'text-warning' : 'text-primary'
  return (
    <div className="min-w-16 md:min-w-20">
      <div className={clsx('font-semibold text-lg tabular-nums leading-6', tone)}>{value}</div>
      <div className="text-tertiary text-xs">{label}</div>
    </div>
  )
}

function Summary({ strategyInfo, counts }: { strategyInfo: StrategyInfo; counts: PackageCounts }) {
  const { t } = useTranslation()
  // True for `copy`, whose summary is empty.
  if (strategyInfo.summary.length === 0) return null
  const recreated = countOrZero(counts.recreatedResources)
  // The note on recreated resources appears for `sync` only, and only above zero. It stands below
  // the box because it isn't one of the listed pairs.
  return (
    <section>
      <Heading>{t('packageReview.actionSummary')}</Heading>
      <div className="mt-2 flex flex-wrap gap-x-4 gap-y-2 rounded-card bg-[color-mix(in_srgb,var(--way)_6%,transparent)] px-3.5 py-2.5">
        {strategyInfo.summary.map(([label, key]) => (
          <Statistic
            key={key}
            label={t(`packageReview.${label}`)}
            value={countOrZero(counts[key])}
            isWarning={key === 'localConflicts'}
          />
        ))}
      </div>
      {strategyInfo === strategyInfos.sync && recreated > 0 && (
        <p className="mt-1.5 text-sm text-tertiary">
          {t('packageReview.recreatedResources')}
          {t('common.colon')}
          {recreated}
        </p>
      )}
    </section>
  )
}

interface ConflictsProps {
  strategyInfo: StrategyInfo
  entries: readonly PackageConflictEntry[]
  /** Total number; the server may send only the first entries. */
  count?: number
}

/**
 * Without a total from the server, the number of entries is used. A total of 0 is kept, since a
 * default only replaces undefined.
 */
function Conflicts({ strategyInfo, entries, count = entries.length }: ConflictsProps) {
  const { t } = useTranslation()
  // Shared with `VirtualRows`, which needs the scrolling element to know which rows are in view.
  const scroller = useRef<HTMLDivElement>(null)
  // Goes by the entries received and not by `count`, as do the description and the list itself.
  const icon =
    entries.length > 0 ? <TriangleAlert className="text-warning" /> : <CircleCheck className="text-success" />
  // Rows must stay as high as `rowHeight`: the `h-8` in the row and the 32 passed to `VirtualRows`
  // belong together, and changing one alone would misplace rows while scrolling. With 500 entries
  // out of a total of 1200, a line after the rows says `+700`.
  return (
    <section>
      <Heading icon={icon} count={count}>
        {t(`packageReview.${strategyInfo.planTitle}`)}
      </Heading>
      <p className="text-sm text-tertiary">
        {t(`packageReview.${entries.length > 0 ? strategyInfo.planDescription : strategyInfo.noPlan}`)}
      </p>
      {entries.length > 0 && (
        <div ref={scroller} className="mt-2 max-h-64 overflow-y-auto overscroll-contain border-line border-t">
          <VirtualRows
            count={entries.length}
            rowHeight={rowHeight}
            scroller={scroller}
            row={(index) => {
              // The fallback covers an index beyond the entries, which the type allows for. An
              // action without a text of its own, the empty one included, is labelled with
              // `renameRoot`.
              const { action, originalName, importedName } = entries[index] ?? { action: '' }
              // The new name is compared with undefined and not tested for truth: an empty one
              // that differs from the old name still shows, as a dash. `Plan` imported as `Plan`
              // shows once, as `Plan 2` it shows both.
              return (
                <div key={index} className="flex h-8 items-center gap-3 border-line border-b">
                  <span
                    className={clsx(
                      'w-28 shrink-0 truncate text-sm',
                      action === 'sync-local-conflict' ? 'text-warning' : 'text-tertiary',
                    )}
                  >
                    {t(`packageReview.${actionTexts[action] ?? 'renameRoot'}`)}
                  </span>
                  <span title={originalName} className="min-w-0 truncate">
                    <IconText text={originalName || '—'} />
                  </span>
                  {importedName !== undefined && importedName !== originalName && (
                    <span className="min-w-0 truncate font-medium">
                      → <IconText text={importedName || '—'} />
                    </span>
                  )}
                </div>
              )
            }}
          />
          {count > entries.length && <p className="py-1.5 text-sm text-tertiary">+{count - entries.length}</p>}
        </div>
      )}
    </section>
  )
}

/**
 * `errors` already includes a failed load, so these are ready texts, while warnings arrive as
 * objects and are turned into texts here.
 */
interface ProblemsProps {
  errors: readonly string[]
  warnings: NonNullable<PackageImportPreview['warnings']>
}

function Problems({ errors, warnings }: ProblemsProps) {
  const { t } = useTranslation()
  // Errors first. A warning without message and type still gets a line, so the count in the
  // heading matches the number of lines.
  const lines = [...errors, ...warnings.map(({ message, type }) => message || type || 'warning')]
  const hasNoProblems = lines.length === 0
  // One entry of either sort colours the whole box, so a plan with only warnings looks the same as
  // one with errors, but can still be confirmed.
  return (
    <section className={clsx(!hasNoProblems && 'rounded-card bg-danger-muted px-3 py-2.5')}>
      <Heading
        icon={hasNoProblems ? <CircleCheck className="text-success" /> : <TriangleAlert className="text-danger" />}
        count={lines.length}
      >
        {t('packageReview.warningsTitle')}
      </Heading>
      {hasNoProblems ? <p className="mt-1 text-tertiary">{t('packageReview.noWarnings')}</p> : <Lines>{lines}</Lines>}
    </section>
  )
}

function Heading({ icon, count, children }: { icon?: ReactNode; count?: number; children: ReactNode }) {
  // Compared with undefined so that a count of 0 is shown as `· 0`. Icons get their size from the
  // heading, so callers pass just the colour.
  return (
    <h3 className="flex items-center gap-2 font-semibold text-base [&_svg]:size-4">
      {icon}
      {children}
      {count !== undefined && <span className="font-normal text-tertiary">· {count}</span>}
    </h3>
  )
}

/**
 * Expects one array expression as its child, so that JSX passes the array through unwrapped. The
 * height is limited and the list scrolls, which keeps a plan with many problems from stretching
 * the dialog.
 */
function Lines({ children }: { children: readonly string[] }) {
  return (
    <ul className="mt-1.5 flex max-h-56 list-disc flex-col gap-1 overflow-y-auto pl-4 text-secondary">
      {children.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines may be equal, and are never reordered
        <li key={index} className="wrap-anywhere">
          {line}
        </li>
      ))}
    </ul>
  )
}
