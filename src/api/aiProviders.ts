import { changed, type JsonCall, type JsonRequestArguments, type UpdateMergeBase } from './changed'
import type { AiModel, AiProfile, AiProfileForm, EmbeddingProbe, EmbeddingTest } from './records'
import { directJson, requestFailed, route, withQuery, workspaceQuery } from './routeHelpers'

/* The providers of models that a user has entered. Only the server talks to them, and it may take its time. */

interface ActiveProfile {
  activeProfileId: string
}

const profilesPath = '/user-preferences/ai-profiles'

/** Profiles belong to the user, never to a workspace. */
export const aiProfilesApi = {
  list: () => profiles<{ profiles: AiProfile[] } & ActiveProfile>(),
  create: (form: AiProfileForm, activate = true) =>
    profiles<{ profile: AiProfile } & ActiveProfile>('', 'POST', { ...form, activate }),
  /** An empty key leaves the stored one in place, as long as the address keeps its origin. */
  update: (id: string, form: AiProfileForm, base: UpdateMergeBase<AiProfileForm & Pick<AiProfile, 'connection'>>) =>
    profiles<{ profile: AiProfile } & ActiveProfile>(route`/${id}`, 'PUT', changed(form, base)),
  remove: (id: string) => profiles<ActiveProfile>(route`/${id}`, 'DELETE'),
  activate: (id: string) => profiles<ActiveProfile>(route`/${id}/activate`, 'PUT'),
  /** With an empty key, that of the profile counts. */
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

/** Starts it for the current space; it goes on by itself. */
export function rebuildEmbeddingIndex(): Promise<unknown> {
  return directJson<unknown>(withQuery('/ai/embeddings/rebuild', workspaceQuery()), {
    method: 'POST',
    body: { clearExisting: true },
    failure: requestFailed,
  })
}
