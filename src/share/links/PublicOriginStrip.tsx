/*
 * Shows above the share links which public address they use, in a warning style if access by
 * guests still has to be checked. Everything it says is derived from `publicOrigin`, while the
 * administrator check decides whether a form to change the address appears. The form's value and
 * saving come from `usePublicOriginForm`, so this component only supplies texts and markup.
 */
import clsx from 'clsx'
import { Globe, TriangleAlert } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { type PublicOriginInfo, publicOriginSourceLabel } from '@/shell/site'
import { Button } from '@/ui/Button'
import { Input } from '@/ui/Input'
import { useIsAdministrator } from './usePublicOrigin'
import { usePublicOriginForm } from './usePublicOriginForm'
import './texts'

/** The public address of share links, and whether guests can probably reach it. */
export function PublicOriginStrip({ publicOrigin }: { publicOrigin: PublicOriginInfo }) {
  const { t } = useTranslation()
  // Can be null until it is known. Then neither the form nor the advice to ask an administrator
  // appears, so neither has to be taken back later.
  const isAdministrator = useIsAdministrator()
  const hintId = useId()
  const { value, setValue, isSaving, save } = usePublicOriginForm({
    saved: t('shareLinks.domainSaved'),
    restored: t('shareLinks.domainRestored'),
    failed: t('shareLinks.domainFailed'),
  })
  const { requiresAnonymousCheck, isLikelyProtectedGateway, source, origin } = publicOrigin
  // The order matters: the gateway flag counts only if a check is required. Without that
  // requirement the result is `ownOrigin` whatever the flag says; with it, the flag picks
  // `gateway`, and its absence `pageOrigin`.
  const messageKey = !requiresAnonymousCheck ? 'ownOrigin' : isLikelyProtectedGateway ? 'gateway' : 'pageOrigin'
  const Icon = requiresAnonymousCheck ? TriangleAlert : Globe
  // The advice to ask an administrator needs both a user who isn't one and an address that needs
  // checking; otherwise there is nothing to ask for.
  return (
    <section
      className={clsx(
        'flex flex-wrap items-start gap-x-6 gap-y-2.5 border-line border-y px-6 py-3 text-sm max-md:px-[18px]',
        requiresAnonymousCheck ? 'bg-warning-muted' : 'bg-surface',
      )}
    >
      <div className="flex min-w-64 flex-1 gap-2.5">
        <Icon
          aria-hidden
          className={clsx('mt-[3px] size-[15px] shrink-0', requiresAnonymousCheck ? 'text-warning' : 'text-success')}
        />
        <div className="min-w-0">
          <p className="text-base">{t(`shareLinks.${messageKey}`)}</p>
          <p className="mt-0.5 break-all text-tertiary">
            {t('shareLinks.addressSource')}
            {publicOriginSourceLabel(source)} · {origin || t('shareLinks.relativeAddress')}
          </p>
          {isAdministrator === false && requiresAnonymousCheck && (
            <p className="mt-0.5 text-tertiary">{t('shareLinks.askAdministrator')}</p>
          )}
        </div>
      </div>
      {isAdministrator && (
        <form
          onSubmit={(event) => {
            event.preventDefault()
            // The result isn't needed, because the strip stays in place after saving and has
            // nothing to close.
            void save()
          }}
          className="grid w-[436px] max-w-full grid-cols-[1fr_auto] gap-x-2 gap-y-1 max-md:w-full"
        >
          <Input
            value={value}
            aria-label={t('shareLinks.publicDomain')}
            aria-describedby={hintId}
            placeholder="https://notes.example.com"
            inputMode="url"
            autoCapitalize="none"
            onChange={(event) => setValue(event.target.value)}
            className="h-7! text-sm!"
          />
          <Button type="submit" size="sm" variant="outline" busy={isSaving}>
            {t('shareLinks.saveDomain')}
          </Button>
          <p id={hintId} className="col-span-2 text-quaternary text-xs">
            {t('shareLinks.domainHint')}
          </p>
        </form>
      )}
    </section>
  )
}
