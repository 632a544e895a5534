const uuid = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/gi

/** Replaces the UUIDs in a copied text, wherever they stand: links, embeds, file addresses. */
export function replaceIds(text: string, ids: ReadonlyMap<string, string>): string {
  return text.replace(uuid, (id) => ids.get(id.toLowerCase()) ?? id)
}
