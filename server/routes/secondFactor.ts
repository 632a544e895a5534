/*
 * Lets signed-in users pair an authenticator app, remove it again and renew their recovery codes.
 * Pairing takes two requests: setup hands out a secret inside a signed token, and activation takes
 * that token back with a code and stores the sealed secret. A non-null `twoFactorSecret` in the
 * user's row is what marks the factor as on. Routes that change this state read the row again
 * inside their transaction, so they decide on current data.
 */
import type { TwoFactorSetup, TwoFactorStatus } from '@/api/routes/accounts'
import { readSetting } from '../data/siteSettings'
import { HttpError, invalid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { inputOf, untrimmedText } from '../requests/input'
import type { UserRow } from '../rights/auth'
import { acceptSecondFactor, createRecoveryCodes, createSecret, stepOf } from '../rights/secondFactor'
import { createThrottle } from '../rights/throttle'
import type { RouteFamily } from '../services'

/**
 * In seconds, like the `exp` value that it is added to: 1800 seconds after setup.
 */
const pairingSeconds = 30 * 60
const smallBody = { bodyLimit: 64 * 2 ** 10 }

/** Settings of the second factor. Signing in with it is handled in `accounts.ts`. */
export const secondFactorRoutes: RouteFamily = (app, { db, auth, secrets, transaction }) => {
  // Shared by activation and disabling under the user's id, so tries on both routes go to the same
  // counter.
  const attempts = createThrottle(10, 10 * 60)
  const countCodes = db.prepare('SELECT COUNT(*) FROM recovery_codes WHERE userId = ?').pluck()

  function requireUserRow(id: string): UserRow {
    const user = auth.userRow(id)
    if (!user) throw notFound()
    return user
  }

  /** Returns a user without a second factor. A stolen session must not be able to replace an existing one. */
  function requireUnpairedUser(id: string): UserRow {
    const user = requireUserRow(id)
    if (!user.twoFactorSecret) return user
    throw new HttpError(409, 'TFA_ALREADY_ENABLED', {
      en: 'Two-factor authentication is on already. Please disable it first.',
      zh: '两步验证已启用，请先关闭后再重新绑定',
    })
  }

  function requirePairedUser(id: string): UserRow {
    const user = requireUserRow(id)
    if (user.twoFactorSecret) return user
    throw invalid('This account has no second factor any more.', '该账号未启用两步验证', 'TFA_NOT_ENABLED')
  }

  app.get('/auth/2fa/status', (request): TwoFactorStatus => {
    const { id, twoFactorSecret, twoFactorSince } = requireUserRow(auth.requireSession(request).id)
    return {
      enabled: twoFactorSecret !== null,
      enabledAt: twoFactorSince,
      recoveryCodesRemaining: countCodes.get(id) as number,
    }
  })

  /** Creates a secret for the client. It is only stored after the user has confirmed it with a valid code. */
  app.post('/auth/2fa/setup', smallBody, (request): TwoFactorSetup => {
    const session = auth.requireSession(request)
    const user = requireUnpairedUser(session.id)
    const secret = createSecret()
    // A colon separates the site from the username in the label, so the title must not contain
    // one: "Notes:Home" becomes "Notes Home". A title of nothing but colons and spaces falls back
    // to the default.
    const site = readSetting(db, 'site_title', 'sorna-note').replaceAll(':', ' ').trim() || 'sorna-note'
    const label = `${encodeURIComponent(site)}:${encodeURIComponent(user.username)}`
    const exp = Math.floor(Date.now() / 1000) + pairingSeconds
    // Nothing is written to the database here. The client must send `pending` back, which carries
    // the secret and is tied to this session.
    return {
      secret,
      otpauthUri: `otpauth://totp/${label}?secret=${secret}&issuer=${encodeURIComponent(site)}`,
      pending: secrets.signToken('second-factor', { userId: user.id, exp, secret }, session.sessionId),
    }
  })

  app.post('/auth/2fa/activate', smallBody, (request) => {
    const session = auth.requireSession(request)
    const input = inputOf(request.body)
    const pending = secrets.readToken<{ userId: string; exp: number; secret: string }>(
      'second-factor',
      untrimmedText(input, 'pending'),
    )
    const code = untrimmedText(input, 'code')
    // Also true when no token could be read, because `pending?.sessionId` is then undefined.
    if (pending?.sessionId !== session.sessionId) {
      throw invalid('This pairing took too long. Please start again.', '绑定已过期，请重新开始', 'TFA_SETUP_EXPIRED')
    }
    return transaction(() => {
      // Checked again, because another pairing may have been completed since setup. Of two pending
      // pairings, the second to be activated gets the 409.
      const { id } = requireUnpairedUser(session.id)
      // Comes before the check of the code, so that wrong codes are registered too.
      attempts.attempt(id)
      const step = stepOf(pending.secret, code)
      if (step === undefined) throw wrongCode()
      attempts.recordSuccess(id)
      // The step of the accepted code is stored along with the secret, so that later checks can
      // compare against it.
      db.prepare('UPDATE users SET twoFactorSecret = ?, twoFactorStep = ?, twoFactorSince = ? WHERE id = ?').run(
        secrets.seal(pending.secret),
        step,
        serverTimestamp(),
        id,
      )
      return { recoveryCodes: createRecoveryCodes(db, secrets, id) }
    })
  })

  app.post('/auth/2fa/disable', smallBody, (request) => {
    const session = auth.requireSession(request)
    auth.requireSudo(request, session)
    const code = untrimmedText(inputOf(request.body), 'code')
    return transaction(() => {
      const user = requirePairedUser(session.id)
      attempts.attempt(user.id)
      if (!acceptSecondFactor(db, secrets, user, code)) throw wrongCode()
      attempts.recordSuccess(user.id)
      // `twoFactorStep` keeps its old value, which the next activation overwrites.
      db.prepare('UPDATE users SET twoFactorSecret = NULL, twoFactorSince = NULL WHERE id = ?').run(user.id)
      db.prepare('DELETE FROM recovery_codes WHERE userId = ?').run(user.id)
      return { success: true }
    })
  })

  app.post('/auth/2fa/regenerate-recovery-codes', smallBody, (request) => {
    const session = auth.requireSession(request)
    auth.requireSudo(request, session)
    // The check for a paired user runs first, so no codes are created for an account without a
    // second factor.
    return transaction(() => ({ recoveryCodes: createRecoveryCodes(db, secrets, requirePairedUser(session.id).id) }))
  })
}

const wrongCode = () => invalid('The code is wrong, or it was used before.', '验证码错误或已使用过', 'TFA_INVALID_CODE')
