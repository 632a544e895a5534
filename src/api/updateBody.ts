/*
 * Several users may save the same record: with the merge base of a PUT or PATCH, the server applies only the fields
 * that the user has changed (`src/lib/mergeChange.ts`). `server/tests/concurrentSaves.test.ts` lists all of them.
 */

/**
 * The merge base: the body as the unchanged form would have sent it. Take it when the form opens, not from the latest
 * list, which reloads behind open dialogs. Never include secrets. 'one value': none is needed, since the user has just
 * chosen the only value. 'version': the body contains the record's version.
 */
export type UpdateMergeBase<T> = Readonly<Partial<T>> | 'one value' | 'version'

declare const createdByWithMergeBase: unique symbol

/** The body of a PUT or PATCH. Only `withBase` creates it. */
export interface UpdateBody {
  readonly [createdByWithMergeBase]: true
}

export function withBase<T extends object>(changes: T, base: UpdateMergeBase<NoInfer<T>>): UpdateBody {
  return { ...changes, ...(typeof base === 'object' && { base }) } as unknown as UpdateBody
}

/** Method and body of a JSON request. The compiler rejects a PUT or PATCH without a merge base. */
export type JsonCall =
  { method?: 'GET' | 'POST' | 'DELETE'; body?: object } | { method: 'PUT' | 'PATCH'; body?: UpdateBody }

/** The same as rest arguments of a helper: `send(path, ...[method, body]: JsonRequestArguments)`. */
export type JsonRequestArguments =
  [method?: 'GET' | 'POST' | 'DELETE', body?: object] | [method: 'PUT' | 'PATCH', body?: UpdateBody]
