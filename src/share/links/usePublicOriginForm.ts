import { useState } from 'react'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { useSiteConfig } from '@/shell/site'

/** The administrator's field for the public address. It shows the stored value until the user edits it. */
export function usePublicOriginForm(texts: { saved: string; restored: string; failed: string }) {
  const { siteConfig, updatePublicWebOrigin } = useSiteConfig()
  const [typed, setTyped] = useState<string | null>(null)
  const value = typed ?? siteConfig.publicWebOrigin
  const [isSaving, setSaving] = useState(false)

  /** false: nothing was saved. */
  const save = async (): Promise<boolean> => {
    if (isSaving) return false
    setSaving(true)
    const origin = value.trim()
    try {
      await updatePublicWebOrigin(origin)
      setTyped(null)
      toast.success(origin ? texts.saved : texts.restored)
      return true
    } catch (error) {
      toast.error(messageOf(error, texts.failed))
      return false
    } finally {
      setSaving(false)
    }
  }

  return { value, setValue: setTyped, isSaving, save }
}
