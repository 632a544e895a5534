/*
 * Works out which address, key and model a user's AI requests use, from that user's row in
 * `ai_settings` and the profiles in `ai_profiles`. Chat goes through `requireChatModel`, which
 * throws when nothing usable is set up, while the embedding functions return `undefined` so that
 * callers can go on without vectors. Both paths end in `endpoint`, which adds whether private
 * addresses are allowed. Nothing but prepared statements is kept between calls, so a saved change
 * counts from the next call.
 */
import type { EmbeddingProbe } from '@/api/records'
import { HttpError, invalid } from '../httpError'
import type { Secrets } from '../rights/secrets'
import type { Database } from '../types'

/** Where a user's requests to models go. */
export interface Endpoint {
  /** The base address of an OpenAI-compatible API. */
  url: string
  key: string
  /** The name of the provider, only for display. */
  provider: string
  /** Whether the address may be in the server's private network. */
  allowPrivateNetwork: boolean
}

export interface StoredProfile {
  id: string
  userId: string
  name: string
  provider: string
  apiUrl: string
  /** Encrypted. */
  apiKey: string | null
  model: string
}

interface StoredSettings {
  isEnabled: 0 | 1
  activeProfileId: string | null
  embeddingProfileId: string
  embeddingUrl: string
  /** Encrypted. */
  embeddingKey: string | null
  embeddingModel: string
}

export type Configuration = ReturnType<typeof createConfiguration>

/**
 * Stands in for users without a row. `isEnabled` is 1, so `requireChatModel` answers them with
 * `AI_NOT_CONFIGURED` and not with `AI_DISABLED`. `settingsOf` returns this same object to all of
 * them, so it must not be changed.
 */
const defaultSettings: StoredSettings = {
  isEnabled: 1,
  activeProfileId: null,
  embeddingProfileId: '',
  embeddingUrl: '',
  embeddingKey: null,
  embeddingModel: '',
}

