/**
 * The server, ready to listen. It is made of families of routes, one file each in `routes/`, named as their twins in
 * `src/api/routes/`. To add one:
 *
 *   export const tagRoutes: RouteFamily = (app, { auth, access, db, transaction, realtime }) => {
 *     app.put<{ Params: { id: string }; Body: { color: string } }>('/tags/:id', (request) => {
 *       const user = auth.requireUser(request)                          // 401 without a living session
 *       const tag = access.require(user, 'write', findTag(request.params.id))  // 404 or 403
 *       transaction(() => …)                                            // what belongs together
 *       realtime.publishNotesImported(tag)                              // only after it is stored
 *       return answer                                                   // JSON, always
 *     })
 *   }
 *
 * and put it into `families` below; its tables go to the end of `migrations.ts`. Refuse by throwing a `Refusal`.
 * A route for visitors without a session also goes into `openRoutes`.
 */
import { mkdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import cors from '@fastify/cors'
import multipart from '@fastify/multipart'
import websocket from '@fastify/websocket'
import Fastify, { type FastifyInstance } from 'fastify'
import { createAccess } from './access'
import { createAuth } from './auth'
import { installClientPages } from './clientPages'
import { compressAnswers } from './compressAnswers'
import { openDatabase, transactionOf } from './db'
import { createFileStore } from './fileStore'
import { createRealtime } from './realtime'
import { answerErrors, unknownRoute } from './refusal'
import { accountRoutes, ensureAdministrator } from './routes/accounts'
import { blockRoutes } from './routes/blocks'
import { fileRoutes } from './routes/files'
import { notebookRoutes } from './routes/notebooks'
import { noteRoutes } from './routes/notes'
import { preferenceRoutes } from './routes/preferences'
import { searchRoutes } from './routes/search'
import { siteRoutes } from './routes/site'
import { tagRoutes } from './routes/tags'
import { treeRoutes } from './routes/tree'
import { createSecrets } from './secrets'
import { defaultAdminPassword, type RouteFamily, type Services, type Settings } from './services'

const families: readonly RouteFamily[] = [
  siteRoutes,
  accountRoutes,
  preferenceRoutes,
  fileRoutes,
  notebookRoutes,
  noteRoutes,
  treeRoutes,
  tagRoutes,
  searchRoutes,
  blockRoutes,
]

/** Everything else under `/api` needs a session; without one, a request is refused before its body is read. */
const openRoutes = new Set([
  'GET /api/health',
  'GET /api/version',
  'GET /api/settings',
  'GET /api/fonts',
  'GET /api/fonts/file/:id',
  'GET /api/attachments/:id',
  'GET /api/auth/register/config',
  'POST /api/auth/register',
  'POST /api/auth/login',
  'POST /api/auth/2fa/verify',
  'POST /api/auth/logout',
])

/** A page that lost its network in the middle of an upload never says so. */
const silentSocket = 5 * 60_000

/** The largest JSON body. An import of many notes counts characters on its way here, and Chinese ones take three bytes. */
const bodyLimit = 32 * 2 ** 20

export async function buildApp(given: Pick<Settings, 'dataFolder'> & Partial<Settings>): Promise<FastifyInstance> {
  const settings = { adminPassword: defaultAdminPassword, clientFolder: builtClient, ...given }
  const services = openServices(settings)
  await ensureAdministrator(services)
  // Proxies on this machine tell the visitor's true address.
  const app = Fastify({
    bodyLimit,
    trustProxy: 'loopback',
    connectionTimeout: silentSocket,
    forceCloseConnections: true,
    // A name that comes twice would be a list, and no route asks for lists.
    routerOptions: { querystringParser: (text) => Object.fromEntries(new URLSearchParams(text)) },
    ajv: { customOptions: strict },
  })
  app.addHook('onClose', async () => services.db.close())

  acceptEmptyJson(app)
  answerErrors(app)
  await app.register(cors, {
    // Shells load their pages from origins of their own, "null" among them. No cookie carries any right here.
    origin: true,
    credentials: true,
    methods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
    allowedHeaders: [
      'Authorization',
      'Content-Type',
      'X-Sudo-Token',
      'X-Connection-Id',
      'X-Share-Session',
      'X-Folder-Unlock-Tokens',
      'X-Export-Filename',
    ],
    exposedHeaders: ['Content-Disposition'],
    maxAge: 86_400,
  })
  await app.register(multipart, { throwFileSizeLimit: false })
  await app.register(websocket, { options: { maxPayload: 2 ** 20 } })
  installClientPages(app, settings.clientFolder)

  await app.register(async (scope) => services.realtime.install(scope))
  await app.register(
    async (scope) => {
      scope.setNotFoundHandler(unknownRoute)
      compressAnswers(scope)
      scope.addHook('onRequest', async (request) => {
        const { url } = request.routeOptions
        const method = request.method === 'HEAD' ? 'GET' : request.method
        if (url && !openRoutes.has(`${method} ${url}`)) services.auth.requireUser(request)
      })
      for (const addRoutes of families) addRoutes(scope, services)
    },
    { prefix: '/api' },
  )
  return app
}

const builtClient = fileURLToPath(new URL('../dist', import.meta.url))

const strict = { coerceTypes: false, removeAdditional: false } as const

function openServices(settings: Settings): Services {
  mkdirSync(settings.dataFolder, { recursive: true, mode: 0o700 })
  const db = openDatabase(settings.dataFolder)
  const secrets = createSecrets(settings.dataFolder)
  const auth = createAuth(db, secrets)
  const access = createAccess(db)
  return {
    settings,
    db,
    transaction: transactionOf(db),
    secrets,
    auth,
    access,
    realtime: createRealtime(auth, access),
    files: createFileStore(settings.dataFolder),
  }
}

/** The client names JSON as the type of every request, also of those without a body. */
function acceptEmptyJson(app: FastifyInstance) {
  const parse = app.getDefaultJsonParser('error', 'error')
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, body, done) => {
    if (body.length === 0) done(null, undefined)
    else parse(request, body as string, done)
  })
}
