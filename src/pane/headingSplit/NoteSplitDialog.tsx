/*
 * Cuts a note at its H1 or H2 headings into separate notes, and can take the cut back. On opening,
 * pending edits are saved and the server's copy is read; the sections on offer are scanned from
 * that copy. The chosen sections are sent with the copy's version, and the answer swaps the form
 * for a result view with an undo button. If the server reports block links that need confirmation,
 * the same button has to be pressed again. Splitting and undoing both hand the returned source
 * note to the open session.
 */
import { Check, Scissors } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Note, NoteSplitResult } from '@/api/records'
import { NoteSplitError, splitNoteByHeadings, undoNoteSplit } from '@/api/routes/noteSplits'
import { type NoteSection, type SectionLevel, scanSections } from '@/content/headingSections'
import { messageOf } from '@/lib/errors'
import { formatNumber } from '@/lib/formatDate'
import { randomUuid } from '@/lib/randomUuid'
import { readNoteFromServer } from '@/offline'
import { useAppActions } from '@/shell/store'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, WarningLine } from '@/ui/Field'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Select } from '@/ui/Select'
import { WaitingLine } from '@/ui/Spinner'
import { saveAllToServer, showReplacedText } from '../controller/rewrite'
import type { NoteSession } from '../controller/state'
import { detectSplitLevel } from './splitLevel'
import { useTargetNotebooks } from './useTargetNotebooks'
import './texts'

/**
 * `as const` types each option as 1 or 2 rather than number, so it can index `sectionsByLevel`
 * directly.
 */
const levels = [1, 2] as const

