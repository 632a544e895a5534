/*
 * Registers the HTTP routes with which administrators make, list, upload, fetch, restore, mail and
 * delete backups, and change the schedule, the mail server, the WebDAV target and the backup
 * folder. Handlers check the caller's rights before doing anything else, then turn the request
 * into typed values with the small functions at the end, and pass these to the objects from
 * createBackups. Slow work runs as a job through longWork.start, so input that needs the request
 * is mostly read before the job begins. Settings are read, merged, validated and written inside
 * one transaction.
 */
import { createReadStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import type {
  AutoBackupSettings,
  BackupDirCheck,
  BackupEntry,
  BackupStatus,
  BackupType,
  SmtpSettings,
  SmtpSettingsChange,
  WebDavConfig,
  WebDavSettings,
} from '@/api/routes/admin'
import { clamp } from '@/lib/clamp'
import { mergeChange } from '@/lib/mergeChange'
import { createBackups } from '../backups/backups'
import { isDatedInFuture } from '../backups/store'
import { freeBytes } from '../data/freeBytes'
import { contentDisposition } from '../files/attachments'
import { errorTextOf, HttpError, invalid, type LocalizedText, localizerFor } from '../httpError'
import { flagOf, type Input, inputOf, numberOf, textOf } from '../requests/input'
import { hasAccessConflict } from '../rights/accessConflicts'
import type { RouteFamily } from '../services'

/**
 * dryRun arrives as text. The restore route treats anything but '0' as a trial, so leaving it out
 * changes nothing.
 */
interface OneBackup {
  Params: { filename: string }
  Querystring: { dryRun?: string }
}

const mailAddress = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
/**
 * Two digits each on a 24-hour clock: 09:05 and 23:59 pass, 9:05 and 24:00 don't.
 */
const time = /^(?:[01]\d|2[0-3]):[0-5]\d$/

/** Fields in one group belong together: if one of them was changed elsewhere, the whole group conflicts. */
const scheduleFields = [['keepCount'], ['mode', 'intervalHours', 'dailyAt'], ['emailOnSuccess', 'emailTo']]

/**
 * Looked up by the reason in a folder verdict from the store, so the keys must match the reasons
 * it gives.
 */
const directoryFaults: Record<string, LocalizedText> = {
  NOT_ABSOLUTE: { en: 'Please enter an absolute path.', zh: '请输入绝对路径' },
  SERVED: {
    en: 'Uploads and web pages lie here, which others may fetch.',
    zh: '该目录用于存放上传文件或网页，不能保存备份',
  },
  NOT_WRITABLE: { en: 'The server may not write here.', zh: '服务器无法写入该目录' },
}

/** Backups, for administrators only. Changes require re-authentication. */
export const backupRoutes: RouteFamily = (app, services) => {
  const { auth, longWork, settings, transaction } = services
  // Created once per registration and shared by all handlers below. The close hook calls stop on
  // this same set.
  const { store, maker, restorer, schedule, mailer, webDav, restart, stop } = createBackups(services)
  app.addHook('onClose', async () => stop())

  app.get('/backups', (request) => {
    auth.requireAdmin(request)
    return store.list()
  })

  app.get('/backups/status', async (request): Promise<BackupStatus> => {
    auth.requireAdmin(request)
    const folder = store.folder()
    // If the folder can't be opened, it counts as not writable and the status is still answered.
    // The second callback covers a failure of openFolder, not one of isWritable. Free space and
    // volume are queried only if this is true.
    const isBackupDirWritable = await store.openFolder().then(store.isWritable, () => false)
    const plan = schedule.read()
    const { count, reason, notSent } = schedule.readFailures()
    const localize = localizerFor(request)
    // Uploaded backups and those made before a restore don't contain the latest data.
    const last = (await store.listOwn()).find((one) => /^(?:auto|manual)-/.test(one.filename) && !isDatedInFuture(one))
    // Null if no backup matches. One made 90 minutes ago gives 5,400,000 / 3,600,000 = 1.5. Since
    // find takes the first match, this is the latest success only as long as listOwn puts the
    // newest first. The lower bound keeps small clock differences from giving a negative age.
    const hours = last ? Math.max(0, Date.now() - Date.parse(last.createdAt)) / 3_600_000 : null
    // The yardstick for degraded, which allows three intervals: a daily plan is overdue after 72
    // hours, one with 6 hours after 18. In daily mode the stored intervalHours is ignored. Age
    // doesn't count while the schedule is off or no backup exists yet; then failures alone decide.
    const interval = plan.mode === 'daily' ? 24 : plan.intervalHours
    return {
      backupDir: folder,
      dataDir: settings.dataFolder,
      backupDirWritable: isBackupDirWritable,
      backupDirFreeBytes: isBackupDirWritable ? freeBytes(folder) : undefined,
      sameVolume: isBackupDirWritable && store.isSameVolume(folder),
      degraded: count > 0 || (plan.enabled && hours !== null && hours > 3 * interval),
      consecutiveFailures: count,
      lastFailureReason: reason && localize(reason),
      notSentReason: notSent && localize(notSent),
      hoursSinceLastSuccess: hours,
      autoBackupRunning: plan.enabled,
      autoBackupIntervalHours: plan.intervalHours,
      autoBackupMode: plan.mode,
      autoBackupDailyAt: plan.dailyAt,
      autoBackupKeepCount: plan.keepCount,
      autoBackupEmailOnSuccess: plan.emailOnSuccess,
      autoBackupEmailTo: plan.emailTo,
    }
  })

  app.post('/backups', (request) => {
    const user = auth.requireSudoAdmin(request)
    const type = typeOf(textOf(inputOf(request.body), 'type'))
    // The rights were checked when the request came in, but the job does its work later, so that
    // work is wrapped in whileSudo as well.
    return longWork.start(user, (onProgress) =>
      auth.whileSudo(user, async () => {
        // Must come before pruning: if making the backup throws, no old one is deleted and the
        // stored failures stay as they are.
        const backup = await maker.make(type, 'manual', onProgress)
        // The backup exists even if old ones can't be deleted.
        const reason = await schedule.prune(schedule.read().keepCount).then(() => null, errorTextOf)
        // A manual backup replaces the failure count instead of adding to it. After four failures
        // the count becomes 0, or 1 if pruning failed.
        schedule.storeFailures({ count: reason ? 1 : 0, reason })
        return backup
      }),
    )
  })

  app.post('/backups/auto', { config: { skipsIdempotency: true } }, (request) => {
    auth.requireSudoAdmin(request)
    const sent = inputOf(request.body)
    const input = mergeChange(sent)
    // Reading, comparing and writing share one transaction, so no other change can slip in between
    // the conflict check and the write. A conflict throws before anything is written, and the
    // success message below is never reached.
    transaction(() => {
      const current = schedule.read()
      // Keeping fewer backups deletes older ones, so concurrent changes are rejected.
      if (hasAccessConflict(input, { base: sent.base, current, fields: scheduleFields })) throw scheduleChanged()
      // Fields that weren't sent are filled from current, so a partial change leaves the rest of
      // the schedule alone.
      schedule.write(scheduleOf(input, current))
    })
    return {
      success: true,
      message: localizerFor(request)({ en: 'The schedule was saved.', zh: '自动备份配置已保存' }),
    }
  })

  /** Without a size limit: the upload is written directly to the backup folder. */
  app.post('/backups/upload', async (request) => {
    // Checked before the body is read, so nobody without the rights can fill the disk.
    const user = auth.requireSudoAdmin(request)
    let path: string | undefined
    try {
      for await (const part of request.parts({
        limits: { fileSize: Number.POSITIVE_INFINITY, files: 1, fields: 10 },
      })) {
        // path is set once receive has finished. If a later part of the request fails, the catch
        // block knows which file to remove.
        if (part.type === 'file') path = await store.receive(part.file)
      }
      if (!path) throw invalid('The file is missing.', '缺少文件')
    } catch (error) {
      // With force, a file that is already gone causes no error, which would otherwise replace the
      // original one.
      if (path) await rm(path, { force: true })
      throw error
    }
    // TypeScript doesn't carry the check for a missing path into a callback when the variable can
    // be reassigned, hence the constant.
    const uploadedPath = path
    // From here on the file belongs to addUpload. The clean-up above no longer covers it.
    return longWork.start(user, () => auth.whileSudo(user, () => restorer.addUpload(uploadedPath)))
  })

  app.delete<OneBackup>('/backups/:filename', async (request) => {
    auth.requireSudoAdmin(request)
    await restorer.deleteBackup(request.params.filename)
    return { success: true }
  })

  app.get<OneBackup>('/backups/:filename/download', async (request, reply) => {
    auth.requireSudoAdmin(request)
    // size becomes the Content-Length sent ahead of the stream, so the file must not change its
    // length while it is being downloaded.
    const { path, filename, size } = await store.find(request.params.filename)
    reply.headers({
      'Content-Type': 'application/octet-stream',
      'Content-Length': size,
      'Content-Disposition': contentDisposition(filename, true),
      'Cache-Control': 'no-store',
    })
    return reply.send(createReadStream(path))
  })

  app.post<OneBackup>('/backups/:filename/restore', async (request) => {
    // Restoring takes an explicit dryRun=0. A missing or misspelt value only produces the plan,
    // for which an administrator needs no re-authentication.
    const isDryRun = request.query.dryRun !== '0'
    const user = isDryRun ? auth.requireAdmin(request) : auth.requireSudoAdmin(request)
    // Looked up before the job starts, so a failure here answers the request directly.
    const { filename } = await store.find(request.params.filename)
    const localize = localizerFor(request)
    return longWork.start(user, async (onProgress, jobId) => {
      if (isDryRun) return restorer.plan(filename, localize)
      const buildResult = (preRestoreBackup: string) => ({ success: true, preRestoreBackup })
      // prepare gets the job, the user and buildResult, so it can compose the final answer itself
      // once it has the name of the backup made before the restore.
      const answer = await restorer.prepare(filename, { jobId, userId: user.id, onProgress, buildResult })
      // Restart only after prepare has succeeded. If it throws, the server keeps running as
      // before.
      restart()
      return answer
    })
  })

  app.get('/backups/dir', (request) => {
    auth.requireAdmin(request)
    return { backupDir: store.folder() }
  })

  app.post<{ Querystring: { dryRun?: string } }>(
    '/backups/dir',
    { config: { skipsIdempotency: true } },
    async (request): Promise<BackupDirCheck> => {
      // As with restoring, only '0' applies the folder; everything else just checks it.
      const isDryRun = request.query.dryRun !== '0'
      if (isDryRun) auth.requireAdmin(request)
      else auth.requireSudoAdmin(request)
      const path = textOf(inputOf(request.body), 'path')?.trim() ?? ''
      // A refused folder isn't an HTTP error: the verdict goes back as a normal answer, with a
      // readable message added when it has a reason.
      const verdict = await (isDryRun ? store.checkFolder(path) : store.chooseFolder(path))
      const message = verdict.reason && localizerFor(request)(directoryFaults[verdict.reason] ?? { en: '', zh: '' })
      return { ...verdict, ...(message && { message }) }
    },
  )

  app.post<OneBackup>('/backups/:filename/send-email', (request) => {
    const user = auth.requireSudoAdmin(request)
    const input = inputOf(request.body)
    // Read outside the job, so a wrong address is rejected at once and no backup is made for it.
    const to = recipientOf(input)
    const note = textOf(input, 'note')?.slice(0, 500)
    const newBackupType = textOf(input, 'createNew')
    return longWork.start(user, (onProgress) =>
      auth.whileSudo(user, async () => {
        // Any other value, or none, sends the existing backup named in the URL. With a valid type
        // a new backup is made first, and the name in the URL is ignored.
        const isNew = newBackupType === 'full' || newBackupType === 'db-only'
        const made = isNew ? await maker.make(newBackupType, 'manual', onProgress) : undefined
        const backup = await store.find(made?.filename ?? request.params.filename)
        const lastResponse = await mailer.sendBackup(to, backup, note)
        return { success: true, filename: backup.filename, generatedNew: isNew, lastResponse }
      }),
    )
  })

  // ---- other channels ----

  app.get('/email/smtp', (request) => {
    auth.requireAdmin(request)
    return mailer.read()
  })

  app.put('/email/smtp', (request) => {
    auth.requireSudoAdmin(request)
    const body = inputOf(request.body)
    // The body is merged, checked against the stored settings and written in one transaction, so
    // values filled in from the stored settings can't be outdated by the time they are written.
    return transaction(() => mailer.write(mailServerOf(mailer.mergeSettings(body), mailer.read())))
  })

  app.post('/email/smtp/test', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireSudoAdmin(request)
    // The address is all that is taken from the body. Other settings sent along have no influence
    // on this test.
    const to = recipientOf(inputOf(request.body))
    const text = localizerFor(request)({
      en: 'This server can send mail. Backups will arrive here.',
      zh: '邮件通道可用，备份将发送到此邮箱。',
    })
    return longWork.start(user, async () => ({
      success: true,
      lastResponse: await mailer.send({ to, subject: 'sorna-note', text }),
    }))
  })

  app.get('/backups/webdav', (request) => {
    auth.requireAdmin(request)
    return webDav.read()
  })

  app.put('/backups/webdav', (request) => {
    auth.requireSudoAdmin(request)
    const body = inputOf(request.body)
    return transaction(() => webDav.write(webDavOf(webDav.mergeSettings(body), webDav.read())))
  })

  app.delete('/backups/webdav', (request) => {
    auth.requireSudoAdmin(request)
    return webDav.clear()
  })

  app.post('/backups/webdav/test', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireSudoAdmin(request)
    // Uses the sent values, with stored ones for omitted fields, and saves nothing. Settings can
    // thus be tried before they are kept.
    const server = webDavOf(inputOf(request.body), webDav.read())
    const message = localizerFor(request)({ en: 'The connection works.', zh: 'WebDAV 连接测试通过' })
    return longWork.start(user, async () => {
      await webDav.test(server)
      return { message }
    })
  })

  app.post<OneBackup>('/backups/webdav/upload/:filename', (request) => {
    const user = auth.requireSudoAdmin(request)
    const localize = localizerFor(request)
    return longWork.start(user, async () => {
      // Looked up inside the job, so a failure here is a failure of the job, not of the request
      // that started it.
      const backup: BackupEntry & { path: string } = await store.find(request.params.filename)
      await webDav.upload(backup)
      return { message: localize({ en: `${backup.filename} was uploaded.`, zh: `已上传 ${backup.filename}` }) }
    })
  })

  app.post('/auth/factory-reset', async (request) => {
    auth.requireSudoAdmin(request)
    // The comparison is exact: 'reset' or 'RESET ' with a trailing space is refused.
    if (textOf(inputOf(request.body), 'confirmText') !== 'RESET') {
      throw invalid('Please type RESET to confirm.', '请输入 RESET 以确认')
    }
    // Awaited before the restart, so a failed reset is reported and doesn't restart the server.
    await restorer.reset()
    restart()
    return { success: true }
  })
}

