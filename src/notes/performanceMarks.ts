export function markPerformance(name: string): void {
  performance.mark?.(name)
}

export function measurePerformance(name: string, start: string, end: string): void {
  try {
    performance.measure?.(name, start, end)
  } catch {
    // A mark is missing, so there is nothing to measure.
  }
  performance.clearMarks?.(start)
  performance.clearMarks?.(end)
}
