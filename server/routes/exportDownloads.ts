/*
 * Takes a file that a client has produced, stages it under a token and hands it back as a
 * download. The upload is streamed into the file store, checked for its size and tied to the user;
 * the answer contains the token. The second route finds the staged file by this token and sends
 * it.
 */
import type { Readable } from 'node:stream'
import { contentDisposition } from '../files/attachments'
import { findStagedDownload, stageDownload } from '../files/stagedDownloads'
import { HttpError, notFound } from '../httpError'
import { receiveBodiesAsStreams } from '../requests/refusedBodies'
import type { RouteFamily } from '../services'

const maxExportSize = 2 ** 31

/** Files created by a client are sent through the server, so that they can be saved on every platform. */
export const exportDownloadRoutes: RouteFamily = (app, { auth, files }) => {
  // Fastify confines parsers added in a registered scope to that scope, so other routes keep
  // parsing their bodies as usual.
  app.register(async (scope) => {
    receiveBodiesAsStreams(scope)
    scope.post('/export/download-jobs', { bodyLimit: maxExportSize }, async (request) => {
      const user = auth.requireUser(request)
      const file = await files.receive(request.body as Readable)
      // Checks the bytes that were really received. Exactly 2 GiB still passes; a larger file is
      // discarded before the error is sent.
      if (file.size > maxExportSize) {
        await file.discard()
        throw new HttpError(413, 'TOO_LARGE', { en: 'This file is too large.', zh: '文件过大' })
      }
      const filename = decodeFilename(request.headers['x-export-filename'])
      const downloadToken = stageDownload(files, { filename, file }, user.id)
      return { downloadToken, filename, size: file.size }
    })
  })

  /** The token alone authorizes the download. */
  app.get<{ Params: { token: string } }>('/export/download/:token', { config: { open: true } }, (request, reply) => {
    const download = findStagedDownload(files, request.params.token)
    if (!download) throw notFound()
    reply.headers({
      // The file must never run as a page of this server.
      'Content-Type': 'application/octet-stream',
      'Content-Security-Policy': 'sandbox',
      'Content-Disposition': contentDisposition(download.filename, true),
      'Cache-Control': 'no-store',
    })
    // Both options keep `sendFile` from replacing the headers set above.
    return reply.sendFile(download.file.relativePath, download.folder ?? files.folder, {
      contentType: false,
      cacheControl: false,
    })
  })
}

/**
 * The name arrives percent-encoded: `a%20b.zip` becomes `a b.zip`. A missing header and a
 * malformed sequence, on which `decodeURIComponent` throws, both lead to the default name.
 */
function decodeFilename(header: string | readonly string[] | undefined): string {
  try {
    return decodeURIComponent(String(header ?? '')).slice(0, 255) || 'sorna-note.zip'
  } catch {
    return 'sorna-note.zip'
  }
}
