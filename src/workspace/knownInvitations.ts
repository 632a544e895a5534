import type { KnownInvitations } from '@/api/routes/accounts'
import { t } from '@/i18n'
import './texts'

/** For the confirmation before a user is removed. '' if they know no invitations. */
export function describeRevokedInvitations({ knownCodes, knownLinks }: KnownInvitations): string {
  return [
    ...(knownCodes ? [t('knownInvitations.codes', { count: knownCodes })] : []),
    ...(knownLinks ? [t('knownInvitations.links', { count: knownLinks })] : []),
  ].join('\n')
}
