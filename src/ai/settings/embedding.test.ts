/*
 * Checks the plain functions behind the embedding form, with no React and no server. Settings go
 * in through readEmbeddingForm, and the expected bodies show what a save or a probe sends for a
 * given source. The last test covers the list of model suggestions.
 */
import { expect, it } from 'vitest'
import {
  buildEmbeddingProbeBody,
  buildEmbeddingSettingsUpdate,
  EMBEDDING_FORM_DEFAULTS,
  EMBEDDING_MODEL_EXAMPLES,
  mergeEmbeddingModelSuggestions,
  readEmbeddingForm,
} from './embedding'

/**
 * Here keyUrl equals url, so the stored key counts as usable until a test changes the origin.
 */
const stored = readEmbeddingForm({
  ai_embedding_url: 'https://one.example/v1',
  ai_embedding_key_set: true,
  ai_embedding_model: 'm',
})

// The first row has both a profile and a key, and the profile wins.
it.each([
  [{ ai_embedding_profile_id: ' p ', ai_embedding_key_set: true }, 'profile'],
  [{ ai_embedding_key_set: true }, 'custom'],
  [{ ai_embedding_url: 'x' }, 'custom'],
  [{}, 'chat'],
] as const)('%j comes from "%s"', (settings, source) => {
  expect(readEmbeddingForm(settings).source).toBe(source)
})

it('keeps a stored key for its own origin only, and removes it with its source', () => {
  // Just the path differs, so the key field is left out and the stored key stays.
  expect(buildEmbeddingSettingsUpdate({ ...stored, url: 'https://one.example/v2' })).not.toHaveProperty(
    'ai_embedding_key',
  )
  expect(buildEmbeddingSettingsUpdate({ ...stored, url: 'https://two.example/v1' })).toHaveProperty(
    'ai_embedding_key',
    '',
  )
  expect(buildEmbeddingSettingsUpdate({ ...stored, source: 'chat' })).toEqual({
    ai_embedding_profile_id: '',
    ai_embedding_url: '',
    ai_embedding_model: 'm',
    ai_embedding_key: '',
  })
})

it('tests only the settings of the selected source', () => {
  // Profile, address, key and model are all set, so each probe shows what its source drops. The
  // masked key and the blank model are missing from all three.
  const form = { ...EMBEDDING_FORM_DEFAULTS, profileId: ' p ', url: ' u ', key: 'ab****cd', model: ' ' }
  expect(buildEmbeddingProbeBody(form)).toEqual({ source: 'chat' })
  expect(buildEmbeddingProbeBody({ ...form, source: 'profile' })).toEqual({ source: 'profile', profileId: 'p' })
  expect(buildEmbeddingProbeBody({ ...form, source: 'custom' })).toEqual({ source: 'custom', url: 'u' })
})

it('lists recommended models first, without duplicates', () => {
  // The padded id matches an example once trimmed, so the two become one entry, which stays
  // recommended under the name Third.
  const found = [
    { id: 'aaa', name: '' },
    { id: ' text-embedding-v3 ', name: 'Third' },
    { id: '', name: 'x' },
  ]
  expect(mergeEmbeddingModelSuggestions(EMBEDDING_MODEL_EXAMPLES, found)).toEqual([
    { id: 'bge-m3', name: 'bge-m3', recommended: true },
    { id: 'text-embedding-3-small', name: 'text-embedding-3-small', recommended: true },
    { id: 'text-embedding-v3', name: 'Third', recommended: true },
    { id: 'aaa', name: 'aaa', recommended: false },
  ])
})
