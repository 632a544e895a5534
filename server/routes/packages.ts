/*
 * Exports a space or folder as a zip package, imports such packages, and lists or undoes past
 * imports. An export checks the rights, packs, and streams the result. An import checks its query
 * options first, waits for an upload slot, stores the file, and then runs either as a background
 * job or within the request. The slot and the stored file have to be given back on every failure
 * before the import starts, which shapes the error handling here.
 */
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { PackageImportMode } from '@/api/routes/packageImports'
import { isRecord } from '@/lib/isRecord'
import type { OnProgress } from '@/lib/transferProgress'
import { createPackages } from '../exports/package'
import { contentDisposition } from '../files/attachments'
import { invalid, isUuid, localizerFor } from '../httpError'
import { requireImportSpace } from '../imports/notes'
import { createPackageImports, type PackageImportOptions } from '../imports/package'
import { createNodeLibrary, crossWorkspace } from '../notes/nodeLibrary'
import { isSameSpace } from '../notes/tree'
import { countOf, type Input } from '../requests/input'
import { parseJson } from '../requests/json'
import { createClientSemaphore } from '../scheduling/fairQueue'
import type { IdParams, RouteFamily } from '../services'

type PackageQuery = Partial<Record<'workspaceId' | 'includePermissions' | 'notebookId' | 'includeSubNotebooks', string>>

type ImportQuery = Partial<Record<'workspaceId' | 'targetNotebookId' | 'importMode' | 'dryRun', string>>
/**
 * Shared by the export and import routes. The routes for the import history are registered without
 * this scope.
 */
const forTokens = { config: { scope: 'export:import' } } as const

