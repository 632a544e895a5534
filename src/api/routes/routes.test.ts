/*
 * Calls the route functions with `fetch` replaced by a mock and compares the address, headers and
 * body that they hand to it, or what they make of a given answer. The mock `server` is shared:
 * before each test it is emptied and set to answer `{}`, and a test calls `answer` to change that.
 * The helpers `sent`, `sentInit` and `sentBody` look at the first recorded request, so a test that
 * inspects a later one has to clear the mock or read its calls directly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getUnlockedFolderIds, setFolderUnlockToken } from '../folderUnlock'
import { registerApiServices } from '../services'
import { setCurrentWorkspace } from '../session'
import { accountRoutes } from './accounts'
import { adminRoutes } from './admin'
import { aiRoutes } from './ai'
import { diaryRoutes } from './diary'
import { fileRoutes } from './files'
import { habitRoutes } from './habits'
import { journalRoutes } from './journals'
import { mindMapRoutes } from './mindmaps'
import { sharingRoutes } from './sharing'
import { tagRoutes } from './tags'
import { taskRoutes } from './tasks'
import { parsePackageFilename, transferRoutes } from './transfer'

const server = vi.fn<typeof fetch>()
/**
 * Makes a new `Response` for each request, because a body can be read just once. The answer stays
 * in force until the next `answer` or reset, and requests recorded so far are kept.
 */
const answer = (body: unknown, status = 200) => server.mockImplementation(async () => Response.json(body, { status }))
/**
 * Removes the first `/api`, so that the expected addresses can be written as in the routes.
 */
const sent = () => String(server.mock.calls[0]?.[0]).replace('/api', '')
const sentInit = () => server.mock.calls[0]?.[1] as RequestInit & { headers: Record<string, string> }
const sentBody = () => JSON.parse(String(sentInit().body))
const file = new File(['x'], 'a.txt')

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  // Drops the recorded requests and also the answer of the previous test. Without the new `answer`
  // below, the mock would return `undefined` instead of a promise.
  server.mockReset()
  answer({})
})

afterEach(() => {
  vi.unstubAllGlobals()
})

