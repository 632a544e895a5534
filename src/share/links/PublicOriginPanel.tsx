/*
 * Shows a warning about the public address as a small badge or a wide banner, both of which open
 * the same popover. The popover explains the risk, shows the current address and where it comes
 * from, and gives administrators a form to change it. `PublicOriginPanel` owns the open state and
 * passes `Details` a way to close, which is used by the close button and after a successful save.
 * Whether the panel is needed at all is up to the caller: it renders for whatever `publicOrigin`
 * it gets.
 */
import { Copy, TriangleAlert, X } from 'lucide-react'
import { type ReactElement, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { type PublicOriginInfo, publicOriginRiskText, publicOriginSourceLabel } from '@/shell/site'
import { Button } from '@/ui/Button'
import { focusField } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Popover } from '@/ui/Popover'
import { Spinner } from '@/ui/Spinner'
import { useIsAdministrator } from './usePublicOrigin'
import { usePublicOriginForm } from './usePublicOriginForm'
import './texts'

interface PublicOriginPanelProps {
  publicOrigin: PublicOriginInfo
  /**
   * `badge` is a single button that shrinks to its icon on narrow screens; `banner` also spells
   * out the message and has a separate button.
   */
  variant: 'badge' | 'banner'
}

/** Warns if guests may not reach share links, and lets administrators set the public address. */
export function PublicOriginPanel({ publicOrigin, variant }: PublicOriginPanelProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const isAdministrator = useIsAdministrator()
  const { label, message } = publicOriginRiskText(publicOrigin)
  // Both variants differ only in the trigger, so the popover and its open state are written once
  // and the trigger is passed in.
  const renderPopover = (trigger: ReactElement) => (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      align="end"
      label={t('publicOrigin.details')}
      trigger={trigger}
      className="w-[360px] max-w-[calc(100vw-24px)] p-4!"
    >
      <Details publicOrigin={publicOrigin} isAdministrator={isAdministrator} onClose={() => setOpen(false)} />
    </Popover>
  )

  if (variant === 'badge') {
    // The text is hidden on narrow screens, so `aria-label` keeps a name on the button when only
    // the icon is left.
    return renderPopover(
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
      <TriangleAlert className="size-[15px] text-warning" />
      <span className="min-w-40 flex-1">{message}</span>
      {renderPopover(
        <Button size="sm" variant="outline">
          {t('publicOrigin.configure')}
        </Button>,
      )}
    </div>
  )
}

interface DetailsProps {
  publicOrigin: PublicOriginInfo
  /**
   * Null while the answer is still pending. That is why the markup compares with `null` and
   * `false` explicitly: a plain negation would tell administrators that they aren't allowed while
   * the check is running.
   */
  isAdministrator: boolean | null
  onClose(): void
}

function Details({ publicOrigin, isAdministrator, onClose }: DetailsProps) {
  const { t } = useTranslation()
  // Ties the hint to the input through `aria-describedby`, so that screen readers read it with the
  // field.
  const hintId = useId()
  const field = useRef<HTMLInputElement>(null)
  // The field exists only for administrators, and that may become known after the popover has
  // opened. Depending on `isAdministrator` runs this again at that point, when the input has been
  // rendered and the ref is set.
  useEffect(() => {
    if (isAdministrator && field.current) focusField(field.current)
  }, [isAdministrator])
  const { label, message } = publicOriginRiskText(publicOrigin)
  // The hook does the saving and gets the texts from here, so that each place using it can word
  // the result in its own way.
  const { value, setValue, isSaving, save } = usePublicOriginForm({
    saved: t('publicOrigin.saved'),
    restored: t('publicOrigin.restored'),
    failed: t('publicOrigin.failed'),
  })
  // An empty `origin` means that links are relative. The markup then shows a text in its place and
  // leaves out the copy button, so `copy` isn't offered without an address.
  const { origin, source } = publicOrigin
  const copy = async () => {
    if (await copyTextToClipboard(origin)) toast.success(t('publicOrigin.copied'))
    else toast.error(t('publicOrigin.copyFailed'))
  }
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <p className="font-semibold">{label}</p>
          <p className="mt-0.5 text-sm text-tertiary">{message}</p>
        </div>
        <IconButton label={t('publicOrigin.close')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </div>
      <div className="text-sm">
        <p className="text-tertiary">
          {t('publicOrigin.source')} · {publicOriginSourceLabel(source)}
        </p>
        <p className="flex items-center gap-1">
          <span className="min-w-0 break-all">{origin || t('publicOrigin.relative')}</span>
          {origin && (
            <IconButton label={t('publicOrigin.copy')} onClick={() => void copy()}>
              <Copy />
            </IconButton>
          )}
        </p>
      </div>
      {isAdministrator === null && (
        <p role="status" className="flex items-center gap-2 text-sm text-tertiary">
          <Spinner /> {t('publicOrigin.checking')}
        </p>
      )}
      {isAdministrator === false && <p className="text-sm text-tertiary">{t('publicOrigin.notAllowed')}</p>}
      {isAdministrator && (
        <form
          onSubmit={async (event) => {
            // Without this, the browser would submit the form itself and reload the page.
            event.preventDefault()
            // Closes only if `save` reports success; otherwise the popover stays open for another
            // try.
            if (await save()) onClose()
          }}
          className="flex flex-col gap-1.5"
        >
          <label htmlFor="share-public-origin" className="text-secondary">
            {t('publicOrigin.field')}
          </label>
          <div className="flex gap-2">
            <Input
              ref={field}
              id="share-public-origin"
              aria-describedby={hintId}
              value={value}
              placeholder="https://notes.example.com"
              inputMode="url"
              autoCapitalize="none"
              onChange={(event) => setValue(event.target.value)}
            />
            <Button type="submit" busy={isSaving}>
              {t('common.save')}
            </Button>
          </div>
          <p id={hintId} className="text-quaternary text-sm">
            {t('publicOrigin.hint')}
          </p>
        </form>
      )}
      <p className="border-line border-t pt-3 text-quaternary text-sm">{t('publicOrigin.checkOnce')}</p>
    </div>
  )
}