/**
 * Anything but 'full', including a missing type, gives the smaller choice instead of an error.
 */
const typeOf = (type: string | undefined): BackupType => (type === 'full' ? 'full' : 'db-only')

/**
 * Trims and checks the address for mails, test mails and the schedule. A missing one is treated
 * like a malformed one and throws.
 */
function recipientOf(input: Input): string {
  const to = textOf(input, 'to')?.trim() ?? ''
  if (!mailAddress.test(to)) throw invalid('This is no e-mail address.', '邮箱格式不合法')
  return to
}

function scheduleChanged(): HttpError {
  return new HttpError(409, 'SCHEDULE_CHANGED', {
    en: 'Someone else changed this schedule in the meantime. Their settings apply. To use yours, please choose them again.',
    zh: '其他人已在此期间修改了此设置，目前以对方的设置为准。如需使用你的设置，请重新选择',
  })
}

/**
 * Builds a complete schedule from a partial change. Numbers out of range are corrected silently:
 * intervalHours 0 becomes 1, 1000 becomes 720. An unknown mode becomes 'interval', and a malformed
 * time such as 7:30 becomes 03:00, not the current time.
 */
function scheduleOf(input: Input, current: AutoBackupSettings): AutoBackupSettings {
  const dailyAt = textOf(input, 'dailyAt') ?? current.dailyAt
  const emailTo = (textOf(input, 'emailTo') ?? current.emailTo).trim()
  const [enabled, emailOnSuccess] = [isOn(input, 'enabled', current), isOn(input, 'emailOnSuccess', current)]
  // Called only for its exception. While the schedule or its mails are off, an incomplete address
  // may be stored.
  if (enabled && emailOnSuccess) recipientOf({ to: emailTo })
  return {
    enabled,
    intervalHours: clampedOr(numberOf(input, 'intervalHours'), 1, 720, current.intervalHours),
    mode: (textOf(input, 'mode') ?? current.mode) === 'daily' ? 'daily' : 'interval',
    dailyAt: time.test(dailyAt) ? dailyAt : '03:00',
    keepCount: clampedOr(numberOf(input, 'keepCount'), 1, 100, current.keepCount),
    emailOnSuccess,
    emailTo,
  }
}

