import { FolderOpen } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatArchiveSize } from '@/lib/formatBytes'
import { FolderImport } from '../FolderImport'
import { FilePickerButton } from '../importPanelParts'
import { defaultYoudaoRoot, importYoudaoExport, type YoudaoImportResult } from './importYoudao'
import { scanYoudaoExport, type YoudaoScan, type YoudaoScanEntry } from './scanYoudao'
import '../texts'

export function YoudaoImportPanel() {
  const { t } = useTranslation()
  return (
    <FolderImport<YoudaoScanEntry, YoudaoScan, YoudaoImportResult>
      title={t('youdaoImport.title')}
      description={t('youdaoImport.description')}
      renderPickers={(read) => (
        <FilePickerButton
          label={t('youdaoImport.pick')}
          icon={<FolderOpen />}
          onPick={(files) => read(t('youdaoImport.scanning'), () => scanYoudaoExport(files))}
        />
      )}
      pathOf={({ relPath }) => relPath}
      isListed={({ kind }) => kind !== 'skipped'}
      locationOf={({ notebookPath }) => notebookPath.join(' / ') || t('youdaoImport.top')}
      rootNameOf={defaultYoudaoRoot}
      foundText={({ stats: { notes, attachments } }) => t('youdaoImport.foundNotesFiles', { notes, attachments })}
      statisticsOf={({ stats }) => [
        [t('youdaoImport.notes'), stats.notes],
        [t('youdaoImport.attachments'), stats.attachments],
        [t('youdaoImport.size'), formatArchiveSize(stats.totalBytes)],
      ]}
      emptyText={t('youdaoImport.empty')}
      importingText={t('youdaoImport.importing')}
      startText={(count) => t('youdaoImport.importCount', { count })}
      importEntries={importYoudaoExport}
      reportOf={({ errors, missingReferences }) => [...errors, ...missingReferences]}
    />
  )
}
