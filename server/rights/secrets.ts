import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomBytes, timingSafeEqual } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseStoredJson } from '../requests/json'

/** The purpose of a signed token. Each has its own key, so that a token is never accepted for another purpose. */
type TokenPurpose = 'session' | 'sudo' | 'folder-unlock' | 'second-factor' | 'share' | 'shared-edit' | 'publication'

interface TokenPayload {
  userId: string
  /** Seconds since the epoch. */
  exp: number
}

export type Secrets = ReturnType<typeof createSecrets>

/** All keys are derived from the random one in `secret.key`, in the data folder. */
export function createSecrets(folder: string) {
  const key = readKey(join(folder, 'secret.key'))
  const derived = new Map<string, Buffer>()

  function keyFor(purpose: string): Buffer {
    const purposeKey = derived.get(purpose) ?? Buffer.from(hkdfSync('sha256', key, '', purpose, 32))
    derived.set(purpose, purposeKey)
    return purposeKey
  }

  function mac(purpose: string, text: string): string {
    return createHmac('sha256', keyFor(purpose)).update(text).digest('base64url')
  }

  /** Returns a JWT. Its header contains the session id. */
  function signToken(purpose: TokenPurpose, payload: TokenPayload & Record<string, unknown>, sessionId = ''): string {
    const text = `${encode({ alg: 'HS256', typ: 'JWT', sid: sessionId })}.${encode(payload)}`
    return `${text}.${mac(purpose, text)}`
  }

  /** undefined if the token is forged, expired (unless `canBeExpired`), or for another purpose. */
  function readToken<T extends TokenPayload>(
    purpose: TokenPurpose,
    token: string,
    { mayBeOver: canBeExpired = false } = {},
  ): (T & { sessionId: string }) | undefined {
    const [header = '', payload = '', signature = ''] = token.split('.')
    if (!areEqual(signature, mac(purpose, `${header}.${payload}`))) return undefined
    const content = decode<T>(payload)
    return canBeExpired || content.exp * 1000 > Date.now()
      ? { ...content, sessionId: decode<{ sid: string }>(header).sid }
      : undefined
  }

  /** Encrypts a secret that the server needs again, such as that of a second factor. */
  const seal = (text: string) => sealWith(keyFor('seal'), text)
  const unseal = (sealed: string) => unsealWith(keyFor('seal'), sealed)

  return { mac, signToken, readToken, seal, unseal }
}

/** AES-256-GCM. `key`: 32 bytes. */
export function sealWith(key: Buffer, text: string): string {
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64url')
}

export function unsealWith(key: Buffer, sealed: string): string {
  const bytes = Buffer.from(sealed, 'base64url')
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
  decipher.setAuthTag(bytes.subarray(12, 28))
  return decipher.update(bytes.subarray(28), undefined, 'utf8') + decipher.final('utf8')
}

/** Compares in constant time. */
export function areEqual(actual: string, expected: string): boolean {
  const a = Buffer.from(actual)
  const b = Buffer.from(expected)
  return a.length === b.length && timingSafeEqual(a, b)
}

function readKey(file: string): Buffer {
  if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600, flush: true })
  const key = readFileSync(file)
  if (key.length !== 32) throw new Error(`${file} is damaged. Delete it, and everybody signs in again.`)
  return key
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

const decode = <T>(text: string) => parseStoredJson<T>(Buffer.from(text, 'base64url').toString())
