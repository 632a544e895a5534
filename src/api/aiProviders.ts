import type { AiModel, AiProfile, AiProfileForm, EmbeddingProbe, EmbeddingTest } from './records'
import { directJson, requestFailed, route, withQuery, workspaceQuery } from './routeHelpers'
import { type JsonCall, type JsonRequestArguments, type UpdateMergeBase, withBase } from './updateBody'

/* The user's AI providers. These requests have no time limit, since the server may have to ask the provider. */

interface ActiveProfile {
  activeProfileId: string
}

const profilesPath = '/user-preferences/ai-profiles'

/** Profiles belong to the user, never to a workspace. */
export const aiProfilesApi = {
  list: () => profiles<{ profiles: AiProfile[] } & ActiveProfile>(),
  create: (form: AiProfileForm, activate = true) =>
    profiles<{ profile: AiProfile } & ActiveProfile>('', 'POST', { ...form, activate }),
  /** An empty key keeps the stored one, as long as the URL has the same origin. */
  update: (id: string, form: AiProfileForm, base: UpdateMergeBase<AiProfileForm & Pick<AiProfile, 'connection'>>) =>
    profiles<{ profile: AiProfile } & ActiveProfile>(route`/${id}`, 'PUT', withBase(form, base)),
  remove: (id: string) => profiles<ActiveProfile>(route`/${id}`, 'DELETE'),
  activate: (id: string) => profiles<ActiveProfile>(route`/${id}/activate`, 'PUT'),
  /** An empty key means the profile's stored key. */
  discoverModels: (form: AiProfileForm, profileId?: string) =>
    profiles<{ models: AiModel[] }>('/discover-models', 'POST', { ...form, profileId }),
}

export function discoverEmbeddingModels(probe: EmbeddingProbe): Promise<{ models: AiModel[] }> {
  return directJson<{ models: AiModel[] }>('/ai/embeddings/models', {
    method: 'POST',
    body: probe,
    failure: requestFailed,
  })
}

function profiles<T>(path = '', ...[method, body]: JsonRequestArguments): Promise<T> {
  return directJson<T>(profilesPath + path, { ...({ method, body } as JsonCall), failure: requestFailed })
}

export function testEmbeddingModel(probe: EmbeddingProbe): Promise<EmbeddingTest> {
  return directJson<EmbeddingTest>('/ai/embeddings/test', { method: 'POST', body: probe, failure: requestFailed })
}

/** Starts the rebuild for the current workspace. It continues in the background. */
export function rebuildEmbeddingIndex(): Promise<unknown> {
  return directJson<unknown>(withQuery('/ai/embeddings/rebuild', workspaceQuery()), {
    method: 'POST',
    body: { clearExisting: true },
    failure: requestFailed,
  })
}
