/** The key belongs to an IME composition. Safari ends the composition before `keydown`, and only sets key code 229. */
export function isComposing({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return isComposing || keyCode === 229
}