export function NoteSplitDialog({ session, onClose }: { session: NoteSession; onClose(): void }) {
  const { t } = useTranslation()
  const app = useAppActions()
  // `note` stays null until saving and reading have both succeeded. Sections, request and version
  // all come from this copy, not from `session.note`, which only supplies starting values.
  const { note, loadError } = useLatestText(session)
  // Detection runs once, on the session's copy, and falls back to level 1 if it finds none. When
  // the server's text arrives, the level isn't detected again, so a choice made by the user stays.
  const [level, setLevel] = useState<SectionLevel>(() => detectSplitLevel(session.note) ?? 1)
  const [selected, setSelected] = useState<ReadonlySet<number>>(new Set())
  const [keepsPreamble, setKeepsPreamble] = useState(true)
  const [notebookId, setNotebookId] = useState(session.note.notebookId)
  // Above 0, a confirmation is pending: the button turns destructive and the next request
  // acknowledges the risk. Anything that changes the set of sections must put this back to 0,
  // since the count belongs to the selection it was reported for.
  const [blockLinks, setBlockLinks] = useState(0)
  // While set, the dialog can't be dismissed. The value tells which of the two buttons shows the
  // busy state.
  const [busy, setBusy] = useState<'split' | 'undo' | null>(null)
  const [error, setError] = useState('')
  const [result, setResult] = useState<NoteSplitResult | null>(null)
  // Kept in a ref because it must survive renders but is never displayed. `key` is the request
  // that `id` was made for.
  const operation = useRef({ key: '', id: '' })
  const body = useRef<HTMLDivElement>(null)

  // Both levels are scanned together because the level choice shows a section count for each. The
  // memo also keeps the arrays identical between renders; with new arrays each time, the effect
  // below would keep resetting the selection.
  const sectionsByLevel = useMemo(() => {
    const untitled = (number: number) => t('noteSplit.untitled', { number })
    const scan = (scannedLevel: SectionLevel) =>
      note ? scanSections(note.content ?? '', note.contentFormat, scannedLevel, untitled).sections : []
    return { 1: scan(1), 2: scan(2) }
  }, [note, t])

  const sections = sectionsByLevel[level]
  // Selects everything whenever other sections appear, which happens on loading and on switching
  // the level. Indexes of one level mean nothing at the other: with 5 sections at H2 and 2 at H1,
  // index 4 would point nowhere after the switch.
  useEffect(() => {
    setSelected(new Set(sections.map(({ index }) => index)))
    setBlockLinks(0)
  }, [sections])

  // Changes made by the user go through here so that a pending confirmation is withdrawn along
  // with the selection it was asked for.
  const selectSections = (next: ReadonlySet<number>) => {
    setSelected(next)
    setBlockLinks(0)
  }

  // Shared by split and undo, since both replace the text of the source note on the server. The
  // notebook refresh isn't awaited, so it doesn't hold up the dialog.
  const showSource = (source: Note) => {
    showReplacedText(session, source, 'note-split')
    void app.refreshNotebooks()
  }

  const split = async () => {
    if (!note) return
    setBusy('split')
    setError('')
    // Sorting makes the order of clicks irrelevant: unticking section 0 and ticking it again
    // leaves the set as 1, 2, 0, yet the request still says 0, 1, 2 and keeps its key. The numeric
    // comparison matters too, as the default sort would put 10 before 2.
    const request = {
      version: note.version,
      headingLevel: level,
      sectionIndexes: [...selected].sort((a, b) => a - b),
      targetNotebookId: notebookId || note.notebookId,
      preservePreamble: keepsPreamble,
      acknowledgeBlockLinkRisk: blockLinks > 0,
    }
    // The operation id makes retries idempotent if a response was lost.
    const key = JSON.stringify(request)
    // An unchanged request reuses its id, while any difference gets a new one. Confirming block
    // links flips `acknowledgeBlockLinkRisk` from false to true, so the confirmed attempt counts
    // as a new operation.
    if (operation.current.key !== key) operation.current = { key, id: randomUuid() }
    try {
      const answer = await splitNoteByHeadings(note.id, { ...request, operationId: operation.current.id })
      setResult(answer)
      setBlockLinks(0)
      showSource(answer.sourceNote)
    } catch (error) {
      // Errors of other kinds become an empty object, which leaves `code` undefined and the count
      // 0, so they end up as a plain message below.
      const { code, blockLinkCount = 0 } = error instanceof NoteSplitError ? error : {}
      // A count of 0 is shown as an ordinary error, because `blockLinks` at 0 would display no
      // warning and ask for nothing. With a count of 3, the warning appears and the button asks to
      // accept the risk.
      if (code === 'BLOCK_LINKS_REQUIRE_CONFIRMATION' && blockLinkCount > 0) setBlockLinks(blockLinkCount)
      else setError(messageOf(error, t('noteSplit.failed')))
    }
    // Reached after success and failure alike, since the catch block doesn't rethrow. After
    // success it enables the finish button of the result view.
    setBusy(null)
  }

  const undo = async () => {
    if (!result) return
    setBusy('undo')
    setError('')
    try {
      // Undo needs the operation id from the server's answer as well as the source note. The
      // session gets the restored text before the dialog closes.
      showSource((await undoNoteSplit(result.sourceNote.id, result.operationId)).sourceNote)
      onClose()
    } catch (error) {
      setError(messageOf(error, t('noteSplit.undoFailed')))
      // Only failure clears the busy state, so that undo can be tried again; success closes the
      // dialog instead.
      setBusy(null)
    }
  }

  const isRichText = note?.contentFormat === 'tiptap-json'
  // Two sections must exist, but one selected is enough: 1 of 3 can be split off, while a note
  // with a single section can't be split at all.
  const canApply = note !== null && sections.length >= 2 && selected.size > 0
  // A failed split or undo takes precedence over a loading error, as there is only one error line.
  const shownError = error || loadError
  return (
    <Dialog
      open
      onOpenChange={onClose}
      icon={<Scissors />}
      title={t('noteSplit.title')}
      description={!result && t(isRichText ? 'noteSplit.richTextHint' : 'noteSplit.markdownHint')}
      size="lg"
      // Keep the dialog open: text typed before the new content arrives would be lost.
      dismissible={busy === null}
      initialFocus={body}
      footer={
        result ? (
          <>
            <Button variant="outline" busy={busy === 'undo'} onClick={undo}>
              {t('noteSplit.undo')}
            </Button>
            <Button disabled={busy !== null} onClick={onClose}>
              {t('noteSplit.finish')}
            </Button>
          </>
        ) : (
          <>
            <Button variant="ghost" disabled={busy !== null} onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button
              variant={blockLinks > 0 ? 'destructive' : 'default'}
              busy={busy === 'split'}
              disabled={!canApply}
              onClick={split}
            >
              {blockLinks > 0 ? t('noteSplit.acceptRisk') : t('noteSplit.apply', { count: selected.size })}
            </Button>
          </>
        )
      }
      className="md:max-h-[min(100%,720px)] md:max-w-xl"
    >
      <div ref={body} tabIndex={-1} className="outline-none">
        {result ? (
          <SplitResult result={result} />
        ) : note ? (
          <div className="space-y-4">
            <SegmentedChoice
              label={t('noteSplit.level')}
              value={String(level)}
              options={levels.map((option) => ({
                value: String(option),
                label: t('noteSplit.levelOption', { level: option, count: sectionsByLevel[option].length }),
              }))}
              onChange={(option) => setLevel(option === '1' ? 1 : 2)}
            />
            <NotebookField note={note} value={notebookId} onChange={setNotebookId} />
            <div>
              <Checkbox
                checked={keepsPreamble}
                label={t('noteSplit.keepPreamble')}
                onCheckedChange={setKeepsPreamble}
              />
              <p className="mt-0.5 pl-6 text-sm text-tertiary">{t('noteSplit.preambleHint')}</p>
            </div>
            {sections.length < 2 ? (
              <WarningLine>{t('noteSplit.tooFew', { level, count: sections.length })}</WarningLine>
            ) : (
              <SectionList sections={sections} selected={selected} onChange={selectSections} />
            )}
            {blockLinks > 0 && (
              <WarningLine role="alert">
                <p className="font-medium">{t('noteSplit.blockLinks', { count: blockLinks })}</p>
                <p>{t(isRichText ? 'noteSplit.blockLinksRichText' : 'noteSplit.blockLinksMarkdown')}</p>
              </WarningLine>
            )}
          </div>
        ) : (
          !loadError && <WaitingLine className="py-12">{t('noteSplit.loading')}</WaitingLine>
        )}
        <ErrorLine text={shownError} className="mt-4" />
      </div>
    </Dialog>
  )
}

