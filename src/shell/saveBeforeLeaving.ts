type Save = () => Promise<boolean>

const nothingToSave: Save = async () => true

let save = nothingToSave

/**
 * Await this before signing out, leaving the page or closing the program. Saves the latest changes. If some can't reach
 * the server, the user is asked; false means stay.
 */
export const saveBeforeLeaving = () => save()

export function provideSaveBeforeLeaving(implementation: Save): () => void {
  save = implementation
  return () => {
    if (save === implementation) save = nothingToSave
  }
}
