/*
 * Renders a strip that says which notes a question draws on, which model answers and how current
 * its index is. The parent owns the mode, the selected text and the open state of the diagnostics:
 * they arrive as props, and changes leave through the callbacks. Model and index come from
 * `useAiStatus`, while the collapsed state is kept here and in local storage. `ContextBar` hands
 * its props on whole to `ModeChoice` and `DiagnosticsPanel`, so both read the same values as the
 * strip. On phones, the mode choice and the diagnostics button move from the header row into the
 * collapsible part.
 */
import clsx from 'clsx'
import {
  Activity,
  ChevronDown,
  ChevronUp,
  Download,
  FileText,
  Library,
  RefreshCw,
  ShieldCheck,
  TextSelect,
} from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiDiagnostics, AiReliableStatus, ReliableContextMode } from '@/api/records'
import { downloadAiDiagnostics } from '@/api/reliableStream'
import { formatNumber as formatCount, formatDayAndTime } from '@/lib/formatDate'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Textarea } from '@/ui/Textarea'
import { useIsPhone } from '@/ui/useIsPhone'
import { aiFailureText } from '../failure'
import { refreshAiStatus, useAiStatus } from '../useAiStatus'
import { AiProfileSwitcher } from './AiProfileSwitcher'
import '../texts'

interface ContextBarProps {
  mode: ReliableContextMode
  onModeChange(mode: ReliableContextMode): void
  /**
   * With `null`, the `current-note` choice is disabled, and a warning appears if that mode is
   * active anyway.
   */
  noteTitle: string | null
  /**
   * Text made only of whitespace counts as empty for the warning, but is kept as typed.
   */
  selectedText: string
  onSelectedTextChange(text: string): void
  /**
   * With `null`, the panel shows just the rows about model and index, without hits or export.
   */
  diagnostics: AiDiagnostics | null
  /**
   * Collapsing the strip hides the panel but leaves this value alone, so an open panel is back
   * after expanding.
   */
  isDiagnosticsOpen: boolean
  onDiagnosticsOpenChange(isDiagnosticsOpen: boolean): void
}

/**
 * The stored value is '1' for collapsed and '0' for expanded. Under another key, the choice users
 * have already made would be forgotten.
 */
const collapsedKey = 'sorna-ai-reliable-context-collapsed'

/**
 * Each id is also part of two text keys, such as `aiContext.knowledge` and
 * `aiContext.knowledgeDescription`, so a new mode needs both texts besides its icon.
 */
const reliableModes: readonly { id: ReliableContextMode; icon: ReactNode }[] = [
  { id: 'knowledge', icon: <Library /> },
  { id: 'current-note', icon: <FileText /> },
  { id: 'selection', icon: <TextSelect /> },
]

/**
 * Shared by the diagnostics, collapse and export buttons. The buttons are taller with a coarse
 * pointer, and their icons get their size from here, which is why the icons carry no size class of
 * their own.
 */
const quietButtonClass =
  'flex h-[26px] shrink-0 items-center gap-1.5 whitespace-nowrap rounded-button px-2 hover:bg-hover hover:text-primary pointer-coarse:h-9 [&_svg]:size-[13px]'

