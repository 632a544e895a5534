/**
 * Chinese texts for the storage state, including the fallback to local storage.
 */
export const files = {
  storage: {
    local: '本地存储',
    objectEnabled: '对象存储已启用',
    objectFallback: '配置不完整，已回退本地',
  },
}
