import { getBaseUrl } from '@/api'
import type { User } from '@/api/records'
import { TOKEN_CHANGED_EVENT, TOKEN_KEY } from '@/api/session'
import { t } from '@/i18n'

export interface SignedIn {
  token: string
  user: User
}

export function storeAuthToken(token: string): void {
  localStorage.setItem(TOKEN_KEY, token)
  window.dispatchEvent(new Event(TOKEN_CHANGED_EVENT))
}

/** Fails with a message for the user. */
export async function signInWithPassword(username: string, password: string): Promise<SignedIn> {
  const response = await fetch(`${getBaseUrl()}/auth/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ username: username.trim(), password }),
  }).catch(() => {
    throw new Error(t('auth.networkError'))
  })
  const answer: (Partial<SignedIn> & { error?: string }) | null = await response.json().catch(() => null)
  if (response.ok && answer?.token && answer.user) return { token: answer.token, user: answer.user }
  throw new Error(answer?.error || t('auth.loginFailed'))
}
