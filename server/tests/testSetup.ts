import { vi } from 'vitest'

/** Uses fast password hashes, because tests need thousands of them. */
vi.mock('node:crypto', async (load) => {
  const crypto = await load<typeof import('node:crypto')>()
  const scrypt = (...[password, salt, length, options, done]: Parameters<typeof crypto.scrypt>) =>
    crypto.scrypt(password, salt, length, { ...options, N: 2 }, done)
  return { ...crypto, default: { ...crypto, scrypt }, scrypt }
})
