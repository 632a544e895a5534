/** Files to paste. Spreadsheets and office programs also copy a picture of the text: in that case, none. */
export function getPastedFiles(data: DataTransfer): File[] {
  return data.getData('text/html') && data.getData('text/plain').trim() ? [] : Array.from(data.files)
}

export const getPastedPictures = (data: DataTransfer) =>
  getPastedFiles(data).filter(({ type }) => type.startsWith('image/'))
