/**
 * English texts for managing access tokens: the list with its states and ages, the creation form,
 * the one-time display of a new token, and usage figures. Several texts tell the user that the
 * plaintext is shown once and can't be retrieved later, so they depend on that behaviour and have
 * to change with it. `n` is a bare number whose unit is part of the text: 5 gives "5m ago" in
 * `timeMinAgo` and "5d ago" in `timeDayAgo`. `name` is the token's own name, already set in
 * quotation marks here.
 */
export const tokens = {
  subtitle:
    'Create dedicated tokens for third-party apps (bookmark sync, CLI tools). Each can be revoked independently — no need to change your password.',
  banner:
    'Tokens are equivalent to passwords. The plaintext is shown only once at creation — save it immediately. If you suspect a leak, revoke and create a new one.',
  loadFail: 'Failed to load',
  revokeConfirmTitle: 'Revoke this token?',
  revokeConfirmDesc:
    'Any application using this token (including “{{name}}”) will lose access immediately. This action cannot be undone.',
  revokeSuccess: 'Token “{{name}}” has been revoked',
  revokeFail: 'Failed to revoke',
  neverExpires: 'Never expires',
  timeJustNow: 'just now',
  timeMinAgo: '{{n}}m ago',
  timeHourAgo: '{{n}}h ago',
  timeDayAgo: '{{n}}d ago',
  status: {
    active: 'Active',
    expired: 'Expired',
    revoked: 'Revoked',
  },
  create: {
    subtitle: 'The plaintext token will only be shown once. Please copy it before closing the window.',
    namePlaceholder: 'e.g. SORNA bookmark sync',
    daysPreset: '{{n}} days',
    neverExpiresHint: 'Tokens that never expire need extra care. Setting an expiration is strongly recommended.',
    errName: 'Please enter a token name',
    errScopes: 'Please select at least one scope',
    fail: 'Failed to create',
  },
  created: {
    warning: 'This is the only time you can see the full token.',
    warningDesc: 'Once you close this window, the plaintext can never be retrieved again. Copy and save it now.',
    copyFail: 'Copy failed, please select and copy manually',
    closeConfirmTitle: 'Close anyway?',
    closeConfirmDesc: 'The plaintext of this token will be permanently unavailable. Please confirm you have saved it.',
  },
  usage: {
    daysLabel: '{{n}}d',
    loadFail: 'Failed to load stats',
    compareHint: 'vs. previous {{n}}-day window',
    empty: 'No token calls in the past {{n}} days. Time to put your apps to work ✨',
  },
}
