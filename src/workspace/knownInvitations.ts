import type { KnownInvitations } from '@/api/routes/accounts'
import { t } from '@/i18n'
import './texts'

/** For the confirmation before a user is removed. '' if no link and no invitation ends. */
export function describeRevokedInvitations({ knownCodes, knownLinks, ownLinks }: KnownInvitations): string {
  return [
    ...(ownLinks ? [t('knownInvitations.ownLinks', { count: ownLinks })] : []),
    ...(knownCodes ? [t('knownInvitations.codes', { count: knownCodes })] : []),
    ...(knownLinks ? [t('knownInvitations.links', { count: knownLinks })] : []),
  ].join('\n')
}
