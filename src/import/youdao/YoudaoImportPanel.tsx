import { FolderOpen } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatArchiveSize } from '@/lib/formatBytes'
import { FolderImport } from '../FolderImport'
import { FilePickerButton } from '../parts'
import { defaultYoudaoRoot, importYoudaoExport, type YoudaoImportResult } from './importYoudao'
import { scanYoudaoExport, type YoudaoScan, type YoudaoScanEntry } from './scanYoudao'
import '../texts'

export function YoudaoImportPanel() {
  const { t } = useTranslation()
  return (
    <FolderImport<YoudaoScanEntry, YoudaoScan, YoudaoImportResult>
      title={t('youdaoImport.title')}
      description={t('youdaoImport.description')}
      pickers={(read) => (
        <FilePickerButton
          label={t('youdaoImport.pick')}
          icon={<FolderOpen />}
          onPick={(files) => read(t('youdaoImport.scanning'), () => scanYoudaoExport(files))}
        />
      )}
      pathOf={({ relPath }) => relPath}
      isListed={({ kind }) => kind !== 'skipped'}
      placeOf={({ notebookPath }) => notebookPath.join(' / ') || t('youdaoImport.top')}
      rootNameOf={defaultYoudaoRoot}
      foundText={({ stats: { notes, attachments } }) => t('youdaoImport.foundNotesFiles', { notes, attachments })}
      figuresOf={({ stats }) => [
        [t('youdaoImport.notes'), stats.notes],
        [t('youdaoImport.attachments'), stats.attachments],
        [t('youdaoImport.size'), formatArchiveSize(stats.totalBytes)],
      ]}
      empty={t('youdaoImport.empty')}
      importing={t('youdaoImport.importing')}
      startText={(count) => t('youdaoImport.importCount', { count })}
      run={importYoudaoExport}
      reportOf={({ errors, missingReferences }) => [...errors, ...missingReferences]}
    />
  )
}
