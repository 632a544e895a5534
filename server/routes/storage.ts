import type { FastifyError } from 'fastify'
import type { AttachmentStorageStatus } from '@/api/routes/admin'
import { filesBelow } from '../dataFolder'
import { createFileMover } from '../fileMover'
import { countOf, flagOf, inputOf, textOf } from '../input'
import { errorAnswer, invalid, sayTo } from '../refusal'
import type { RouteFamily } from '../services'

/** Where the files of all notes lie: on this disk, or in a bucket that an administrator names. */
export const storageRoutes: RouteFamily = (app, services) => {
  const { auth, db, files } = services
  const mover = createFileMover(services)
  app.addHook('onClose', async () => mover.stop())

  app.get('/attachments/_storage/status', async (request): Promise<AttachmentStorageStatus> => {
    auth.requireAdmin(request)
    const { enabled, bucket, endpoint, prefix } = mover.config()
    const { rows, bytes } = db
      .prepare('SELECT COUNT(*) AS rows, COALESCE(SUM(size), 0) AS bytes FROM attachments')
      .get() as AttachmentStorageStatus['db']
    return {
      storage: enabled && bucket ? { driver: 's3', bucket, endpoint, prefix } : { driver: 'local' },
      db: { rows, bytes },
      local: { ...(await filesBelow(files.folder)), dir: files.folder },
    }
  })

  app.get('/attachments/_storage/config', (request) => {
    auth.requireAdmin(request)
    return mover.config()
  })

  app.put('/attachments/_storage/config', (request) => {
    auth.requireSudoAdmin(request)
    const input = inputOf(request.body)
    const text = (name: string) => textOf(input, name)?.trim() ?? ''
    const isEnabled = flagOf(input, 'enabled') === 1
    const endpoint = text('endpoint')
    if (endpoint && !(URL.canParse(endpoint) && /^https?:/i.test(endpoint))) {
      throw invalid('The endpoint must begin with http or https.', '端点必须以 http 或 https 开头')
    }
    if (isEnabled && !(endpoint && text('bucket'))) {
      throw invalid('Please enter endpoint and bucket.', '请填写 Endpoint 和 Bucket')
    }
    return mover.configure({
      enabled: isEnabled,
      endpoint,
      region: text('region') || 'auto',
      bucket: text('bucket'),
      accessKeyId: text('accessKeyId'),
      prefix: text('prefix'),
      secretAccessKey: textOf(input, 'secretAccessKey') || undefined,
    })
  })

  app.delete('/attachments/_storage/config', (request) => {
    auth.requireSudoAdmin(request)
    return mover.reset()
  })

  app.post('/attachments/_storage/test', async (request) => {
    auth.requireSudoAdmin(request)
    try {
      await mover.test()
      return { ok: true }
    } catch (error) {
      return { ok: false, error: errorAnswer(error as Error & FastifyError, request).error }
    }
  })

  app.get<{ Querystring: { limit?: string } }>('/attachments/_storage/remote-check', (request) => {
    auth.requireAdmin(request)
    return mover.check(countOf(request.query.limit, 50, 500), sayTo(request))
  })
}
