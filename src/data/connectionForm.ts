import { codeOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'

interface OpenForm<T> {
  form: T
  /** What it was filled with. */
  base: T
  /** Address and account, which go with the password. */
  connection: readonly NoInfer<keyof T>[]
  load(): Promise<NoInfer<T>>
  show(form: NoInfer<T>): void
}

/**
 * Others have changed the address, account or password of a connection meanwhile, so the server has refused this save, and
 * says so. Its writer sees theirs now, to decide between the two; what else they have typed stays.
 */
export async function saveConnection<T extends object, Answer>(
  save: Promise<Answer>,
  { form, base, connection, load, show }: OpenForm<T>,
): Promise<Answer> {
  try {
    return await save
  } catch (error) {
    if (codeOf(error) === 'CONNECTION_CHANGED') {
      const typed = Object.entries(mergeChange({ ...form, base })).filter(
        ([name]) => !connection.includes(name as NoInfer<keyof T>),
      )
      // Until theirs could be read, the server refuses again.
      await load().then(
        (theirs) => show({ ...theirs, ...Object.fromEntries(typed) }),
        () => {},
      )
    }
    throw error
  }
}
