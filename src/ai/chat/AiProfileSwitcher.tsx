/*
 * Shows the AI profiles in a select and activates the one chosen. The list is loaded on mounting
 * and again at each change event, and a failed load is tried again later. Only the latest request
 * may change the list, so overlapping loads can't bring back older data.
 */
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiProfilesApi } from '@/api/aiProviders'
import type { AiProfile } from '@/api/records'
import { on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { aiFailureText } from '../failure'
import { notifyAiProfilesChanged } from '../settings/profileEvents'
import '../texts'

export function AiProfileSwitcher() {
  const { t } = useTranslation()
  /** `null` until loaded. */
  const [profiles, setProfiles] = useState<readonly AiProfile[] | null>(null)
  const [activeId, setActiveId] = useState('')
  const [isActivating, setActivating] = useState(false)
  // This and `retries` are created once per mount. That keeps `load` the same function, so the
  // effect below doesn't run again with each render.
  const [beginRequest] = useState(trackLatestRequest)
  const [retries] = useState(createRetryBackoff)

  const load = useCallback(async () => {
    const isLatest = beginRequest()
    try {
      const response = await aiProfilesApi.list()
      // A newer load has started, or the component was unmounted.
      if (!isLatest()) return
      setProfiles(response.profiles ?? [])
      setActiveId(response.activeProfileId ?? '')
      retries.end()
    } catch {
      // No error message, because the chat shows errors itself.
      if (isLatest()) retries.tryLater(load)
    }
  }, [beginRequest, retries])

  useEffect(() => {
    void load()
    const stopListening = on('sorna:ai-profiles-changed', load)
    return () => {
      stopListening()
      beginRequest() // drops pending responses
      retries.end()
    }
  }, [load, beginRequest, retries])

  const activateProfile = async (id: string) => {
    // The empty id belongs to the placeholder option.
    if (!id || id === activeId || isActivating) return
    setActivating(true)
    try {
      const { activeProfileId } = await aiProfilesApi.activate(id)
      // Takes the id from the answer, not the one asked for. After a failure the previous profile
      // stays selected.
      setActiveId(activeProfileId)
      notifyAiProfilesChanged(activeProfileId)
    } catch (error) {
      console.warn('[ai-profile-switcher] activation failed', error)
      toast.error(aiFailureText(error))
    }
    setActivating(false)
  }
  // While `profiles` is `null` the select shows the reading text, and for an empty list the empty
  // text, disabled in both cases. A profile without a model is labelled with its provider instead.
  return (
    <div data-sorna-ai-profile-switcher-host="1" className="flex min-w-0 items-center gap-1.5">
      {isActivating && <Spinner className="size-3.5 text-tertiary" />}
      <Select
        aria-label={t('aiProfileSwitcher.label')}
        value={activeId}
        disabled={isActivating || !profiles?.length}
        options={
          profiles?.length
            ? profiles.map(({ id, name, model, provider }) => ({ value: id, label: `${name} · ${model || provider}` }))
            : [{ value: '', label: profiles ? t('aiProfileSwitcher.empty') : t('aiSettings.reading') }]
        }
        onValueChange={activateProfile}
        className="h-[26px]! w-42! px-2! text-sm! max-md:h-8! max-md:w-40!"
      />
    </div>
  )
}
