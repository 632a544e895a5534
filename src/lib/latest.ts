/**
 * Ignores responses that a newer request has replaced. With `const begin = latest()`, call `const isLatest = begin()` before
 * the request, and `if (!isLatest()) return` behind its `await`. `begin()` alone cancels the request under way.
 */
export function latest(): () => () => boolean {
  let last = 0
  return () => {
    last += 1
    const own = last
    return () => own === last
  }
}
