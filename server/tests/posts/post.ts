import type { TestClient, TestServer } from '../testServer'

export interface PostCase {
  client?: TestClient
  path: string
  body: object | FormData
  /** Another body, which isn't a repetition even with the same key. */
  other?: object
  headers?: Record<string, string>
  /** The table (an SQL `FROM` clause) that contains one more row afterwards. By default, the answer is checked. */
  adds?: string
}

export interface TestPeople {
  ann: TestClient
  ben: TestClient
  admin: TestClient
  server: TestServer
}

export type Post = (people: TestPeople) => Promise<PostCase | PostCase[]> | PostCase

/** Requests by route pattern. A text explains why repeating the request is harmless. */
export type Posts = Readonly<Record<string, Post | string>>

export const post = async <T = { id: string }>(client: TestClient, path: string, body: object = {}) =>
  (await client.ask<T>(path, { method: 'POST', body })).body

export function formWith(file: File, fields: Record<string, string> = {}): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  form.append('file', file)
  return form
}

export const textFile = () => new File(['Words'], 'words.txt', { type: 'text/plain' })

export function picture(): File {
  const bytes = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')
  return new File([bytes], 'dot.gif', { type: 'image/gif' })
}
