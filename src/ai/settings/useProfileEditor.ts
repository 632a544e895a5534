/*
 * Lets the user edit, create, test, activate and delete AI providers through one React hook.
 * `load` fetches the list and puts a provider into `initial`, while edits go into a draft per
 * provider id, which takes precedence over `initial`. Saving creates or updates, depending on
 * `opened`, then loads again and announces the change. Alongside, useDiscovery watches address and
 * key and fetches the models after a pause. Its first result can fill an empty model field.
 */
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { api } from '@/api'
import { aiProfilesApi } from '@/api/aiProviders'
import type { AiModel, AiProfile, AiProfileForm } from '@/api/records'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { openUnsentStore } from '@/offline'
import { showConfirmDialog } from '@/shell/feedback'
import { aiFailureText } from '../failure'
import type { Message } from './Parts'
import { notifyAiProfilesChanged } from './profileEvents'
import { DEFAULT_AI_PROFILE, findPreset, hasSameOrigin } from './providerPresets'
import { usePersistedForm } from './usePersistedForm'
import '../texts'

export type ProfileEditor = ReturnType<typeof useProfileEditor>

/**
 * In milliseconds, counted from the last change of provider, address, key or selection.
 */
const discoveryDelay = 700
/**
 * Used for writing drafts and for looking up the new one in hasNewDraft, so both must use the same
 * name.
 */
const draftsName = 'ai-profiles'
/**
 * Stands in for the id in the draft's key, because a new provider has none yet.
 */
const newProfileKey = 'new'

