import { History, PackageOpen } from 'lucide-react'
import { useRef, useState } from 'react'
import { getCurrentWorkspace } from '@/api/session'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { importPackage } from '@/import/package/importPackage'
import { openImportHistory } from '@/import/package/requests'
import { useReloadNotes } from '@/import/parts'
import { toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Block } from '../parts'

const texts = {
  title: ['导入 Sorna 数据包', 'Import a Sorna package'],
  text: [
    '从 .sorna.zip 恢复笔记本、笔记、标签和附件。写入前会先显示导入计划。',
    'Brings back notebooks, notes, tags and files. You see the plan before anything is written.',
  ],
  checking: ['正在校验数据包…', 'Checking the package…'],
  done: ['数据包导入完成', 'The package was imported'],
  failed: ['数据包导入失败', 'The package could not be imported'],
  history: ['导入记录', 'Earlier imports'],
} as const

export function PackageRestoreCard() {
  const { text } = useInlineTexts(texts)
  const reload = useReloadNotes()
  const picker = useRef<HTMLInputElement>(null)
  const [running, setRunning] = useState(false)

  const restore = async (file: File) => {
    setRunning(true)
    try {
      toast.info(text('checking'))
      const answer = await importPackage(file, { workspaceId: getCurrentWorkspace() })
      if (answer) {
        const { notes = 0, attachments = 0 } = answer.counts ?? {}
        toast.success(`${text('done')} (${notes} notes, ${attachments} attachments)`)
        await reload()
      }
    } catch (error) {
      console.error('[SornaPackageImport] Failed:', error)
      toast.error(failureText(error, text('failed')))
    }
    setRunning(false)
  }

  return (
    <Block icon={<PackageOpen />} title={text('title')} text={text('text')}>
      <input
        ref={picker}
        id="sorna-package-import-input"
        type="file"
        hidden
        accept=".sorna.zip,.zip"
        onChange={(event) => {
          const file = event.target.files?.[0]
          event.target.value = ''
          if (file) void restore(file)
        }}
      />
      <div className="flex gap-2">
        <Button busy={running} onClick={() => picker.current?.click()}>
          {text('title')}
        </Button>
        <Button variant="outline" icon={<History />} onClick={() => openImportHistory()}>
          {text('history')}
        </Button>
      </div>
    </Block>
  )
}
