import { Copy, TriangleAlert, X } from 'lucide-react'
import { useId, useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { type PublicOriginInfo, publicOriginRiskText, publicOriginSourceLabel } from '@/shell/site'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Popover } from '@/ui/Popover'
import { Spinner } from '@/ui/Spinner'
import { useIsAdministrator } from './usePublicOrigin'
import { usePublicOriginForm } from './usePublicOriginForm'

const words = {
  details: ['公开分享地址详情', 'The public share address'],
  close: ['关闭公开地址详情', 'Close the public address'],
  configure: ['配置公开地址', 'Set the public address'],
  source: ['地址来源', 'Address source'],
  relative: ['相对地址', 'Relative address'],
  copy: ['复制公开分享地址', 'Copy the public share address'],
  copied: ['公开分享地址已复制', 'Public share address copied'],
  copyFailed: ['复制失败，请手动复制', 'Copying failed. Please copy it by hand'],
  checking: ['正在检查配置权限…', 'Checking whether you may change it…'],
  field: ['独立公开地址', 'Public address'],
  save: ['保存', 'Save'],
  hint: [
    '留空后优先恢复容器 PUBLIC_WEB_ORIGIN；仍未配置时使用当前访问域名。',
    "Left empty, the container's PUBLIC_WEB_ORIGIN applies, else the address in use.",
  ],
  notAllowed: [
    '当前账号无权修改，请让管理员配置独立公开地址或 PUBLIC_WEB_ORIGIN。',
    'This account may not change it. Ask the administrator to set a public address or PUBLIC_WEB_ORIGIN.',
  ],
  checkOnce: [
    '配置完成后，仍建议使用无痕窗口或未登录设备验证一次。',
    'Afterwards, check a link once in a private window or on a device that is not signed in.',
  ],
  saved: ['公开分享地址已保存', 'Public share address saved'],
  restored: ['已恢复容器环境变量或当前访问域名', 'Back to the container variable or the address in use'],
  failed: ['公开分享地址保存失败', 'The public share address could not be saved'],
} as const

interface PublicOriginPanelProps {
  publicOrigin: PublicOriginInfo
  variant: 'badge' | 'banner'
}

/** Why guests may not get through to a link, and the way to mend it. */
export function PublicOriginPanel({ publicOrigin, variant }: PublicOriginPanelProps) {
  const { text } = useInlineTexts(words)
  const [isOpen, setOpen] = useState(false)
  const isAdministrator = useIsAdministrator()
  const { label, message } = publicOriginRiskText(publicOrigin)
  const panel = (trigger: React.ReactElement) => (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      align="end"
      label={text('details')}
      className="w-[360px] max-w-[calc(100vw-24px)] p-4!"
      trigger={trigger}
    >
      <Details publicOrigin={publicOrigin} isAdministrator={isAdministrator} onClose={() => setOpen(false)} />
    </Popover>
  )
  if (variant === 'badge') {
    return panel(
      <Button
        size="sm"
        aria-label={label}
        icon={<TriangleAlert />}
        className="bg-warning-muted! text-warning! max-md:size-9! max-md:p-0!"
      >
        <span className="max-md:hidden">{label}</span>
      </Button>,
    )
  }
  return (
    <div className="mx-7 mb-3 flex flex-wrap items-center gap-x-3 gap-y-1.5 rounded-card bg-warning-muted px-3.5 py-2 max-md:mx-[18px]">
      <TriangleAlert aria-hidden className="size-[15px] text-warning" />
      <span className="min-w-40 flex-1">{message}</span>
      {panel(
        <Button size="sm" variant="outline">
          {text('configure')}
        </Button>,
      )}
    </div>
  )
}

interface DetailsProps {
  publicOrigin: PublicOriginInfo
  isAdministrator: boolean | null
  onClose(): void
}

function Details({ publicOrigin, isAdministrator, onClose }: DetailsProps) {
  const { text } = useInlineTexts(words)
  const id = useId()
  const { label, message } = publicOriginRiskText(publicOrigin)
  const { value, setValue, isSaving, save } = usePublicOriginForm({
    saved: text('saved'),
    restored: text('restored'),
    failed: text('failed'),
  })
  const { origin, source } = publicOrigin
  const copy = async () => {
    if (await copyTextToClipboard(origin)) toast.success(text('copied'))
    else toast.error(text('copyFailed'))
  }
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <p className="font-semibold">{label}</p>
          <p className="mt-0.5 text-sm text-tertiary">{message}</p>
        </div>
        <IconButton label={text('close')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </div>
      <div className="text-sm">
        <p className="text-tertiary">
          {text('source')} · {publicOriginSourceLabel(source)}
        </p>
        <p className="flex items-center gap-1">
          <span className="min-w-0 break-all">{origin || text('relative')}</span>
          {origin && (
            <IconButton label={text('copy')} onClick={() => void copy()}>
              <Copy />
            </IconButton>
          )}
        </p>
      </div>
      {isAdministrator === null && (
        <p role="status" className="flex items-center gap-2 text-sm text-tertiary">
          <Spinner /> {text('checking')}
        </p>
      )}
      {isAdministrator === false && <p className="text-sm text-tertiary">{text('notAllowed')}</p>}
      {isAdministrator && (
        <form
          className="flex flex-col gap-1.5"
          onSubmit={async (event) => {
            event.preventDefault()
            if (await save()) onClose()
          }}
        >
          <label htmlFor="share-public-origin" className="text-secondary">
            {text('field')}
          </label>
          <div className="flex gap-2">
            <Input
              id="share-public-origin"
              aria-describedby={id}
              value={value}
              onChange={(event) => setValue(event.target.value)}
              placeholder="https://notes.example.com"
              inputMode="url"
              autoCapitalize="none"
            />
            <Button type="submit" busy={isSaving}>
              {text('save')}
            </Button>
          </div>
          <p id={id} className="text-quaternary text-sm">
            {text('hint')}
          </p>
        </form>
      )}
      <p className="border-line border-t pt-3 text-quaternary text-sm">{text('checkOnce')}</p>
    </div>
  )
}
