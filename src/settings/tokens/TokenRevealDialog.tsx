/*
 * Shows the text of a newly created token once, with a button that copies it to the clipboard. It
 * keeps no copy of the token: closing calls the parent, which drops the value.
 */
import { Check, Copy, KeyRound } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CreatedToken } from '@/api/routes/tokens'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { WarningLine } from '@/ui/Field'
import './texts'

/** Shows a new token. It can't be shown again later. */
export function TokenRevealDialog({ created, onClose }: { created: CreatedToken; onClose(): void }) {
  const { t } = useTranslation()
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    const isDone = await copyTextToClipboard(created.token)
    // Set from the result and not simply to true, so a failed second attempt also takes back the
    // check mark of an earlier success.
    setCopied(isDone)
    if (isDone) toast.success(t('accessTokens.copied'))
    else toast.error(t('accessTokens.copyFailed'))
  }
  // `dismissible` is off because a stray click or key press would lose the token for good; the
  // footer button is the deliberate way out.
  return (
    <Dialog
      open
      dismissible={false}
      onOpenChange={onClose}
      icon={<KeyRound />}
      title={t('accessTokens.revealTitle', { name: created.name })}
      footer={<Button onClick={onClose}>{t('accessTokens.kept')}</Button>}
    >
      <WarningLine>{t('accessTokens.revealText')}</WarningLine>
      <div className="mt-3 flex items-center gap-3 rounded-card border border-line bg-surface px-3.5 py-3">
        <code className="min-w-0 flex-1 select-all break-all font-mono text-sm">{created.token}</code>
        <Button variant="outline" icon={isCopied ? <Check /> : <Copy />} onClick={copy}>
          {t('common.copy')}
        </Button>
      </div>
    </Dialog>
  )
}
