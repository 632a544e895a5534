/** Browsers list dropped folders among the files, although they can't be read. Call it in the event itself. */
export function getDroppedFolders({ files, items }: DataTransfer): File[] {
  const entries = Array.from(items ?? [])
    .filter(({ kind }) => kind === 'file')
    .map((item) => item.webkitGetAsEntry())
  return Array.from(files).filter((_, index) => entries[index]?.isDirectory)
}
