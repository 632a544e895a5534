/*
 * Takes files from the user, lets them adjust the selection and the target, and shows how the
 * import went. Files go from FilePicker through read into the state of usePickedFiles, the lists
 * below edit that state, and the import button starts useFileImport, which sends it. The two hooks
 * keep separate state, so read and clear also reset the progress and report of the import. Without
 * files the drop area is shown, with the last outcome above it; with files, the list, target and
 * button take its place.
 */
import clsx from 'clsx'
import { Upload, X } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace } from '@/api/session'
import { type ImportProgress, ImportProgressLine, ImportReport } from '@/import/importPanelParts'
import { SiyuanProgressCard } from '@/import/siyuan/SiyuanProgressCard'
import { getDroppedFolders } from '@/lib/droppedFolders'
import { useObservableValue } from '@/lib/observableValue'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { Radio } from '@/ui/Radio'
import { switchWorkspace } from '@/workspace/workspaces'
import type { ScopeTarget } from '../dataScope'
import { Notice } from '../parts'
import { type ImportFormat, loadImportFormatPref, saveImportFormatPref } from './importMethods'
import { ImportTarget, PickedFilesList } from './PickedFilesList'
import { useFileImport } from './useFileImport'
import { usePickedFiles } from './usePickedFiles'
import '../texts'

interface FileImportPanelProps {
  method: 'siyuan' | 'generic'
  target: ScopeTarget
}

/**
 * Both methods share this list. It filters the file dialog only; dropped files reach onFiles
 * without being compared with it.
 */
const acceptedTypes = '.md,.txt,.markdown,.html,.htm,.pdf,.zip,.png,.jpg,.jpeg,.gif,.webp,.svg,.bmp'

export function FileImportPanel({ method, target }: FileImportPanelProps) {
  const { t } = useTranslation()
  // The stored format is read once, on mount. A changed method would keep the old format, so
  // ImportHub gives the panel a key per method.
  const [format, setFormat] = useState(() => loadImportFormatPref(method))
  const [duplicates, setDuplicates] = useState<'merge' | 'unique'>('merge')
  const isCurrentWorkspace = target.workspaceId === getCurrentWorkspace()
  const isDisabled = target.isImportOff || target.workspaceId === ''

  // Also handed to usePickedFiles as onFormat, so a format reported from there is stored as the
  // preference too, not just shown.
  const chooseFormat = (next: ImportFormat) => {
    setFormat(next)
    saveImportFormatPref(method, next)
  }

  const picked = usePickedFiles({ method, isCurrentWorkspace, onFormat: chooseFormat })
  const { files, report, error } = picked
  const selectedFiles = files.filter(({ selected }) => selected)
  // The empty alternative lets a record with an empty source count as Markdown. The match covers
  // the whole string, so 'MD' passes but 'siyuan-sy' and 'html' do not. In the generic panel, one
  // such file among the selected ones hides the choice of format.
  const isMarkdown = selectedFiles.every(({ source }) => /^(?:|md|markdown|siyuan)$/i.test(source))
  // every is true for an empty list, so the length is checked as well. Without that, the generic
  // panel would offer a format before anything is selected.
  const hasFormat = method === 'siyuan' || (selectedFiles.length > 0 && isMarkdown)
  // While the choice is hidden, the stored preference must not apply: selected files with the
  // sources 'md' and 'pdf' go out as 'tiptap-json', even if the radio was last set to Markdown.
  const fileImport = useFileImport({
    picked,
    target,
    isCurrentWorkspace,
    format: hasFormat ? format : 'tiptap-json',
    duplicateStrategy: duplicates,
  })
  const { progress, isImporting } = fileImport

  // Dropped folders are in the list too and are taken out by object identity, so both arrays must
  // hold the same File objects. With three items of which one is a folder, two files are read and
  // then the message about folders is set; with just a folder, nothing is read and the message
  // remains.
  const read = async (list: readonly File[], folders: readonly File[] = []) => {
    fileImport.clear()
    if (list.length > folders.length) await picked.read(list.filter((file) => !folders.includes(file)))
    if (folders.length > 0) picked.setError(t('fileImport.noFolders'))
  }

  const clear = () => {
    fileImport.clear()
    picked.clear()
  }

  /** Shown above the button that was pressed, since the space below it may be out of view. */
  const outcome = (
    <>
      <ImportState progress={progress} />
      {fileImport.importedCount !== null && (
        <ImportDone
          count={fileImport.importedCount}
          target={target}
          isCurrentWorkspace={isCurrentWorkspace}
          onClose={fileImport.dismiss}
        />
      )}
      <ImportReport lines={fileImport.missingContent} />
    </>
  )

  const name = method === 'siyuan' ? 'siyuanImportPanel' : 'genericImportPanel'
  return (
    <section className="flex flex-col gap-4">
      <header>
        <h4 className="font-semibold">{t(`dataManager.${name}Title`)}</h4>
        <p className="mt-0.5 text-sm text-tertiary">{t(`dataManager.${name}Desc`)}</p>
      </header>
      {hasFormat && <FormatChoice format={format} onChange={chooseFormat} />}
      {error && <Notice message={{ kind: 'error', text: error }} />}
      {files.length === 0 && outcome}
      <FilePicker
        method={method}
        isShown={files.length === 0}
        isDisabled={isDisabled}
        isReading={picked.isReading}
        onFiles={read}
      />
      {report.length > 0 && (
        <Notice message={{ kind: 'info', text: [t('dataManager.siyuanImportReportTitle'), ...report].join('\n') }} />
      )}
      {files.length > 0 && (
        <>
          <PickedFilesList files={files} isImporting={isImporting} onChange={picked.setFiles} onClear={clear} />
          <ImportTarget
            picked={picked}
            isCurrentWorkspace={isCurrentWorkspace}
            duplicates={duplicates}
            onDuplicatesChange={setDuplicates}
          />
          {outcome}
          <Button
            busy={isImporting}
            disabled={selectedFiles.length === 0 || isDisabled}
            onClick={fileImport.start}
            className="self-start"
          >
            {isImporting ? t('dataManager.importing') : t('dataManager.importButton', { count: selectedFiles.length })}
          </Button>
        </>
      )}
      <SiyuanProgressCard />
    </section>
  )
}

