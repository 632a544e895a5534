/*
 * Copies backups to a WebDAV server and keeps the connection's settings. The settings, the sealed
 * password and the status of the last attempts are stored separately, and `read` combines them
 * without revealing the password. Both `test` and `upload` go through `connect`, which signs in,
 * creates the folder and proves that it can be written to. Their failures pass through
 * `recordFailure`, which stores the reason in the status and turns it into an error for the user.
 */
import { createReadStream } from 'node:fs'
import type { RequestOptionsCustom, WebDAVClient } from 'webdav'
import type { BackupEntry, WebDavConfig, WebDavSettings } from '@/api/routes/admin'
import { readSetting, writeSetting } from '../data/siteSettings'
import { HttpError, invalid, type LocalizedText } from '../httpError'
import type { Input } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint, mergeConnection } from '../rights/serviceConnections'
import type { Services } from '../services'

type Status = WebDavConfig['status']
/**
 * The password is left out, since these settings are stored as plain JSON.
 */
type StoredSettings = Omit<WebDavSettings, 'password'>

const webDavSetting = 'webdav.server'
const passwordSetting = 'webdav.password.sealed'
const statusSetting = 'webdav.status'
const defaultFolder = 'sorna-note/backups'

export function createWebDavChannel({ db, secrets }: Services) {
  // Null means that no server is set up, either because none was ever saved or after `clear`.
  const readSettings = () => parseStoredJson<StoredSettings | null>(readSetting(db, webDavSetting, 'null'))

  function status(): Status {
    return {
      lastTestAt: null,
      lastUploadAt: null,
      lastFilename: null,
      lastError: null,
      ...parseStoredJson<Partial<Status>>(readSetting(db, statusSetting, '{}')),
    }
  }

  // Merges into the stored status, so a failed upload changes `lastError` but keeps the time and
  // name of the last successful one.
  const updateStatus = (next: Partial<Status>) =>
    writeSetting(db, statusSetting, JSON.stringify({ ...status(), ...next }))

  function storedPassword(): string {
    // An empty value means that there is no password, and must not be unsealed.
    const sealed = readSetting(db, passwordSetting)
    return sealed ? secrets.unseal(sealed) : ''
  }

  function read(): WebDavConfig {
    const settings = readSettings()
    const sealed = readSetting(db, passwordSetting)
    return {
      connection: settings ? connectionFingerprint([settings.endpoint, settings.username], sealed) : '',
      enabled: settings?.enabled === true,
      configured: settings !== null,
      endpoint: settings?.endpoint ?? '',
      username: settings?.username ?? '',
      passwordSet: sealed !== '',
      remotePath: settings?.remotePath ?? '',
      remoteDirectory: settings ? directoryOf(settings) : '',
      uploadOnAutoBackup: settings?.uploadOnAutoBackup === true,
      status: status(),
    }
  }

  // `storedPassword` is passed as a function, so nothing is unsealed here.
  const mergeSettings = (body: Input) =>
    mergeConnection(body, {
      names: ['endpoint', 'username'],
      secret: 'password',
      current: read(),
      storedSecret: storedPassword,
    })

  /** Whether an empty password stands for the stored one, which is never sent to another server. */
  function isStoredServer({ endpoint }: WebDavSettings): boolean {
    // Compares only scheme, host and port: another path on the same server may use the stored
    // password, another port may not.
    const storedSettings = readSettings()
    return storedSettings !== null && originOf(storedSettings.endpoint) === originOf(endpoint)
  }

  function write(settings: WebDavSettings): WebDavConfig {
    const { password, ...rest } = settings
    // The password comes first, because `isStoredServer` compares with the settings stored so far.
    // If the new ones were written before, the old password would seem to belong to the new
    // server.
    if (password) writeSetting(db, passwordSetting, secrets.seal(password))
    else if (!isStoredServer(settings)) writeSetting(db, passwordSetting, '')
    writeSetting(db, webDavSetting, JSON.stringify(rest))
    return read()
  }

  function clear(): WebDavConfig {
    // Not deleted: a restore would take them from the backup, as after a factory reset.
    writeSetting(db, webDavSetting, 'null')
    writeSetting(db, passwordSetting, '')
    writeSetting(db, statusSetting, '{}')
    return read()
  }

  /** Creates the folder, and throws unless files can be written there: an upload that is refused would hang. */
  async function connect(settings: WebDavSettings): Promise<{ client: WebDAVClient; directory: string }> {
    const { AuthType, createClient } = await import('webdav')
    // An empty password falls back to the stored one only for the same server. For another server
    // it stays empty.
    const password = settings.password || (isStoredServer(settings) ? storedPassword() : '')
    const { endpoint, username } = settings
    // The library doesn't encode passwords as UTF-8. For digest authentication, it replaces this header.
    const Authorization = `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`
    // Without a user name, no credentials are sent at all.
    const client = createClient(endpoint, {
      authType: username ? AuthType.Digest : AuthType.None,
      ...(username && { username, password, headers: { Authorization } }),
    })
    const directory = directoryOf(settings)
    // Without the slash, servers redirect the request, and digest authentication fails: it signs the path.
    const { status, redirected, url } = await send(client, `${directory}/`, {
      method: 'PROPFIND',
      headers: { Depth: '0' },
    })
    if (redirected) throw redirectedError(url)
    // Refused credentials are reported here, before anything is created or written.
    if (status === 401) throw passwordError()
    // 207 is the normal answer to PROPFIND. A plain web page may answer 200 instead, which
    // `errorTextFor` then reports as no WebDAV folder.
    if (status === 404) await createFolders(client, directory)
    else if (status !== 207) throw statusError(status)
    const probe = `${directory}/.sorna-connection-test`
    // `send` also returns refusals as responses, so the status has to be checked here.
    const written = await send(client, probe, { method: 'PUT', data: 'ok' })
    if (written.status >= 400) throw statusError(written.status)
    await client.deleteFile(probe)
    return { client, directory }
  }

  async function test(settings: WebDavSettings): Promise<void> {
    // Taken before connecting, so that success and failure both record when the test began.
    const lastTestAt = new Date().toISOString()
    try {
      await connect(settings)
      updateStatus({ lastTestAt, lastTestOk: true, lastError: null })
    } catch (error) {
      throw recordFailure(error, (lastError) => updateStatus({ lastTestAt, lastTestOk: false, lastError }))
    }
  }

  /** Uploads to a temporary name, and renames the file once its size is confirmed. */
  async function upload({ filename, size, path }: BackupEntry & { path: string }): Promise<void> {
    const settings = readSettings()
    // Checked outside the `try`, so that a channel that is switched off doesn't store an error in
    // the status.
    if (!settings?.enabled) {
      throw invalid('WebDAV is not set up, or not enabled.', 'WebDAV 通道未配置或未启用')
    }
    try {
      const { client, directory } = await connect(settings)
      // For `auto-1.bak` this is `.auto-1.bak.part` in the same folder. An upload that breaks off
      // never leaves part of a file under the final name.
      const tempPath = `${directory}/.${filename}.part`
      await putFile(client, tempPath, { path, size })
      try {
        await client.moveFile(tempPath, `${directory}/${filename}`)
      } catch (error) {
        // Deleted before the error is examined, so the temporary file goes whether the upload is
        // repeated or given up.
        await deleteIncomplete(client, tempPath)
        // Behind a proxy with TLS, many servers refuse to rename: the request has an address that they don't know.
        if (![400, 502].includes((error as { status?: number }).status ?? 0)) throw error
        // Sends the whole file again, now directly to its final name. `putFile` opens a new
        // stream, since the first one is used up, and checks the size again.
        await putFile(client, `${directory}/${filename}`, { path, size })
      }
      updateStatus({ lastUploadAt: new Date().toISOString(), lastFilename: filename, lastError: null })
    } catch (error) {
      throw recordFailure(error, (lastError) => updateStatus({ lastError }))
    }
  }

  return { read, mergeSettings, write, clear, test, upload }
}

