/** The rows of a CSV text, without empty ones. undefined: a quote is never closed. */
export function parseCsv(text: string, separator = ','): string[][] | undefined {
  const records: string[][] = []
  let record: string[] = []
  let field = ''
  let isQuoted = false

  function endField(): void {
    record.push(field)
    field = ''
  }

  function endRecord(): void {
    field = field.replace(/\r$/, '')
    endField()
    if (record.some((one) => one !== '')) records.push(record)
    record = []
  }

  for (let at = text.startsWith('\ufeff') ? 1 : 0; at < text.length; at += 1) {
    const character = text[at] as string
    if (character === '"') {
      if (isQuoted && text[at + 1] === '"') {
        field += character
        at += 1
      } else isQuoted = !isQuoted
    } else if (isQuoted) field += character
    else if (character === separator) endField()
    else if (character === '\n') endRecord()
    else field += character
  }
  if (isQuoted) return undefined
  endRecord()
  return records
}
