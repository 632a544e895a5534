/**
 * English names for the font choices that are described rather than called by a font's name.
 */
export const fonts = {
  interDefault: 'Inter (Default)',
  systemDefault: 'System Default',
  serif: 'Serif',
  monospace: 'Monospace',
}
