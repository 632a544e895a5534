import { getOfflineScope, usePersistedDraft } from '@/offline'

interface Filled<Form, Base> {
  form: Form
  /** What the form was filled with. */
  opened: Base
}

/** What this page knows by heart: no key is written down outside of the server. */
const typedKeys = new Map<string, string>()

/**
 * A half-filled form, which waits until it is saved or given up. Its key waits only as long as the page lives.
 * `keyField`: where in the form that stands.
 */
export function usePersistedForm<Form extends object, Base>(name: string, id: string, keyField: keyof Form) {
  const [typed, keep] = usePersistedDraft<Filled<Form, Base>>(name, id)
  const place = `${getOfflineScope()} ${name} ${id}`
  const withKey = (filled: Filled<Form, Base>, key: string) => ({
    ...filled,
    form: { ...filled.form, [keyField]: key },
  })

  const fill = (filled: Filled<Form, Base> | null) => {
    if (filled) typedKeys.set(place, String(filled.form[keyField]))
    else typedKeys.delete(place)
    keep(filled && withKey(filled, ''))
  }

  return [typed && withKey(typed, typedKeys.get(place) ?? ''), fill] as const
}
