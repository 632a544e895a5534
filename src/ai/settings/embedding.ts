/*
 * Converts between the AI settings of the server and the values of the embedding form. Loaded
 * settings become a form, whose source is worked out from the fields that are filled. Two bodies
 * are built from the form: a probe, which leaves out empty fields, and a settings update, which
 * sends empty strings to clear what the chosen source doesn't use.
 */
import type { AiModel, EmbeddingProbe } from '@/api/records'
import type { AiSettings, AiSettingsChange } from '@/api/routes/ai'
import { hasSameOrigin } from './providerPresets'

export type EmbeddingSource = EmbeddingProbe['source']

export interface EmbeddingSettingsForm {
  source: EmbeddingSource
  profileId: string
  url: string
  /** A newly typed key. Stored keys are never returned by the server. */
  key: string
  /** Whether the server has a key, and the address for which it was entered. */
  keySet: boolean
  keyUrl: string
  model: string
  /** The server's fingerprint of address and key, to detect changes by other devices. */
  connection: string
}

export const EMBEDDING_FORM_DEFAULTS: EmbeddingSettingsForm = {
  source: 'chat',
  profileId: '',
  url: '',
  key: '',
  keySet: false,
  keyUrl: '',
  model: '',
  connection: '',
}

export const EMBEDDING_MODEL_EXAMPLES = ['text-embedding-3-small', 'text-embedding-v3', 'bge-m3'] as const

export function readEmbeddingForm(settings: Partial<AiSettings>): EmbeddingSettingsForm {
  // Goes into both url and keyUrl. Edits change url alone, so the two can be compared later.
  const url = settings.ai_embedding_url ?? ''
  return {
    source: deriveEmbeddingSource(settings),
    profileId: settings.ai_embedding_profile_id ?? '',
    url,
    key: '',
    keySet: !!settings.ai_embedding_key_set,
    keyUrl: url,
    model: settings.ai_embedding_model ?? '',
    connection: settings.connection ?? '',
  }
}

/** Determines the source, which isn't stored itself. */
function deriveEmbeddingSource(settings: Partial<AiSettings>): EmbeddingSource {
  // Must come first: a profile wins even if an address or a key is also stored. Blank ids count as
  // missing.
  if (settings.ai_embedding_profile_id?.trim()) return 'profile'
  // A stored key without an address is still custom, so that the form shows there is one.
  return settings.ai_embedding_url?.trim() || settings.ai_embedding_key_set ? 'custom' : 'chat'
}

/**
 * A stored key is usable while the typed address has the origin of the loaded one. Changing /v1 to
 * /v2 keeps it, another host doesn't.
 */
export const hasStoredKey = ({ url, keySet, keyUrl }: EmbeddingSettingsForm) => keySet && hasSameOrigin(url, keyUrl)

export function buildEmbeddingProbeBody(form: EmbeddingSettingsForm): EmbeddingProbe {
  const { source } = form
  const model = form.model.trim()
  const profileId = source === 'profile' ? form.profileId.trim() : ''
  const url = source === 'custom' ? form.url.trim() : ''
  // A key with four asterisks is a masked display value, not a real key, so it isn't sent.
  const apiKey = source === 'custom' && !form.key.includes('****') ? form.key.trim() : ''
  // Spreading an empty string adds nothing, so empty values leave no field behind.
  return {
    source,
    ...(profileId && { profileId }),
    ...(url && { url }),
    ...(apiKey && { apiKey }),
    ...(model && { model }),
  }
}

export function buildEmbeddingSettingsUpdate(form: EmbeddingSettingsForm): AiSettingsChange {
  const isCustom = form.source === 'custom'
  const key = isCustom ? form.key.trim() : ''
  // Leaving out the key field keeps the stored key, while an empty string removes it. So a custom
  // source with an empty key field and a new origin sends an empty string.
  const keepsKey = isCustom && !key && hasStoredKey(form)
  return {
    ai_embedding_profile_id: form.source === 'profile' ? form.profileId.trim() : '',
    ai_embedding_url: isCustom ? form.url.trim() : '',
    ai_embedding_model: form.model.trim(),
    ...(!keepsKey && { ai_embedding_key: key }),
  }
}

/** Merges recommended models with those of the provider, recommended ones first. */
export function mergeEmbeddingModelSuggestions(
  names: readonly string[],
  models: readonly AiModel[],
): Required<AiModel>[] {
  // Keyed by trimmed id, so a provider's model replaces the recommended entry with the same id.
  const entries = new Map<string, Required<AiModel>>()
  for (const name of names.map((one) => one.trim()).filter(Boolean)) {
    entries.set(name, { id: name, name, recommended: true })
  }
  for (const model of models) {
    const id = model.id.trim()
    if (!id) continue
    const existing = entries.get(id)
    const isRecommended = !!model.recommended || !!existing?.recommended
    // The provider's name wins, then the earlier name, then the id, so no entry has an empty name.
    entries.set(id, { id, name: model.name?.trim() || existing?.name || id, recommended: isRecommended })
  }
  // If just a is recommended, the difference is 0 - 1 = -1 and a comes first. Equal flags give 0,
  // and the name decides.
  return [...entries.values()].sort(
    (a, b) => Number(b.recommended) - Number(a.recommended) || a.name.localeCompare(b.name),
  )
}
