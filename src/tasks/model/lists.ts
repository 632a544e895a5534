/** Merged over the record of the same id, or put first. */
export function upsertById<T extends { id: string }>(list: readonly T[], record: T): T[] {
  if (!list.some(({ id }) => id === record.id)) return [record, ...list]
  return list.map((one) => (one.id === record.id ? { ...one, ...record } : one))
}
