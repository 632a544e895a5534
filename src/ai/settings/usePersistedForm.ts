import { getOfflineScope, usePersistedDraft } from '@/offline'

interface FormDraft<Form, Base> {
  form: Form
  opened: Base
}

/** Typed API keys. They stay in memory, because they must not be stored on the device. */
const typedKeys = new Map<string, string>()

/** Stores unsaved values on this device, but not the API key. `opened`: the saved values when editing started. */
export function usePersistedForm<Form extends object, Base>(name: string, id: string, keyField: keyof Form) {
  const [draft, storeDraft] = usePersistedDraft<FormDraft<Form, Base>>(name, id)
  const draftId = `${getOfflineScope()} ${name} ${id}`
  const withKey = (filled: FormDraft<Form, Base>, key: string) => ({
    ...filled,
    form: { ...filled.form, [keyField]: key },
  })

  const setDraft = (filled: FormDraft<Form, Base> | null) => {
    if (filled) typedKeys.set(draftId, String(filled.form[keyField]))
    else typedKeys.delete(draftId)
    storeDraft(filled && withKey(filled, ''))
  }

  return [draft && withKey(draft, typedKeys.get(draftId) ?? ''), setDraft] as const
}
