/**
 * English names and descriptions for choosing the app's visual style, with a title and a
 * description for each skin.
 */
export const appearance = {
  skinTitle: 'Appearance Style',
  skinDesc: 'Pick an overall visual language. macOS style feels most at home on Apple devices.',
  skinDefault: 'Default',
  skinDefaultDesc: 'Modern and minimal, consistent across platforms',
  skinMacos: 'macOS',
  skinMacosDesc: 'Apple design language with vibrancy and System Blue',
}
