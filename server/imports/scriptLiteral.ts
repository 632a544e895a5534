/**
 * Reads an object literal out of script text with a small recursive parser. One shared `position`
 * cursor only moves forward, and the helpers nested in `readScriptObject` each start where the one
 * before stopped. Records and lists call `readValue` for their members, which calls them again for
 * nested ones. Broken structure throws a SyntaxError that ends in the single catch, so the caller
 * gets undefined and no half-read object.
 */
export type Literal = string | number | boolean | null | Literal[] | { [name: string]: Literal }

/**
 * The outer object has depth 0 and its values depth 1, so a value at depth 51 makes the whole read
 * fail. This bounds the recursion.
 */
const maxDepth = 50

/**
 * Parses the object literal that a script assigns to `name`, without running the script. Supports objects, arrays,
 * strings (also as `JsDecode('…')`), numbers, booleans and null. Other expressions are read as null.
 */
export function readScriptObject(script: string, name: string): Record<string, Literal> | undefined {
  const start = script.indexOf(`${name} = {`)
  if (start === -1) return undefined
  // Skips the name and the three characters of ` = `, so that the cursor is on the `{`, as
  // `readRecord` expects.
  let position = start + name.length + 3

  function skipBlanks(): void {
    for (;;) {
      while (/\s/.test(script[position] ?? '')) position += 1
      const end = script.startsWith('//', position) ? '\n' : script.startsWith('/*', position) ? '*/' : undefined
      if (!end) return
      const found = script.indexOf(end, position)
      // An unclosed comment moves the cursor to the end, where the next read finds no character
      // and throws.
      position = found === -1 ? script.length : found + end.length
    }
  }

  function readString(): string {
    const quote = script[position]
    const from = position + 1
    position = from
    // A backslash skips the character after it too, so an escaped quote doesn't end the string.
    while (position < script.length && script[position] !== quote) position += script[position] === '\\' ? 2 : 1
    position += 1
    return unescapeString(script.slice(from, position - 1))
  }

  function readValue(depth: number): Literal {
    skipBlanks()
    const next = script[position] ?? ''
    if (depth > maxDepth || !next || next === '}') throw new SyntaxError('This is no plain object.')
    if (next === '{') return readRecord(depth)
    if (next === '[') return readList(depth)
    let result: Literal = null
    if (next === '"' || next === "'") result = readString()
    else {
      const pattern = /[\w$.-]*/y
      pattern.lastIndex = position
      const found = pattern.exec(script)?.[0] ?? ''
      position += found.length
      if (found === 'JsDecode' && /['"]/.test(script[position + 1] ?? '')) {
        // The cursor is on the `(` here. One step reaches the quote, and the step after
        // `readString` passes the `)`.
        position += 1
        result = readString()
        position += 1
      } else if (found === 'true' || found === 'false') result = found === 'true'
      else if (found && !Number.isNaN(Number(found))) result = Number(found)
    }
    const timesOne = /\s*\*\s*1\b/y
    timesOne.lastIndex = position
    const multiplication = timesOne.exec(script)?.[0]
    if (multiplication) {
      position += multiplication.length
      result = Number(result)
    }
    skipRest()
    return result
  }

  function skipRest(): void {
    let openBrackets = 0
    for (; position < script.length; position += 1) {
      const next = script[position] ?? ''
      if (next === '"' || next === "'") {
        readString()
        // `readString` stops behind the closing quote and the loop adds one more, so step back to
        // not miss a comma there.
        position -= 1
      } else if ('([{'.includes(next)) openBrackets += 1
      else if (openBrackets === 0 && ',]}'.includes(next)) return
      else if (')]}'.includes(next)) openBrackets -= 1
    }
  }

  function readRecord(depth: number): Record<string, Literal> {
    // Without a prototype, a key such as `__proto__` is stored as an ordinary entry.
    const result: Record<string, Literal> = Object.create(null)
    position += 1
    for (;;) {
      skipBlanks()
      const next = script[position]
      if (next === '}') break
      if (next === ',') {
        position += 1
        continue
      }
      let key: string
      if (next === '"' || next === "'") key = readString()
      else {
        const pattern = /[\w$]+/y
        pattern.lastIndex = position
        key = pattern.exec(script)?.[0] ?? ''
        if (!key) throw new SyntaxError('This is no plain object.')
        position += key.length
      }
      skipBlanks()
      if (script[position] !== ':') throw new SyntaxError('This is no plain object.')
      position += 1
      result[key] = readValue(depth + 1)
    }
    position += 1
    return result
  }

  function readList(depth: number): Literal[] {
    const result: Literal[] = []
    position += 1
    for (;;) {
      skipBlanks()
      if (script[position] === ']') break
      if (script[position] === ',') position += 1
      else result.push(readValue(depth + 1))
    }
    position += 1
    return result
  }

  try {
    return readRecord(0)
  } catch {
    // Not a plain object. The caller uses the rest of the page.
    return undefined
  }
}

function unescapeString(escaped: string): string {
  return escaped.replace(
    /\\(?:x([0-9a-f]{2})|u([0-9a-f]{4})|([\s\S]))/gi,
    (_, two?: string, four?: string, one = '') => {
      const code = two ?? four
      // `code` is the hex text and not a number, so `\x00` passes this test as '00'.
      if (code) return String.fromCharCode(Number.parseInt(code, 16))
      return ({ n: '\n', r: '\r', t: '\t' } as Record<string, string>)[one] ?? one
    },
  )
}
