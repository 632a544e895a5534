/*
 * Runs both settings hooks against mocked API calls. In the conflict tests, loading returns one
 * state, the mock then switches to another, and saving is refused with CONNECTION_CHANGED. The
 * hooks must then show the newer values together with the error. The remaining test follows the
 * draft of a new provider through selecting, unmounting and discarding.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { aiProfilesApi } from '@/api/aiProviders'
import type { AiProfile } from '@/api/records'
import { ApiError } from '@/api/request'
import { useEmbeddingSettings } from './useEmbeddingSettings'
import { useProfileEditor } from './useProfileEditor'

/* In these tests, another device changes the provider while the form is open. */

const refusal = new ApiError('Somebody else', { status: 409, code: 'CONNECTION_CHANGED' })
const profile: AiProfile = {
  id: 'p1',
  name: 'AI',
  provider: 'custom',
  apiUrl: 'https://one.example/v1',
  apiKey: '',
  apiKeySet: true,
  model: 'small',
  connection: 'first',
}
/**
 * Same id, but another origin, model and connection, so the form visibly changes when it is
 * loaded.
 */
const theirs = { ...profile, apiUrl: 'https://two.example/v1', model: 'large', connection: 'second' }

afterEach(() => void vi.restoreAllMocks())

it('shows the current provider together with the typed name, and then replaces it', async () => {
  const list = vi.spyOn(aiProfilesApi, 'list').mockResolvedValue({ profiles: [profile], activeProfileId: 'p1' })
  const update = vi.spyOn(aiProfilesApi, 'update').mockRejectedValue(refusal)
  const { result } = renderHook(useProfileEditor)
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  // From here on the server returns the other device's values, which the hook sees when the
  // refused save loads the list again.
  list.mockResolvedValue({ profiles: [theirs], activeProfileId: 'p1' })
  act(() => result.current.change({ name: 'At home', apiKey: 'sk-mine' }))
  await act(() => result.current.save())
  expect(result.current.message).toEqual({ kind: 'error', text: 'Somebody else' })
  // The typed name survives. The typed key is dropped, because it was meant for the previous
  // address.
  expect(result.current.form).toMatchObject({ name: 'At home', apiUrl: theirs.apiUrl, apiKey: '', model: 'large' })
  await act(() => result.current.save())
  // The third argument is the provider as it was when editing started. After the first refusal the
  // newer one takes its place, so the second attempt is based on "second". The name in it is still
  // AI, not the typed one.
  expect(update.mock.calls.map(([, , base]) => base)).toMatchObject([
    { name: 'AI', apiKey: '', connection: 'first' },
    { name: 'AI', apiKey: '', connection: 'second' },
  ])
})

it('keeps an unfinished provider until it is saved or discarded, without storing its key', async () => {
  vi.spyOn(aiProfilesApi, 'list').mockResolvedValue({ profiles: [profile], activeProfileId: 'p1' })
  // Mounts a separate hook, like opening the settings again, and waits for the first load.
  const openEditor = async () => {
    const editor = renderHook(useProfileEditor)
    await waitFor(() => expect(editor.result.current.isLoading).toBe(false))
    return editor
  }
  const { result, unmount } = await openEditor()
  act(() => result.current.startNew())
  act(() => result.current.change({ name: 'At home', apiKey: 'sk-mine' }))
  act(() => result.current.select(profile))
  // The form now shows p1, while the draft of the new provider is still found in the store.
  expect([result.current.form.name, result.current.hasNewDraft]).toEqual(['AI', true])
  act(() => result.current.startNew())
  unmount()
  const { result: again } = await openEditor()
  // The name comes from the stored draft, but the key comes from a map in memory that outlives the
  // component.
  expect(again.current.form).toMatchObject({ name: 'At home', apiKey: 'sk-mine' })
  expect(JSON.stringify({ ...localStorage })).not.toContain('sk-mine')
  act(() => again.current.discardChanges())
  // A new provider has no saved values to return to, so the active one is shown.
  expect([again.current.form.name, again.current.hasNewDraft]).toEqual(['AI', false])
})

it('shows the current embedding source with a message', async () => {
  const url = (ai_embedding_url: string, connection: string) => ({
    ai_embedding_profile_id: '',
    ai_embedding_url,
    ai_embedding_model: 'small',
    ai_embedding_key_set: true,
    connection,
  })
  // Loading requests settings and providers together, so both calls need a mock.
  vi.spyOn(aiProfilesApi, 'list').mockResolvedValue({ profiles: [], activeProfileId: '' })
  const read = vi.spyOn(api, 'getAISettings').mockResolvedValue(url(profile.apiUrl, 'first'))
  const update = vi.spyOn(api, 'updateAISettings').mockRejectedValue(refusal)
  const { result } = renderHook(useEmbeddingSettings)
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  read.mockResolvedValue(url(theirs.apiUrl, 'second'))
  act(() => result.current.change({ key: 'sk-mine' }))
  await act(async () => result.current.save())
  expect([result.current.form.url, result.current.message?.text]).toEqual([theirs.apiUrl, 'Somebody else'])
  // The base has the address from before the edit. It has no key field, because the stored key
  // still fits that address.
  const [, base] = update.mock.lastCall ?? []
  expect(base).toEqual({
    ai_embedding_profile_id: '',
    ai_embedding_url: profile.apiUrl,
    ai_embedding_model: 'small',
    connection: 'first',
  })
})
