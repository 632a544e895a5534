/*
 * Restores a note package into the current space and gives access to the import history. The
 * button clicks a hidden file input, whose change handler starts restore; the notes are reloaded
 * once a result has come back.
 */
import { History, PackageOpen } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace } from '@/api/session'
import { useReloadNotes } from '@/import/importPanelParts'
import { openImportHistory } from '@/import/package/dialogs'
import { importPackage } from '@/import/package/importPackage'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { onFirstClick } from '@/ui/onFirstClick'
import { Block } from '../parts'
import '../texts'

export function PackageRestoreCard() {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const picker = useRef<HTMLInputElement>(null)
  const [isRunning, setRunning] = useState(false)

  // A falsy answer ends the run without a result message or a reload. Errors from the import and
  // from the reload both end in the catch, so the button stops being busy in either case.
  const restore = async (file: File) => {
    setRunning(true)
    try {
      toast.info(t('packageRestore.checking'))
      const answer = await importPackage(file, { workspaceId: getCurrentWorkspace() })
      if (answer) {
        // Counts may be absent as a whole or in part: { notes: 3 } is reported as 3 notes and 0
        // attachments.
        const { notes = 0, attachments = 0 } = answer.counts ?? {}
        toast.success(t('packageRestore.done') + t('packageRestore.counts', { notes, attachments }))
        await reload()
      }
    } catch (error) {
      console.error('[SornaPackageImport] Failed:', error)
      toast.error(messageOf(error, t('packageRestore.failed')))
    }
    setRunning(false)
  }
  return (
    <Block icon={<PackageOpen />} title={t('packageRestore.title')} text={t('packageRestore.text')}>
      <input
        ref={picker}
        id="sorna-package-import-input"
        type="file"
        hidden
        accept=".sorna.zip,.zip"
        onChange={(event) => {
          const file = event.target.files?.[0]
          // Lets the same package be chosen again; the File taken before stays usable.
          event.target.value = ''
          if (file) void restore(file)
        }}
      />
      <div className="flex gap-2">
        <Button busy={isRunning} onClick={onFirstClick(() => picker.current?.click())}>
          {t('packageRestore.title')}
        </Button>
        <Button variant="outline" icon={<History />} onClick={() => openImportHistory()}>
          {t('packageRestore.history')}
        </Button>
      </div>
    </Block>
  )
}
