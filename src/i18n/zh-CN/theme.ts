/**
 * Chinese names for the light, dark and system colour schemes.
 */
export const theme = {
  light: '浅色',
  dark: '深色',
  system: '跟随系统',
}
