import { Check, Copy, KeyRound } from 'lucide-react'
import { useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { tokenTexts } from './accessTokens'

export interface CreatedToken {
  name: string
  token: string
}

/** The only time that the token can be read. */
export function TokenRevealDialog({ created, onClose }: { created: CreatedToken; onClose(): void }) {
  const { text } = useInlineTexts(tokenTexts)
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    const done = await copyTextToClipboard(created.token)
    setCopied(done)
    if (done) toast.success(text('copied'))
    else toast.error(text('copyFailed'))
  }
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      icon={<KeyRound />}
      title={text('revealTitle') + created.name}
      footer={<Button onClick={onClose}>{text('kept')}</Button>}
    >
      <p className="rounded-card bg-warning-muted px-3.5 py-2.5 text-warning">{text('revealText')}</p>
      <div className="mt-3 flex items-center gap-3 rounded-card border border-line bg-surface px-3.5 py-3">
        <code className="min-w-0 flex-1 select-all break-all font-mono text-sm">{created.token}</code>
        <Button variant="outline" icon={isCopied ? <Check /> : <Copy />} onClick={copy}>
          {text('copy')}
        </Button>
      </div>
    </Dialog>
  )
}
