export type FetchMiddleware = (next: typeof fetch) => typeof fetch

const installed = new WeakMap<object, Map<PropertyKey, Set<unknown>>>()

/** Normalizes the arguments of `fetch`. Options take precedence over the fields of a `Request`. */
export function readFetchArguments(input: RequestInfo | URL, init: RequestInit = {}) {
  const request = input instanceof Request ? input : undefined
  const headers = new Headers(request?.headers)
  for (const [name, value] of new Headers(init.headers)) headers.set(name, value)
  return {
    address: request?.url ?? String(input),
    method: (init.method ?? request?.method ?? 'GET').toUpperCase(),
    headers,
    credentials: init.credentials ?? request?.credentials,
    cache: init.cache ?? request?.cache,
    signal: init.signal ?? request?.signal,
  }
}

/**
 * Wraps the page's `fetch`. `flag`: the window property that prevents a second installation. Returns a function that
 * removes the layer. If others have wrapped it since, the layer stays and passes all calls on.
 */
export function installFetchMiddleware(flag: string, layer: FetchMiddleware): () => void {
  const page = window as unknown as Record<string, unknown>
  if (page[flag]) return () => {}
  page[flag] = true
  const uninstall = wrapApiMember(window as { fetch: typeof fetch }, 'fetch', layer)
  return () => {
    uninstall()
    delete page[flag]
  }
}

type Callable = (...args: never[]) => unknown

/**
 * Wraps one member of a record (`api`, or a group of it). Installing the same layer again does nothing. Returns a
 * function that removes it, as above.
 */
export function wrapApiMember<Group extends object, Name extends keyof Group>(
  record: Group,
  name: Name,
  layer: (next: Group[Name]) => Group[Name],
): () => void {
  const members = installed.get(record) ?? new Map<PropertyKey, Set<unknown>>()
  const layers = members.get(name) ?? new Set()
  installed.set(record, members.set(name, layers))
  if (layers.has(layer)) return () => {}
  layers.add(layer)
  const next = record[name]
  const wrapped = layer(next)
  let isCurrent = true
  const member = ((...args: never[]) => ((isCurrent ? wrapped : next) as Callable)(...args)) as Group[Name]
  record[name] = member
  return () => {
    isCurrent = false
    layers.delete(layer)
    if (record[name] === member) record[name] = next
  }
}
