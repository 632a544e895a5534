/*
 * Runs the preferences store against a small server in memory that replaces two members of `api`.
 * A token in local storage decides who is signed in. setPref sends in the background, so the tests
 * wait until the request was made or the stored record has no pending edits. A second store on the
 * same storage plays the page after a reload, or another window. The table at the end checks
 * normalization alone.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { loadUserPreferencesRecord, migrateLegacyPreferences, normalizeUserPreferences } from './preferences'
import { createPreferencesStore } from './preferencesStore'

/**
 * Shaped like a JWT: the user id is in the middle part as JSON, and the outer parts are only
 * filler.
 */
const tokenOf = (userId: string) => `x.${btoa(JSON.stringify({ userId }))}.x`

interface Server {
  /**
   * null makes the server answer that it has no preferences, which starts the migration in the
   * store.
   */
  stored: Record<string, unknown> | null
  revision: number
}

/** The members of `api` with a small server behind them, which can be slow or away. */
function fakeServer(server: Server) {
  vi.spyOn(api, 'getUserPreferences').mockImplementation(async () => ({
    ...server.stored,
    userId: '',
    hasPreferences: server.stored !== null,
    revision: server.revision,
  }))
  // Ignores the base revision and the merge base: each change is taken as it comes and raises the
  // revision by one. Tests that need a refusal or another answer replace single calls.
  return vi
    .spyOn(api, 'updateUserPreferences')
    .mockImplementation(async ({ _baseRevision, _migration, ...changes }) => {
      server.stored = { ...server.stored, ...changes }
      server.revision += 1
      return { ...server.stored, userId: '', revision: server.revision, hasPreferences: true }
    })
}

beforeEach(() => localStorage.setItem('sorna-token', tokenOf('ada')))
// Takes the spies off `api`, so that no test inherits the server of the one before.
afterEach(() => vi.restoreAllMocks())

