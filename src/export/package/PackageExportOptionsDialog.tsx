import { Package } from 'lucide-react'
import { useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'

const texts = {
  title: ['导出 Sorna 无损包', 'Export a Sorna lossless package'],
  subtitle: [
    '权限数据默认不导出。只有需要跨实例恢复团队成员时才应开启。',
    'Permissions stay out unless you ask for them. Include them only to restore team members on another server.',
  ],
  include: ['包含成员与权限', 'Include members and permissions'],
  explanation: [
    '包中会加入成员用户名、显示名、邮箱、工作区角色及本次导出范围内的目录直接授权。不会包含密码、令牌、OAuth 或系统管理员身份。',
    'Adds the members’ usernames, display names, e-mail addresses, workspace roles and direct folder grants. Never passwords, tokens, OAuth data or administrator rights.',
  ],
  note: [
    '即使包含权限，目标实例导入时仍默认关闭恢复，并要求逐个确认来源账号到现有目标账号的映射。',
    'Even then, the other server restores nothing by itself: whoever imports confirms which existing account each member becomes.',
  ],
  close: ['按默认方式导出', 'Export as usual'],
  without: ['不含权限导出', 'Export without permissions'],
  withPermissions: ['包含权限并导出', 'Export with permissions'],
  goOn: ['继续导出', 'Export'],
} as const

/** Every way out goes on with the export. */
export function PackageExportOptionsDialog({ onAnswer }: { onAnswer(includePermissions: boolean): void }) {
  const { text } = useInlineTexts(texts)
  const [isIncluded, setIncluded] = useState(false)
  return (
    <Dialog
      open
      onOpenChange={() => onAnswer(false)}
      icon={<Package />}
      title={text('title')}
      description={text('subtitle')}
      closeLabel={text('close')}
      footer={
        <>
          <Button variant="outline" onClick={() => onAnswer(false)}>
            {text('without')}
          </Button>
          <Button onClick={() => onAnswer(isIncluded)}>{text(isIncluded ? 'withPermissions' : 'goOn')}</Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <div className="rounded-card border border-line p-3">
          <Checkbox
            checked={isIncluded}
            onCheckedChange={setIncluded}
            label={<span className="font-medium text-primary">{text('include')}</span>}
          />
          <p className="mt-1.5 pl-6 text-sm text-tertiary">{text('explanation')}</p>
        </div>
        <p className="text-sm text-tertiary">{text('note')}</p>
      </div>
    </Dialog>
  )
}
