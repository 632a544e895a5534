import { getOfflineScope, usePersistedDraft } from '@/offline'

interface Filled<Form, Base> {
  form: Form
  opened: Base
}

/** Typed API keys. They stay in memory, because they must not be stored on the device. */
const typedKeys = new Map<string, string>()

/**
 * A form whose unsaved values are stored on the device until it is saved or discarded, except the API key (`keyField`).
 * `opened`: the saved values when editing began.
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
