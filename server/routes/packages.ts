import type { FastifyReply, FastifyRequest } from 'fastify'
import { contentDisposition } from '../attachments'
import { createPackages } from '../exports/package'
import { createLibrary, crossWorkspace, sameSpace } from '../notes/library'
import type { RouteFamily } from '../services'

type PackageQuery = Partial<Record<'workspaceId' | 'includePermissions' | 'notebookId' | 'includeSubNotebooks', string>>

/** Whole spaces on their way out and in again. */
export const packageRoutes: RouteFamily = (app, services) => {
  const { auth, access } = services
  const library = createLibrary(services)
  const packages = createPackages(services)
  const forPrograms = { config: { scope: 'export:import' } } as const

  async function sendPackage(request: FastifyRequest<{ Querystring: PackageQuery }>, reply: FastifyReply) {
    const user = auth.requireUser(request)
    const { workspaceId, includePermissions, notebookId, includeSubNotebooks } = request.query
    const withPermissions = includePermissions === 'true' && workspaceId !== undefined
    const space = library.access.openSpace(user, workspaceId, withPermissions ? 'manage' : 'read')
    access.requireTransfer(user, space, 'export')
    const folder = notebookId ? library.notebook(user, notebookId, 'read') : undefined
    if (folder && !sameSpace(folder, space)) throw crossWorkspace()
    const stream = await packages.pack({
      user,
      space,
      locked: access.lockedFor(request, user),
      withPermissions: withPermissions && space.workspaceId !== null,
      notebook: folder && { id: folder.id, withFoldersBelow: includeSubNotebooks !== 'false' },
    })
    const filename = `sorna-note-${new Date().toISOString().slice(0, 10)}.sorna.zip`
    reply.headers({
      'Content-Type': 'application/zip',
      'Content-Disposition': contentDisposition(filename, true),
      'Cache-Control': 'no-store',
    })
    return reply.send(stream)
  }

  app.get('/settings/import-batches/package', forPrograms, sendPackage)
  // Clients of before.
  app.get('/export/sorna-package', forPrograms, sendPackage)
}
