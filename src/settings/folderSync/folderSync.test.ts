/*
 * Runs the pattern functions, the stored preferences and whole folder syncs against a fake shell
 * and a fake server. Before each test the signed-in user, the folder's owner, the configuration
 * and the recording variables are set afresh. The fakes read these variables when they are called,
 * so a test changes the next run by assigning to pending, config or refusal. What a run did is
 * then read from asked, marked, log and the returned counts.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DesktopFolderSync, FolderSyncConfig, FolderSyncPendingItem } from '@/platform/desktopBridge'
import { expandExcludePatternsForShell, matchesExcludePattern, parseExcludePatternText } from './excludePatterns'
import { assignFolderToCurrentUser, loadFolderSyncPrefs, normalizeFolderSyncPrefs, saveFolderSyncPrefs } from './prefs'
import { runFolderSync } from './runFolderSync'
import { runDueFolder } from './scheduler'

it.each([
  ['**/archive/**', 'archive/a.md', true],
  ['**/archive/**', 'notes/archive/b.md', true],
  ['*.TMP', 'x/y.tmp', true],
  ['private-*', 'private-notes/x.md', true],
  ['build/', 'build/a/b.md', true],
  ['build/', 'src/build/a.md', false],
  ['a[1].md', 'a1.md', false],
  ['.\\a?.md', 'ab.md', true],
  ['', 'a.md', false],
])('the pattern %s and the file %s: %s', (pattern, path, matches) => {
  expect(matchesExcludePattern(path, pattern)).toBe(matches)
})

it('keeps all patterns of the user when it adds variants', () => {
  // Five usable pieces become three patterns: the second "b" is a duplicate, "# no" is dropped as
  // a comment, and the 70 characters are cut to 64.
  expect(parseExcludePatternText(`a, b\nb\n# no\n\n${'x'.repeat(70)}`)).toEqual(['a', 'b', 'x'.repeat(64)])
  expect(expandExcludePatternsForShell(['**/tmp/**', 'a.md'])).toEqual(['**/tmp/**', 'tmp/**', 'a.md'])
  // Nine prefixed patterns and "last" fill all ten places, so no variant is added and "last" isn't
  // pushed out.
  const nine = Array.from({ length: 9 }, (_, index) => `**/${index}`)
  const expanded = expandExcludePatternsForShell([...nine, 'last'])
  expect([expanded.length, expanded.at(-1)]).toEqual([10, 'last'])
})

/**
 * The user id sits in the middle of three parts joined by dots, as base64 of JSON.
 */
const tokenOf = (userId: string) => `x.${btoa(JSON.stringify({ userId }))}.x`
const signIn = (userId: string) => localStorage.setItem('sorna-token', tokenOf(userId))

let config: FolderSyncConfig
let pending: FolderSyncPendingItem[]
/**
 * Outcomes by relative path, as the run reports them to the shell.
 */
let marked: Record<string, { success: boolean; error?: string; skipped?: boolean }>
let log: string[]
/** Requests to the server in order, and how it refuses imports. */
let asked: string[]
let refusal: { code: string; error: string } | null

const item = (relativePath: string, action = 'new'): FolderSyncPendingItem => {
  const filename = relativePath.split('/').at(-1) ?? ''
  // The hash is the path after a "#", so that a deletion request in asked shows which file it is
  // about.
  return { action, relativePath, filename, ext: '.md', sha256: 'x', sourcePathHash: `#${relativePath}` }
}

beforeEach(() => {
  // Must come before the folder is assigned, because the owner's id is taken from the token.
  signIn('vera')
  assignFolderToCurrentUser('f')
  config = {
    folderId: 'f',
    folderPath: '/desk',
    targetNotebookId: 'n',
    includeSubfolders: true,
    fileTypes: ['.md'],
    enabled: true,
    intervalMinutes: 10,
  }
  pending = []
  marked = {}
  log = []
  asked = []
  refusal = null
  // Members that these tests don't expect to be used reject, so an unexpected call doesn't pass as
  // a success.
  const notAsked = async () => {
    throw new Error('Nobody asks for this here.')
  }
  const folderSync: DesktopFolderSync = {
    saveConfig: notAsked,
    removeConfig: notAsked,
    selectFolder: notAsked,
    getUploadFile: notAsked,
    getLogs: notAsked,
    getIndex: notAsked,
    getConfigs: async () => [config],
    runNow: async () => ({ ok: true }),
    getPendingUploads: async () => ({ ok: true, config, pending }),
    markUploadResult: async (_, path, outcome) => {
      marked[path] = outcome
    },
    appendLog: async (_, type, message) => {
      log.push(`[${type}] ${message}`)
    },
  }
  window.sornaDesktop = { isDesktop: true, folderSync }
  vi.stubGlobal('fetch', async (address: string, { body }: { body: string }) => {
    const { relativePath, sourcePathHash, policy, conflictPolicy } = JSON.parse(body)
    // Notes the last part of the address, the path or else the hash, and the policy, for example
    // "import-file a.md protect".
    asked.push(`${address.split('/').at(-1)} ${relativePath ?? sourcePathHash} ${policy ?? conflictPolicy}`)
    // Only imports are refused. Requests about deleted sources still succeed, which lets a test
    // follow a conflict through to the detaching.
    const isRefused = refusal !== null && address.endsWith('import-file')
    return new Response(JSON.stringify(isRefused ? refusal : { created: true, noteId: 'note' }), {
      status: isRefused ? 409 : 200,
    })
  })
})