/** Saves everything typed and loads the server's text, which is what gets split. */
function useLatestText(session: NoteSession) {
  // The caller gets one of three states: both values empty while loading, `note` once it is ready,
  // or `loadError`. The dialog shows its waiting line only in the first.
  const { t } = useTranslation()
  const [note, setNote] = useState<Note | null>(null)
  const [loadError, setLoadError] = useState('')
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the dialog opens
  useEffect(() => {
    // Cleared by the cleanup when the dialog closes or the session changes, so that a late answer
    // isn't taken for the current note.
    let isCurrent = true
    const load = async () => {
      try {
        // Must come before reading: otherwise the server's copy would lack what was just typed,
        // and the sections would be cut from older text. That is also why a failed save ends
        // loading here instead of going on.
        await saveAllToServer(session)
      } catch (error) {
        console.error('[pane] not saved:', error)
        setLoadError(t('noteSplit.notSaved'))
        return
      }
      try {
        const latest = await readNoteFromServer(session.noteId)
        if (!isCurrent) return
        // Sections can be scanned in these two formats only. Any other leaves `note` null, which
        // keeps the split button disabled.
        if (latest.contentFormat === 'markdown' || latest.contentFormat === 'tiptap-json') setNote(latest)
        else setLoadError(t('noteSplit.unsupported'))
      } catch (error) {
        setLoadError(messageOf(error, t('noteSplit.loadFailed')))
      }
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [session])

  return { note, loadError }
}

function NotebookField({ note, value, onChange }: { note: Note; value: string; onChange(notebookId: string): void }) {
  const { t } = useTranslation()
  const options = useTargetNotebooks(note)
  // Without options the field disappears, and the notebook id held by the dialog is sent
  // unchanged.
  if (options.length === 0) return null
  return (
    <div>
      <p className="mb-1 font-medium text-secondary">{t('noteSplit.notebook')}</p>
      <Select
        aria-label={t('noteSplit.notebook')}
        value={value}
        options={options}
        onValueChange={onChange}
        className="w-full"
      />
    </div>
  )
}

interface SectionListProps {
  sections: readonly NoteSection[]
  selected: ReadonlySet<number>
  onChange(selected: ReadonlySet<number>): void
}

function SectionList({ sections, selected, onChange }: SectionListProps) {
  const { t } = useTranslation()
  const count = sections.length
  // With 5 sections and 2 selected, 3 stay in the note. The subtraction works because the dialog
  // replaces the selection whenever the sections change, so no foreign indexes remain in it.
  const retained = count - selected.size
  const indexes = sections.map(({ index }) => index)
  const toggle = (index: number) => {
    // Works on a copy, as the set is React state: changing it in place would keep the same
    // reference, and React would skip the update.
    const next = new Set(selected)
    // `delete` returns true if the index was present, so one call both removes and tests; only an
    // absent index is added.
    if (!next.delete(index)) next.add(index)
    onChange(next)
  }
  return (
    <section aria-label={t('noteSplit.sections')}>
      <header className="flex items-center gap-1 border-line border-b pb-1.5">
        <p className="min-w-0 flex-1 text-sm text-tertiary tabular-nums">
          {t('noteSplit.selected', { chosen: selected.size, count })}
          {retained > 0 ? t('noteSplit.retained', { count: retained }) : t('noteSplit.all')}
        </p>
        <Button size="sm" variant="ghost" disabled={retained === 0} onClick={() => onChange(new Set(indexes))}>
          {t('noteSplit.selectAll')}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          onClick={() => onChange(new Set(indexes.filter((index) => !selected.has(index))))}
        >
          {t('noteSplit.invert')}
        </Button>
      </header>
      <ul>
        {sections.map(({ index, title, sourceCharacters }) => (
          <li key={index} className="flex items-center border-line border-b last:border-b-0">
            <Checkbox
              checked={selected.has(index)}
              label={
                <>
                  <span className="w-5 shrink-0 text-right text-quaternary tabular-nums">{index + 1}</span>
                  <span className="truncate text-primary">{title}</span>
                </>
              }
              onCheckedChange={() => toggle(index)}
              className="min-w-0 flex-1 py-2 max-md:py-3"
            />
            <span className="shrink-0 pl-3 text-quaternary text-sm tabular-nums">
              {t('noteSplit.characters', { formatted: formatNumber(sourceCharacters) })}
            </span>
          </li>
        ))}
      </ul>
      {selected.size === 0 && <p className="pt-2 text-warning">{t('noteSplit.noneSelected')}</p>}
    </section>
  )
}

function SplitResult({ result }: { result: NoteSplitResult }) {
  const { t } = useTranslation()
  // A missing count is treated as 0, which hides the warning about accepted links.
  const { createdNotes, retainedSectionCount, blockLinkWarningCount = 0 } = result
  return (
    <div className="space-y-3">
      <div role="status" className="flex items-start gap-2">
        <Check className="mt-0.5 size-4 shrink-0 text-success" />
        <div>
          <p className="font-semibold">{t('noteSplit.done')}</p>
          <p className="text-secondary">
            {t('noteSplit.created', { count: createdNotes.length })}{' '}
            {retainedSectionCount > 0
              ? t('noteSplit.alsoRetained', { count: retainedSectionCount })
              : t('noteSplit.isDirectory')}
          </p>
        </div>
      </div>
      {blockLinkWarningCount > 0 && (
        <WarningLine>{t('noteSplit.acceptedLinks', { count: blockLinkWarningCount })}</WarningLine>
      )}
      <ol className="divide-y divide-line border-line border-y">
        {createdNotes.map(({ id, title }, index) => (
          <li key={id} className="flex gap-2 py-1.5">
            <span className="w-5 shrink-0 text-right text-quaternary tabular-nums">{index + 1}</span>
            <span className="min-w-0 truncate">{title}</span>
          </li>
        ))}
      </ol>
      <p className="text-sm text-tertiary">{t('noteSplit.undoHint')}</p>
    </div>
  )
}
