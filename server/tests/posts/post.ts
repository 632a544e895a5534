import type { TestServer, Visitor } from '../testServer'

/** Something that is asked for. */
export interface Wish {
  /** Who asks, if it isn't Ann. */
  who?: Visitor
  path: string
  body: object | FormData
  /** Under the same key, other words ask for something else. */
  other?: object
  headers?: Record<string, string>
  /** Where there is one more afterwards, as SQL says it after `FROM`. Without it, the answer tells. */
  makes?: string
}

export interface People {
  ann: Visitor
  ben: Visitor
  admin: Visitor
  server: TestServer
}

export type Post = (people: People) => Promise<Wish | Wish[]> | Wish

/** By pattern. A text says why it does no harm to do it again. */
export type Posts = Readonly<Record<string, Post | string>>

export const make = async <T = { id: string }>(who: Visitor, path: string, body: object = {}) =>
  (await who.ask<T>(path, { method: 'POST', body })).body

/** A form with one file. */
export function formWith(file: File, fields: Record<string, string> = {}): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  form.append('file', file)
  return form
}

export const anyFile = () => new File(['Words'], 'words.txt', { type: 'text/plain' })

/** The smallest there is. */
export function picture(): File {
  const bytes = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')
  return new File([bytes], 'dot.gif', { type: 'image/gif' })
}