afterEach(() => {
  // Removes the token, the owner and the preferences together, so no exclusion leaks into the next
  // test.
  localStorage.clear()
  window.sornaDesktop = undefined
  vi.unstubAllGlobals()
})

const prefer = (prefs: object) => saveFolderSyncPrefs(window.sornaDesktop?.folderSync as never, 'f', prefs)

it('imports files one by one, and shares a run between callers', async () => {
  pending = [item('a.md'), item('b/c.md')]
  // The second call starts while the first run is active and gets the same result object, so each
  // file is requested once.
  const [first, second] = await Promise.all([runFolderSync('f', { reason: 'auto' }), runFolderSync('f')])
  expect(second).toBe(first)
  expect(first).toMatchObject({ ok: true, imported: 2, failed: 0 })
  expect(asked).toEqual(['import-file a.md protect', 'import-file b/c.md protect'])
  expect(log.at(-1)).toBe('[sync] Sync completed: +2 ~0 -0 detach0 skip0 conflict0 fail0')
})

it('applies the deletion policy to deleted files, and only detaches excluded ones', async () => {
  await prefer({ deletionPolicy: 'trash', excludePatterns: ['drafts/'] })
  // Without a target notebook c.md is skipped, yet both deletions are still sent.
  config.targetNotebookId = null
  pending = [item('a.md', 'delete'), item('drafts/b.md', 'delete'), item('c.md')]
  expect(await runFolderSync('f')).toMatchObject({ deleted: 2, skipped: 1 })
  expect(asked).toEqual(['source-deleted #a.md trash', 'source-deleted #drafts/b.md detach'])

  // The list of the shell is unreadable, but the configuration sent with the files still defines the scope.
  const { folderSync } = window.sornaDesktop as { folderSync: DesktopFolderSync }
  folderSync.getConfigs = () => Promise.reject(new Error('busy'))
  // "below/b.md" now lies in a subfolder that is out of scope, so it is detached although the
  // policy is still "trash".
  config.includeSubfolders = false
  pending = [item('a.md', 'delete'), item('below/b.md', 'delete')]
  asked = []
  await runFolderSync('f')
  expect(asked).toEqual(['source-deleted #a.md trash', 'source-deleted #below/b.md detach'])
  // With no configuration from either source the scope is unclear, and even "a.md" is detached
  // rather than trashed.
  folderSync.getPendingUploads = async () => ({ ok: true, pending: [item('a.md', 'delete')] })
  asked = []
  await runFolderSync('f')
  expect(asked).toEqual(['source-deleted #a.md detach'])
})

it('detaches an edited note only after its file was excluded', async () => {
  refusal = { code: 'SYNC_CONFLICT', error: 'edited' }
  pending = [item('a.md'), item('b.md')]
  expect(await runFolderSync('f')).toMatchObject({ conflicts: 2 })
  expect(marked['a.md']).toEqual({ success: false, error: 'SYNC_CONFLICT:edited' })

  await prefer({ conflictPolicy: 'detach' })
  asked = []
  expect(await runFolderSync('f')).toMatchObject({ skipped: 2, detached: 2, conflicts: 0 })
  // Both paths are stored: the second exclusion builds on the preferences that the first one
  // updated.
  expect(loadFolderSyncPrefs('f').excludePatterns).toEqual(['a.md', 'b.md'])
  expect(asked).toContain('source-deleted #a.md detach')

  // Ten patterns leave no room for the path, so the conflict stays a conflict and no detach
  // request follows. The imports show "protect" because "detach" is never sent as an import
  // policy.
  await prefer({ conflictPolicy: 'detach', excludePatterns: Array.from({ length: 10 }, (_, index) => `x${index}`) })
  asked = []
  expect(await runFolderSync('f')).toMatchObject({ detached: 0, conflicts: 2 })
  expect(asked).toEqual(['import-file a.md protect', 'import-file b.md protect'])

  // Clears the full pattern list, and must run before setItem is replaced, since it writes to the
  // same storage.
  await prefer({ conflictPolicy: 'detach' })
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  asked = []
  expect(await runFolderSync('f')).toMatchObject({ detached: 0, failed: 2 })
  // As the exclusion couldn't be stored, the notes must stay attached.
  expect(asked.filter((request) => request.startsWith('source-deleted'))).toEqual([])
  // The cleanup after each test only undoes stubbed globals, so this spy has to be restored here.
  full.mockRestore()
})

it('syncs a folder only for the user who set it up', async () => {
  pending = [item('a.md', 'delete')]
  signIn('ben')
  expect(await runFolderSync('f')).toMatchObject({ ok: false, failed: 1 })
  await runDueFolder()
  // Neither a request nor an upload result may come from the wrong user's attempts.
  expect([asked, marked]).toEqual([[], {}])
  signIn('vera')
  await runDueFolder()
  expect(asked).toEqual(['source-deleted #a.md keep'])
  // Nine minutes have passed of an interval of ten, so the folder isn't due and the number of
  // requests stays at one.
  config.lastSyncedAt = new Date(Date.now() - 9 * 60_000).toISOString()
  await runDueFolder()
  expect(asked).toHaveLength(1)
})

it('reads stored preferences field by field', () => {
  expect(
    normalizeFolderSyncPrefs({ conflictPolicy: 'never', deletionPolicy: 'trash', extractAttachmentText: 0 }),
  ).toEqual({
    conflictPolicy: 'protect',
    deletionPolicy: 'trash',
    extractAttachmentText: true,
    excludePatterns: [],
  })
})
