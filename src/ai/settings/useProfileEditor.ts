import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { api } from '@/api'
import { aiProfilesApi } from '@/api/aiProviders'
import type { AiModel, AiProfile, AiProfileForm } from '@/api/records'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { createLaterTries } from '@/lib/laterTries'
import { latest } from '@/lib/latest'
import { showConfirmDialog } from '@/shell/feedback'
import { aiFailureText } from '../failure'
import type { Message } from './Parts'
import { notifyAiProfilesChanged } from './profileEvents'
import { DEFAULT_AI_PROFILE, findPreset, hasSameOrigin } from './providerPresets'
import '../texts'

export type ProfileEditor = ReturnType<typeof useProfileEditor>

const discoveryDelay = 700

/** The saved providers, and the form of the chosen one. */
export function useProfileEditor() {
  const [profiles, setProfiles] = useState<readonly AiProfile[]>([])
  const [activeProfileId, setActiveProfileId] = useState('')
  /** null: a new one is being entered. */
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const [form, setForm] = useState(DEFAULT_AI_PROFILE)
  /** What the form was filled with. */
  const [opened, setOpened] = useState<AiProfile>()
  const [isLoading, setLoading] = useState(true)
  const [busy, setBusy] = useState<'saving' | 'testing' | 'activating' | null>(null)
  const [message, setMessage] = useState<Message | null>(null)
  const selected = profiles.find(({ id }) => id === selectedId)
  const keepsKey = !!selected?.apiKeySet && hasSameOrigin(form.apiUrl, selected.apiUrl)
  const discovery = useDiscovery(form, selectedId, keepsKey, setForm)
  const { clear } = discovery

  const fail = useCallback(
    (error: unknown) => setMessage({ kind: 'error', text: aiFailureText(error, t('aiProfile.loadFailed')) }),
    [],
  )

  const load = useCallback(async (preferredId?: string) => {
    const answer = await aiProfilesApi.list()
    setLoading(false)
    const list = answer.profiles ?? []
    setProfiles(list)
    setActiveProfileId(answer.activeProfileId)
    const shown =
      list.find(({ id }) => id === preferredId) ?? list.find(({ id }) => id === answer.activeProfileId) ?? list[0]
    if (!shown) return
    setSelectedId(shown.id)
    setForm(profileToForm(shown))
    setOpened(shown)
  }, [])

  useEffect(() => {
    const tries = createLaterTries()
    async function loadFirst(): Promise<void> {
      try {
        await load()
        setMessage(null)
      } catch (error) {
        fail(error)
        tries.tryLater(loadFirst)
      }
    }
    void loadFirst()
    return tries.end
  }, [load, fail])

  const work = async (kind: NonNullable<typeof busy>, run: () => Promise<Message | null>) => {
    setBusy(kind)
    setMessage(null)
    try {
      setMessage(await run())
    } catch (error) {
      fail(error)
    }
    setBusy(null)
  }

  const store = () => {
    if (!form.name.trim()) throw new Error(t('aiProfile.nameRequired'))
    return opened && selectedId ? update(opened) : aiProfilesApi.create(form)
  }

  const update = async (before: AiProfile) => {
    try {
      const base = { ...profileToForm(before), connection: before.connection }
      return await aiProfilesApi.update(before.id, form, base)
    } catch (error) {
      if (codeOf(error) === 'CONNECTION_CHANGED') {
        // Theirs are shown, to decide between the two. Until they could be read, the server refuses again.
        await load(before.id).then(
          () => setForm((theirs) => ({ ...theirs, name: form.name })),
          () => {},
        )
      }
      throw error
    }
  }

  return {
    profiles,
    activeProfileId,
    selected,
    selectedId,
    form,
    preset: findPreset(form.provider),
    /** A blank key field keeps the stored one. */
    keepsKey,
    isLoading,
    busy,
    message,
    discovery,
    change: (changes: Partial<AiProfileForm>) => {
      setForm((before) => ({ ...before, ...changes }))
      // It was said of what stood here before.
      setMessage(null)
    },
    select: (profile: AiProfile) => {
      setSelectedId(profile.id)
      setForm(profileToForm(profile))
      setOpened(profile)
      setMessage(null)
      clear()
    },
    startNew: () => {
      setSelectedId(null)
      setForm({
        ...DEFAULT_AI_PROFILE,
        name: profiles.length > 0 ? `AI ${profiles.length + 1}` : t('aiProfile.firstName'),
      })
      setMessage(null)
      clear()
    },
    chooseProvider: (id: string) => {
      const { url, defaultModel } = findPreset(id)
      setForm((before) => ({ ...before, provider: id, apiUrl: url, apiKey: '', model: defaultModel }))
      setMessage(null)
      clear()
    },
    save: () =>
      work('saving', async () => {
        const answer = await store()
        await load(answer.profile.id)
        notifyAiProfilesChanged(answer.activeProfileId)
        return { kind: 'success', text: t('aiProfile.saved') }
      }),
    /** The server tries the active profile, so this one becomes it. */
    test: () =>
      work('testing', async () => {
        const { profile, activeProfileId: storedActive } = await store()
        const active =
          storedActive === profile.id ? storedActive : (await aiProfilesApi.activate(profile.id)).activeProfileId
        const { success, message: words, error } = await api.testAIConnection()
        await load(profile.id)
        notifyAiProfilesChanged(active)
        const fallback = t(success ? 'aiProfile.testSuccess' : 'aiProfile.loadFailed')
        return { kind: success ? 'success' : 'error', text: words || error || fallback }
      }),
    activate: () =>
      work('activating', async () => {
        if (!selectedId) return null
        const { activeProfileId: active } = await aiProfilesApi.activate(selectedId)
        setActiveProfileId(active)
        notifyAiProfilesChanged(active)
        return { kind: 'success', text: t('aiProfile.activated') }
      }),
    remove: async () => {
      if (!selectedId) return
      if (profiles.length <= 1) {
        setMessage({ kind: 'error', text: t('aiProfile.atLeastOne') })
        return
      }
      const isAgreed = await showConfirmDialog({
        title: t('common.delete'),
        description: t('aiProfile.deleteConfirm'),
        confirmText: t('common.delete'),
        danger: true,
      })
      if (!isAgreed) return
      await work('saving', async () => {
        const { activeProfileId: active } = await aiProfilesApi.remove(selectedId)
        await load(active)
        notifyAiProfilesChanged(active)
        return null
      })
    },
  }
}

