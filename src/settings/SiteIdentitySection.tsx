/*
 * Edits the site's name and icon in one form and saves them together. `useMergeableForm` holds the
 * edited values beside `mergeBase`, the values they are compared with. New site values flow in
 * through `updateUnedited`, and a save sends form and base, then hands the reply to `markSaved`.
 * Picking or removing an icon changes just the form until the save button is pressed. Without
 * `isAdmin`, the inputs are disabled and the buttons are left out.
 */
import { ImageUp } from 'lucide-react'
import { type ChangeEvent, useEffect, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { useSiteConfig } from '@/shell/site'
import { useMergeableForm } from '@/shell/useMergeableForm'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { SettingsSection } from './SettingsRow'
import './texts'

/**
 * 1024 × 1024 bytes. The check uses `>`, so a file of exactly this size still passes. It concerns
 * the file itself, not the data URL made from it.
 */
const maxIconSize = 1_048_576
const maxNameLength = 20

export function SiteIdentitySection({ isAdmin, isRefused: hasHint }: Record<'isAdmin' | 'isRefused', boolean>) {
  const { t } = useTranslation()
  const id = useId()
  const { siteConfig, updateSiteConfig } = useSiteConfig()
  const { form, mergeBase, updateUnedited, change, markSaved } = useMergeableForm(pickIdentity(siteConfig))
  const { title: name, favicon: icon } = form
  const { isBusy, error, setError, send } = useSending(t('settings.saveFailed'))
  // Compares with `mergeBase`, so typing a letter and deleting it again turns this back to false
  // and disables the save button.
  const hasChanged = name !== mergeBase.title || icon !== mergeBase.favicon
  // Runs again whenever `updateUnedited` changes identity, so that function has to stay the same
  // between renders.
  useEffect(() => updateUnedited(pickIdentity(siteConfig)), [siteConfig, updateUnedited])

  const pickIcon = (event: ChangeEvent<HTMLInputElement>) => {
    const file = event.target.files?.[0]
    // Without this reset, choosing the same file again, for example after removing the icon, would
    // fire no `change` event. The file must be taken out first, because the reset also empties the
    // input's file list.
    event.target.value = ''
    if (!file) return
    if (file.size > maxIconSize) {
      setError(t('settings.iconTooLarge'))
      return
    }
    readAsDataUrl(file).then(
      (dataUrl) => {
        change({ favicon: dataUrl })
        setError('')
      },
      () => setError(t('settings.saveFailed')),
    )
  }

  const save = () =>
    send(async () => {
      // The server's reply, not the submitted form, becomes the saved state. If the update
      // rejects, the next two lines are skipped, so the form isn't marked as saved and no success
      // toast appears.
      const saved = pickIdentity(await updateSiteConfig(form, mergeBase))
      markSaved(saved, saved)
      toast.success(t('settings.saveSuccess'))
    })
  return (
    <SettingsSection title={t('settings.siteIdentity')} description={t('settings.siteIdentityDesc')}>
      <div className="flex flex-col gap-4">
        {hasHint && <p className="text-sm text-tertiary">{t('settings.siteIdentityAdminOnly')}</p>}
        <div className="flex items-start gap-5">
          <div className="flex w-24 shrink-0 flex-col items-center gap-1.5 text-center text-tertiary text-xs">
            <label
              title={t('settings.siteIcon')}
              className="grid size-16 place-items-center overflow-hidden rounded-card border border-line-strong border-dashed focus-within:border-accent has-enabled:cursor-pointer has-enabled:hover:bg-hover has-disabled:opacity-50"
            >
              <input
                type="file"
                accept="image/png,image/jpeg,image/svg+xml,image/x-icon,image/webp"
                disabled={!isAdmin}
                aria-label={t('settings.siteIcon')}
                onChange={pickIcon}
                className="sr-only"
              />
              {icon ? (
                <img src={icon} alt="Site Icon" className="size-full object-contain p-2" />
              ) : (
                <span className="flex flex-col items-center gap-0.5">
                  <ImageUp className="size-4" />
                  {t('settings.upload')}
                </span>
              )}
            </label>
            <span>PNG/SVG/ICO · &lt;1MB</span>
            {isAdmin && icon && (
              <Button
                size="sm"
                variant="ghost"
                onClick={() => {
                  // An empty string means no icon: the preview gives way to the upload prompt.
                  change({ favicon: '' })
                  setError('')
                }}
              >
                {t('settings.remove')}
              </Button>
            )}
          </div>
          <div className="flex min-w-0 flex-1 flex-col gap-1.5">
            <label htmlFor={id} className="font-medium">
              {t('settings.siteName')}
            </label>
            <Input
              id={id}
              value={name}
              maxLength={maxNameLength}
              disabled={!isAdmin}
              placeholder={t('settings.siteNamePlaceholder')}
              onChange={(event) => {
                change({ title: event.target.value })
                setError('')
              }}
            />
            <div className="flex min-h-8 items-center gap-3 text-sm">
              <span className="text-tertiary tabular-nums">
                {name.length} / {maxNameLength}
              </span>
              {isAdmin && (
                <Button
                  size="sm"
                  busy={isBusy}
                  disabled={!name.trim() || !hasChanged}
                  onClick={save}
                  className="ml-auto"
                >
                  {t('settings.saveChanges')}
                </Button>
              )}
            </div>
            <ErrorLine text={error} />
          </div>
        </div>
      </div>
    </SettingsSection>
  )
}

/**
 * Keeps other fields of the site config out of the form and its base. It may stand below the
 * component, which first runs after the module has been evaluated.
 */
const pickIdentity = ({ title, favicon }: Record<'title' | 'favicon', string>) => ({ title, favicon })