/** The sent value, or the current one when it was omitted. */
function isOn<T extends string>(input: Input, name: T, current: Record<T, boolean>): boolean {
  // Number turns the stored true into 1, so that it can be compared like a sent flag.
  return (flagOf(input, name) ?? Number(current[name])) === 1
}

/**
 * Rounds before clamping: with a minimum of 1, 0.4 becomes 0 and then 1. The fallback is returned
 * unchanged.
 */
function clampedOr(value: number | undefined, least: number, most: number, fallback: number): number {
  return value === undefined ? fallback : clamp(Math.round(value), least, most)
}

/**
 * Unlike the numbers of the schedule, a wrong port is refused, not corrected: 0, 25.5 and 65536
 * throw.
 */
function mailServerOf(input: Input, current: SmtpSettings): SmtpSettingsChange {
  const port = numberOf(input, 'port') ?? current.port
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw invalid('This is no port number.', '端口无效')
  // Only an omitted field falls back to the stored value. An empty one is kept, so a field can be
  // cleared.
  const text = (name: 'host' | 'username' | 'fromName' | 'fromEmail') => textOf(input, name)?.trim() ?? current[name]
  return {
    enabled: isOn(input, 'enabled', current),
    host: text('host'),
    port,
    // The stored value counts only together with a stored account.
    secure: isOn(input, 'secure', { secure: current.secure && current.connection !== '' }),
    username: text('username'),
    fromName: text('fromName'),
    fromEmail: text('fromEmail'),
    password: textOf(input, 'password') || undefined,
  }
}

/**
 * Fills omitted fields from current, for saving as well as for testing. An empty password is
 * passed on as undefined, so a blank form field never looks like a new password.
 */
function webDavOf(input: Input, current: WebDavConfig): WebDavSettings {
  const text = (name: 'endpoint' | 'username' | 'remotePath') => textOf(input, name)?.trim() ?? current[name]
  const endpoint = text('endpoint')
  if (!/^https?:\/\//i.test(endpoint) || !URL.canParse(endpoint)) {
    throw invalid('The address must begin with http:// or https://.', 'WebDAV 地址必须以 http:// 或 https:// 开头。')
  }
  return {
    enabled: isOn(input, 'enabled', current),
    endpoint,
    username: text('username'),
    password: textOf(input, 'password') || undefined,
    remotePath: text('remotePath'),
    uploadOnAutoBackup: isOn(input, 'uploadOnAutoBackup', current),
  }
}
