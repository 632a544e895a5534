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
    const sign = text[at] as string
    if (sign === '"') {
      if (isQuoted && text[at + 1] === '"') {
        field += sign
        at += 1
      } else isQuoted = !isQuoted
    } else if (isQuoted) field += sign
    else if (sign === separator) endField()
    else if (sign === '\n') endRecord()
    else field += sign
  }
  if (isQuoted) return undefined
  endRecord()
  return records
}
