import type { BackupEntry, SmtpSettings, SmtpSettingsChange } from '@/api/routes/admin'
import { formatBytes } from '@/lib/formatBytes'
import { readSetting, writeSetting } from '../data/siteSettings'
import { isPrivateHost } from '../network/privateNetwork'
import { invalid, type LocalizedText, Refusal } from '../refusal'
import type { Input } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint, mergeConnection } from '../rights/connections'
import type { Services } from '../services'

const mailSetting = 'mail.server'
const passwordSetting = 'mail.password.sealed'
/** More than most mail servers take. */
const maxAttachmentSize = 25 * 2 ** 20

const connectionFields = ['host', 'port', 'secure', 'username'] as const

const usual: Omit<SmtpSettings, 'hasPassword' | 'connection'> = {
  enabled: false,
  host: '',
  port: 465,
  secure: true,
  username: '',
  fromName: '',
  fromEmail: '',
  updatedAt: null,
}

/** The outgoing mail of this server, through an account that an administrator has entered. */
export function createMailer({ db, secrets }: Services) {
  function read(): SmtpSettings {
    const settings = { ...usual, ...parseStoredJson<Partial<SmtpSettings>>(readSetting(db, mailSetting, '{}')) }
    const sealed = readSetting(db, passwordSetting)
    const parts = connectionFields.map((name) => settings[name])
    return {
      ...settings,
      hasPassword: sealed !== '',
      connection: settings.host && connectionFingerprint(parts, sealed),
    }
  }

  function storedPassword(): string {
    const sealed = readSetting(db, passwordSetting)
    return sealed && secrets.unseal(sealed)
  }

  const join = (body: Input) =>
    mergeConnection(body, {
      names: connectionFields,
      secret: 'password',
      now: read(),
      storedSecret: storedPassword,
    })

  function write({ password, ...settings }: SmtpSettingsChange): SmtpSettings {
    const before = read()
    // A password belongs to the server that it was entered for.
    const isElsewhere = before.host !== '' && before.host !== settings.host
    if (password) writeSetting(db, passwordSetting, secrets.seal(password))
    else if (isElsewhere) writeSetting(db, passwordSetting, '')
    writeSetting(db, mailSetting, JSON.stringify({ ...settings, updatedAt: new Date().toISOString() }))
    return read()
  }

  /** Gives the mail server's last word; throws its refusal. */
  async function send(message: {
    to: string
    subject: string
    text: string
    file?: { path: string; name: string }
  }): Promise<string> {
    const { enabled, host, port, secure, username, fromName, fromEmail } = read()
    if (!enabled || !host) {
      throw invalid('Mail is not set up, or switched off.', '邮件通道未配置或未启用', 'MAIL_NOT_CONFIGURED')
    }
    // Not before: the server is back sooner after it has ended.
    const { createTransport } = await import('nodemailer')
    const transport = createTransport({
      host,
      port,
      secure,
      // Passwords and backups never cross other people's networks in the clear.
      requireTLS: !secure && !isPrivateHost(host),
      ...(username && { auth: { user: username, pass: storedPassword() } }),
      connectionTimeout: 20_000,
      greetingTimeout: 20_000,
      socketTimeout: 120_000,
    })
    const address = fromEmail || username
    try {
      const { response } = await transport.sendMail({
        from: { name: fromName || 'sorna-note', address },
        to: message.to,
        subject: message.subject,
        text: message.text,
        attachments: message.file ? [{ path: message.file.path, filename: message.file.name }] : [],
      })
      return response
    } catch (error) {
      throw new Refusal(502, 'MAIL_FAILED', reasonFor(error as Error & { code?: string; response?: string }))
    } finally {
      transport.close()
    }
  }

  function sendBackup(to: string, backup: BackupEntry & { path: string }, note?: string): Promise<string> {
    if (backup.size > maxAttachmentSize) {
      throw new Refusal(413, 'BACKUP_TOO_LARGE_FOR_MAIL', {
        en: 'This backup is larger than 25 MB. Please download it instead.',
        zh: '备份超过 25MB 邮件附件上限，请改为下载',
      })
    }
    const { filename, size, noteCount } = backup
    return send({
      to,
      subject: `sorna-note: ${filename}`,
      text: [note, `${filename}, ${formatBytes(size)}, ${noteCount} notes`].filter(Boolean).join('\n\n'),
      file: { path: backup.path, name: filename },
    })
  }

  /** Of an automatic backup: itself, or only the news of it when it is too large. */
  async function report(to: string, backup: BackupEntry & { path: string }): Promise<void> {
    if (!read().enabled) return
    if (backup.size <= maxAttachmentSize) await sendBackup(to, backup)
    else {
      const text = `${backup.filename} (${formatBytes(backup.size)}) was made. It is too large to be sent by mail.`
      await send({ to, subject: `sorna-note: ${backup.filename}`, text })
    }
  }

  return { read, join, write, send, sendBackup, report }
}

/** The server's own words stand behind ours: with them, its handbook can be searched. */
function reasonFor({ message, code, response }: Error & { code?: string; response?: string }): LocalizedText {
  if (code === 'EAUTH') {
    return {
      en: `The mail server does not accept this user name and password (${response ?? message}).`,
      zh: `邮件服务器拒绝了该账号或密码（${response ?? message}）`,
    }
  }
  if (/^(ECONN|ETIMEDOUT|ESOCKET|EDNS|ENOTFOUND)/.test(code ?? '') && !response) {
    return { en: `The mail server can't be reached (${code}).`, zh: `无法连接邮件服务器（${code}）` }
  }
  return { en: `The mail server refused: ${message}`, zh: `邮件服务器返回错误：${message}` }
}
