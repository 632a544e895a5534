/*
 * Sets up the shared `FolderImport` for Obsidian vaults, which come from a folder or a ZIP file.
 * Either picker passes a scan function to `read`, and the resulting `VaultScan` supplies the list,
 * the statistics and the entries for `importObsidianVault`. The only state kept here is the note
 * format, which starts from local storage, is written back with each choice and joins the options
 * when an import starts.
 */
import { FileArchive, FolderOpen } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatArchiveSize } from '@/lib/formatBytes'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { FolderImport } from '../FolderImport'
import { FilePickerButton } from '../importPanelParts'
import { importObsidianVault, type VaultImportResult, type VaultNoteFormat } from './importVault'
import { readVaultZip, scanVaultFolder, type VaultEntry, type VaultScan } from './scanVault'
import '../texts'

const formatKey = 'sorna-import-format:obsidian'

export function ObsidianImportPanel() {
  const { t } = useTranslation()
  // Passes the function itself instead of its result, so React reads local storage only for the
  // initial state.
  const [format, setFormat] = useState(loadObsidianImportFormat)
  const chooseFormat = (next: VaultNoteFormat) => {
    setFormat(next)
    writeLocalStorage(formatKey, next)
  }
  // Only notes are listed for selection, while attachments stay in the scan, where the import
  // finds them by the references in the notes. The chosen format is spread in last, so it wins
  // over an option of the same name. Videos and PDFs share one figure: two videos and three PDFs
  // show as 5 media files. The report begins with the errors, before warnings and the lists of
  // files.
  return (
    <FolderImport<VaultEntry, VaultScan, VaultImportResult>
      title={t('vaultImport.title')}
      description={t('vaultImport.description')}
      renderPickers={(read) => (
        <>
          <FilePickerButton
            label={t('vaultImport.pickFolder')}
            icon={<FolderOpen />}
            onPick={(files) => read(t('vaultImport.scanningFolder'), () => scanVaultFolder(files))}
          />
          <FilePickerButton
            label={t('vaultImport.pickZip')}
            icon={<FileArchive />}
            accept=".zip,application/zip"
            variant="outline"
            onPick={([file]) => read(t('vaultImport.readingZip'), () => readVaultZip(file))}
          />
        </>
      )}
      pathOf={({ vaultPath }) => vaultPath}
      isListed={({ kind }) => kind === 'note'}
      locationOf={({ vaultPath }) => vaultPath}
      rootNameOf={({ rootFolderName }) => rootFolderName}
      foundText={({ stats: { notes, folders, attachments } }) =>
        t('vaultImport.foundNotesFoldersFiles', { notes, folders, attachments })
      }
      statisticsOf={({ stats }) => [
        [t('vaultImport.notes'), stats.notes],
        [t('vaultImport.folders'), stats.folders],
        [t('vaultImport.attachments'), stats.attachments],
        [t('vaultImport.images'), stats.images],
        [t('vaultImport.media'), stats.videos + stats.pdfs],
        [t('vaultImport.size'), formatArchiveSize(stats.totalBytes)],
      ]}
      renderOptions={(isBusy) => <FormatChoice value={format} disabled={isBusy} onChange={chooseFormat} />}
      hasSelectAll
      emptyText={t('vaultImport.empty')}
      importingText={t('vaultImport.importing')}
      startText={(count) => t('vaultImport.importCount', { count })}
      importEntries={(scan, options) => importObsidianVault(scan, { ...options, contentFormat: format })}
      reportOf={({ errors, warnings, missingReferences, ambiguousReferences, omittedFiles }) => [
        ...errors,
        ...warnings,
        ...missingReferences,
        ...ambiguousReferences,
        ...omittedFiles,
      ]}
    />
  )
}

/**
 * The stored value may be absent or outdated, so anything but the exact `tiptap-json` means
 * Markdown. A new format has to be recognised here as well, or the choice is forgotten on the next
 * load.
 */
function loadObsidianImportFormat(): VaultNoteFormat {
  return readLocalStorage(formatKey) === 'tiptap-json' ? 'tiptap-json' : 'markdown'
}

interface FormatChoiceProps {
  value: VaultNoteFormat
  disabled: boolean
  onChange(value: VaultNoteFormat): void
}

/**
 * Holds no state: the parent owns `value`, and the hint beneath the choice follows it.
 */
function FormatChoice({ value, disabled, onChange }: FormatChoiceProps) {
  const { t } = useTranslation()
  return (
    <div>
      <p className="mb-1 text-secondary">{t('vaultImport.format')}</p>
      <SegmentedChoice
        label={t('vaultImport.format')}
        value={value}
        options={[
          { value: 'markdown', label: t('vaultImport.markdown') },
          { value: 'tiptap-json', label: t('vaultImport.richText') },
        ]}
        disabled={disabled}
        onChange={onChange}
        className="w-fit"
      />
      <p className="mt-1.5 text-sm text-tertiary">
        {t(value === 'markdown' ? 'vaultImport.markdownHint' : 'vaultImport.richTextHint')}
      </p>
    </div>
  )
}
