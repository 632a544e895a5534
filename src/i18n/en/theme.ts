/**
 * English names for the light and dark themes and the system's setting.
 */
export const theme = {
  light: 'Light',
  dark: 'Dark',
  system: 'System',
}
