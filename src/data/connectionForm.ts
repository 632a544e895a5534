import { codeOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'

interface OpenForm<T> {
  form: T
  /** The stored settings that the form was opened with. */
  base: T
  /** Fields that belong together with the password: address and account. */
  connection: readonly NoInfer<keyof T>[]
  load(): Promise<NoInfer<T>>
  show(form: NoInfer<T>): void
}

/**
 * Handles conflicts when saving a connection. If another user has changed its address, account or password, the server
 * rejects the save. Then the form shows their values in these fields, and keeps the user's edits in all others.
 * Rethrows the error.
 */
export async function saveConnection<T extends object, Answer>(
  save: Promise<Answer>,
  { form, base, connection, load, show }: OpenForm<T>,
): Promise<Answer> {
  try {
    return await save
  } catch (error) {
    if (codeOf(error) === 'CONNECTION_CHANGED') {
      const otherEdits = Object.entries(mergeChange({ ...form, base })).filter(
        ([name]) => !connection.includes(name as NoInfer<keyof T>),
      )
      // If loading fails, the form keeps its old merge base, so the next save is rejected again.
      await load().then(
        (theirs) => show({ ...theirs, ...Object.fromEntries(otherEdits) }),
        () => {},
      )
    }
    throw error
  }
}