/** Shows the active model, the state of its index, and the searched notes. */
export function ContextBar(props: ContextBarProps) {
  const { mode, noteTitle, selectedText, isDiagnosticsOpen, onDiagnosticsOpenChange } = props
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const { status, failure, isLoading } = useAiStatus()
  const [isCollapsed, setCollapsed] = useCollapsed()
  // `||` rather than `??`, so that an empty provider or model name gets the placeholder text too.
  const modelLine = status
    ? `${status.provider || t('aiContext.noProvider')} · ${status.model || t('aiContext.noModel')}`
    : t('aiContext.reading')
  // At most one warning applies, since the modes exclude each other. The first case is needed
  // although `ModeChoice` disables that option: the mode can already be `current-note` when
  // `noteTitle` becomes `null`. A selection of two spaces trims to nothing and warns as well. The
  // empty string renders no paragraph.
  const warning =
    mode === 'current-note' && noteTitle === null
      ? t('aiContext.noNote')
      : mode === 'selection' && !selectedText.trim()
        ? t('aiContext.noSelection')
        : ''

  // Built once for two places: the header row on wide screens and the collapsible part on phones.
  // Their conditions exclude each other, so the button is never rendered twice.
  const diagnosticsButton = (
    <button
      type="button"
      aria-pressed={isDiagnosticsOpen}
      onClick={() => onDiagnosticsOpenChange(!isDiagnosticsOpen)}
      className={clsx(quietButtonClass, 'aria-pressed:bg-active aria-pressed:text-accent-strong')}
    >
      <Activity />
      {t('aiContext.diagnostics')}
    </button>
  )
  // Everything below the header row, including the warning and a failure, is rendered only while
  // expanded. The header names the mode in words when collapsed or on a phone, because the mode
  // choice is then missing from that row.
  return (
    <section
      aria-label={t('aiContext.title')}
      className="shrink-0 border-line border-b bg-surface text-sm text-tertiary max-md:border-b"
    >
      <div className="flex min-h-11 flex-wrap items-center gap-x-2.5 gap-y-1 whitespace-nowrap py-1 pr-2.5 pl-4 max-md:gap-x-1.5 max-md:py-0 max-md:pr-1">
        <ShieldCheck className="size-[15px] shrink-0 max-md:hidden" />
        <span className="font-medium text-secondary max-md:hidden">{t('aiContext.title')}</span>
        {(isPhone || isCollapsed) && <span className="font-medium text-secondary">{t(`aiContext.${mode}`)}</span>}
        <span className="min-w-0 max-w-max flex-[1_1_6rem] truncate max-md:hidden">{modelLine}</span>
        <IndexStatusBadge status={status} isShort={isPhone} />
        {!isCollapsed && !isPhone && <ModeChoice {...props} />}
        <div className="ml-auto flex min-w-0 items-center gap-2.5 max-md:gap-1.5">
          {isPhone && <AiProfileSwitcher />}
          {isPhone ? (
            <IconButton
              size="lg"
              label={t(isCollapsed ? 'aiContext.expandTitle' : 'aiContext.collapseTitle')}
              aria-expanded={!isCollapsed}
              onClick={() => setCollapsed(!isCollapsed)}
            >
              {isCollapsed ? <ChevronDown className="size-4" /> : <ChevronUp className="size-4" />}
            </IconButton>
          ) : (
            <button
              type="button"
              title={t(isCollapsed ? 'aiContext.expandTitle' : 'aiContext.collapseTitle')}
              aria-expanded={!isCollapsed}
              onClick={() => setCollapsed(!isCollapsed)}
              className={quietButtonClass}
            >
              {isCollapsed ? <ChevronDown /> : <ChevronUp />}
              {t(isCollapsed ? 'aiContext.expand' : 'aiContext.collapse')}
            </button>
          )}
          <IconButton
            label={t('aiContext.refresh')}
            size={isPhone ? 'lg' : 'sm'}
            disabled={isLoading}
            onClick={() => void refreshAiStatus()}
          >
            <RefreshCw className={clsx('size-[15px]', isLoading && 'animate-spin')} />
          </IconButton>
          {!isCollapsed && !isPhone && diagnosticsButton}
        </div>
      </div>
      {!isCollapsed && (
        <div className="flex flex-col gap-2 px-4 not-empty:pb-2.5">
          {isPhone && (
            <div className="flex items-center gap-1 overflow-x-auto">
              <ModeChoice {...props} />
              {diagnosticsButton}
            </div>
          )}
          {mode === 'selection' && (
            <Textarea
              rows={3}
              aria-label={t('aiContext.selection')}
              placeholder={t('aiContext.selectionPlaceholder')}
              value={selectedText}
              onChange={(event) => props.onSelectedTextChange(event.target.value)}
            />
          )}
          {warning && (
            <p role="status" className="text-warning">
              {warning}
            </p>
          )}
          {failure !== null && <ErrorLine text={aiFailureText(failure, t('aiContext.statusFailed'))} />}
          {isDiagnosticsOpen && <DiagnosticsPanel {...props} status={status} />}
        </div>
      )}
    </section>
  )
}

/**
 * Only `current-note` can be disabled. `selection` stays available without any text, because the
 * field for entering that text appears only once the mode is chosen.
 */
function ModeChoice({ mode, onModeChange, noteTitle }: ContextBarProps) {
  const { t } = useTranslation()
  return (
    <SegmentedChoice
      look="raised"
      small
      label={t('aiContext.title')}
      value={mode}
      options={reliableModes.map(({ id, icon }) => ({
        value: id,
        label: t(`aiContext.${id}`),
        icon,
        title: t(`aiContext.${id}Description`),
        disabled: id === 'current-note' && noteTitle === null,
      }))}
      onChange={onModeChange}
    />
  )
}

function IndexStatusBadge({ status, isShort = false }: { status: AiReliableStatus | null; isShort?: boolean }) {
  const { t } = useTranslation()
  // Without a status, neither on nor off can be claimed, so the badge is left out.
  if (!status) return null
  // The order matters: with AI off, a stale index still shows `aiOff`, not `indexing`. `as const`
  // keeps the labels as literal types, so that the text key built from them stays a known key
  // instead of any string.
  const [label, color] = !status.enabled
    ? (['aiOff', 'bg-field'] as const)
    : status.index.stale
      ? (['indexing', 'bg-warning'] as const)
      : (['indexed', 'bg-success'] as const)
  // The short form hides the label from view only; screen readers still get it, and the title
  // shows it on hover.
  return (
    <span title={t(`aiContext.${label}`)} className="flex shrink-0 items-center gap-1.5">
      <i aria-hidden className={clsx('size-1.5 rounded-full', color)} />
      <span className={clsx(isShort && 'sr-only')}>{t(`aiContext.${label}`)}</span>
    </span>
  )
}

