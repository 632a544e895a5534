/*
 * Holds the state and the actions of the embedding settings form as a React hook. Loaded settings
 * go to `stored`, and the first edit creates a draft that is shown instead until it is saved or
 * discarded. Server tasks go through runTask, which tracks what is running and turns results and
 * errors into one message. Saving also sends the values from when editing started, so that a
 * change by another device can be refused. Announced provider changes trigger a new load.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import { aiProfilesApi, discoverEmbeddingModels, rebuildEmbeddingIndex, testEmbeddingModel } from '@/api/aiProviders'
import type { AiModel, AiProfile, EmbeddingTest } from '@/api/records'
import { type TextIn, t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { useLatest } from '@/lib/useLatest'
import { showConfirmDialog } from '@/shell/feedback'
import { aiFailureText } from '../failure'
import { refreshAiStatus, useAiStatus } from '../useAiStatus'
import {
  buildEmbeddingProbeBody,
  buildEmbeddingSettingsUpdate,
  EMBEDDING_FORM_DEFAULTS,
  type EmbeddingSettingsForm,
  type EmbeddingSource,
  readEmbeddingForm,
} from './embedding'
import type { Message } from './Parts'
import { usePersistedForm } from './usePersistedForm'
import '../texts'

type Task = 'saving' | 'rebuilding' | 'discovering' | 'testing' | 'refreshing'
/**
 * Names of texts below `aiEmbedding`, used when an error has no better text of its own.
 */
type FailureKey = 'loadFailed' | 'saveFailed' | 'rebuildFailed' | 'discoverFailed' | 'testFailed'

export type EmbeddingSettings = ReturnType<typeof useEmbeddingSettings>

