/*
 * Shows the editor font with a preview, and lets administrators choose, import and delete fonts.
 * The id of the chosen font comes from the site config, but the imported fonts are a list in this
 * component, which `useFontFiles` fills through the setter it is given. After an upload or a
 * deletion, the list is fetched again rather than edited in place. Failures to save, delete or
 * upload end as toasts.
 */
import { Check, ChevronDown, Trash2, Upload } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { EditorFont } from '@/api/routes/site'
import { messageOf } from '@/lib/errors'
import { pickFiles } from '@/platform/pickFile'
import { toast } from '@/shell/feedback'
import { builtInFonts, useSiteConfig } from '@/shell/site'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Popover } from '@/ui/Popover'
import { Spinner } from '@/ui/Spinner'
import { SettingsRow } from './SettingsRow'
import './texts'

/** The editor font applies to the whole site. Only administrators can change it. */
export function EditorFontSection({ isAdmin, isRefused: hasAdminOnlyHint }: Record<'isAdmin' | 'isRefused', boolean>) {
  const { t } = useTranslation()
  const { siteConfig, updateEditorFont } = useSiteConfig()
  // Empty while loading and after a failure, which hides the heading of the imported fonts too.
  const [fonts, setFonts] = useState<readonly EditorFont[]>([])
  const [isOpen, setOpen] = useState(false)
  const [isApplying, setApplying] = useState(false)
  const { isUploading, upload, loadFonts } = useFontFiles(setFonts)
  const current = siteConfig.editorFontFamily
  const builtIn = builtInFonts.find(({ id }) => id === current)
  // An imported font has no name until the list has loaded, or if the list lacks its id. The
  // button then shows the name of the default font. Built-in fonts are found at once.
  const currentName = builtIn ? t(builtIn.nameKey) : fonts.find(({ id }) => id === current)?.name

  // `loadFonts` depends only on a state setter and so keeps its identity: the list loads on mount,
  // not after each render. `void` drops the promise, because an effect may return nothing but a
  // cleanup function.
  useEffect(() => void loadFonts(), [loadFonts])

  const applyFont = async (id: string) => {
    // The list closes before the request starts; the spinner in its button then shows the
    // progress.
    setOpen(false)
    setApplying(true)
    // The error is caught here so that the next line runs after a failure too. Otherwise the
    // spinner would never stop.
    await updateEditorFont(id).catch(() => toast.error(t('settings.saveFailed')))
    setApplying(false)
  }

  // The order matters: if the server refuses the deletion, the setting stays untouched. Only a
  // setting that still names this font is changed.
  const deleteFont = async (id: string) => {
    try {
      await api.deleteFont(id)
      // Reads the current setting, since another administrator may have changed it.
      if ((await api.getSiteSettings()).editor_font_family === id) await updateEditorFont('')
    } catch (error) {
      toast.error(messageOf(error, t('settings.saveFailed')))
    }
    // Stands after the `catch` because the font may be gone even if a later step failed. The list
    // then shows what the server still has.
    await loadFonts()
  }
  // Three cases: administrators get the import button, other users the hint, and while the user is
  // loading neither appears.
  return (
    <SettingsRow label={t('settings.editorFont')} hint={t('settings.editorFontDesc')} stacked>
      <div className="flex flex-wrap items-center gap-2">
        <Popover
          label={t('settings.editorFont')}
          open={isOpen}
          onOpenChange={setOpen}
          trigger={
            <Button variant="outline" disabled={!isAdmin} className="w-56 justify-between">
              <span className="truncate">{currentName ?? t('settings.interDefault')}</span>
              {isApplying ? <Spinner /> : <ChevronDown className="size-3.5 text-faint" />}
            </Button>
          }
          className="max-h-64 w-72 overflow-y-auto p-1.5"
        >
          <p className="ui-caption">{t('settings.builtinFonts')}</p>
          {builtInFonts.map((font) => (
            <FontChoice
              key={font.id}
              selected={font.id === current}
              family={font.family}
              onChoose={() => void applyFont(font.id)}
            >
              {t(font.nameKey)}
            </FontChoice>
          ))}
          {fonts.length > 0 && (
            <>
              <hr className="ui-separator" />
              <p className="ui-caption">{t('settings.importedFonts')}</p>
            </>
          )}
          {fonts.map((font) => (
            <div key={font.id} className="ui-host relative">
              <FontChoice selected={font.id === current} onChoose={() => void applyFont(font.id)}>
                {font.name}
                <span className="text-quaternary">.{font.format}</span>
              </FontChoice>
              <IconButton
                label={t('settings.deleteFont')}
                size="sm"
                onClick={() => void deleteFont(font.id)}
                className="ui-tools absolute top-0.5 right-0.5 bg-elevated-solid"
              >
                <Trash2 />
              </IconButton>
            </div>
          ))}
        </Popover>
        {isAdmin ? (
          <>
            <Button variant="outline" icon={<Upload />} busy={isUploading} onClick={upload}>
              {t('settings.importFont')}
            </Button>
            <span className="text-sm text-tertiary">{t('settings.importFontHint')}</span>
          </>
        ) : (
          hasAdminOnlyHint && <span className="text-sm text-tertiary">{t('settings.fontAdminOnly')}</span>
        )}
      </div>
      <div className="rounded-card bg-surface px-4 py-3 font-editor text-lg text-secondary">
        <p>{t('settings.fontPreviewEn')}</p>
        <p>{t('settings.fontPreviewZh')}</p>
      </div>
    </SettingsRow>
  )
}

interface FontChoiceProps {
  selected: boolean
  /**
   * Set for built-in fonts, whose names appear in their own typeface. Names of imported fonts
   * inherit the font of the menu.
   */
  family?: string
  onChoose(): void
  children: ReactNode
}

function FontChoice({ selected, family, onChoose, children }: FontChoiceProps) {
  return (
    <button type="button" aria-pressed={selected} onClick={onChoose} className="ui-menu-item w-full text-left">
      <span style={{ fontFamily: family }} className="min-w-0 flex-1 truncate">
        {children}
      </span>
      {selected && <Check className="size-3.5 text-accent-strong" />}
    </button>
  )
}

function useFontFiles(setFonts: (fonts: readonly EditorFont[]) => void) {
  const { t } = useTranslation()
  const [isUploading, setUploading] = useState(false)

  // If the list fails to load, the built-in fonts are still available.
  const loadFonts = useCallback(() => api.getFonts().then(setFonts, () => setFonts([])), [setFonts])

  const upload = async () => {
    const files = await pickFiles('.otf,.otc,.ttc,.ttf,.woff,.woff2')
    // Empty after a cancelled dialog, and for the second click of a double click: no request and
    // no toast.
    if (files.length === 0) return
    // Not before the dialog: where browsers don't report that it was cancelled, `pickFiles` never
    // settles, and the button would stay busy.
    setUploading(true)
    try {
      // One answer can hold both results: with 2 entries in `uploaded` and 1 in `errors`, a
      // success toast counts 2 and an error toast shows one line.
      const { uploaded, errors } = await api.uploadFonts(files)
      if (uploaded.length > 0) toast.success(t('settings.fontUploadSuccess', { count: uploaded.length }))
      if (errors.length > 0) toast.error(errors.join('\n'))
      // Handles its own failure, so a list that doesn't load isn't reported as a failed upload.
      await loadFonts()
    } catch (error) {
      toast.error(messageOf(error, t('settings.fontUploadFailed')))
    }
    setUploading(false)
  }

  return { isUploading, upload, loadFonts }
}