/** The saved providers and the form of the selected one. Unsaved values are kept when another one is selected. */
export function useProfileEditor() {
  const [profiles, setProfiles] = useState<readonly AiProfile[]>([])
  const [activeProfileId, setActiveProfileId] = useState('')
  /** `null` while a new one is being created. */
  const [selectedId, setSelectedId] = useState<string | null>(null)
  // `opened` is missing for a new provider, which is how saving knows that it must create one.
  const [initial, setInitial] = useState<{ form: AiProfileForm; opened?: AiProfile }>({ form: DEFAULT_AI_PROFILE })
  // Changing selectedId switches to another draft. The previous one stays stored under its own id.
  const [draft, storeDraft] = usePersistedForm<AiProfileForm, AiProfile | undefined>(
    draftsName,
    selectedId ?? newProfileKey,
    'apiKey',
  )
  const { form, opened } = draft ?? initial
  const [isLoading, setLoading] = useState(true)
  const [busy, setBusy] = useState<'saving' | 'testing' | 'activating' | null>(null)
  const [message, setMessage] = useState<Message | null>(null)
  const selected = profiles.find(({ id }) => id === selectedId)
  // Compares with the saved address, so the key is kept if just the path changes, but must be
  // typed again for another host.
  const keepsKey = !!selected?.apiKeySet && hasSameOrigin(form.apiUrl, selected.apiUrl)
  const hasUnsavedChanges = draft !== null
  // Responses arrive after later renders, so callbacks read the current form and draft from here
  // instead of their own outdated copies.
  const latestState = useLatest({ form, opened, hasUnsavedChanges, storeDraft })
  const discovery = useDiscovery(form, selectedId, keepsKey, (model) => {
    // These names hide the outer ones on purpose, since the user may have typed since the request
    // began.
    const { hasUnsavedChanges, storeDraft, form, opened } = latestState.current
    const filled = { form: { ...form, model }, opened }
    // A model that was typed or chosen isn't replaced.
    if (form.model) return
    // Without a draft the model goes into `initial`, so that filling it in doesn't count as an
    // unsaved change.
    if (hasUnsavedChanges) storeDraft(filled)
    else setInitial(filled)
  })
  const { clearModels } = discovery

  const showError = useCallback(
    (error: unknown) => setMessage({ kind: 'error', text: aiFailureText(error, t('aiProfile.loadFailed')) }),
    [],
  )

  // Leaves drafts alone: if this provider has one, the form shows it instead of the saved values.
  const showProfile = useCallback((profile: AiProfile) => {
    setSelectedId(profile.id)
    setInitial({ form: profileToForm(profile), opened: profile })
  }, [])

  const load = useCallback(
    async (preferredId?: string): Promise<AiProfile | undefined> => {
      const response = await aiProfilesApi.list()
      setLoading(false)
      const list = response.profiles ?? []
      setProfiles(list)
      setActiveProfileId(response.activeProfileId)
      // Prefers the requested provider, then the active one, then the first. If p2 is requested
      // but gone, the active one is shown. An empty list gives undefined.
      const next =
        list.find(({ id }) => id === preferredId) ?? list.find(({ id }) => id === response.activeProfileId) ?? list[0]
      // Continues with an unfinished new provider.
      const hasDraft = !preferredId && latestState.current.hasUnsavedChanges
      // A first load has no preferred id and starts with the draft for a new provider, if there is
      // one. Loads after saving or deleting name an id and therefore do switch.
      if (next && !hasDraft) showProfile(next)
      return next
    },
    [showProfile],
  )

  useEffect(() => {
    const retries = createRetryBackoff()
    async function loadFirst(): Promise<void> {
      try {
        await load()
        // Removes the error of an earlier attempt.
        setMessage(null)
      } catch (error) {
        showError(error)
        retries.tryLater(loadFirst)
      }
    }
    void loadFirst()
    return retries.end
  }, [load, showError])

  // `busy` holds one task at a time. The old message goes first, so that it isn't taken for the
  // result of the new task.
  const runTask = async (kind: NonNullable<typeof busy>, run: () => Promise<Message | null>) => {
    setBusy(kind)
    setMessage(null)
    try {
      setMessage(await run())
    } catch (error) {
      showError(error)
    }
    setBusy(null)
  }

  const saveForm = async () => {
    // Thrown rather than shown here, so that runTask reports it like a refused request and nothing
    // is sent.
    if (!form.name.trim()) throw new Error(t('aiProfile.nameRequired'))
    // Needs both: `opened` has the values to compare with, and selectedId tells that the provider
    // exists on the server.
    const response = await (opened && selectedId ? updateProfile(opened) : aiProfilesApi.create(form))
    // Only after success, so a failed request leaves the typed values in the form.
    storeDraft(null)
    return response
  }

  const updateProfile = async (before: AiProfile) => {
    try {
      // The values from when editing started, with their connection, so that the server can notice
      // a change made meanwhile.
      const base = { ...profileToForm(before), connection: before.connection }
      return await aiProfilesApi.update(before.id, form, base)
    } catch (error) {
      // The typed key is dropped with the old address, and just the typed name is carried over.
      // With the newer provider as `opened`, the next save is compared with what the user now
      // sees. A failed load is ignored, so that the refusal remains the message.
      if (codeOf(error) === 'CONNECTION_CHANGED') {
        // Shows the values of the other device, so that the user can decide. Until they are loaded, saving fails again.
        await load(before.id).then(
          (theirs) => theirs && storeDraft({ form: { ...profileToForm(theirs), name: form.name }, opened: theirs }),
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
    /** An empty key field keeps the stored key. */
    keepsKey,
    isLoading,
    busy,
    message,
    discovery,
    change: (changes: Partial<AiProfileForm>) => {
      // `opened` is passed on unchanged, so several edits still share the base from the first one.
      storeDraft({ form: { ...form, ...changes }, opened })
      // The message belongs to the previous values.
      setMessage(null)
    },
    /** Whether there is an unfinished new provider. */
    hasNewDraft: selectedId === null || openUnsentStore(draftsName).read(newProfileKey) !== null,
    hasUnsavedChanges,
    discardChanges: () => {
      storeDraft(null)
      // A new provider isn't in the list, so discarding it returns to the active one.
      const stored = selected ?? profiles.find(({ id }) => id === activeProfileId)
      if (stored) showProfile(stored)
      setMessage(null)
      clearModels()
    },
    select: (profile: AiProfile) => {
      showProfile(profile)
      setMessage(null)
      clearModels()
    },
    startNew: () => {
      setSelectedId(null)
      // With one saved provider the suggestion is "AI 2".
      const name = profiles.length > 0 ? `AI ${profiles.length + 1}` : t('aiProfile.firstName')
      // Has no `opened`, so saving creates a provider. An unfinished draft of a new one is shown
      // in place of these defaults.
      setInitial({ form: { ...DEFAULT_AI_PROFILE, name } })
      setMessage(null)
      clearModels()
    },
    chooseProvider: (id: string) => {
      const { url, defaultModel } = findPreset(id)
      // The key is emptied because it belongs to the previous provider. The name is kept.
      storeDraft({ form: { ...form, provider: id, apiUrl: url, apiKey: '', model: defaultModel }, opened })
      setMessage(null)
      clearModels()
    },
    save: () =>
      runTask('saving', async () => {
        const response = await saveForm()
        // Passes the id from the response, so that a newly created provider becomes the selected
        // one.
        await load(response.profile.id)
        notifyAiProfilesChanged(response.activeProfileId)
        return { kind: 'success', text: t('aiProfile.saved') }
      }),
    /** Saves and tests the provider. It becomes the active one, because the server tests no other. */
    test: () =>
      runTask('testing', async () => {
        // Saves first, because the test takes no values and so can't see what is only in the form.
        const { profile, activeProfileId: storedActive } = await saveForm()
        // Skips the extra request if saving has already made this provider active.
        const active =
          storedActive === profile.id ? storedActive : (await aiProfilesApi.activate(profile.id)).activeProfileId
        const { success, message: text, error } = await api.testAIConnection()
        await load(profile.id)
        notifyAiProfilesChanged(active)
        const fallback = t(success ? 'aiProfile.testSuccess' : 'aiProfile.loadFailed')
        // A failed test arrives as a normal result, not as an exception, so the kind depends on
        // `success`. The server's text comes before the fallback.
        return { kind: success ? 'success' : 'error', text: text || error || fallback }
      }),
    activate: () =>
      runTask('activating', async () => {
        // A new provider has no id before it is saved, so there is nothing to activate.
        if (!selectedId) return null
        const { activeProfileId: active } = await aiProfilesApi.activate(selectedId)
        setActiveProfileId(active)
        notifyAiProfilesChanged(active)
        return { kind: 'success', text: t('aiProfile.activated') }
      }),
    remove: async () => {
      if (!selectedId) return
      // The last provider can't be deleted.
      if (profiles.length <= 1) {
        setMessage({ kind: 'error', text: t('aiProfile.atLeastOne') })
        return
      }
      const isConfirmed = await showConfirmDialog({
        title: t('common.delete'),
        description: t('aiProfile.deleteConfirm'),
        confirmText: t('common.delete'),
        danger: true,
      })
      if (!isConfirmed) return
      await runTask('saving', async () => {
        const { activeProfileId: active } = await aiProfilesApi.remove(selectedId)
        // Otherwise the draft would stay stored under the id of a deleted provider.
        storeDraft(null)
        // The response names the active provider after the deletion, which is shown next.
        await load(active)
        notifyAiProfilesChanged(active)
        return null
      })
    },
  }
}

/**
 * Leaves out id, apiKeySet and connection, which aren't editable.
 */
function profileToForm({ name, provider, apiUrl, apiKey, model }: AiProfile): AiProfileForm {
  return { name, provider, apiUrl, apiKey, model }
}

/** Loads the models of the provider when address and key are complete. */
function useDiscovery(
  form: AiProfileForm,
  selectedId: string | null,
  keepsKey: boolean,
  onFirstModel: (model: string) => void,
) {
  const [models, setModels] = useState<readonly AiModel[]>([])
  const [hint, setHint] = useState('')
  const [isLoading, setLoading] = useState(false)
  // One tracker for the life of the hook. Each call makes the earlier requests outdated.
  const [beginRequest] = useState(trackLatestRequest)

  const clearModels = useCallback(() => {
    beginRequest() // drops pending responses
    setModels([])
    setHint('')
    // Needed here because a dropped request returns before it would reset this itself.
    setLoading(false)
  }, [beginRequest])

  const discover = async () => {
    // Begins before the check, so that an incomplete form also outdates a pending request.
    const isLatest = beginRequest()
    // Needs an address, and a key if the preset asks for one. A typed key or a usable stored one
    // will do, and ollama needs none.
    if (!form.apiUrl.trim() || (findPreset(form.provider).needsKey && !form.apiKey.trim() && !keepsKey)) {
      clearModels()
      return
    }
    setLoading(true)
    try {
      const { models: found = [] } = await aiProfilesApi.discoverModels(form, selectedId ?? undefined)
      // The form may have changed while waiting, and an older list must not replace a newer one.
      if (!isLatest()) return
      setModels(found)
      setHint(found.length > 0 ? '' : t('aiProfile.noModels'))
      const first = found[0]?.id
      // The caller decides whether to use it, because it knows if a model is already set.
      if (first) onFirstModel(first)
    } catch (error) {
      if (!isLatest()) return
      setModels([])
      setHint(aiFailureText(error, t('aiProfile.noModels')))
    }
    setLoading(false)
  }

  // Lets the effect call the newest `discover` without depending on it. Otherwise each render
  // would restart the timer.
  const discoverNow = useEffectEvent(discover)
  const { provider, apiUrl, apiKey } = form
  // biome-ignore lint/correctness/useExhaustiveDependencies: name and model don't affect the list
  useEffect(() => {
    // Each change restarts the wait, so three keystrokes within 700 ms lead to one request.
    const timer = setTimeout(() => void discoverNow(), discoveryDelay)
    return () => clearTimeout(timer)
  }, [provider, apiUrl, apiKey, selectedId])

  return {
    models,
    hint,
    isLoading,
    clearModels,
    // Skips the wait, because the user asked for it. The old models stay visible until the
    // response arrives.
    refresh: () => {
      setHint('')
      void discover()
    },
  }
}
