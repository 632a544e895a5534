/** Call the returned function before each request. After each `await`, drop the response unless `isLatest()`. */
export function trackLatestRequest(): () => () => boolean {
  let last = 0
  return () => {
    last += 1
    const id = last
    return () => id === last
  }
}
