import type { KnownInvitations } from '@/api/routes/accounts'
import { t } from '@/i18n'
import './texts'

/** For the question whether somebody has to go; '': nothing else ends with it. */
export function describeRevokedInvitations({ knownCodes, knownLinks }: KnownInvitations): string {
  return [
    ...(knownCodes ? [t('knownInvitations.codes', { count: knownCodes })] : []),
    ...(knownLinks ? [t('knownInvitations.links', { count: knownLinks })] : []),
  ].join('\n')
}
