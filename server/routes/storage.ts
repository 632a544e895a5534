/*
 * Lets administrators see, change, reset and test the place where attachments are stored. The
 * routes check rights and input here and leave the rest to one file mover, which they share and
 * which is stopped when the server closes. Changes to the configuration run in a transaction and
 * need the stricter sudo check, as does the connection test; looking at the state needs only an
 * administrator.
 */
import type { FastifyError } from 'fastify'
import type { AttachmentStorageStatus } from '@/api/routes/admin'
import { countFiles } from '../data/dataFolder'
import { readSetting } from '../data/siteSettings'
import { createFileMover } from '../files/fileMover'
import { connectionFields, storageSecretSetting } from '../files/storageConfig'
import { invalid, localizerFor, toErrorResponse } from '../httpError'
import { countOf, flagOf, inputOf, textOf } from '../requests/input'
import { mergeConnection } from '../rights/serviceConnections'
import type { RouteFamily } from '../services'

/** Configures where files are stored: on this disk or in a bucket. */
export const storageRoutes: RouteFamily = (app, services) => {
  const { auth, db, files, secrets, settings, transaction } = services
  const mover = createFileMover(services)
  app.addHook('onClose', async () => mover.stop())

  app.get('/attachments/_storage/status', async (request): Promise<AttachmentStorageStatus> => {
    auth.requireAdmin(request)
    const { enabled, bucket, endpoint, prefix } = mover.config()
    const failure = mover.lastFailure()
    // `SUM` over an empty table is NULL, so `COALESCE` makes it 0 and the answer always holds a
    // number.
    const { rows, bytes } = db
      .prepare('SELECT COUNT(*) AS rows, COALESCE(SUM(size), 0) AS bytes FROM attachments')
      .get() as AttachmentStorageStatus['db']
    // A bucket counts as the storage in use only if it is enabled and has a name; otherwise the
    // answer says `local`. The `failure` field is left out when there is none.
    return {
      storage: enabled && bucket ? { driver: 's3', bucket, endpoint, prefix } : { driver: 'local' },
      db: { rows, bytes },
      local: { ...(await countFiles(files.folder)), dir: files.folder },
      ...(failure && { failure: localizerFor(request)(failure) }),
    }
  })

  app.get('/attachments/_storage/config', (request) => {
    auth.requireAdmin(request)
    return mover.config()
  })

  // The secret is sealed when it comes from the settings table, but plain when it comes from the
  // server's own settings, so only the first kind is unsealed.
  function storedSecret(): string {
    const sealed = readSetting(db, storageSecretSetting)
    return mover.config().source === 'settings'
      ? sealed && secrets.unseal(sealed)
      : (settings.storage?.secretAccessKey ?? '')
  }

  app.put('/attachments/_storage/config', (request) => {
    auth.requireSudoAdmin(request)
    // The current configuration is read within the transaction that replaces it, so the merge and
    // the fallbacks below work on the values being replaced.
    return transaction(() => {
      const current = mover.config()
      const input = mergeConnection(inputOf(request.body), {
        names: connectionFields,
        secret: 'secretAccessKey',
        current,
        storedSecret,
      })
      // The current value is used only where the input gives null or undefined, as `??` does not
      // replace an empty text.
      const text = (name: 'prefix' | (typeof connectionFields)[number]) => (textOf(input, name) ?? current[name]).trim()
      const isEnabled = (flagOf(input, 'enabled') ?? Number(current.enabled)) === 1
      const endpoint = text('endpoint')
      if (endpoint && !(URL.canParse(endpoint) && /^https?:/i.test(endpoint))) {
        throw invalid('The endpoint must begin with http or https.', '端点必须以 http 或 https 开头')
      }
      if (isEnabled && !(endpoint && text('bucket'))) {
        throw invalid('Please enter endpoint and bucket.', '请填写 Endpoint 和 Bucket')
      }
      // The secret from the environment is only used for its own endpoint.
      const usesEnvironmentSecret = current.source === 'env' && endpoint === current.endpoint
      // The secret uses `||`, so an empty one counts as not sent. It then falls back to the
      // environment's secret if the endpoint is unchanged, or is passed on as undefined.
      return mover.configure({
        enabled: isEnabled,
        endpoint,
        region: text('region') || 'auto',
        bucket: text('bucket'),
        accessKeyId: text('accessKeyId'),
        prefix: text('prefix'),
        secretAccessKey: textOf(input, 'secretAccessKey') || (usesEnvironmentSecret ? storedSecret() : undefined),
      })
    })
  })

  app.delete('/attachments/_storage/config', (request) => {
    auth.requireSudoAdmin(request)
    // `reset` is passed on without its object, so it must not depend on `this`.
    return transaction(mover.reset)
  })

  app.post('/attachments/_storage/test', { config: { skipsIdempotency: true } }, async (request) => {
    auth.requireSudoAdmin(request)
    try {
      await mover.test()
      return { ok: true }
    } catch (error) {
      // A failed test is a normal answer with `ok: false`, not an HTTP error, and carries the same
      // error text that a failed request would.
      return { ok: false, error: toErrorResponse(error as Error & FastifyError, request).error }
    }
  })

  app.get<{ Querystring: { limit?: string } }>('/attachments/_storage/remote-check', (request) => {
    auth.requireAdmin(request)
    return mover.check(countOf(request.query.limit, 50, 500), localizerFor(request))
  })
}
