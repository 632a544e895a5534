/*
 * Whoever saves sends what their screen shows, and others have gone on meanwhile. So each PUT and PATCH comes with what it
 * grew from, and the server takes only what its writer has changed (`src/lib/mergeChange.ts`):
 *
 *   updateTag: (id: string, changes: TagChange, base: Base<TagChange>) =>
 *     sendJson<Tag>('PUT', route`/tags/${id}`, changed(changes, base)),
 *
 * `server/tests/concurrentSaves.test.ts` lists them all.
 */

/**
 * The same body as it would have been sent untouched, from when the form was opened: never of the last answer, since lists
 * load again behind open dialogs, and never with a secret. Or why there is none: it is `one value`, which its sender has
 * just chosen, or the body names its `version`.
 */
export type UpdateMergeBase<T> = Readonly<Partial<T>> | 'one value' | 'version'

declare const grown: unique symbol

/** The body of a PUT or PATCH. Only `changed` makes one. */
export interface UpdateBody {
  readonly [grown]: true
}

export function changed<T extends object>(changes: T, base: UpdateMergeBase<NoInfer<T>>): UpdateBody {
  return { ...changes, ...(typeof base === 'object' && { base }) } as unknown as UpdateBody
}

/** A request of JSON, and the compiler finds each change that doesn't say what it grew from. */
export type JsonCall =
  { method?: 'GET' | 'POST' | 'DELETE'; body?: object } | { method: 'PUT' | 'PATCH'; body?: UpdateBody }

/** The same for the senders of single families: `ask(path, ...call: Sent)`. */
export type JsonRequestArguments =
  [method?: 'GET' | 'POST' | 'DELETE', body?: object] | [method: 'PUT' | 'PATCH', body?: UpdateBody]
