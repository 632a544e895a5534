import { codeOf } from '@/lib/errors'
import { api } from './client'

interface SudoResult<T> {
  result: T
  /** Keep it for the next call: the password is then asked for only when it has run out. */
  sudoToken: string
}

/**
 * Runs a call that the server protects with the user's password, asked for at most once.
 * Gives `null` when the user gave none.
 */
export async function withSudo<T>(
  action: (sudoToken: string) => Promise<T>,
  askPassword: () => Promise<string | null | undefined>,
  cachedToken?: string | null,
): Promise<SudoResult<T> | null> {
  if (cachedToken) {
    try {
      return { result: await action(cachedToken), sudoToken: cachedToken }
    } catch (error) {
      if (!wantsFreshToken(error)) throw error
    }
  }
  const password = await askPassword()
  if (!password) return null
  const { sudoToken } = await api.requestSudoToken(password)
  return { result: await action(sudoToken), sudoToken }
}

function wantsFreshToken(error: unknown): boolean {
  const code = codeOf(error)
  return code === 'SUDO_REQUIRED' || code === 'SUDO_INVALID'
}