// Columns: current workspace, expected address, call. Addresses are compared as text, so the order
// of parameters counts. The rows fix which empty values are sent: `page: 0` of the shares is
// dropped, `graceHours: 0` stays; `includeTrashed: false` is dropped, `includeSubNotebooks: false`
// stays. They also fix when the workspace is named: an upload without a task names `team`, one for
// task `t` doesn't.
it.each<[string, string, () => Promise<unknown>]>([
  ['personal', '/tasks', () => taskRoutes.getTasks('all')],
  ['team', '/tasks?filter=today&workspaceId=team', () => taskRoutes.getTasks('today')],
  ['team', '/task-dependencies?workspaceId=team&taskId=t', () => taskRoutes.getTaskDependencies('t')],
  ['team', '/task-attachments?workspaceId=team', () => taskRoutes.taskAttachments.upload(file)],
  ['team', '/task-attachments', () => taskRoutes.taskAttachments.upload(file, 't')],
  [
    'team',
    '/habits?workspaceId=team&includeArchived=1&checkinDate=2024-05-06',
    () => habitRoutes.getHabits(true, '2024-05-06'),
  ],
  ['personal', '/habits/checkins', () => habitRoutes.getHabitCheckinLog({ includeArchived: true })],
  ['personal', '/habits/checkins?includeArchived=0', () => habitRoutes.getHabitCheckinLog({ includeArchived: false })],
  ['personal', '/diary/timeline', () => diaryRoutes.getDiaryTimeline(null, undefined, { mediaType: 'all' })],
  ['personal', '/mindmap-folders?workspaceId=personal', () => mindMapRoutes.getMindMapFolders()],
  ['personal', '/ai/chat-history?limit=100', () => aiRoutes.getAiChatHistory()],
  [
    'personal',
    '/files?filter=unreferenced&page=0',
    () => {
      // `myUploadsRef` has no effect next to the filter `unreferenced`, and page 0 is sent.
      return fileRoutes.files.list({ filter: 'unreferenced', myUploadsRef: 'referenced', page: 0 })
    },
  ],
  ['personal', '/shares?management=1', () => sharingRoutes.getShareManagement({ page: 0 })],
  ['personal', '/shares?management=1&hasPassword=0', () => sharingRoutes.getShareManagement({ hasPassword: false })],
  ['personal', '/shares/note/n/versions?limit=20&offset=0', () => sharingRoutes.getNoteVersions('n')],
  ['personal', '/users/u?transferTo=a%20b', () => accountRoutes.adminDeleteUser('u', undefined, 'a b')],
  ['personal', '/auth/sessions', () => accountRoutes.revokeOtherSessions()],
  ['personal', '/auth/sessions?keepCurrent=0', () => accountRoutes.revokeOtherSessions(false)],
  ['team', '/export/markdown-package/jobs', () => transferRoutes.createMarkdownExportJob([])],
  [
    'team',
    '/export/sorna-package?workspaceId=team&includeSubNotebooks=false',
    () => transferRoutes.downloadSornaPackage({ includeSubNotebooks: false, includeTrashed: false }),
  ],
  [
    'team',
    '/export/import/siyuan-package?workspaceId=other',
    () => {
      // The workspace in the options wins over the current one, `team`.
      return transferRoutes.importSiyuanPackage(file, { workspaceId: 'other' })
    },
  ],
  ['personal', '/data-file/cleanup-orphans', () => adminRoutes.dataFile.cleanupOrphans()],
  ['personal', '/data-file/cleanup-orphans?graceHours=0', () => adminRoutes.dataFile.cleanupOrphans({ graceHours: 0 })],
])('in the workspace %s, requests %s', async (workspace, address, call) => {
  // Has to come before the call, since the address depends on the workspace at that time.
  setCurrentWorkspace(workspace)
  // Some of these routes accept nothing but a list and would reject the default `{}`.
  answer([])
  await call()
  expect(sent()).toBe(address)
})

// An object with status 200 passes as a success, so the check of its shape is what has to fail.
it('throws if the response isn’t a list, as from a proxy', async () => {
  answer({ message: 'Welcome' })
  for (const ask of [accountRoutes.getWorkspaces, tagRoutes.getTags]) {
    await expect(ask()).rejects.toThrow(TypeError)
  }
})

// Latin names come first, then Chinese ones, then emoji. A locale-aware comparison would typically
// put the emoji in front.
it('lists tags offline in the order of the server', async () => {
  const named = (...names: string[]) => names.map((name) => ({ id: name, name, color: '' }))
  registerApiServices({
    readWithOfflineFallback: (_network, local) => local(),
    getAllTags: async () => named('🚆', '旅行', 'to book', 'Family', 'train'),
  })
  expect(await tagRoutes.getTags('personal')).toEqual(named('Family', 'to book', 'train', '旅行', '🚆'))
  // Registered services outlive the test, so they are taken back for the tests that follow.
  registerApiServices({ readWithOfflineFallback: undefined, getAllTags: undefined })
})

// Fixes what stays out of the body: the empty `secretAccessKey`, the argument 'one value' and the
// token 's'. In the last row the fourth argument wins over the first: `true` is passed, but
// `enabled: false` is sent.
it.each<[object, () => Promise<unknown>]>([
  [{ archived: true }, () => habitRoutes.archiveHabit('h')],
  [{ name: 'x' }, () => habitRoutes.calendarExportTargets.update('t', { name: 'x', secretAccessKey: '' }, 'one value')],
  [{}, () => aiRoutes.aiConversations.create()],
  [{ noteId: 'n' }, () => aiRoutes.aiClassify({ noteId: 'n' })],
  [{ name: 'f' }, () => fileRoutes.attachmentFolders.create('f')],
  [{ enabled: false, intervalHours: 4 }, () => adminRoutes.backup.setAuto(true, 4, 's', { enabled: false })],
])('sends %j', async (body, call) => {
  await call()
  expect(sentBody()).toEqual(body)
})

