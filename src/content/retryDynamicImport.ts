import { retryDelay } from '@/lib/retryBackoff'
/**
 * For work whose code comes with its first use. Without a line that is no fault of what was to be done: `onMissing` is called, and
 * it is tried again until the code is there.
 */
export async function retryDynamicImport<T>(work: () => Promise<T>, onMissing: () => void): Promise<T> {
  for (let failures = 0; ; failures += 1) {
    try {
      return await work()
    } catch (error) {
      if (!isDynamicImportError(error)) throw error
    }
    onMissing()
    await lineOrTime(retryDelay(failures))
  }
}

/** As Chromium, Firefox and Safari say it, and what loads the style sheets. */
export const isDynamicImportError = (error: unknown): boolean =>
  error instanceof Error &&
  /dynamically imported module|importing a module script failed|unable to preload/i.test(error.message)

function lineOrTime(delay: number): Promise<void> {
  return new Promise((resolve) => {
    function end(): void {
      clearTimeout(timer)
      window.removeEventListener('online', end)
      resolve()
    }
    const timer = setTimeout(end, delay)
    window.addEventListener('online', end)
  })
}