export function createConfiguration(db: Database, secrets: Secrets) {
  const findSettings = db.prepare('SELECT * FROM ai_settings WHERE userId = ?')
  const findProfile = db.prepare('SELECT * FROM ai_profiles WHERE id = ? AND userId = ?')
  const findRole = db.prepare('SELECT role FROM users WHERE id = ?').pluck()
  const findAdminUrls = db
    .prepare(
      `SELECT apiUrl FROM ai_profiles JOIN users ON users.id = userId WHERE role = 'admin'
       UNION SELECT embeddingUrl FROM ai_settings JOIN users ON users.id = userId WHERE role = 'admin'`,
    )
    .pluck()

  const settingsOf = (userId: string): StoredSettings =>
    (findSettings.get(userId) as StoredSettings | undefined) ?? defaultSettings

  function profile(userId: string, id: string | null | undefined): StoredProfile | undefined {
    // The query also compares the owner, so the id of another user's profile gives `undefined`,
    // just like an unknown one. A null or empty id skips the query.
    return id ? (findProfile.get(id, userId) as StoredProfile | undefined) : undefined
  }

  const activeProfile = (userId: string): StoredProfile | undefined =>
    profile(userId, settingsOf(userId).activeProfileId)

  /** Private addresses are allowed for administrators, and for others if an administrator has configured them. */
  function endpoint(userId: string, url: string, key: string, provider: string): Endpoint {
    const origin = originOf(url)
    // Whole origins are compared: another path on a configured scheme, host and port is allowed,
    // another port isn't. The administrators' addresses are only read if the user is no
    // administrator.
    const allowPrivateNetwork =
      findRole.get(userId) === 'admin' ||
      (findAdminUrls.all() as string[]).some((configuredUrl) => originOf(configuredUrl) === origin)
    // `originOf` returns an empty string for any address it can't parse, so two broken addresses
    // would count as equal. The check of `origin` excludes them, for administrators too.
    return { url, key, provider, allowPrivateNetwork: allowPrivateNetwork && origin !== '' }
  }

  function endpointOf({ userId, provider, apiUrl, apiKey }: StoredProfile): Endpoint {
    return endpoint(userId, apiUrl, unseal(apiKey), provider)
  }

  const unseal = (sealed: string | null): string => (sealed === null ? '' : secrets.unseal(sealed))

  function requireChatModel(userId: string): { endpoint: Endpoint; model: string } {
    // Checked first, so that a user who has switched AI off gets `AI_DISABLED` even if no profile
    // is complete.
    if (!settingsOf(userId).isEnabled) throw disabled()
    const active = activeProfile(userId)
    if (!active?.apiUrl || !active.model) throw notConfigured()
    return { endpoint: endpointOf(active), model: active.model }
  }

  /** The endpoint for embeddings. `probe`: unsaved settings. The stored key is only sent to its own origin. */
  function embeddingEndpoint(userId: string, probe?: EmbeddingProbe): Endpoint | undefined {
    const settings = settingsOf(userId)
    const source = probe?.source ?? sourceOf(settings)
    if (source === 'custom') {
      // A probe replaces the saved address even if it has none itself: a probe without `url` gives
      // `undefined` and doesn't fall back to the saved one.
      const url = probe ? (probe.url ?? '') : settings.embeddingUrl
      if (!url) return undefined
      const isKnown = originOf(url) === originOf(settings.embeddingUrl)
      // `??` lets an empty key in the probe win over the stored one; the stored key is considered
      // only if the probe has no key at all.
      return endpoint(userId, url, probe?.apiKey ?? (isKnown ? unseal(settings.embeddingKey) : ''), 'custom')
    }
    // For the source `chat` the active profile is used, with or without a probe. For `profile` the
    // id comes from the probe if there is one, otherwise from the saved settings.
    const id = source === 'chat' ? settings.activeProfileId : probe ? probe.profileId : settings.embeddingProfileId
    const found = profile(userId, id)
    return found?.apiUrl ? endpointOf(found) : undefined
  }

  /** The embedding model, or `undefined` if only full-text search is used. */
  function embeddingModel(userId: string): { endpoint: Endpoint; model: string } | undefined {
    const { isEnabled, embeddingModel: model } = settingsOf(userId)
    const found = isEnabled && model ? embeddingEndpoint(userId) : undefined
    return found && { endpoint: found, model }
  }

  return {
    settingsOf,
    profile,
    activeProfile,
    endpoint,
    endpointOf,
    unseal,
    requireChatModel,
    sourceOf,
    embeddingEndpoint,
    embeddingModel,
  }
}

/**
 * A profile wins over a custom address, and chat is what remains. A key without an address still
 * counts as `custom`, so `embeddingEndpoint` then finds no URL and returns `undefined` instead of
 * using the chat profile.
 */
function sourceOf({ embeddingProfileId, embeddingUrl, embeddingKey }: StoredSettings): EmbeddingProbe['source'] {
  if (embeddingProfileId) return 'profile'
  return embeddingUrl || embeddingKey !== null ? 'custom' : 'chat'
}

export const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin : '')

/** Validates an address. It may be empty while the user is still configuring. */
export function readAddress(input: string): string {
  const url = input.trim()
  // `canParse` has to come first, because `new URL` throws for text it can't parse. The parsed
  // protocol is in lower case and ends with a colon, so `HTTPS:` passes as well.
  if (url && !(URL.canParse(url) && /^https?:$/.test(new URL(url).protocol))) {
    throw invalid('This is no web address.', '该地址不是有效的网址')
  }
  return url
}

/**
 * This error and the one from `disabled` share the status 409 and differ in their code.
 * `prepareAnswer` relies on both to answer with a list of sources instead of failing.
 */
export function notConfigured(): HttpError {
  return new HttpError(409, 'AI_NOT_CONFIGURED', {
    en: 'No AI service is set up yet. Enter one in the AI settings.',
    zh: '尚未配置 AI 服务，请先在 AI 设置中填写',
  })
}

export function disabled(): HttpError {
  return new HttpError(409, 'AI_DISABLED', {
    en: 'The AI configuration is switched off. Switch it on in the AI settings.',
    zh: 'AI 配置已关闭，请在 AI 设置中开启',
  })
}