it('sends the sudo token to restore a backup, but not for a dry run', async () => {
  await adminRoutes.backup.restore('b.zip', true, 'sudo')
  expect(sent()).toBe('/backups/b.zip/restore?dryRun=1')
  expect(sentInit().headers).not.toHaveProperty('X-Sudo-Token')
  // Makes the next request the first one again for `sentInit`. `mockReset` would also remove the
  // answer.
  server.mockClear()
  await adminRoutes.backup.restore('b.zip', false, 'sudo')
  expect(sentInit().headers).toMatchObject({ 'X-Sudo-Token': 'sudo' })
})

it('sends no user token with requests of guests', async () => {
  // Gives the routes a token that they could send by mistake; without it, the check for
  // `Authorization` would prove nothing.
  localStorage.setItem('sorna-token', 'mine')
  await sharingRoutes.getSharedContent('share')
  const headers = new Headers(sentInit().headers)
  expect(headers.get('Authorization')).toBeNull()
  expect(headers.get('X-Share-Session')).toBeTruthy()
  // The extra fields of an error answer must reach the caller on the error object, as a conflict
  // can't be resolved without `currentVersion`.
  answer({ error: 'old', code: 'VERSION_CONFLICT', currentVersion: 7 }, 409)
  const edit = { title: '', content: '', contentText: '', contentFormat: 'markdown' } as const
  await expect(sharingRoutes.updateSharedContent('share', edit, 'theirs')).rejects.toMatchObject({
    message: 'old',
    code: 'VERSION_CONFLICT',
    currentVersion: 7,
    status: 409,
  })
  // The 409 answer is still in force: a failed request for comments gives an empty list instead of
  // an error.
  await expect(sharingRoutes.getSharedComments('share')).resolves.toEqual([])
})

// The server's text must not reach the user, but the status is kept for the caller.
it('replaces the server’s message if the statistics fail', async () => {
  answer({ error: 'internal words' }, 403)
  await expect(aiRoutes.getKnowledgeStats()).rejects.toMatchObject({
    message: 'Failed to load the knowledge base statistics',
    status: 403,
  })
})

// Three calls, two events. The team journal with `canWrite: false` is silent, while the personal
// one is announced despite the same answer. The last call finds an existing, writable journal,
// hence `repaired`.
it('announces created and repaired journals, unless the user can’t write them', async () => {
  const heard = vi.fn()
  const listen = (event: Event) => heard((event as CustomEvent).detail)
  window.addEventListener('sorna:knowledge-tree-changed', listen)
  answer({ id: 'n', existed: false, canWrite: false })
  await journalRoutes.journals.getOrCreateWorkspace('w', '2024-05-06')
  await journalRoutes.journals.getOrCreateToday('2024-05-06')
  answer({ id: 'n', existed: true, canWrite: true })
  await journalRoutes.journals.getOrCreateWorkspace('w', '2024-05-06')
  // The window is shared by the tests, so the listener would go on hearing later events.
  window.removeEventListener('sorna:knowledge-tree-changed', listen)
  expect(heard.mock.calls).toEqual([
    [{ reason: 'journal-created' }],
    [{ reason: 'workspace-journal-repaired', workspaceId: 'w' }],
  ])
})

