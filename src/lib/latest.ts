/**
 * Drops what comes too late. Each call begins anew and answers whether nothing was asked for since:
 * `const isLatest = ask()`, and behind the `await`, `if (!isLatest()) return`. A bare `ask()` gives up what is under way.
 */
export function latest(): () => () => boolean {
  let last = 0
  return () => {
    last += 1
    const own = last
    return () => own === last
  }
}
