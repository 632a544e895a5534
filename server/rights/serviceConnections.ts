import { createHash } from 'node:crypto'
import { isEqual, mergeChange } from '@/lib/mergeChange'
import { HttpError } from '../httpError'
import { type Input, inputOf } from '../requests/input'

/*
 * Merges settings of connections to other services. Address, account and password count as one field: a mix of two
 * users' changes wouldn't work, or would send a password to the wrong server. Forms never receive the password;
 * `connection` in their `base` is a fingerprint of the connection that they had loaded.
 */

/** Changes with each stored address, account or password, and reveals none of them. */
export function connectionFingerprint(fields: readonly unknown[], sealedSecret: string): string {
  return createHash('sha256')
    .update(JSON.stringify([fields, sealedSecret]))
    .digest('base64url')
}

interface Connection {
  /** The fields of the connection, except the secret. */
  names: readonly string[]
  secret: string
  /** The stored settings as forms receive them. `connection`: the fingerprint, '' if no connection is stored. */
  current: object & { connection: string }
  storedSecret(): string
}

/** Returns the changed fields (`mergeChange`). Throws 409 if they would replace a connection changed by others. */
export function mergeConnection(body: Input, { names, secret, current, storedSecret }: Connection): Input {
  const change = mergeChange(body)
  if (typeof body.base !== 'object' || body.base === null) return change
  const loaded = inputOf(body.base)
  const stored = current as unknown as Input
  const isSame = (fields: Input) => names.every((name) => isEqual(fields[name], stored[name]))
  const isCurrent = 'connection' in loaded ? loaded.connection === current.connection : isSame(loaded)
  const isRemoved = !!loaded.connection && !current.connection
  const isChanged = !!change[secret] || names.some((name) => name in change)
  if (isCurrent || !(isChanged || isRemoved)) return change
  // A retry after a lost response sends the values that are already stored.
  const isRetry = !isRemoved && isSame({ ...stored, ...body }) && (!body[secret] || body[secret] === storedSecret())
  if (!isRetry) throw connectionChanged()
  return Object.fromEntries(Object.entries(change).filter(([name]) => name !== secret && !names.includes(name)))
}

function connectionChanged(): HttpError {
  return new HttpError(409, 'CONNECTION_CHANGED', {
    en: 'Someone else changed the address, account or password in the meantime. Their settings apply. To use yours, please enter them again.',
    zh: '其他人已在此期间修改了这里的地址、账号或密码，目前以对方的为准。如需使用你的设置，请重新填写',
  })
}
