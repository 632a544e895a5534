/*
 * Renders three cards, side by side on wide screens: one turns a document into a Markdown preview,
 * one imports files, and one formats a batch of notes. Each card keeps its own busy flag and
 * result, so one can work while another is still waiting. The two file cards share FileCard, which
 * passes both picked and dropped files to a single onFiles callback. Import and formatting turn
 * the counts from the server into an Outcome, which ResultLine shows as a success or an error.
 */
import clsx from 'clsx'
import { CircleCheck, Copy, FileText, FolderInput, ListChecks, X } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { isWritableNote } from '@/api/records'
import type { BatchCounts } from '@/api/routes/ai'
import { t } from '@/i18n'
import { sliceText } from '@/lib/sliceText'
import { copyTextToClipboard } from '@/platform/clipboard'
import { pickFile, pickFiles } from '@/platform/pickFile'
import { showConfirmDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { useFileDrop } from '@/ui/useFileDrop'
import { aiFailureText } from '../failure'
import '../texts'

interface KnowledgeToolsSectionProps {
  /** Folders locked with a password. */
  lockedNotebookIds: ReadonlySet<string>
  onImported(): void
}

/**
 * Used both as the filter of the file picker and, split at the commas, as a list of name endings
 * for dropped files. Entries must be lower case and have no spaces around them, or dropped files
 * wouldn't match.
 */
const parsedTypes = '.doc,.docx,.csv,.tsv,.txt,.md,.html,.htm'
const importedTypes = `${parsedTypes},.json`
const maxFormattedNotes = 20
/**
 * Limits only what is displayed. The copy button still passes on the whole Markdown.
 */
const previewLength = 1000

export function KnowledgeToolsSection({ lockedNotebookIds, onImported }: KnowledgeToolsSectionProps) {
  return (
    <div className="grid gap-2 text-left md:grid-cols-3">
      <DocumentParsing />
      <KnowledgeImport onImported={onImported} />
      <BatchFormatting lockedNotebookIds={lockedNotebookIds} />
    </div>
  )
}

function DocumentParsing() {
  const { t } = useTranslation()
  const [isBusy, setBusy] = useState(false)
  const [filename, setFilename] = useState('')
  // Null means there is no preview. An empty string is a result too and opens the preview.
  const [preview, setPreview] = useState<string | null>(null)
  const [error, setError] = useState('')

  // Takes only the first file, even if several are dropped. The busy check is needed here because
  // a drop doesn't go through the button.
  const parse = async ([file]: readonly File[]) => {
    if (!file || isBusy) return
    setBusy(true)
    setFilename(file.name)
    // Without this, a failed attempt would leave the previous document's text under the new
    // filename.
    setPreview(null)
    setError('')
    try {
      setPreview((await api.parseDocument(file, { formatMode: 'note' })).markdown)
    } catch (error) {
      setError(aiFailureText(error))
    }
    setBusy(false)
  }
  return (
    <FileCard
      icon={<FileText />}
      title={t('aiChat.docParse')}
      description={t('aiChat.docParseDesc')}
      button={t(isBusy ? 'aiChat.parsing' : 'aiChat.uploadDoc')}
      hint={t('aiChat.uploadDocHint')}
      types={parsedTypes}
      busy={isBusy}
      onFiles={parse}
      className={clsx(preview !== null && 'md:col-span-3')}
    >
      <ErrorLine text={error} className="mt-2" />
      {preview !== null && (
        <section aria-label={t('aiChat.previewResult')} className="mt-2 rounded-button border border-line">
          <header className="flex items-center border-line border-b pr-1 pl-2.5">
            <span className="min-w-0 flex-1 truncate font-medium text-sm">{filename}</span>
            <IconButton label={t('aiChat.copyMarkdown')} onClick={() => void copyTextToClipboard(preview)}>
              <Copy />
            </IconButton>
            <IconButton label={t('aiChat.closePreview')} onClick={() => setPreview(null)}>
              <X />
            </IconButton>
          </header>
          <p className="max-h-60 overflow-y-auto whitespace-pre-wrap break-words p-2.5 text-sm">
            {sliceText(preview, 0, previewLength)}
            {preview.length > previewLength && '...'}
          </p>
        </section>
      )}
    </FileCard>
  )
}

interface Outcome {
  text: string
  /**
   * If missing, the outcome is shown as a success.
   */
  hasFailed?: boolean
}

function KnowledgeImport({ onImported }: { onImported(): void }) {
  const { t } = useTranslation()
  const [isBusy, setBusy] = useState(false)
  const [result, setResult] = useState<Outcome | null>(null)

  const importFiles = async (files: readonly File[]) => {
    if (files.length === 0 || isBusy) return
    setBusy(true)
    setResult(null)
    try {
      const counts = await api.importToKnowledge(files)
      setResult(toOutcome('aiChat.importSuccess', counts))
      // Runs whenever the request itself succeeds, even if the counts say that some or all files
      // failed.
      onImported()
    } catch (error) {
      setResult(failed(error))
    }
    setBusy(false)
  }
  return (
    <FileCard
      icon={<FolderInput />}
      title={t('aiChat.importKnowledge')}
      description={t('aiChat.importKnowledgeDesc')}
      button={t(isBusy ? 'aiChat.importing' : 'aiChat.importFiles')}
      hint={t('aiChat.importFilesHint')}
      types={importedTypes}
      multiple
      busy={isBusy}
      onFiles={importFiles}
    >
      {result && <ResultLine {...result} />}
    </FileCard>
  )
}

const failed = (error: unknown): Outcome => ({ text: aiFailureText(error), hasFailed: true })

function toOutcome(
  key: 'aiChat.importSuccess' | 'aiChat.formatSuccess',
  { success, failed: failedCount, reason = '' }: BatchCounts,
): Outcome {
  // The reason goes on its own line. Without one, trim removes the line break left at the end.
  const text = `${t(key, { success, failed: failedCount })}\n${reason}`.trim()
  // A partial success isn't shown as an error: 3 formatted and 2 failed gives false, 0 and 2 gives
  // true, and 0 and 0 gives false.
  return { text, hasFailed: success === 0 && failedCount > 0 }
}

function BatchFormatting({ lockedNotebookIds }: { lockedNotebookIds: ReadonlySet<string> }) {
  const { t } = useTranslation()
  const [isBusy, setBusy] = useState(false)
  const [result, setResult] = useState<Outcome | null>(null)

  const format = async () => {
    // Stays set while the notes load and the dialog is open. If the user declines, the card
    // returns to idle without a result.
    setBusy(true)
    setResult(null)
    try {
      // Filtering comes before the limit, so excluded notes don't use up places: if the first 5 of
      // 30 notes are locked, the next 20 are taken. A note in a locked folder is excluded by its
      // folder id, even if it isn't marked as locked itself.
      const notes = (await api.getNotes())
        .filter((note) => !note.isLocked && !note.isTrashed && isWritableNote(note))
        .filter(({ notebookId }) => !lockedNotebookIds.has(notebookId))
        .slice(0, maxFormattedNotes)
      // The names come from the same limited list as the ids sent below, so the dialog lists
      // exactly the notes that will be formatted.
      const names = notes.map(({ title }) => title || t('common.untitledNote'))
      if (notes.length === 0) setResult({ text: t('aiTools.nothingToFormat') })
      else if (await confirm(names)) {
        setResult(toOutcome('aiChat.formatSuccess', await api.batchFormatNotes(notes.map(({ id }) => id))))
      }
    } catch (error) {
      setResult(failed(error))
    }
    setBusy(false)
  }

  // Defined after format, which is fine because format only runs on a click, when this constant
  // has been set. It also hides the browser's global confirm in this component.
  const confirm = (names: readonly string[]) =>
    showConfirmDialog({
      title: t('aiChat.batchFormat'),
      description: `${t('aiTools.formatAsk')}\n\n${names.join(t('common.separator'))}\n\n${t('aiTools.formatSafe')}`,
      confirmText: t('aiChat.batchFormat'),
    })
  return (
    <Card icon={<ListChecks />} title={t('aiChat.batchFormat')} description={t('aiChat.batchFormatDesc')}>
      <Button size="sm" variant="outline" busy={isBusy} onClick={format}>
        {t(isBusy ? 'aiChat.formatting' : 'aiChat.batchFormat')}
      </Button>
      <Hint>{t('aiChat.selectNotesHint')}</Hint>
      {result && <ResultLine {...result} />}
    </Card>
  )
}

interface CardProps {
  icon: ReactNode
  title: string
  description: string
  className?: string
  children: ReactNode
}

/**
 * The remaining props, such as the drop handlers from FileCard, are spread first, so they can't
 * replace the label or the class name.
 */
function Card({ icon, title, description, className, children, ...rest }: CardProps & ComponentProps<'section'>) {
  return (
    <section
      {...rest}
      aria-label={title}
      className={clsx('min-w-0 rounded-card border border-line p-3 transition-colors', className)}
    >
      <h3 className="flex items-center gap-2 font-medium text-primary [&_svg]:size-4 [&_svg]:text-tertiary">
        {icon}
        {title}
      </h3>
      <p className="mt-0.5 mb-2.5 text-sm text-tertiary">{description}</p>
      {children}
    </section>
  )
}

interface FileCardProps extends CardProps {
  button: string
  hint: string
  /** Accepted file extensions, in the format of a file input. */
  types: string
  /**
   * Affects only the picker. A drop passes on all its accepted files either way.
   */
  multiple?: boolean
  busy: boolean
  onFiles(files: readonly File[]): void
}

function FileCard({ button, hint, types, multiple, busy, onFiles, children, className, ...card }: FileCardProps) {
  const { isOver, handlers } = useFileDrop((dropped) => {
    // The picker's filter doesn't apply to drops, so the endings are checked here, ignoring case:
    // "Plan.MD" matches ".md". Other files are skipped silently, and if none remain, onFiles isn't
    // called.
    const files = dropped.filter(({ name }) => types.split(',').some((type) => name.toLowerCase().endsWith(type)))
    if (files.length > 0) onFiles(files)
  })
  const chooseFiles = async () => {
    const picked = await (multiple ? pickFiles(types) : pickFile(types))
    // One picked file and a list of files both become a flat array. Nothing happens if the picker
    // returns no value.
    if (picked) onFiles([picked].flat())
  }
  return (
    <Card {...card} {...handlers} className={clsx(isOver && 'border-accent bg-accent-muted', className)}>
      <Button size="sm" variant="outline" busy={busy} onClick={chooseFiles}>
        {button}
      </Button>
      <Hint>{hint}</Hint>
      {children}
    </Card>
  )
}

const Hint = ({ children }: { children: ReactNode }) => <p className="mt-2 text-tertiary text-xs">{children}</p>

/**
 * Both variants keep line breaks, because toOutcome puts the reason on a second line.
 */
function ResultLine({ text, hasFailed }: Outcome) {
  if (hasFailed) return <ErrorLine text={text} className="mt-2 whitespace-pre-line" />
  return (
    <p role="status" className="mt-2 flex items-start gap-1.5 break-words text-sm text-success">
      <CircleCheck className="mt-px size-3.5 shrink-0" />
      <span className="min-w-0 whitespace-pre-line">{text}</span>
    </p>
  )
}