/** Also returns responses with an error. The library's other functions ignore passwords that digest servers refuse. */
function send(client: WebDAVClient, path: string, options: RequestOptionsCustom): Promise<Response> {
  const request = client.customRequest(path, options) as Promise<Response>
  // An error with a response means that the server answered, so the caller can judge the status.
  // Without one, the connection failed and the error is passed on.
  return request.catch((error: { response?: Response }) => {
    if (error.response) return error.response
    throw error
  })
}

/**
 * Carries the status as a property, from which `errorTextFor` chooses the message.
 */
const statusError = (status: number) => Object.assign(new Error(`status ${status}`), { status })

const passwordError = () =>
  new HttpError(502, 'WEBDAV_FAILED', {
    en: 'The WebDAV server does not accept this user name and password.',
    zh: 'WebDAV 服务器拒绝了该用户名或密码',
  })

const redirectedError = (url: string) =>
  new HttpError(502, 'WEBDAV_FAILED', {
    en: `This address redirects to ${url}. Please enter the address of the WebDAV server itself.`,
    zh: `该地址会跳转到 ${url}，请直接填写 WebDAV 服务器的地址`,
  })

async function createFolders(client: WebDAVClient, directory: string): Promise<void> {
  let path = ''
  // Works from the top down, since WebDAV doesn't create missing parents: for `/a/b`, first `/a`
  // and then `/a/b`.
  for (const name of directory.split('/').filter(Boolean)) {
    path += `/${name}`
    if (!(await client.exists(`${path}/`))) await client.createDirectory(path)
  }
}

