const openingTag = /^\s*<\s*(think|thinking|reasoning|思考|推理)(?:\s[^>]*)?>/i
const incompleteOpeningTag = /^\s*(<[^>]{0,200})?$/

/** Removes the reasoning at the beginning of an answer. Later, the same tags may be part of the text. */
export async function* withoutReasoning(pieces: AsyncIterable<string>): AsyncGenerator<string, void, undefined> {
  let buffered = ''
  let isAnswer = false
  for await (const piece of pieces) {
    if (isAnswer) {
      yield piece
      continue
    }
    buffered += piece
    const rest = findAnswer(buffered)
    if (rest === undefined) continue
    isAnswer = true
    buffered = ''
    yield rest
  }
  // Unclosed reasoning may contain the answer after a marker, and a single "<" is text.
  if (!isAnswer && buffered.trim()) yield openingTag.test(buffered) ? textAfterMarker(buffered) : buffered
}

/** Returns the answer after the reasoning, or `undefined` while it is incomplete. */
function findAnswer(text: string): string | undefined {
  let rest = text
  while (true) {
    const block = openingTag.exec(rest)
    if (!block) return incompleteOpeningTag.test(rest) ? undefined : rest
    const end = new RegExp(`<\\s*/\\s*${block[1]}\\s*>\\s*`, 'i').exec(rest)
    if (!end) return undefined
    rest = rest.slice(end.index + end[0].length)
  }
}

function textAfterMarker(text: string): string {
  const marker = /(?:最终答案|答案|Final|Answer|Result)\s*[:：]\s*/i.exec(text)
  return marker ? text.slice(marker.index + marker[0].length) : ''
}
