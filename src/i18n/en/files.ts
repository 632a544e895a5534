/**
 * English wording for which file storage is in use, including the local fallback.
 */
export const files = {
  storage: {
    local: 'Local storage',
    objectEnabled: 'Object storage enabled',
    objectFallback: 'Configuration incomplete, using local storage',
  },
}