/** Throws nothing: the error before it is the one to report. */
const deleteIncomplete = (client: WebDAVClient, path: string) => client.deleteFile(path).catch(() => {})

/** Deletes the file again if it didn't arrive whole. */
async function putFile(client: WebDAVClient, target: string, source: { path: string; size: number }): Promise<void> {
  try {
    // The length of a stream can't be told in advance, so the known size of the backup is sent as
    // the header.
    await client.putFileContents(target, createReadStream(source.path), {
      contentLength: false,
      headers: { 'Content-Length': String(source.size) },
    })
    const { size } = (await client.stat(target)) as { size: number }
    // With 900 of 1000 bytes, for example, this throws. The error has a code but no status, so it
    // is reported as a failed connection.
    if (size !== source.size) {
      throw Object.assign(new Error(`${size} of ${source.size} bytes`), { code: 'INCOMPLETE' })
    }
  } catch (error) {
    await deleteIncomplete(client, target)
    throw error
  }
}

/**
 * Returns the error instead of throwing it, so callers must throw the result. The status keeps
 * only the English text, while the user's error has both languages. An `HttpError`, such as the
 * one for a wrong password, keeps its own text.
 */
function recordFailure(error: unknown, storeReason: (reason: string) => void): HttpError {
  const { status, code } = error as Error & { status?: number; code?: string }
  const message = error instanceof HttpError ? error.text : errorTextFor(status, code)
  storeReason(message.en)
  return new HttpError(502, 'WEBDAV_FAILED', message)
}

function errorTextFor(status: number | undefined, code: string | undefined): LocalizedText {
  // Apache returns 401 also to known accounts. Where anyone may read, the password may be wrong.
  if (status === 401 || status === 403) {
    return {
      en: 'The WebDAV server does not allow writing in this folder with this user name and password.',
      zh: '使用该用户名和密码无法写入此 WebDAV 目录',
    }
  }
  if (status === 507) return { en: 'The WebDAV server is out of space.', zh: 'WebDAV 服务器空间不足' }
  // Must come before the next check, which would treat any error without a status as a wrong
  // address.
  if (status === undefined && code) {
    return {
      en: `The connection to the WebDAV server failed (${code}).`,
      zh: `无法连接 WebDAV 服务器，或连接中断（${code}）`,
    }
  }
  // No status and no network error: the response wasn't WebDAV, but a web page, for example.
  if (status === undefined || status < 300 || status === 404 || status === 405) {
    return {
      en: 'There is no WebDAV folder at this address. Please check it.',
      zh: '该地址不是 WebDAV 目录，请检查地址',
    }
  }
  // What remains are redirects and other errors, such as 409 or 500.
  return {
    en: `The WebDAV server returned an error (${status}). Please check that it can write in this folder.`,
    zh: `WebDAV 服务器返回错误（${status}），请检查它能否写入该目录`,
  }
}

/**
 * An address that can't be parsed is compared as a whole, since `new URL` would throw.
 */
const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : address)

function directoryOf({ remotePath }: Pick<StoredSettings, 'remotePath'>): string {
  // Leaves one leading slash and no trailing one, and drops empty and dot parts: `a//../b/`
  // becomes `/a/b`. An empty path means the default folder.
  return `/${(remotePath || defaultFolder)
    .split('/')
    .filter((part) => part && part !== '.' && part !== '..')
    .join('/')}`
}