function profileToForm({ name, provider, apiUrl, apiKey, model }: AiProfile): AiProfileForm {
  return { name, provider, apiUrl, apiKey, model }
}

/** The provider's own list of models, once address and key are there. */
function useDiscovery(
  form: AiProfileForm,
  selectedId: string | null,
  keepsKey: boolean,
  setForm: (change: (current: AiProfileForm) => AiProfileForm) => void,
) {
  const [models, setModels] = useState<readonly AiModel[]>([])
  const [hint, setHint] = useState('')
  const [isLoading, setLoading] = useState(false)
  const [ask] = useState(latest)

  const clear = useCallback(() => {
    ask()
    setModels([])
    setHint('')
    setLoading(false)
  }, [ask])

  const discover = async () => {
    const isLatest = ask()
    if (!form.apiUrl.trim() || (findPreset(form.provider).needsKey && !form.apiKey.trim() && !keepsKey)) {
      clear()
      return
    }
    setLoading(true)
    try {
      const { models: found = [] } = await aiProfilesApi.discoverModels(form, selectedId ?? undefined)
      if (!isLatest()) return
      setModels(found)
      setHint(found.length > 0 ? '' : t('aiProfile.noModels'))
      const first = found[0]?.id
      if (first) setForm((before) => (before.model ? before : { ...before, model: first }))
    } catch (error) {
      if (!isLatest()) return
      setModels([])
      setHint(aiFailureText(error, t('aiProfile.noModels')))
    }
    setLoading(false)
  }

  const discoverNow = useEffectEvent(discover)
  const { provider, apiUrl, apiKey } = form
  // biome-ignore lint/correctness/useExhaustiveDependencies: name and model have no say in what the provider offers
  useEffect(() => {
    const timer = setTimeout(() => void discoverNow(), discoveryDelay)
    return () => clearTimeout(timer)
  }, [provider, apiUrl, apiKey, selectedId])

  return {
    models,
    hint,
    isLoading,
    clear,
    refresh: () => {
      setHint('')
      void discover()
    },
  }
}
