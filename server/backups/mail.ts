/*
 * Keeps the SMTP account in the site settings, and sends messages and backups through it. The
 * connection details are stored as one JSON value and the password as a separate, sealed one, so
 * reading the settings tells whether a password exists, but not which. Sending reads the settings
 * afresh, so a change applies to the next message without a restart. Both ways to send a backup
 * end in the general `send`, which opens a transport for one message, closes it again, and turns
 * failures of the delivery into localized errors.
 */
import type { BackupEntry, SmtpSettings, SmtpSettingsChange } from '@/api/routes/admin'
import { formatBytes } from '@/lib/formatBytes'
import { readSetting, writeSetting } from '../data/siteSettings'
import { HttpError, invalid, type LocalizedText } from '../httpError'
import { isPrivateHost } from '../network/privateNetwork'
import type { Input } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint, mergeConnection } from '../rights/serviceConnections'
import type { Services } from '../services'

const mailSetting = 'mail.server'
/**
 * Holds the output of `secrets.seal`, or an empty string for no password. The ending `.sealed`
 * matters: a restore that brings another key finds the values to encrypt again by it.
 */
const passwordSetting = 'mail.password.sealed'
/** Bytes. Most mail servers refuse larger messages. */
const maxAttachmentSize = 25 * 2 ** 20

/**
 * `read` passes the values to the fingerprint in this order, and `mergeSettings` uses the same
 * names.
 */
const connectionFields = ['host', 'port', 'secure', 'username'] as const

/**
 * Lies beneath the stored JSON, so a field that is absent there gets its value from here.
 */
const defaults: Omit<SmtpSettings, 'hasPassword' | 'connection'> = {
  enabled: false,
  host: '',
  port: 465,
  secure: true,
  username: '',
  fromName: '',
  fromEmail: '',
  updatedAt: null,
}

/** Sends mail through the SMTP account that an administrator has configured. */
export function createMailer({ db, secrets }: Services) {
  function read(): SmtpSettings {
    const settings = {
      ...defaults,
      ...parseStoredJson<Partial<SmtpSettings>>(readSetting(db, mailSetting, '{}')),
    }
    const sealed = readSetting(db, passwordSetting)
    const connectionValues = connectionFields.map((name) => settings[name])
    // The computed fields follow the spread, so that fields of the same name in the stored JSON
    // can't override them. Without a host, `connection` is the empty host itself.
    return {
      ...settings,
      hasPassword: sealed !== '',
      connection: settings.host && connectionFingerprint(connectionValues, sealed),
    }
  }

  function storedPassword(): string {
    const sealed = readSetting(db, passwordSetting)
    return sealed && secrets.unseal(sealed)
  }

  // The stored password is handed over as a function, so it is only decrypted if the merge asks
  // for it.
  const mergeSettings = (body: Input) =>
    mergeConnection(body, {
      names: connectionFields,
      secret: 'password',
      current: read(),
      storedSecret: storedPassword,
    })

  // The password is split off so that it stays out of the JSON. Without a new one, the stored one
  // survives only if the host is unchanged. That comparison has to come before the settings are
  // written, or `read` would already return the new host.
  function write({ password, ...settings }: SmtpSettingsChange): SmtpSettings {
    if (password) writeSetting(db, passwordSetting, secrets.seal(password))
    // Never sends a stored password to another server. Also written at first, or a restore could bring one.
    else if (read().host !== settings.host) writeSetting(db, passwordSetting, '')
    writeSetting(db, mailSetting, JSON.stringify({ ...settings, updatedAt: new Date().toISOString() }))
    return read()
  }

  /** Returns the response of the mail server. Throws an `HttpError` with its error. */
  async function send(message: {
    to: string
    subject: string
    text: string
    file?: { path: string; name: string }
  }): Promise<string> {
    const { enabled, host, port, secure, username, fromName, fromEmail } = read()
    // Both are checked, since mail can be enabled while the host is still empty.
    if (!enabled || !host) {
      throw invalid('Mail is not set up, or not enabled.', '邮件通道未配置或未启用', 'MAIL_NOT_CONFIGURED')
    }
    // Loaded on demand, for a quick start of the server.
    const { createTransport } = await import('nodemailer')
    // With `secure`, the connection is encrypted from the start. Otherwise it begins in plain
    // text, and `requireTLS` makes the delivery fail unless the server upgrades it. Without a user
    // name, no login is attempted. The timeouts are in milliseconds.
    const transport = createTransport({
      host,
      port,
      secure,
      // Passwords and backups are only sent unencrypted within private networks.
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
      throw new HttpError(502, 'MAIL_FAILED', errorTextFor(error as Error & { code?: string; response?: string }))
    } finally {
      transport.close()
    }
  }

  function sendBackup(to: string, backup: BackupEntry & { path: string }, note?: string): Promise<string> {
    // A backup of exactly 26,214,400 bytes still passes.
    if (backup.size > maxAttachmentSize) {
      throw new HttpError(413, 'BACKUP_TOO_LARGE_FOR_MAIL', {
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

  async function sendAutomaticBackup(to: string, backup: BackupEntry & { path: string }): Promise<void> {
    // Mail that is switched off is no failure here, whereas `send` would throw. For the same
    // reason, a backup above the limit is announced without an attachment instead of being
    // rejected.
    if (!read().enabled) return
    if (backup.size <= maxAttachmentSize) await sendBackup(to, backup)
    else {
      const text = `${backup.filename} (${formatBytes(backup.size)}) was made. It is too large to be sent by mail.`
      await send({ to, subject: `sorna-note: ${backup.filename}`, text })
    }
  }

  return { read, mergeSettings, write, send, sendBackup, sendAutomaticBackup }
}

/** Includes the mail server's original message, so that administrators can look it up. */
function errorTextFor({ message, code, response }: Error & { code?: string; response?: string }): LocalizedText {
  if (code === 'EAUTH') {
    return {
      en: `The mail server does not accept this user name and password (${response ?? message}).`,
      zh: `邮件服务器拒绝了该账号或密码（${response ?? message}）`,
    }
  }
  // A `response` means that the server has answered, so a reply that merely mentions a certificate
  // falls through to the last case.
  if (/certificate/i.test(message) && !response) {
    return {
      en: `The certificate of the mail server is not trusted (${message}).`,
      zh: `邮件服务器的证书不受信任（${message}）`,
    }
  }
  // Matches prefixes, so `ECONNREFUSED` and `ECONNRESET` both count. An error without a code
  // doesn't match.
  if (/^(ECONN|ETIMEDOUT|ESOCKET|EDNS|ENOTFOUND)/.test(code ?? '') && !response) {
    return { en: `The mail server can't be reached (${code}).`, zh: `无法连接邮件服务器（${code}）` }
  }
  return { en: `The mail server returned an error: ${message}`, zh: `邮件服务器返回错误：${message}` }
}
