const uuid = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/gi

/** Links, embeds and addresses name things by ids that occur nowhere else, so a copy only needs other ids. */
export function replaceIds(text: string, ids: ReadonlyMap<string, string>): string {
  return text.replace(uuid, (id) => ids.get(id.toLowerCase()) ?? id)
}