export function useEmbeddingSettings() {
  const { status } = useAiStatus()
  const [stored, setStored] = useState(EMBEDDING_FORM_DEFAULTS)
  // The id is empty because there is just one embedding form. Naming `key` keeps it out of the
  // stored draft.
  const [draft, storeDraft] = usePersistedForm<EmbeddingSettingsForm, EmbeddingSettingsForm>('ai-embedding', '', 'key')
  // Without a draft, both are the loaded settings. With one, `opened` stays as it was at the first
  // edit, even if newer settings are loaded.
  const { form, opened } = draft ?? { form: stored, opened: stored }
  const hasUnsavedChanges = draft !== null
  /** Whether the form has unsaved changes, which aren't replaced by loaded settings. */
  const isEdited = useLatest(hasUnsavedChanges)
  const [profiles, setProfiles] = useState<readonly AiProfile[]>([])
  const [models, setModels] = useState<readonly AiModel[]>([])
  const [testResult, setTestResult] = useState<EmbeddingTest | null>(null)
  const [isLoading, setLoading] = useState(true)
  // Passing the function itself creates one backoff for the life of the component.
  const [retries] = useState(createRetryBackoff)
  // A set, because tasks such as discovering and testing can overlap.
  const [busy, setBusy] = useState<ReadonlySet<Task>>(new Set())
  const [message, setMessage] = useState<Message | null>(null)

  const showWarning = (key: TextIn<'aiEmbedding'>) => setMessage({ kind: 'warning', text: t(`aiEmbedding.${key}`) })
  // Kept stable because `load` depends on it. A new function on each render would make the effect
  // load again each time.
  const showError = useCallback(
    (error: unknown, key: FailureKey) =>
      setMessage({ kind: 'error', text: aiFailureText(error, t(`aiEmbedding.${key}`)) }),
    [],
  )

  const load = useCallback(async () => {
    try {
      // If either request fails, nothing is applied and both are tried again.
      const [settings, list] = await Promise.all([api.getAISettings(), aiProfilesApi.list()])
      const nextProfiles = list.profiles ?? []
      setProfiles(nextProfiles)
      const nextForm = readEmbeddingForm(settings)
      setStored(nextForm)
      // Read from a ref, because `load` may finish long after the render that started it. During
      // editing, the models, the test result and the message belong to the draft and stay.
      if (!isEdited.current) {
        setModels([])
        setTestResult(null)
        // For example, the settings name profile p1, but p1 has been deleted from the list.
        const isMissing = nextForm.source === 'profile' && !nextProfiles.some(({ id }) => id === nextForm.profileId)
        setMessage(isMissing ? { kind: 'warning', text: t('aiEmbedding.profileMissingWarning') } : null)
      }
      setLoading(false)
      retries.end()
    } catch (error) {
      // The form isn't shown until settings are loaded, because saving it empty would overwrite them.
      showError(error, 'loadFailed')
      retries.tryLater(load)
    }
  }, [showError, retries])

  // Loads at the start and whenever the providers change. The cleanup also ends the retries, so
  // that none runs after unmounting.
  useEffect(() => {
    void load()
    const stopListening = on('sorna:ai-profiles-changed', load)
    return () => {
      stopListening()
      retries.end()
    }
  }, [load, retries])

  const runTask = async (kind: Task, failureKey: FailureKey, run: () => Promise<Message | null>) => {
    // Copies the latest set instead of changing it, so that React sees a new value and overlapping
    // tasks don't lose each other's entry.
    setBusy((before) => new Set(before).add(kind))
    setMessage(null)
    try {
      setMessage(await run())
    } catch (error) {
      // After a failed search, the earlier list may belong to another provider.
      if (kind === 'discovering') setModels([])
      showError(error, failureKey)
    }
    setBusy((before) => new Set([...before].filter((one) => one !== kind)))
  }

  const change = (changes: Partial<EmbeddingSettingsForm>) => {
    // Passes on the existing `opened`, so the base of a later save remains the state before the
    // first edit.
    storeDraft({ form: { ...form, ...changes }, opened })
    setTestResult(null)
    // Another provider has other models.
    if (!('model' in changes)) setModels([])
  }

  const saveForm = async () => {
    try {
      // Built by the same function as the update, so that both have the same form. The connection
      // lets the server notice that address or key has changed.
      const base = { ...buildEmbeddingSettingsUpdate(opened), connection: opened.connection }
      return await api.updateAISettings(buildEmbeddingSettingsUpdate(form), base)
    } catch (error) {
      if (codeOf(error) === 'CONNECTION_CHANGED') {
        // Shows the settings of the other device, so that the user can decide.
        storeDraft(null)
        // Must finish before the error is thrown again: loading clears the message, and runTask
        // then sets the refusal. `load` handles its own failures, so the refusal isn't lost.
        await load()
      }
      throw error
    }
  }

  const lacksProfile = form.source === 'profile' && !form.profileId
  // Undefined if the profile was deleted. The form keeps its id, and isProfileMissing reports it.
  const selectedProfile = profiles.find(({ id }) => id === form.profileId)

  return {
    status,
    form,
    profiles,
    selectedProfile,
    isProfileMissing: form.source === 'profile' && form.profileId !== '' && !selectedProfile,
    lacksProfile,
    models,
    testResult,
    isLoading,
    isRunning: (kind: Task) => busy.has(kind),
    isBusy: isLoading || busy.has('saving') || busy.has('rebuilding'),
    message,
    change,
    hasUnsavedChanges,
    discardChanges: () => {
      storeDraft(null)
      setModels([])
      setTestResult(null)
      setMessage(null)
    },
    chooseSource: (source: EmbeddingSource) => {
      // Preselects the first profile if none was chosen before. Without any profiles the id stays
      // empty, and saving, testing and discovering ask for one.
      change({ source, ...(source === 'profile' && { profileId: form.profileId || (profiles[0]?.id ?? '') }) })
      setMessage(null)
    },
    chooseProfile: (profileId: string) => {
      change({ profileId })
      setMessage(null)
    },
    refresh: () =>
      runTask('refreshing', 'loadFailed', async () => {
        // Loads just the AI status. The form and its draft stay as they are.
        await refreshAiStatus()
        return null
      }),
    discover: () => {
      // Stops before runTask, so no request is sent and no task is marked as running.
      if (lacksProfile) return showWarning('profileRequired')
      return runTask('discovering', 'discoverFailed', async () => {
        setTestResult(null)
        const { models: found = [] } = await discoverEmbeddingModels(buildEmbeddingProbeBody(form))
        setModels(found)
        if (found.length === 0) return { kind: 'warning', text: t('aiEmbedding.noEmbeddingModels') }
        // With five models found, two of them recommended, the text receives 5 and 2.
        const counts = { count: found.length, recommended: found.filter(({ recommended }) => recommended).length }
        return { kind: 'success', text: t('aiEmbedding.modelsFound', counts) }
      })
    },
    test: () => {
      if (lacksProfile) return showWarning('profileRequired')
      // Required here but not for saving, where an empty model turns embedding off.
      if (!form.model.trim()) return showWarning('modelRequired')
      return runTask('testing', 'testFailed', async () => {
        setTestResult(null)
        const result = await testEmbeddingModel(buildEmbeddingProbeBody(form))
        setTestResult(result)
        const { dimension, durationMs: duration } = result
        return { kind: 'success', text: t('aiEmbedding.testSucceeded', { dimension, duration }) }
      })
    },
    save: () => {
      if (lacksProfile) return showWarning('profileRequired')
      return runTask('saving', 'saveFailed', async () => {
        const before = status?.embedding
        // Uses the server's answer rather than the typed values, so the form gets the new
        // connection for the next save.
        const saved = readEmbeddingForm(await saveForm())
        // Reached only after a successful save. A draft would otherwise keep hiding the newly
        // stored values.
        storeDraft(null)
        setStored(saved)
        announce('sorna:ai-settings-changed')
        if (!saved.model) return { kind: 'warning', text: t('aiEmbedding.disabledSaved') }
        // Compares with the status from before saving, where missing values count as chat without
        // a model or profile. If model "m" is saved and there was no status, "m" differs from ""
        // and the warning is shown.
        const isSame =
          saved.model === (status?.embeddingModel ?? '') &&
          saved.source === (before?.source ?? 'chat') &&
          saved.profileId === (before?.profileId ?? '')
        return isSame
          ? { kind: 'success', text: t('aiEmbedding.saved') }
          : { kind: 'warning', text: t('aiEmbedding.configurationChanged') }
      })
    },
    rebuild: async () => {
      // Also stops while the status hasn't been loaded. The status's own error is shown first, if
      // it has one.
      if (!status?.index.configured) {
        setMessage({ kind: 'warning', text: status?.embedding?.error || t('aiEmbedding.notConfigured') })
        return
      }
      const isConfirmed = await showConfirmDialog({
        title: t('aiEmbedding.rebuild'),
        description: t('aiEmbedding.rebuildConfirm'),
        confirmText: t('aiEmbedding.rebuild'),
      })
      // Asked before runTask, so cancelling leaves the current message in place.
      if (!isConfirmed) return
      await runTask('rebuilding', 'rebuildFailed', async () => {
        await rebuildEmbeddingIndex()
        announce('sorna:ai-settings-changed')
        return { kind: 'success', text: t('aiEmbedding.rebuildQueued') }
      })
    },
  }
}
