/*
 * Registers the HTTP routes for a user's AI providers, embedding settings and search index.
 * Handlers take the user from the session and work on the rows of `ai_profiles` and `ai_settings`
 * that belong to that user. Keys are sealed before they are stored, and `toAiProfile` and
 * `settingsOf` replace them with a flag and a fingerprint of the connection. Updates hand that
 * same converted record to `mergeConnection` together with the request. After a change that may
 * affect indexing, the routes call `vectors.wake()`, once the new values are written.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { AiModel, AiProfile, AiReliableStatus, EmbeddingProbe, EmbeddingTest } from '@/api/records'
import type { AiSettings, KnowledgeStats } from '@/api/routes/ai'
import {
  createConfiguration,
  type Endpoint,
  notConfigured,
  originOf,
  readAddress,
  type StoredProfile,
} from '../ai/configuration'
import { createAttachmentSearch } from '../ai/evidence/attachmentSearch'
import { embedTexts, listModels, streamChat } from '../ai/provider'
import { HttpError, invalid, localizerFor, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { flagOf, type Input, inputOf, requiredText, textOf } from '../requests/input'
import { connectionFingerprint, mergeConnection } from '../rights/serviceConnections'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { SignedInUser, Space } from '../types'

/**
 * `readEmbeddingTarget` matches the request against this list and falls back to 'chat' for a
 * missing or unknown source.
 */
const sources: readonly EmbeddingProbe['source'][] = ['chat', 'profile', 'custom']
/**
 * Milliseconds, for the chat test and the embedding test alike.
 */
const testTimeout = 60_000

