import { retryDelay } from '@/lib/retryBackoff'
/**
 * Runs `work`, which loads its code on first use. If that fails, for example without a connection, calls `onMissing`
 * and retries until it succeeds. Other errors are thrown.
 */
export async function retryDynamicImport<T>(work: () => Promise<T>, onMissing: () => void): Promise<T> {
  for (let failures = 0; ; failures += 1) {
    try {
      return await work()
    } catch (error) {
      if (!isDynamicImportError(error)) throw error
    }
    onMissing()
    await onlineOrTimeout(retryDelay(failures))
  }
}

/** Recognizes the messages of Chromium, Firefox, Safari and the style sheet loader. */
export const isDynamicImportError = (error: unknown): boolean =>
  error instanceof Error &&
  /dynamically imported module|importing a module script failed|unable to preload/i.test(error.message)

function onlineOrTimeout(delay: number): Promise<void> {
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