/**
 * Lists what is known about the model and its index, followed by the details of `diagnostics` if
 * there are any. It also renders without a status, with dashes or placeholder texts as values.
 */
function DiagnosticsPanel({
  mode,
  noteTitle,
  diagnostics,
  status,
}: ContextBarProps & { status: AiReliableStatus | null }) {
  const { t } = useTranslation()
  const index = status?.index
  // The labels serve as React keys below, so no two rows may share one. For the coverage, 40 of 50
  // notes and 3 of 4 attachments give `40/50`, the text for notes, `3/4` and the text for files,
  // joined without added spaces.
  const rows: [string, string][] = [
    [
      t('aiContext.scope'),
      mode === 'current-note' && noteTitle ? `${t(`aiContext.${mode}`)} · ${noteTitle}` : t(`aiContext.${mode}`),
    ],
    [t('aiContext.chatModel'), `${status?.provider || '—'} / ${status?.model || '—'}`],
    ['Embedding', status?.embeddingModel || t('aiContext.noEmbedding')],
    [t('aiContext.indexTime'), formatLastIndexedAt(index?.lastIndexedAt, t('aiContext.neverIndexed'))],
    [
      t('aiContext.coverage'),
      index
        ? `${index.indexedNotes}/${index.totalNotes}${t('aiContext.coveredNotes')}${index.indexedAttachments}/${index.totalAttachments}${t('aiContext.coveredFiles')}`
        : '—',
    ],
  ]
  if (diagnostics) {
    const { includedChars, originalChars, omittedChars, truncated } = diagnostics.context
    // The omitted count is used only if `truncated` is set. With 8000 of 12000 characters included
    // and 4000 omitted, the row shows the first two numbers and then the omitted 4000; otherwise
    // it ends with the text for a complete read.
    const coverageText = truncated
      ? `${t('aiContext.omitted')}${formatCount(omittedChars)}${t('aiContext.characters')}`
      : t('aiContext.readWhole')
    // An empty `retrieval` joins to an empty string and so becomes the text for no hits; several
    // entries are joined with a plus sign.
    rows.push(
      [t('aiContext.paths'), diagnostics.retrieval.join(' + ') || t('aiContext.noHits')],
      [
        t('aiContext.budget'),
        `${formatCount(includedChars)} / ${formatCount(originalChars)}${t('aiContext.characters')}${coverageText}`,
      ],
    )
  }
  return (
    <div className="flex max-h-80 min-h-24 resize-y gap-x-8 gap-y-3 overflow-auto max-lg:flex-col">
      <dl className="grid w-[420px] max-w-full shrink-0 grid-cols-[auto_1fr] content-start gap-x-4 gap-y-1">
        {rows.map(([label, value]) => (
          <div key={label} className="contents">
            <dt>{label}</dt>
            <dd className="min-w-0 break-words text-primary tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
      {diagnostics && (
        <div className="min-w-0 flex-1">
          <div className="flex items-center justify-between">
            <h3 className="ui-caption">{diagnostics.hits.length > 0 && t('aiContext.hits')}</h3>
            <button type="button" onClick={() => void downloadAiDiagnostics(diagnostics)} className={quietButtonClass}>
              <Download />
              {t('aiContext.export')}
            </button>
          </div>
          <ol>
            {diagnostics.hits.map((hit, hitIndex) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same note may be hit twice
              <li key={hitIndex} className="border-line border-t py-1.5">
                <p className="flex gap-3">
                  <span className="min-w-0 flex-1 truncate text-primary">
                    {hitIndex + 1}. {hit.title}
                  </span>
                  <span className="text-xs tabular-nums">
                    {hit.rankReason}
                    {hit.score !== undefined && ` · ${hit.score.toFixed(3)}`}
                  </span>
                </p>
                <p className="line-clamp-2 break-words">{hit.preview}</p>
              </li>
            ))}
          </ol>
        </div>
      )}
    </div>
  )
}

/**
 * Missing and empty times both count as never indexed. If formatting yields an empty string, the
 * raw value is shown, so that the information isn't lost.
 */
function formatLastIndexedAt(time: string | null | undefined, neverText: string): string {
  if (!time) return neverText
  return formatDayAndTime(time) || time
}

/**
 * Works like `useState`, but the value outlives the component through local storage.
 */
function useCollapsed() {
  // The function form reads the storage only on mount. Anything other than '1', including a
  // missing entry, means expanded.
  const [isCollapsed, setCollapsed] = useState(() => readLocalStorage(collapsedKey) === '1')
  // Also runs after mounting, so the key is written even if the user never toggles. `void` drops
  // the return value, because React would take it for a cleanup function.
  useEffect(() => void writeLocalStorage(collapsedKey, isCollapsed ? '1' : '0'), [isCollapsed])
  return [isCollapsed, setCollapsed] as const
}
