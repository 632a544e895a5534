import { codeOf } from '@/lib/errors'
import { api } from './client'

interface SudoResult<T> {
  result: T
  /** Pass it to the next call, so that the password is only asked for after it has expired. */
  sudoToken: string
}

/** Runs a call that requires the user's password, and asks for it at most once. null if the user cancels. */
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
