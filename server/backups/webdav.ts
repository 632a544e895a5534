import { createReadStream } from 'node:fs'
import type { WebDAVClient } from 'webdav'
import type { BackupEntry, WebDavConfig, WebDavSettings } from '@/api/routes/admin'
import { readSetting, writeSetting } from '../data/siteSettings'
import { HttpError, invalid, type LocalizedText } from '../httpError'
import type { Input } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint, mergeConnection } from '../rights/connections'
import type { Services } from '../services'

type Status = WebDavConfig['status']
type Stored = Omit<WebDavSettings, 'password'>

const webDavSetting = 'webdav.server'
const passwordSetting = 'webdav.password.sealed'
const statusSetting = 'webdav.status'
const usualFolder = 'sorna-note/backups'

/** Uploads backups to the configured WebDAV server. */
export function createWebDavChannel({ db, secrets }: Services) {
  const stored = () => parseStoredJson<Stored | null>(readSetting(db, webDavSetting, 'null'))

  function status(): Status {
    return {
      lastTestAt: null,
      lastUploadAt: null,
      lastFilename: null,
      lastError: null,
      ...parseStoredJson<Partial<Status>>(readSetting(db, statusSetting, '{}')),
    }
  }

  const updateStatus = (next: Partial<Status>) =>
    writeSetting(db, statusSetting, JSON.stringify({ ...status(), ...next }))

  function storedPassword(): string {
    const sealed = readSetting(db, passwordSetting)
    return sealed ? secrets.unseal(sealed) : ''
  }

  function read(): WebDavConfig {
    const found = stored()
    const sealed = readSetting(db, passwordSetting)
    return {
      connection: found ? connectionFingerprint([found.endpoint, found.username], sealed) : '',
      enabled: found?.enabled === true,
      configured: found !== null,
      endpoint: found?.endpoint ?? '',
      username: found?.username ?? '',
      passwordSet: sealed !== '',
      remotePath: found?.remotePath ?? '',
      remoteDirectory: found ? directoryOf(found) : '',
      uploadOnAutoBackup: found?.uploadOnAutoBackup === true,
      status: status(),
    }
  }

  const merge = (body: Input) =>
    mergeConnection(body, {
      names: ['endpoint', 'username'],
      secret: 'password',
      now: read(),
      storedSecret: storedPassword,
    })

  /** Whether an empty password stands for the stored one, which is never sent to another server. */
  function isStoredServer({ endpoint }: WebDavSettings): boolean {
    const known = stored()
    return known !== null && originOf(known.endpoint) === originOf(endpoint)
  }

  function write(settings: WebDavSettings): WebDavConfig {
    const { password, ...rest } = settings
    if (password) writeSetting(db, passwordSetting, secrets.seal(password))
    else if (!isStoredServer(settings)) writeSetting(db, passwordSetting, '')
    writeSetting(db, webDavSetting, JSON.stringify(rest))
    return read()
  }

  function clear(): WebDavConfig {
    db.prepare('DELETE FROM settings WHERE key IN (?, ?, ?)').run(webDavSetting, passwordSetting, statusSetting)
    return read()
  }

  async function connect(settings: WebDavSettings): Promise<{ client: WebDAVClient; directory: string }> {
    const { AuthType, createClient } = await import('webdav')
    const password = settings.password || (isStoredServer(settings) ? storedPassword() : '')
    const { endpoint, username } = settings
    // The library doesn't encode passwords as UTF-8, and fails for Chinese ones. It replaces this header if the server
    // requires digest authentication.
    const Authorization = `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`
    const client = createClient(endpoint, {
      authType: username ? AuthType.Digest : AuthType.None,
      ...(username && { username, password, headers: { Authorization } }),
    })
    const directory = directoryOf(settings)
    // A small request first, since the first one fails if the server requires digest authentication. Also detects a refused
    // password, which the library ignores.
    const look = { method: 'PROPFIND', headers: { Depth: '0' } }
    const { status } = await client.customRequest(directory, look).catch((error: Partial<Response>) => {
      if (error.status) return error
      throw error
    })
    if (status === 401) throw Object.assign(new Error('refused'), { status })
    if (!(await client.exists(directory))) await client.createDirectory(directory, { recursive: true })
    return { client, directory }
  }

  async function test(settings: WebDavSettings): Promise<void> {
    const lastTestAt = new Date().toISOString()
    try {
      const { client, directory } = await connect(settings)
      const probe = `${directory}/.sorna-connection-test`
      await client.putFileContents(probe, 'ok')
      await client.deleteFile(probe)
      updateStatus({ lastTestAt, lastTestOk: true, lastError: null })
    } catch (error) {
      throw failed(error, (lastError) => updateStatus({ lastTestAt, lastTestOk: false, lastError }))
    }
  }

  /** Uploads to a temporary name, and renames the file once its size is confirmed. */
  async function upload({ filename, size, path }: BackupEntry & { path: string }): Promise<void> {
    const settings = stored()
    if (!settings?.enabled) {
      throw invalid('WebDAV is not set up, or not enabled.', 'WebDAV 通道未配置或未启用')
    }
    try {
      const { client, directory } = await connect(settings)
      const arriving = `${directory}/.${filename}.part`
      await client.putFileContents(arriving, createReadStream(path), {
        contentLength: false,
        headers: { 'Content-Length': String(size) },
      })
      const arrived = (await client.stat(arriving)) as { size: number }
      if (arrived.size !== size) {
        throw Object.assign(new Error(`${arrived.size} of ${size} bytes`), { code: 'INCOMPLETE' })
      }
      await client.moveFile(arriving, `${directory}/${filename}`)
      updateStatus({ lastUploadAt: new Date().toISOString(), lastFilename: filename, lastError: null })
    } catch (error) {
      throw failed(error, (lastError) => updateStatus({ lastError }))
    }
  }

  return { read, merge, write, clear, test, upload }
}

function failed(error: unknown, keep: (reason: string) => void): HttpError {
  const { status, code } = error as Error & { status?: number; code?: string }
  const message = reasonFor(status, code)
  keep(message.en)
  return new HttpError(502, 'WEBDAV_FAILED', message)
}

function reasonFor(status: number | undefined, code: string | undefined): LocalizedText {
  if (status === 401 || status === 403) {
    return {
      en: 'The WebDAV server does not accept this user name and password.',
      zh: 'WebDAV 服务器拒绝了该用户名或密码',
    }
  }
  if (status === 507) return { en: 'The WebDAV server is out of space.', zh: 'WebDAV 服务器空间不足' }
  if (status === undefined && code) {
    return {
      en: `The connection to the WebDAV server failed (${code}).`,
      zh: `无法连接 WebDAV 服务器，或连接中断（${code}）`,
    }
  }
  // No status and no network error: the response wasn't WebDAV, but a web page, for example.
  if (status === undefined || status === 404 || status === 405) {
    return {
      en: 'There is no WebDAV folder at this address. Please check it.',
      zh: '该地址不是 WebDAV 目录，请检查地址',
    }
  }
  return { en: `The WebDAV server returned an error (${status}).`, zh: `WebDAV 服务器返回错误（${status}）` }
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : address)

function directoryOf({ remotePath }: Pick<Stored, 'remotePath'>): string {
  return `/${(remotePath || usualFolder)
    .split('/')
    .filter((part) => part && part !== '.' && part !== '..')
    .join('/')}`
}
