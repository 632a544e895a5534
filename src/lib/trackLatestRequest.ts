/**
 * Recognizes outdated responses. Call the returned function before each request: it returns `isLatest`. After each
 * `await`, drop the response unless `isLatest()`. A call without a request cancels the one under way.
 */
export function trackLatestRequest(): () => () => boolean {
  let last = 0
  return () => {
    last += 1
    const id = last
    return () => id === last
  }
}
