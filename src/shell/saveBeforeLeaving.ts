type Save = () => Promise<boolean>

const nothingToSave: Save = async () => true

let save = nothingToSave

/**
 * To be awaited before the account, the page or the program goes: what was typed last is saved. When some of it can't
 * reach the server now, the user is asked; false: they stay.
 */
export const saveBeforeLeaving = () => save()

/** The signed-in screen lends its own way for as long as it is there. */
export function provideSaveBeforeLeaving(own: Save): () => void {
  save = own
  return () => {
    if (save === own) save = nothingToSave
  }
}