/** A user's AI models. API keys can be set but are never returned. */
export const aiSettingsRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, secrets, transaction, vectors } = services
  const configuration = createConfiguration(db, secrets)
  const attachmentSearch = createAttachmentSearch(services)

  // An empty key becomes null instead of a sealed empty string, because elsewhere `!== null` is
  // the test for whether a key is set.
  const encryptKey = (key: string) => (key ? secrets.seal(key) : null)

  // Creates the user's row on the first write and afterwards changes a single column. SQL
  // placeholders can't stand for column names, so `name` goes into the statement as text: pass
  // names written in the code, not values from a request.
  function writeUserSetting(userId: string, name: string, value: string | number | null): void {
    db.prepare(
      `INSERT INTO ai_settings (userId, ${name}) VALUES (?, ?) ON CONFLICT (userId) DO UPDATE SET ${name} = excluded.${name}`,
    ).run(userId, value)
  }

  // No active profile gives an empty string, which callers test as false.
  const activeId = (userId: string): string => configuration.settingsOf(userId).activeProfileId ?? ''

  // The later UPDATE and DELETE statements filter by `id` alone, so this lookup with the user's id
  // has to come before them.
  function requireProfile(userId: string, id: string): StoredProfile {
    const found = configuration.profile(userId, id)
    if (!found) throw notFound()
    return found
  }

  app.get('/user-preferences/ai-profiles', (request) => {
    const user = auth.requireSession(request)
    // The same order decides which profile takes over when the active one is deleted.
    const rows = db
      .prepare(
        'SELECT id, userId, name, provider, apiUrl, apiKey, model FROM ai_profiles WHERE userId = ? ORDER BY rowid',
      )
      .all(user.id) as StoredProfile[]
    return { profiles: rows.map(toAiProfile), activeProfileId: activeId(user.id) }
  })

  app.post('/user-preferences/ai-profiles', (request) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    // The plain key is split off here, so the row holds the sealed one alone and can be used for
    // the insert as well as the answer.
    const { apiKey, ...form } = readForm(input)
    const row = { id: randomUUID(), userId: user.id, ...form, apiKey: encryptKey(apiKey) }
    transaction(() => {
      db.prepare(
        `INSERT INTO ai_profiles (id, userId, name, provider, apiUrl, apiKey, model, createdAt)
         VALUES (@id, @userId, @name, @provider, @apiUrl, @apiKey, @model, @createdAt)`,
      ).run({ ...row, createdAt: serverTimestamp() })
      // The first profile becomes active even without the flag, because `activeId` is still empty
      // then. Later ones need `activate`.
      if (flagOf(input, 'activate') === 1 || !activeId(user.id)) writeUserSetting(user.id, 'activeProfileId', row.id)
    })
    return { profile: toAiProfile(row), activeProfileId: activeId(user.id) }
  })

  /** An empty key keeps the stored one, but only if the address of the provider is unchanged. */
  app.put<IdParams>('/user-preferences/ai-profiles/:id', (request) => {
    const user = auth.requireSession(request)
    // Reading, merging and writing share one transaction, so the merge is based on the row that it
    // replaces.
    const row = transaction(() => {
      const row = requireProfile(user.id, request.params.id)
      const current = toAiProfile(row)
      // `storedSecret` is a function, so the key is unsealed only if the merge asks for it.
      const change = mergeConnection(inputOf(request.body), {
        names: ['provider', 'apiUrl'],
        secret: 'apiKey',
        current,
        storedSecret: () => configuration.unseal(row.apiKey),
      })
      // Fields missing from the change keep their current values. `current.apiKey` is always
      // empty, so a key in the form can only come from the request.
      const { apiKey, ...form } = readForm({ ...current, ...change })
      // The kept key is copied in its sealed form. With another origin and no new key the column
      // becomes null, so that a key entered for one provider isn't sent to a different one.
      const keptKey = originOf(form.apiUrl) === originOf(row.apiUrl) ? row.apiKey : null
      const next = { ...row, ...form, apiKey: apiKey ? encryptKey(apiKey) : keptKey }
      db.prepare(
        `UPDATE ai_profiles SET name = @name, provider = @provider, apiUrl = @apiUrl, apiKey = @apiKey, model = @model
         WHERE id = @id`,
      ).run(next)
      return next
    })
    // The search index may have been waiting for a working key.
    vectors.wake()
    return { profile: toAiProfile(row), activeProfileId: activeId(user.id) }
  })

  app.delete<IdParams>('/user-preferences/ai-profiles/:id', (request) => {
    const user = auth.requireSession(request)
    const { id } = requireProfile(user.id, request.params.id)
    transaction(() => {
      db.prepare('DELETE FROM ai_profiles WHERE id = ?').run(id)
      // Read again after the deletion: if the settings still name an active profile, there is
      // nothing to replace. Otherwise the first remaining row takes over, and with no row left the
      // user has no active profile.
      if (activeId(user.id)) return
      const next = db.prepare('SELECT id FROM ai_profiles WHERE userId = ? ORDER BY rowid LIMIT 1').pluck().get(user.id)
      if (next) writeUserSetting(user.id, 'activeProfileId', next as string)
    })
    return { success: true, activeProfileId: activeId(user.id) }
  })

  app.put<IdParams>('/user-preferences/ai-profiles/:id/activate', (request) => {
    const user = auth.requireSession(request)
    // Looked up first, so that an id which isn't found for this user can't be stored as the active
    // one.
    const { id } = requireProfile(user.id, request.params.id)
    writeUserSetting(user.id, 'activeProfileId', id)
    return { success: true, activeProfileId: id }
  })

  app.post('/user-preferences/ai-profiles/discover-models', { config: { skipsIdempotency: true } }, async (request) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    // Works on the values of the form, so models can be listed before the profile is saved.
    const url = readAddress(textOf(input, 'apiUrl') ?? '')
    if (!url) throw notConfigured()
    const row = configuration.profile(user.id, textOf(input, 'profileId'))
    // The request may combine the id of a profile with any address. The stored key is used only
    // when both addresses have the same origin.
    const stored = row && originOf(row.apiUrl) === originOf(url) ? configuration.unseal(row.apiKey) : ''
    // A key typed into the form wins. A blank one falls back to the stored key, which may be empty
    // too.
    const key = textOf(input, 'apiKey')?.trim() || stored
    return {
      models: toOptions(await listModels(configuration.endpoint(user.id, url, key, textOf(input, 'provider') ?? ''))),
    }
  })

  app.get('/ai/models', async (request) => {
    const active = configuration.activeProfile(auth.requireSession(request).id)
    if (!active?.apiUrl) throw notConfigured()
    return { models: toOptions(await listModels(configuration.endpointOf(active))) }
  })

  /** Sends a question to the model, because a list of models doesn't show that the chosen one works. */
  app.post('/ai/test', { config: { skipsIdempotency: true } }, async (request) => {
    const active = configuration.activeProfile(auth.requireSession(request).id)
    try {
      // `readForm` accepts a profile without a model, so an active profile alone is not enough.
      // Thrown inside the `try`, so that an `HttpError` from here is answered like one from the
      // provider.
      if (!active?.apiUrl || !active.model) throw notConfigured()
      const messages = [{ role: 'user', content: 'Answer with the word OK.' }] as const
      const signal = AbortSignal.timeout(testTimeout)
      // Leaves at the first piece of the answer, as its words don't matter. `break` also closes
      // the iterator, so the rest isn't awaited.
      for await (const _ of streamChat(configuration.endpointOf(active), active.model, messages, signal)) break
      return { success: true }
    } catch (error) {
      // An `HttpError` is a result of the test and is answered with `success: false` in the user's
      // language. Anything else stays a real failure of the request.
      if (!(error instanceof HttpError)) throw error
      return { success: false, error: localizerFor(request)(error.text), ...error.details }
    }
  })

  function settingsOf(userId: string): AiSettings {
    // The fingerprint below is made from the sealed key, so nothing has to be decrypted to show
    // the settings.
    const { embeddingProfileId, embeddingUrl, embeddingModel, embeddingKey } = configuration.settingsOf(userId)
    return {
      ai_embedding_profile_id: embeddingProfileId,
      ai_embedding_url: embeddingUrl,
      ai_embedding_model: embeddingModel,
      ai_embedding_key_set: embeddingKey !== null,
      connection: connectionFingerprint([embeddingProfileId, embeddingUrl], embeddingKey ?? ''),
    }
  }

  app.get('/ai/settings', (request) => settingsOf(auth.requireSession(request).id))

  app.put('/ai/settings', (request) => {
    const { id } = auth.requireSession(request)
    transaction(() => {
      // Read before any write, because the comparison of origins further down needs the old
      // address.
      const row = configuration.settingsOf(id)
      const input = mergeConnection(inputOf(request.body), {
        names: ['ai_embedding_profile_id', 'ai_embedding_url'],
        secret: 'ai_embedding_key',
        current: settingsOf(id),
        storedSecret: () => configuration.unseal(row.embeddingKey),
      })
      // Undefined means that the field is missing and its column stays; an empty string overwrites
      // the column.
      const field = (name: string) => textOf(input, name)?.trim()
      const url = field('ai_embedding_url')
      const key = field('ai_embedding_key')
      // The property names are columns of `ai_settings`, since the loop passes them on to
      // `writeUserSetting`.
      const next = {
        embeddingProfileId: field('ai_embedding_profile_id'),
        embeddingUrl: url === undefined ? undefined : readAddress(url),
        embeddingModel: field('ai_embedding_model'),
      }
      // If the merged input holds just `ai_embedding_model`, two of the three values are undefined
      // and one column is written.
      for (const [name, value] of Object.entries(next)) if (value !== undefined) writeUserSetting(id, name, value)
      const hasOtherOrigin =
        next.embeddingUrl !== undefined && originOf(next.embeddingUrl) !== originOf(row.embeddingUrl)
      // Unlike in a profile, a key that is present but empty deletes the stored one. A missing key
      // leaves it alone unless the origin of the address changes, which sets it to null.
      if (key !== undefined || hasOtherOrigin) writeUserSetting(id, 'embeddingKey', encryptKey(key ?? ''))
    })
    vectors.wake()
    return settingsOf(id)
  })

  // Describes an embedding service from the request, so that it can be tried without saving it.
  // `url` is read for the source 'custom' alone. The model may come back empty; the test route
  // rejects that, the list route doesn't need it.
  function readEmbeddingTarget(userId: string, input: Input): { endpoint: Endpoint; model: string } {
    const source = sources.find((name) => name === input.source) ?? 'chat'
    const probe: EmbeddingProbe = {
      source,
      profileId: textOf(input, 'profileId')?.trim(),
      url: source === 'custom' ? readAddress(textOf(input, 'url') ?? '') : undefined,
      apiKey: textOf(input, 'apiKey')?.trim() || undefined,
    }
    const endpoint = configuration.embeddingEndpoint(userId, probe)
    if (!endpoint) throw notConfigured()
    return { endpoint, model: textOf(input, 'model')?.trim() ?? '' }
  }

  app.post('/ai/embeddings/models', { config: { skipsIdempotency: true } }, async (request) => {
    const { endpoint } = readEmbeddingTarget(auth.requireSession(request).id, inputOf(request.body))
    // Keeps the models marked as recommended, and their full records, unlike `toOptions`.
    return { models: (await listModels(endpoint)).filter(({ recommended }) => recommended) }
  })

  app.post('/ai/embeddings/test', { config: { skipsIdempotency: true } }, async (request): Promise<EmbeddingTest> => {
    const { endpoint, model } = readEmbeddingTarget(auth.requireSession(request).id, inputOf(request.body))
    if (!model) throw invalid('Enter an embedding model first.', '请先填写 Embedding 模型')
    const start = performance.now()
    // The default makes an answer without vectors count as dimension 0 instead of failing on
    // `vector.length`.
    const [vector = []] = await embedTexts(endpoint, model, ['sorna'], AbortSignal.timeout(testTimeout))
    return { dimension: vector.length, durationMs: Math.round(performance.now() - start), provider: endpoint.provider }
  })

  app.post<SpaceQuery>('/ai/embeddings/rebuild', { config: { skipsIdempotency: true } }, async (request) => {
    const user = auth.requireSession(request)
    const space = access.forFeature('notes').openSpace(user, request.query.workspaceId)
    // Needs both the switch and an embedding model; either one missing stops the rebuild before it
    // starts.
    if (!configuration.settingsOf(user.id).isEnabled || !configuration.embeddingModel(user.id)) throw notConfigured()
    await vectors.rebuild(user, space)
    return { success: true }
  })

  async function statusOf(request: FastifyRequest, user: SignedInUser, space: Space): Promise<AiReliableStatus> {
    const status = await vectors.getStatus(user, space, localizerFor(request))
    const { where, values } = access.rowFilter(user, space, 'read')
    // The added condition has no placeholder, so `values` still matches the filter's placeholders
    // in number and order.
    const files = attachmentSearch.countAttachments({ where: `${where} AND notes.isTrashed = 0`, values })
    return { ...status, index: { ...status.index, ...files } }
  }

  app.get<SpaceQuery>('/user-preferences/ai-reliable/status', (request, reply) => {
    // The status changes while the index is being built, so no cache may keep an answer.
    reply.header('Cache-Control', 'no-store')
    const user = auth.requireSession(request)
    return statusOf(request, user, access.forFeature('notes').openSpace(user, request.query.workspaceId))
  })

  app.put<SpaceQuery>('/user-preferences/ai-reliable/config-enabled', (request) => {
    const user = auth.requireSession(request)
    // Opened before the write, so that a refused space leaves the setting as it was.
    const space = access.forFeature('notes').openSpace(user, request.query.workspaceId)
    // A request without `enabled` switches the feature off.
    writeUserSetting(user.id, 'isEnabled', flagOf(inputOf(request.body), 'enabled') ?? 0)
    vectors.wake()
    return statusOf(request, user, space)
  })

  app.get<SpaceQuery>('/ai/knowledge-stats', (request): KnowledgeStats => {
    const user = auth.requireSession(request)
    const space = access.forFeature('notes').openSpace(user, request.query.workspaceId)
    // `table` and `condition` become part of the SQL text and must be written in the code; the
    // values of the access filter are bound.
    function count(table: string, condition: string): number {
      const { where, values } = access.rowFilter(user, space, 'read', { table })
      return db
        .prepare(`SELECT COUNT(*) FROM ${table} WHERE ${where} AND ${condition}`)
        .pluck()
        .get(...values) as number
    }
    const noteCount = count('notes', 'isTrashed = 0')
    // Notes are added to the full-text index when they are saved.
    return { noteCount, ftsCount: noteCount, notebookCount: count('notebooks', 'isDeleted = 0') }
  })
}

/**
 * Expects the key as stored, sealed or null, and works for rows from the database as well as rows
 * just built by a route.
 */
function toAiProfile({ userId: _, apiKey, ...row }: StoredProfile): AiProfile {
  const connection = connectionFingerprint([row.provider, row.apiUrl], apiKey ?? '')
  return { ...row, apiKey: '', apiKeySet: apiKey !== null, connection }
}

/**
 * Shared by creating and updating. A blank provider becomes 'custom', whereas key and model may
 * stay empty and are judged by the callers.
 */
function readForm(input: Input) {
  return {
    name: requiredText(input, 'name', 100),
    provider: textOf(input, 'provider')?.trim() || 'custom',
    apiUrl: readAddress(textOf(input, 'apiUrl') ?? ''),
    apiKey: textOf(input, 'apiKey')?.trim() ?? '',
    model: textOf(input, 'model')?.trim() ?? '',
  }
}

/**
 * Copies two fields by name, so others such as `recommended` don't reach the client.
 */
const toOptions = (models: readonly AiModel[]): AiModel[] => models.map(({ id, name }) => ({ id, name }))