it.each<[string, () => Promise<unknown>]>([
  ['a backup', () => adminRoutes.backup.create('full')],
  ['a backup by e-mail', () => adminRoutes.backup.sendEmail('a.bak', 'ann@home.test', '', '', 'full')],
  ['restoring a version', () => sharingRoutes.restoreNoteVersion('n', 'v')],
  ['importing a synchronized file', () => transferRoutes.folderSync.importFile({ contentText: 'Roses' } as never)],
])('sends a new idempotency key for each call of %s, even after a lost response', async (_, call) => {
  // Lets the waits between the attempts pass at once.
  vi.useFakeTimers()
  server.mockRejectedValue(new TypeError('Failed to fetch'))
  // The expectation is attached before the timers run. Otherwise the promise could reject with no
  // handler, which the test runner reports as an error.
  const failed = expect(call()).rejects.toThrow()
  await vi.runAllTimersAsync()
  await failed
  answer({})
  await call()
  vi.useRealTimers()
  const keys = server.mock.calls.map(([, init]) => new Headers(init?.headers).get('X-Request-Key'))
  // At least two attempts of the first call plus the second call. With keys k, k, k, m, the last
  // belongs to the second call: all before it must be equal, and m must differ.
  expect(keys.length).toBeGreaterThan(2)
  expect(new Set(keys.slice(0, -1)).size).toBe(1)
  expect(keys.at(-1)).not.toBe(keys[0])
})

it('stores the new token after a password change', async () => {
  localStorage.setItem('sorna-token', 'old')
  await accountRoutes.updateSecurity({ currentPassword: 'p' })
  // The answer `{}` has no token, so the stored one must survive.
  expect(localStorage.getItem('sorna-token')).toBe('old')
  answer({ token: 'new' })
  await accountRoutes.updateSecurity({ currentPassword: 'p', newPassword: 'q' })
  expect(localStorage.getItem('sorna-token')).toBe('new')
  // A failed logout resolves with `success: false` instead of rejecting.
  answer({}, 500)
  await expect(accountRoutes.logout()).resolves.toEqual({ success: false })
})

// Without a header, a default name is used. The `filename*` form is percent-decoded as UTF-8, so
// `%E7%AC%94` becomes 笔. The quoted form is taken literally, since `% m` is no valid escape, and
// ends at the closing quote, before `size=3`.
it.each([
  [null, 'sorna-package.sorna.zip'],
  ["attachment; filename*=UTF-8''%E7%AC%94%E8%AE%B0.zip", '笔记.zip'],
  ['attachment; filename="100% mine.zip"; size=3', '100% mine.zip'],
])('reads the filename of %s', (disposition, name) => {
  expect(parsePackageFilename(disposition)).toBe(name)
})

it('locks all folders if the server rejects their unlock tokens', async () => {
  // Shaped like a JWT, with the user id in the middle part. The same text serves as sign-in token
  // and as unlock token.
  const token = `x.${btoa('{"userId":"u"}')}.x`
  localStorage.setItem('sorna-token', token)
  setFolderUnlockToken('f', token)
  answer({ error: 'locked', code: 'FOLDER_UNLOCK_REQUIRED' }, 403)
  await expect(transferRoutes.downloadSornaPackage()).rejects.toThrow('locked')
  // Shows that the folder was unlocked when the request went out, so the empty set below results
  // from the rejection.
  expect(sentInit().headers).toMatchObject({ 'X-Folder-Unlock-Tokens': token })
  expect(getUnlockedFolderIds().size).toBe(0)
})

it('saves the database under the filename of the response', async () => {
  // Keeps the link from being followed, while the mock records the element it was called on.
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  Object.assign(URL, { createObjectURL: () => 'blob:x', revokeObjectURL: () => {} })
  server.mockResolvedValueOnce(
    new Response('data', { headers: { 'Content-Disposition': 'attachment; filename="db.data"' } }),
  )
  // The size is that of the body: `data` has 4 bytes.
  await expect(adminRoutes.dataFile.downloadExport('sudo')).resolves.toEqual({ filename: 'db.data', size: 4 })
  // `contexts` holds the `this` of each call, here the link that was clicked.
  expect((click.mock.contexts[0] as HTMLAnchorElement).download).toBe('db.data')
  // `afterEach` undoes stubbed globals but not spies.
  click.mockRestore()
})