/**
 * Subscribes to the progress here rather than in the panel, so that a step redraws this small
 * part. For 'done' it shows nothing, as ImportDone reports the count.
 */
function ImportState({ progress }: { progress: ImportProgress }) {
  const current = useObservableValue(progress)
  if (current?.phase === 'uploading') return <ImportProgressLine progress={progress} />
  return current?.phase === 'error' ? <Notice message={{ kind: 'error', text: current.message }} /> : null
}

function FormatChoice({ format, onChange }: { format: ImportFormat; onChange(format: ImportFormat): void }) {
  const { t } = useTranslation()
  // Radios with the same name form one group in the browser, so the generated id keeps two of
  // these choices on a page apart.
  const radioName = useId()
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
      <span className="text-secondary">{t('dataManager.siyuanImportFormatLabel')}</span>
      {(['markdown', 'tiptap-json'] as const).map((one) => (
        <Radio
          key={one}
          name={radioName}
          checked={format === one}
          onChoose={() => onChange(one)}
          label={t(
            one === 'markdown' ? 'dataManager.siyuanImportFormatMarkdown' : 'dataManager.siyuanImportFormatRichText',
          )}
        />
      ))}
      <p className="w-full text-sm text-tertiary">
        {t(
          format === 'markdown'
            ? 'dataManager.siyuanImportFormatMarkdownHint'
            : 'dataManager.siyuanImportFormatRichTextHint',
        )}
      </p>
    </div>
  )
}

interface FilePickerProps {
  method: FileImportPanelProps['method']
  isShown: boolean
  isDisabled: boolean
  isReading: boolean
  onFiles(files: readonly File[], folders?: readonly File[]): void
}

/**
 * isShown hides the button but not the input, which stays in the page and still accepts files.
 */
function FilePicker({ method, isShown, isDisabled, isReading, onFiles }: FilePickerProps) {
  const { t } = useTranslation()
  const picker = useRef<HTMLInputElement>(null)
  const [isOver, setOver] = useState(false)
  const isSiyuan = method === 'siyuan'
  return (
    <>
      {isShown && (
        <button
          type="button"
          disabled={isDisabled || isReading}
          onClick={onFirstClick(() => picker.current?.click())}
          onDragOver={(event) => {
            // Without this the browser refuses the drop and onDrop is not called.
            event.preventDefault()
            setOver(true)
          }}
          onDragLeave={() => setOver(false)}
          onDrop={(event) => {
            // Keeps the browser from opening the dropped file in place of the app.
            event.preventDefault()
            setOver(false)
            // A drop doesn't go through the click of the button, so the target is checked again
            // here.
            if (!isDisabled) onFiles([...event.dataTransfer.files], getDroppedFolders(event.dataTransfer))
          }}
          className={clsx(
            'flex flex-col items-center gap-1 rounded-card border border-strong border-dashed px-4 py-8 text-center hover:bg-hover disabled:opacity-50',
            isOver && 'border-accent bg-active',
          )}
        >
          <Upload className="mb-1 size-5 text-tertiary" />
          <span className="font-medium">
            {t(isSiyuan ? 'dataManager.chooseSiyuanExport' : 'dataManager.dropFilesHere')}
          </span>
          <span className="text-sm text-tertiary">
            {t(isSiyuan ? 'dataManager.siyuanImportSupportedHint' : 'dataManager.supportedFiles')}
          </span>
        </button>
      )}
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        accept={acceptedTypes}
        onChange={(event) => {
          // The files are copied first, because clearing the value empties the list that belongs
          // to the input.
          const picked = [...(event.target.files ?? [])]
          // With the value left in place, choosing the same file again would not fire a change
          // event.
          event.target.value = ''
          if (picked.length > 0) onFiles(picked)
        }}
      />
    </>
  )
}

interface ImportDoneProps {
  count: number
  target: ScopeTarget
  isCurrentWorkspace: boolean
  onClose(): void
}

/**
 * The switch button appears just for a target other than the current space. onClose is the dismiss
 * of useFileImport, which sets the count back to null and so removes this notice.
 */
function ImportDone({ count, target, isCurrentWorkspace, onClose }: ImportDoneProps) {
  const { t } = useTranslation()
  const text = `${t('dataManager.importDoneTitle', { count })}\n${t('dataManager.importDoneTargetLabel')}${target.name}`
  return (
    <div className="flex items-start gap-2">
      <div className="min-w-0 flex-1">
        <Notice message={{ kind: 'success', text }} />
      </div>
      {!isCurrentWorkspace && (
        <Button variant="outline" onClick={() => void switchWorkspace(target.workspaceId)}>
          {t('dataManager.importDoneSwitch')}
        </Button>
      )}
      <IconButton label={t('common.close')} onClick={onClose}>
        <X />
      </IconButton>
    </div>
  )
}
