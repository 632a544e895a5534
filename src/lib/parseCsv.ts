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
    // Records end at LF, so with CR LF the CR is still at the end of the last field.
    field = field.replace(/\r$/, '')
    endField()
    if (record.some((value) => value !== '')) records.push(record)
    record = []
  }

  for (let index = text.startsWith('\ufeff') ? 1 : 0; index < text.length; index += 1) {
    const character = text[index] as string
    if (character === '"') {
      // Within quotes, a doubled quote stands for one: `"a""b"` gives `a"b`.
      if (isQuoted && text[index + 1] === '"') {
        field += character
        index += 1
      } else isQuoted = !isQuoted
    } else if (isQuoted) field += character
    else if (character === separator) endField()
    else if (character === '\n') endRecord()
    else field += character
  }
  if (isQuoted) return undefined
  // The last line may lack a line break. After a final one, this record is just one empty field
  // and is dropped.
  endRecord()
  return records
}
