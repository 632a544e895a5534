import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiProfilesApi } from '@/api/aiProviders'
import type { AiProfile } from '@/api/records'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { toast } from '@/shell/feedback'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { aiFailureText } from '../failure'
import { notifyAiProfilesChanged } from '../settings/profileEvents'
import '../texts'

/** Which of the saved providers answers. */
export function AiProfileSwitcher() {
  const { t } = useTranslation()
  const [profiles, setProfiles] = useState<readonly AiProfile[]>([])
  const [activeId, setActiveId] = useState('')
  const [isActivating, setActivating] = useState(false)
  const [ask] = useState(latest)

  const load = useCallback(async () => {
    const isLatest = ask()
    const answer = await aiProfilesApi.list().catch(() => ({ profiles: [], activeProfileId: '' }))
    if (!isLatest()) return
    setProfiles(answer.profiles ?? [])
    setActiveId(answer.activeProfileId ?? '')
  }, [ask])

  useEffect(() => {
    void load()
    return on('sorna:ai-profiles-changed', load)
  }, [load])

  const choose = async (id: string) => {
    if (!id || id === activeId || isActivating) return
    setActivating(true)
    try {
      const { activeProfileId } = await aiProfilesApi.activate(id)
      setActiveId(activeProfileId)
      notifyAiProfilesChanged(activeProfileId)
    } catch (error) {
      console.warn('[ai-profile-switcher] activation failed', error)
      toast.error(aiFailureText(error))
    }
    setActivating(false)
  }
  return (
    <div data-sorna-ai-profile-switcher-host="1" className="flex min-w-0 items-center gap-1.5">
      {isActivating && <Spinner className="size-3.5 text-tertiary" />}
      <Select
        aria-label={t('aiProfileSwitcher.label')}
        value={activeId}
        disabled={isActivating || profiles.length === 0}
        options={
          profiles.length > 0
            ? profiles.map(({ id, name, model, provider }) => ({ value: id, label: `${name} · ${model || provider}` }))
            : [{ value: '', label: t('aiProfileSwitcher.empty') }]
        }
        onValueChange={choose}
        className="h-[26px]! w-42! px-2! text-sm! max-md:h-8! max-md:w-40!"
      />
    </div>
  )
}
