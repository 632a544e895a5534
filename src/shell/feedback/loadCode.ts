import { t } from '@/i18n'
import { toast } from './toasts'

/**
 * For `import()` on first use: when the server went away right after the start, the code isn't there yet. Then this says
 * so, and gives nothing.
 */
export async function loadCode<T>(load: () => Promise<T>): Promise<T | undefined> {
  try {
    return await load()
  } catch (error) {
    console.error('[App] code not loaded:', error)
    toast.error(t('app.screenNotLoaded.text'))
    return undefined
  }
}