export const packageRoutes: RouteFamily = (app, services) => {
  const { auth, access, longWork } = services
  const library = createNodeLibrary(services)
  const packages = createPackages(services)
  const imports = createPackageImports(services, library)
  // Created once for all requests, since a semaphore made per request would limit nothing. Slots
  // are taken by user id.
  const takeUploadSlot = createClientSemaphore(2)

  async function sendPackage(request: FastifyRequest<{ Querystring: PackageQuery }>, reply: FastifyReply) {
    const user = auth.requireUser(request)
    const { workspaceId, includePermissions, notebookId, includeSubNotebooks } = request.query
    // Permissions are exported only when a workspace is named, and then require `manage` instead
    // of `read`. The name may still lead to the personal space, so `workspaceId` is checked again
    // on the opened space before packing.
    const includesPermissions = includePermissions === 'true' && workspaceId !== undefined
    const space = library.access.openSpace(user, workspaceId, includesPermissions ? 'manage' : 'read')
    access.requireTransferEnabled(user, space, 'export')
    const folder = notebookId ? library.notebook(user, notebookId, 'read') : undefined
    // A readable folder may still belong to another space. The export right was checked for
    // `space` only, so a folder from elsewhere is refused.
    if (folder && !isSameSpace(folder, space)) throw crossWorkspace()
    // Awaited before the headers are set, because the count of missing files goes into one of
    // them.
    const { stream, missing } = await packages.pack({
      user,
      space,
      locked: access.lockedFoldersFor(request, user),
      includesPermissions: includesPermissions && space.workspaceId !== null,
      notebook: folder && { id: folder.id, includesFoldersBelow: includeSubNotebooks !== 'false' },
    })
    // The first ten characters of the ISO time are the date in UTC, which can differ from the
    // user's local day.
    const filename = `sorna-note-${new Date().toISOString().slice(0, 10)}.sorna.zip`
    // The list of missing files is JSON that may contain characters a header can't carry, hence
    // the encoding. The header is left out when nothing failed.
    reply.headers({
      'Content-Type': 'application/zip',
      'Content-Disposition': contentDisposition(filename, true),
      'Cache-Control': 'no-store',
      ...(missing.failed > 0 && { 'X-Missing-Files': encodeURIComponent(JSON.stringify(missing)) }),
    })
    return reply.send(stream)
  }

  app.get('/settings/import-batches/package', forTokens, sendPackage)
  app.get('/export/sorna-package', forTokens, sendPackage)

  /** Reads the import options and checks the rights before the upload starts. */
  function readImportOptions(request: FastifyRequest<{ Querystring: ImportQuery }>): PackageImportOptions {
    const user = auth.requireUser(request)
    const { workspaceId, targetNotebookId, importMode, dryRun } = request.query
    const space = requireImportSpace(services, user, workspaceId)
    // A sync ignores any given target, so the folder isn't even looked up in that mode.
    const hasTarget = targetNotebookId && importMode !== 'sync'
    const target = hasTarget ? library.notebook(user, targetNotebookId, 'write') : undefined
    if (target && !isSameSpace(target, space)) throw crossWorkspace()
    // Tokens limited to certain folders have to specify one of them.
    library.locationForNewNode(user, target, workspaceId)
    // An empty mode counts as missing. The default then depends on the target: `into-target` with
    // one, `new-root` without.
    const mode = (importMode || (target ? 'into-target' : 'new-root')) as PackageImportMode
    // The cast above checks nothing at run time; this is what keeps unknown modes out.
    if (!['new-root', 'into-target', 'merge', 'sync'].includes(mode)) {
      throw invalid('There is no such way to import.', '导入方式无效')
    }
    const localize = localizerFor(request)
    const locked = access.lockedFoldersFor(request, user)
    return {
      user,
      space,
      target,
      mode,
      locked,
      localize,
      dryRun: dryRun === '1' || dryRun === 'true',
      mappings: undefined,
    }
  }

  // Reads the form to its end, so fields are found whether they come before or after the file. At
  // most one file and ten fields are accepted, while the size of the file isn't limited here.
  async function receive(request: FastifyRequest): Promise<{ path: string; fields: Input }> {
    const fields: Input = {}
    let path: string | undefined
    try {
      for await (const part of request.parts({
        limits: { fileSize: Number.POSITIVE_INFINITY, files: 1, fields: 10 },
      })) {
        // Storing the file has to finish before the loop goes on, because its stream must be
        // consumed for the next part to arrive.
        if (part.type === 'field') fields[part.fieldname] = part.value
        else path = await imports.receive(part.file)
      }
    } catch (error) {
      // A later part can fail after the file was stored. The caller doesn't know the path yet, so
      // the file has to be removed here.
      if (path) await imports.discard(path)
      throw error
    }
    if (!path) throw invalid('The file is missing.', '缺少文件')
    return { path, fields }
  }

  /** Receives and imports a package. The upload slot is in use until the import ends. */
  async function receiveAndImport(request: FastifyRequest<{ Querystring: ImportQuery }>, isJob: boolean) {
    // Comes before the slot is taken, so a refused request neither waits nor occupies one.
    const options = readImportOptions(request)
    const release = await takeUploadSlot(options.user.id)
    // Declared outside the `try`, so that the `catch` can discard the file.
    let receivedPath: string | undefined
    try {
      const { path, fields } = await receive(request)
      receivedPath = path
      // This choice arrives in the form and not in the query, so its right can only be checked
      // after the upload. Unless the field is `true`, `mappings` stays undefined.
      if (fields.applyPermissions === 'true') {
        if (options.space.workspaceId !== null) library.access.require(options.user, 'manage', options.space)
        options.mappings = mappingsOf(fields.permissionMappings)
      }
      // The slot is tied to the import's promise. A job outlives its request, so releasing at the
      // end of this function would free the slot too early.
      const runImport = (onProgress: OnProgress) => imports.importPackage(path, options, onProgress).finally(release)
      // The promise is returned without `await`, so a failing direct import doesn't reach the
      // `catch` below; its slot is freed by `finally`.
      return isJob ? longWork.start(options.user, runImport) : runImport(() => {})
    } catch (error) {
      release()
      if (receivedPath) await imports.discard(receivedPath)
      throw error
    }
  }

  app.post<{ Querystring: ImportQuery }>('/settings/import-batches/package', forTokens, (request) =>
    receiveAndImport(request, true),
  )

  /** For older clients, which wait for the result instead of using a job. */
  app.post<{ Querystring: ImportQuery }>('/export/import/sorna-package', forTokens, (request) =>
    receiveAndImport(request, false),
  )

  app.get<{ Querystring: { limit?: string } }>('/settings/import-batches', (request) => {
    const limit = countOf(request.query.limit, 50, 200)
    return { items: imports.history.list(auth.requireUser(request), limit) }
  })

  app.get<IdParams>('/settings/import-batches/:id', (request) =>
    imports.history.get(auth.requireUser(request), request.params.id, localizerFor(request)),
  )

  app.post<IdParams>('/settings/import-batches/:id/undo', { config: { invalidatesResponses: true } }, (request) =>
    imports.history.undo(auth.requireUser(request), request.params.id, localizerFor(request)),
  )
}

function mappingsOf(text: unknown): Record<string, unknown> {
  const mappings = parseJson(String(text))
  if (!isRecord(mappings)) throw invalid('The chosen accounts could not be read.', '成员映射无法读取')
  // Drops entries whose value isn't a UUID instead of refusing the whole mapping. Of two accounts
  // where one has a UUID and the other an empty text, only the first stays.
  return Object.fromEntries(Object.entries(mappings).filter(([, id]) => isUuid(id)))
}
