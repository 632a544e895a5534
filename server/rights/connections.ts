import { createHash } from 'node:crypto'
import { isEqual, mergeChange } from '@/lib/mergeChange'
import { Refusal } from '../refusal'
import { type Input, inputOf } from '../requests/input'

/*
 * Address, account and password of a connection count as one field: half of one and half of another lead nowhere, or hand a
 * password to strangers. Forms never learn the password, so they name the connection that they have read by its mark.
 */

/** Another one for each address, account or password that is stored. It tells nothing of them. */
export function connectionFingerprint(fields: readonly unknown[], sealedSecret: string): string {
  return createHash('sha256')
    .update(JSON.stringify([fields, sealedSecret]))
    .digest('base64url')
}

interface Connection {
  /** What leads there, but for the secret. */
  names: readonly string[]
  secret: string
  /** As forms read it; its `connection` is the mark, empty where none is stored. */
  now: object & { connection: string }
  storedSecret(): string
}

/** What is left of a save (`mergeChange`). Whoever would replace a connection that others have changed is told. */
export function mergeConnection(body: Input, { names, secret, now, storedSecret }: Connection): Input {
  const change = mergeChange(body)
  if (typeof body.base !== 'object' || body.base === null) return change
  const before = inputOf(body.base)
  const stored = now as unknown as Input
  const isSame = (fields: Input) => names.every((name) => isEqual(fields[name], stored[name]))
  const isKnown = 'connection' in before ? before.connection === now.connection : isSame(before)
  const isRemoved = !!before.connection && !now.connection
  const isMeant = !!change[secret] || names.some((name) => name in change)
  if (isKnown || !(isMeant || isRemoved)) return change
  // The same once more, since the first answer was lost.
  const isThere = !isRemoved && isSame({ ...stored, ...body }) && (!body[secret] || body[secret] === storedSecret())
  if (!isThere) throw changedElsewhere()
  return Object.fromEntries(Object.entries(change).filter(([name]) => name !== secret && !names.includes(name)))
}

function changedElsewhere(): Refusal {
  return new Refusal(409, 'CONNECTION_CHANGED', {
    en: 'Somebody else has changed the address, account or password here meanwhile, and theirs stand. If yours should, please enter them again.',
    zh: '其他人已在此期间修改了这里的地址、账号或密码，目前以对方的为准。如需使用你的设置，请重新填写',
  })
}
