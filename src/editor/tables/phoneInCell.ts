/** The first mobile number in a cell's text: its eleven digits. */
export function findPhoneInCell(text: string): string | null {
  const match = /(?:\+86[ -]?)?1[3-9]\d{9}/.exec(text)?.[0]
  return match ? match.replace(/[\s-]/g, '').replace(/^\+86/, '') : null
}

/** How wide the cell's tools are, in pixels. A phone number brings three of its own. */
export const cellToolsWidth = (cellText: string): number => (findPhoneInCell(cellText) ? 460 : 360)
