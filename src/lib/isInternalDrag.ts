/** true while something of this program is dragged, such as a tab or a listed note: its text is only an id. */
export const isInternalDrag = (data: DataTransfer | null): boolean =>
  data?.types.some((type) => type.startsWith('application/x-sorna-')) ?? false
