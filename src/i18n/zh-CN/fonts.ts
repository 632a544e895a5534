/**
 * Chinese labels for the font choices, with Inter marked as default.
 */
export const fonts = {
  interDefault: 'Inter (默认)',
  systemDefault: '系统默认',
  serif: '衬线体',
  monospace: '等宽体',
}
