/** Saves the file behind an address under a name of its own, the way the platform saves files. */
export function followDownloadLink(address: string, filename: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = filename
  link.rel = 'noopener'
  document.body.append(link)
  link.click()
  link.remove()
}