describe('preferences of an account', () => {
  it('are uploaded to a server without any, and then loaded from there', async () => {
    const server: Server = { stored: null, revision: 0 }
    const put = fakeServer(server)
    // 10 is not an allowed number of minutes, so the upload is expected to contain the default 15
    // instead.
    localStorage.setItem('sorna.user-prefs.v1', JSON.stringify({ enableNoteTabs: true, folderAutoLockMinutes: 10 }))
    const store = createPreferencesStore()
    await store.refresh()
    expect(put.mock.calls[0]?.[0]).toMatchObject({ enableNoteTabs: true, folderAutoLockMinutes: 15, _migration: true })

    // Plays a choice made on another device. Nothing is pending here, so the next refresh has to
    // take it over.
    server.stored = { ...server.stored, readingDensity: 'compact' }
    await store.refresh()
    expect(store.getPrefs()).toMatchObject({ enableNoteTabs: true, readingDensity: 'compact' })
    expect(loadUserPreferencesRecord(localStorage, 'ada')?.pending).toEqual({})
  })

  it('keep an edit that failed, and send it with the next refresh', async () => {
    const server: Server = { stored: { lockOnOpen: false }, revision: 3 }
    const put = fakeServer(server)
    const store = createPreferencesStore()
    await store.refresh()
    // The refresh above had nothing to send, so this rejection hits the edit below.
    put.mockRejectedValueOnce(new TypeError('Failed to fetch'))
    store.setPref('lockOnOpen', true)
    await vi.waitFor(() => expect(put).toHaveBeenCalled())
    expect(loadUserPreferencesRecord(localStorage, 'ada')?.pending).toEqual({ lockOnOpen: true })

    // The server still answers false. The pending true is laid over it and sent again.
    await store.refresh()
    expect(server.stored?.lockOnOpen).toBe(true)
    expect(store.getPrefs().lockOnOpen).toBe(true)
    expect(loadUserPreferencesRecord(localStorage, 'ada')?.pending).toEqual({})
  })

  it('repeat an edit whose response was lost under the same id, until it is confirmed', async () => {
    const server: Server = { stored: { lockOnOpen: false }, revision: 3 }
    const put = fakeServer(server)
    const store = createPreferencesStore()
    await store.refresh()
    put.mockRejectedValueOnce(new TypeError('Failed to fetch'))
    store.setPref('lockOnOpen', true)
    await vi.waitFor(() => expect(put).toHaveBeenCalled())

    // It had arrived, and was taken back on the phone.
    put.mockImplementationOnce(async () => ({ lockOnOpen: false, userId: '', revision: 5, hasPreferences: true }))
    // The new store knows the edit only from local storage, including its id and merge base.
    const afterReload = createPreferencesStore()
    await afterReload.refresh()
    const [first, second] = put.mock.calls
    // The failed attempt changed neither the revision 3 nor the edit's id nor its merge base, so
    // both calls have equal arguments.
    expect(second).toEqual(first)
    expect(second).toEqual([expect.objectContaining({ writer: expect.any(String) }), { lockOnOpen: false }])
    // Revision 5 is newer than the stored 3, and the answer ends the pending edit, so the server's
    // false replaces the local true.
    expect(afterReload.getPrefs().lockOnOpen).toBe(false)
    await afterReload.refresh()
    expect(put).toHaveBeenCalledTimes(2)
  })

  it('of a device whose migration failed never revert those of another device', async () => {
    const server: Server = { stored: null, revision: 0 }
    const put = fakeServer(server)
    // Hits the upload of the migration, which is the first update that this refresh sends.
    put.mockRejectedValueOnce(new TypeError('Failed to fetch'))
    const store = createPreferencesStore()
    await store.refresh()
    server.stored = { codeBlockTheme: 'nord' }
    await store.refresh()
    expect(store.getPrefs().codeBlockTheme).toBe('nord')
    // The one call is the failed migration. It left nothing pending, so the second refresh only
    // reads.
    expect(put).toHaveBeenCalledOnce()
  })

  it('of a suspended window keep newer choices of another one', async () => {
    fakeServer({ stored: {}, revision: 1 })
    const [old, other] = [createPreferencesStore(), createPreferencesStore()]
    await old.refresh()
    await other.refresh()
    other.setPref('codeBlockTheme', 'nord')
    await vi.waitFor(() => expect(loadUserPreferencesRecord(localStorage, 'ada')?.pending).toEqual({}))
    // Lets the edit of `old` fail, so that the record can be examined before an answer of the
    // server changes it.
    vi.mocked(api.updateUserPreferences).mockRejectedValueOnce(new TypeError('Failed to fetch'))
    old.setPref('lockOnOpen', true)
    // `old` was never told about the theme. It finds it in storage, where revision 2 is newer than
    // its own 1, and has to build its edit on that.
    expect(loadUserPreferencesRecord(localStorage, 'ada')?.prefs).toMatchObject({
      codeBlockTheme: 'nord',
      lockOnOpen: true,
    })
    old.sendPending()
    await vi.waitFor(() => expect(loadUserPreferencesRecord(localStorage, 'ada')?.pending).toEqual({}))
  })

  it('ignore responses to requests from before the last acknowledged edit', async () => {
    fakeServer({ stored: { enableNoteTabs: false }, revision: 1 })
    const store = createPreferencesStore()
    await store.refresh()
    // Gets replaced by the function that resolves the held request, so the test decides when the
    // response arrives.
    let answer = (_: object) => {}
    vi.mocked(api.getUserPreferences).mockImplementationOnce(
      () =>
        new Promise((resolve) => {
          answer = resolve as typeof answer
        }),
    )
    // refresh runs up to its request without a pause, so the request is out before the edit below
    // is made.
    const slow = store.refresh()
    store.setPref('enableNoteTabs', true)
    await vi.waitFor(() => expect(loadUserPreferencesRecord(localStorage, 'ada')?.pending).toEqual({}))
    // This response still has the value from before the edit. The store has counted one
    // acknowledged edit since the request and must drop it.
    answer({ hasPreferences: true, revision: 1, enableNoteTabs: false })
    await slow
    expect(store.getPrefs().enableNoteTabs).toBe(true)
  })

  it('are never shown to the next user of the page', async () => {
    fakeServer({ stored: { lockOnOpen: true }, revision: 1 })
    const store = createPreferencesStore()
    await store.refresh()
    expect(store.getPrefs().lockOnOpen).toBe(true)
    // Only the token changes. The store stays the same and still holds the values of the first
    // user until it refreshes.
    localStorage.setItem('sorna-token', tokenOf('bob'))
    fakeServer({ stored: {}, revision: 1 })
    await store.refresh()
    expect(store.getPrefs().lockOnOpen).toBe(false)
    // The first call sets the mark for bob, which is why the same call for eve finds the old
    // settings taken.
    expect(migrateLegacyPreferences(localStorage, 'bob')).not.toBeNull()
    expect(migrateLegacyPreferences(localStorage, 'eve')).toBeNull()
  })
})

// The first row shows that strings are not converted, the second that 0 is kept although it is
// falsy, and the third that null yields the defaults.
it.each([
  [{ enableNoteTabs: 'true', folderAutoLockMinutes: '15', codeBlockTheme: 'pink' }, { codeBlockTheme: 'github-dark' }],
  [{ folderAutoLockMinutes: 0 }, { folderAutoLockMinutes: 0, enableNoteTabs: false }],
  [null, { readingDensity: 'cozy' }],
])('takes only allowed values from %j', (input, expected) => {
  expect(normalizeUserPreferences(input)).toMatchObject(expected)
})
