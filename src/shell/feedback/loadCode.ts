import { t } from '@/i18n'
import { toast } from './toasts'

/** Wraps an `import()` on first use. If the code can't be loaded, shows an error and returns undefined. */
export async function loadCode<T>(load: () => Promise<T>): Promise<T | undefined> {
  try {
    return await load()
  } catch (error) {
    console.error('[App] code not loaded:', error)
    toast.error(t('app.screenNotLoaded.text'))
    return undefined
  }
}
