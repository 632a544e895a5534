/**
 * Builds the server. Each family of routes has a file in `routes/`, and client functions in `src/api/routes/`. To add:
 *
 *   export const taskRoutes: RouteFamily = (app, { auth, access: allAccess, db, transaction, realtime }) => {
 *     const access = allAccess.forFeature('tasks')                      // workspaces can switch this feature off
 *     app.get<SpaceQuery>('/tasks', (request) => {
 *       const user = auth.requireUser(request)
 *       const space = access.openSpace(user, request.query.workspaceId) // 403 for workspaces of others
 *       const { where, values } = allAccess.rowFilter(user, space, 'read', { table: 'tasks' })
 *       return db.prepare(`SELECT … FROM tasks WHERE ${where}`).all(...values)
 *     })
 *     app.put<IdParams>('/tasks/:id', (request) => {
 *       const user = auth.requireUser(request)                          // 401 without a valid session
 *       const title = textOf(inputOf(request.body), 'title')            // validated: see `requests/input.ts`
 *       const task = access.require(user, 'write', findTask(request.params.id))  // 404 or 403
 *       transaction(() => …)                                            // all writes of this request
 *       realtime.publishTasks(task, [task.id], user)                    // after the transaction
 *       return answer                                                   // sent as JSON
 *     })
 *   }
 *
 * and add it to `families` below, its tables to the end of `migrations.ts`, those with an owner to `ownedTables.ts`,
 * and those that a backup must not restore to `afterRestore.ts`. To refuse a request, throw an `HttpError`.
 *
 * Routes require a session, unless they set `config: { open: true }` for visitors, or `{ scope: 'notes:read' }` for
 * access tokens. `skipsIdempotency` and `invalidatesResponses` say how a POST may be repeated
 * (`requests/idempotency.ts`).
 */
import { mkdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import cookie from '@fastify/cookie'
import cors from '@fastify/cors'
import multipart from '@fastify/multipart'
import websocket from '@fastify/websocket'
import Fastify, { type FastifyInstance, type FastifyRequest } from 'fastify'
import { createVectorIndex } from './ai/index/vectorIndex'
import { keyFingerprint, keyFingerprintSetting } from './backups/keyFingerprint'
import { finishDatabaseSwap } from './data/dataFolder'
import { createTransaction, openDatabase } from './data/db'
import { manageDiskReserve, releaseDiskReserve } from './data/diskReserve'
import { writeSetting } from './data/siteSettings'
import { openWorkFolder } from './exports/workFolder'
import { removeDeletedFiles } from './files/attachments'
import { createFileStore } from './files/fileStore'
import { discardPendingFiles } from './files/pendingFiles'
import { installErrorHandler, throwUnknownRoute } from './httpError'
import { rollBackUnfinishedImports } from './imports/provisionalRecords'
import { logEventLoopBlocks } from './log'
import { networkOf, refuseForeignPreflights, warnOfUnlistedProxy } from './network/clientOrigin'
import { createNoteDocuments } from './notes/documents'
import { createNodeLibrary } from './notes/nodeLibrary'
import { pruneDeletionLog } from './notes/spaceSync'
import { createRealtime } from './realtime'
import { compressAnswers } from './requests/compressAnswers'
import { installIdempotency, recordBodyHash } from './requests/idempotency'
import { exceedsJsonLimits } from './requests/json'
import { drainRefusedBodies } from './requests/refusedBodies'
import { createAccess } from './rights/access'
import { createAuth } from './rights/auth'
import { createSecrets } from './rights/secrets'
import { accountRoutes, ensureAdministrator, foreignRegistrationError } from './routes/accounts'
import { aiRoutes } from './routes/ai'
import { aiChatRoutes } from './routes/aiChats'
import { aiSettingsRoutes } from './routes/aiSettings'
import { aiToolRoutes } from './routes/aiTools'
import { backupRoutes } from './routes/backups'
import { blockRoutes } from './routes/blocks'
import { commentRoutes } from './routes/comments'
import { databaseFileRoutes } from './routes/dataFile'
import { diaryRoutes } from './routes/diary'
import { exportDownloadRoutes } from './routes/exportDownloads'
import { favoritesImportRoutes } from './routes/favoritesImport'
import { fileLibraryRoutes } from './routes/fileLibrary'
import { fileRoutes } from './routes/files'
import { folderSyncRoutes } from './routes/folderSync'
import { guestRoutes } from './routes/guests'
import { habitRoutes } from './routes/habits'
import { importRoutes } from './routes/imports'
import { jobRoutes } from './routes/jobs'
import { journalRoutes } from './routes/journals'
import { markdownExportRoutes } from './routes/markdownExports'
import { mindMapRoutes } from './routes/mindmaps'
import { notebookMemberRoutes } from './routes/notebookMembers'
import { notebookRoutes } from './routes/notebooks'
import { noteSectionRoutes } from './routes/noteSections'
import { noteRoutes } from './routes/notes'
import { noteTransferRoutes } from './routes/noteTransfers'
import { offlineSyncRoutes } from './routes/offlineSync'
import { packageRoutes } from './routes/packages'
import { permissionRoutes } from './routes/permissions'
import { phoneImportRoutes } from './routes/phoneImports'
import { preferenceRoutes } from './routes/preferences'
import { publicationRoutes } from './routes/publication'
import { remoteImageRoutes } from './routes/remoteImages'
import { searchRoutes } from './routes/search'
import { secondFactorRoutes } from './routes/secondFactor'
import { sharingRoutes } from './routes/sharing'
import { siteRoutes } from './routes/site'
import { siyuanImportRoutes } from './routes/siyuanImport'
import { storageRoutes } from './routes/storage'
import { systemUpdateRoutes } from './routes/systemUpdate'
import { tagRoutes } from './routes/tags'
import { taskCalendarRoutes } from './routes/taskCalendar'
import { taskFileRoutes } from './routes/taskFiles'
import { taskInboxRoutes } from './routes/taskInbox'
import { taskLabelRoutes } from './routes/taskLabels'
import { taskPlanRoutes } from './routes/taskPlans'
import { taskReminderRoutes } from './routes/taskReminders'
import { taskRoutes } from './routes/tasks'
import { tokenRoutes } from './routes/tokens'
import { treeRoutes } from './routes/tree'
import { userRoutes } from './routes/users'
import { versionRoutes } from './routes/versions'
import { workspaceRoutes } from './routes/workspaces'
import { createGate, refuseWhileRestoring } from './scheduling/gate'
import { installLargePayloads } from './scheduling/largePayloads'
import { createLongWork, registerRestoreResult } from './scheduling/longWork'
import { createScheduler, type Scheduler } from './scheduling/scheduler'
import { defaultAdminPassword, type RouteFamily, type Services } from './services'
import { installClientPages } from './site/clientPages'
import { createReleases } from './site/releases'
import type { Settings } from './types'

const families: readonly RouteFamily[] = [
  siteRoutes,
  systemUpdateRoutes,
  backupRoutes,
  databaseFileRoutes,
  storageRoutes,
  jobRoutes,
  accountRoutes,
  secondFactorRoutes,
  userRoutes,
  workspaceRoutes,
  tokenRoutes,
  preferenceRoutes,
  fileRoutes,
  fileLibraryRoutes,
  exportDownloadRoutes,
  markdownExportRoutes,
  packageRoutes,
  noteTransferRoutes,
  notebookRoutes,
  noteRoutes,
  noteSectionRoutes,
  importRoutes,
  siyuanImportRoutes,
  folderSyncRoutes,
  remoteImageRoutes,
  phoneImportRoutes,
  favoritesImportRoutes,
  offlineSyncRoutes,
  versionRoutes,
  commentRoutes,
  sharingRoutes,
  guestRoutes,
  notebookMemberRoutes,
  publicationRoutes,
  treeRoutes,
  permissionRoutes,
  tagRoutes,
  searchRoutes,
  blockRoutes,
  taskRoutes,
  taskReminderRoutes,
  taskFileRoutes,
  taskInboxRoutes,
  taskLabelRoutes,
  taskPlanRoutes,
  taskCalendarRoutes,
  habitRoutes,
  journalRoutes,
  diaryRoutes,
  mindMapRoutes,
  aiSettingsRoutes,
  aiRoutes,
  aiChatRoutes,
  aiToolRoutes,
]

/** Milliseconds without data after which a connection is closed: clients that lose their network don't close it. */
const socketTimeout = 5 * 60_000
/** The largest JSON body, in bytes. Clients limit imports by characters, and a Chinese one takes three bytes. */
const maxBodySize = 32 * 2 ** 20
/** Bytes. Larger JSON bodies are parsed in several scheduled steps. */
const maxParsedAtOnce = 2 ** 22
/** The largest WebSocket message, in bytes: an update of 1 MiB for a collaborative note, as base64. */
const maxFrameSize = 1.5 * 2 ** 20
const builtClientFolder = fileURLToPath(new URL('../dist', import.meta.url))

export async function buildApp(options: Pick<Settings, 'dataFolder'> & Partial<Settings>): Promise<FastifyInstance> {
  const settings = { adminPassword: defaultAdminPassword, clientFolder: builtClientFolder, ...options }
  const reserve = releaseDiskReserve(settings.dataFolder)
  const swapResult = finishDatabaseSwap(settings.dataFolder)
  if (swapResult) registerRestoreResult(swapResult)
  const services = openServices(settings)
  writeSetting(services.db, keyFingerprintSetting, keyFingerprint(services.secrets))
  await ensureAdministrator(services)
  // If the server was killed, some documents are newer than the rows of their notes.
  services.documents.flush()
  pruneDeletionLog(services)
  rollBackUnfinishedImports(services.db)
  discardPendingFiles(services.db)
  await removeDeletedFiles(services)
  const app = Fastify({
    bodyLimit: maxBodySize,
    // `X-Forwarded-For` is trusted only from these.
    trustProxy: ['loopback', ...(settings.trustedProxies ?? [])],
    connectionTimeout: socketTimeout,
    forceCloseConnections: true,
    // URLs with an invalid escape, such as a link that was cut off, still reach the client, which shows an error page.
    rewriteUrl: ({ url = '/' }) => (isDecodable(url) ? url : url.replaceAll('%', '%25')),
    // A repeated parameter has its last value: the default parser would return an array.
    routerOptions: { querystringParser: (text) => Object.fromEntries(new URLSearchParams(text)) },
  })
  app.addHook('onClose', async () => {
    services.documents.close()
    services.auth.accessTokens.flushUsageCounts()
    await services.vectors.close()
    services.db.close()
  })

  app.addHook('onRequest', async (_, reply) => {
    reply.header('X-Content-Type-Options', 'nosniff')
  })
  drainRefusedBodies(app)
  logEventLoopBlocks(app)
  manageDiskReserve(app, services.db, settings.dataFolder, reserve)

  warnOfUnlistedProxy(app)
  const clientKeys = new WeakMap<FastifyRequest, string>()

  /**
   * The key by which limits and the scheduler count requests: the account, or else the network of the visitor.
   * Signing in counts separately, so that guests of share links can't block it.
   */
  function clientKeyOf(request: FastifyRequest): string {
    return (
      clientKeys.get(request) ??
      `${networkOf(request.ip)} ${request.routeOptions.url?.startsWith('/api/auth/') ? 'signs in' : 'reads'}`
    )
  }

  installJsonParser(app, services.scheduler, clientKeyOf)
  installErrorHandler(app)
  refuseForeignPreflights(app, '/api/auth/register', foreignRegistrationError)
  await app.register(cors, {
    // The desktop and Android shells load pages from other origins, also "null". The only cookie isn't accepted there.
    origin: true,
    credentials: true,
    methods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
    allowedHeaders: [
      'Authorization',
      'Content-Type',
      'X-Sudo-Token',
      'X-Requested-With',
      'X-Connection-Id',
      'X-Share-Session',
      'X-Folder-Unlock-Tokens',
      'X-Export-Filename',
      'X-Time-Zone',
      'X-Request-Key',
    ],
    exposedHeaders: ['Content-Disposition', 'X-Locked-Notes', 'X-Missing-Files'],
    maxAge: 86_400,
  })
  await app.register(cookie)
  await app.register(multipart, { throwFileSizeLimit: false })
  await app.register(websocket, { options: { maxPayload: maxFrameSize } })
  installClientPages(app, settings.clientFolder)

  await app.register(async (scope) => services.realtime.install(scope))
  await app.register(
    async (scope) => {
      scope.setNotFoundHandler(throwUnknownRoute)
      refuseWhileRestoring(services.restoreGate, scope)
      scope.addHook('onRoute', ({ config }) => {
        if (config?.scope) services.auth.accessTokens.addAvailableScope(config.scope)
      })
      scope.addHook('onRequest', async (request) => {
        const user = request.routeOptions.url ? services.auth.authenticate(request) : undefined
        if (user) clientKeys.set(request, user.id)
      })
      compressAnswers(scope)
      const responseFolder = openWorkFolder(settings.dataFolder, 'answers')
      const { db, longWork } = services
      installIdempotency(scope, { db, folder: responseFolder, clientKeyOf, isJobRunning: longWork.isRunning })
      services.scheduler.install(scope, clientKeyOf)
      installLargePayloads(scope, { folder: openWorkFolder(settings.dataFolder, 'aside'), clientKeyOf })
      for (const addRoutes of families) addRoutes(scope, services)
    },
    { prefix: '/api' },
  )
  return app
}

function openServices(settings: Settings): Services {
  mkdirSync(settings.dataFolder, { recursive: true, mode: 0o700 })
  const db = openDatabase(settings.dataFolder)
  const secrets = createSecrets(settings.dataFolder)
  const auth = createAuth(db, secrets)
  const access = createAccess(db, secrets)
  const transaction = createTransaction(db)
  const restoreGate = createGate()
  const scheduler = createScheduler()
  const documents = createNoteDocuments({ db, access, transaction, gate: restoreGate, scheduler })
  const services: Services = {
    settings,
    db,
    transaction,
    secrets,
    auth,
    access,
    documents,
    scheduler,
    realtime: createRealtime(auth, access, documents, scheduler),
    files: createFileStore(settings.dataFolder),
    longWork: createLongWork(openWorkFolder(settings.dataFolder, 'results')),
    restoreGate,
    vectors: createVectorIndex({ db, access, secrets, folder: settings.dataFolder }),
    latestRelease: createReleases(settings.releaseUrl),
  }
  const library = createNodeLibrary(services)
  documents.onStored((note, writerId) => {
    // Without a connection id, the page that sent the text is notified, too.
    const writer = { id: writerId, connectionId: null }
    services.realtime.publishNoteUpdated(note, writer)
    library.publishListItem(writer, note)
  })
  return services
}

type ParserCallback = (error: Error | null, body?: unknown) => void

/** Parses JSON bodies. An empty one is no error, since the client sends the JSON content type with every request. */
function installJsonParser(
  app: FastifyInstance,
  scheduler: Scheduler,
  clientKeyOf: (request: FastifyRequest) => string,
): void {
  const parse = app.getDefaultJsonParser('error', 'error')
  const createLimitError = () => Object.assign(new Error('Too many values.'), { statusCode: 413 })

  function parseNow(request: FastifyRequest, body: Buffer, done: ParserCallback): void {
    if (exceedsJsonLimits(body)) done(createLimitError())
    else {
      recordBodyHash(request, body)
      void parse(request, body.toString(), done)
    }
  }

  async function parseInSteps(request: FastifyRequest, body: Buffer, done: ParserCallback): Promise<void> {
    const runTask = <T>(piece: () => T) => scheduler.runTask(clientKeyOf(request), piece)
    if (await runTask(() => exceedsJsonLimits(body))) throw createLimitError()
    await runTask(() => recordBodyHash(request, body))
    const text = await runTask(() => body.toString())
    await runTask(() => void parse(request, text, done))
  }

  app.addContentTypeParser<Buffer>('application/json', { parseAs: 'buffer' }, (request, body, done) => {
    if (body.length === 0) done(null, undefined)
    else if (body.length <= maxParsedAtOnce)
      scheduler.runOrQueue(clientKeyOf(request), () => parseNow(request, body, done))
    else parseInSteps(request, body, done).catch(done)
  })
}

function isDecodable(url: string): boolean {
  try {
    decodeURI(url.split('?')[0] ?? '')
    return true
  } catch {
    return false
  }
}
