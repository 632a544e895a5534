import { isTouchDevice } from '@/platform/isTouchDevice'

/** The first mobile number in a cell's text, as eleven digits. */
export const findPhoneInCell = (text: string): string | null =>
  /(?<!\d)(?:(?:\+|00)?86[ -]?)?(1[3-9]\d{9})(?!\d)/.exec(text)?.[1] ?? null

/** Width of the cell's toolbar in pixels. A phone number adds three buttons; touch devices have wider ones. */
export function cellToolsWidth(cellText: string): number {
  const [width, phoneWidth] = isTouchDevice() ? [475, 125] : [360, 100]
  return findPhoneInCell(cellText) ? width + phoneWidth : width
}
