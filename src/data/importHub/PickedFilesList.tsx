/*
 * Shows the picked files with their checkboxes, and the choice of where their notes go. Neither
 * part keeps state of its own: the list hands a whole new array to onChange, and ImportTarget
 * reads the folder choice from picked and calls its setters. FileImportPanel feeds both from the
 * same usePickedFiles call.
 */
import { X } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { ImportRows } from '@/import/importPanelParts'
import type { ImportFileRecord } from '@/import/importService'
import { useAppValue } from '@/shell/store'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { Radio } from '@/ui/Radio'
import { Select } from '@/ui/Select'
import { formatDataSize } from '../formatDataSize'
import type { PickedFiles } from './usePickedFiles'
import '../texts'

interface PickedFilesListProps {
  files: readonly ImportFileRecord[]
  isImporting: boolean
  onChange(files: readonly ImportFileRecord[]): void
  onClear(): void
}

/**
 * Text keys for the kind shown in a row. The lookup is exact, so 'md' gives the Markdown label,
 * while 'markdown' or an empty source falls back to importSourceGeneric.
 */
const sources = {
  'siyuan-sy': 'importSourceSiyuanSy',
  siyuan: 'importSourceSiyuanMarkdown',
  md: 'importSourceMarkdown',
  html: 'importSourceHtml',
  pdf: 'importSourcePdf',
  txt: 'importSourceTxt',
} as const

export function PickedFilesList({ files, isImporting, onChange, onClear }: PickedFilesListProps) {
  const { t } = useTranslation()
  const selected = files.filter(({ selected }) => selected).length
  // An empty list would count as fully selected (0 of 0), but the panel doesn't show this list
  // without files. With 2 of 5 selected the box is indeterminate and a click selects all five; at
  // 5 of 5 a click deselects them.
  const areAllSelected = selected === files.length
  // Finds the row by object identity, so two files with the same title stay apart. The changed
  // file becomes a new object, and the array passed in is left as it was.
  const toggle = (file: ImportFileRecord) =>
    onChange(files.map((one) => (one === file ? { ...one, selected: !one.selected } : one)))
  return (
    <>
      <div className="flex items-center gap-3">
        <Checkbox
          checked={areAllSelected ? true : selected > 0 ? 'indeterminate' : false}
          label={t(areAllSelected ? 'dataManager.deselectAll' : 'dataManager.selectAll')}
          onCheckedChange={() => onChange(files.map((file) => ({ ...file, selected: !areAllSelected })))}
        />
        <span className="flex-1 text-sm text-tertiary tabular-nums">
          {t('dataManager.selectedCount', { selected, total: files.length })}
        </span>
        <IconButton label={t('common.cancel')} disabled={isImporting} onClick={onClear}>
          <X />
        </IconButton>
      </div>
      <ImportRows
        label={t('dataManager.importNotes')}
        items={files}
        rowOf={({ title, notebookPath, source, size, selected }) => ({
          name: title,
          location: notebookPath?.join(' / ') ?? '',
          kind: t(`dataManager.${sources[source as keyof typeof sources] ?? 'importSourceGeneric'}`),
          detail: formatDataSize(size),
          selected,
        })}
        emptyText=""
        disabled={isImporting}
        onToggle={toggle}
      />
    </>
  )
}

interface ImportTargetProps {
  picked: PickedFiles
  isCurrentWorkspace: boolean
  duplicates: 'merge' | 'unique'
  onDuplicatesChange(duplicates: 'merge' | 'unique'): void
}

/** Selects the target folder, or how folders are created. */
export function ImportTarget({ picked, isCurrentWorkspace, duplicates, onDuplicatesChange }: ImportTargetProps) {
  const { t } = useTranslation()
  const radioName = useId()
  // These folders are offered for the current space only. For another one they are left out, and
  // the select is disabled and stays on the automatic choice.
  const notebooks = useAppValue(({ notebooks }) => notebooks)
  // A chosen folder takes all the notes, so the per-file option is shown only without one, and not
  // if isZip is set. Merge or unique concerns folders created per file, so it appears once that
  // box is ticked. A known origin is named beside the select; an unknown one gets a hint below,
  // with its name if there is one.
  const { notebookId, isPerFile, origin } = picked
  return (
    <>
      <div className="flex flex-wrap items-center gap-3">
        <span className="text-secondary">{t('dataManager.importToNotebook')}</span>
        <Select
          aria-label={t('dataManager.importToNotebook')}
          value={isCurrentWorkspace ? notebookId : ''}
          disabled={!isCurrentWorkspace}
          options={[
            { value: '', label: t('dataManager.autoCreateNotebook') },
            ...(isCurrentWorkspace ? notebooks.map(({ id, name: title }) => ({ value: id, label: title })) : []),
          ]}
          onValueChange={picked.chooseNotebook}
          className="max-w-72"
        />
        {origin?.isKnown && <span className="text-sm text-success">✓ {origin.name}</span>}
      </div>
      {origin && !origin.isKnown && (
        <p className="text-sm text-tertiary">
          {origin.name ? t('fileImport.fromElsewhereNamed', { name: origin.name }) : t('fileImport.fromElsewhere')}
        </p>
      )}
      {!picked.isZip && notebookId === '' && (
        <div>
          <Checkbox checked={isPerFile} label={t('dataManager.perFileNotebook')} onCheckedChange={picked.setPerFile} />
          {isPerFile && (
            <div className="mt-2 flex flex-wrap gap-4 pl-6">
              {(['merge', 'unique'] as const).map((one) => (
                <Radio
                  key={one}
                  name={radioName}
                  checked={duplicates === one}
                  onChoose={() => onDuplicatesChange(one)}
                  label={t(one === 'merge' ? 'dataManager.duplicateMerge' : 'dataManager.duplicateUnique')}
                  className="text-secondary"
                />
              ))}
            </div>
          )}
        </div>
      )}
    </>
  )
}
