/*
 * Reads the used heap from the source that belongs to the platform: the browser's own figure for
 * 'web', the desktop bridge for 'electron', and the Capacitor plugin for the rest. A missing
 * source rejects with a message that names it, so it can't be mistaken for a measurement.
 */
import type { MemoryMetricsAdapter, PerformancePlatform } from './scenario'

/**
 * All optional, because the page is only cast to this type and nothing is checked by that.
 */
interface MemorySources {
  performance?: { memory?: { usedJSHeapSize?: number } }
  sornaDesktop?: { getEditorPerformanceMetrics?(): unknown }
  Capacitor?: { Plugins?: { EditorPerformance?: { getMemoryMetrics?(): unknown } } }
}

export function createMemoryMetricsAdapter(
  platform: PerformancePlatform,
  page: object = globalThis,
): MemoryMetricsAdapter {
  const sources = page as MemorySources
  return {
    // The source is looked up at each call, so a bridge or plugin that is installed after the
    // adapter was made is still found.
    async getMemoryMetrics() {
      if (platform === 'web') {
        const heapBytes = sources.performance?.memory?.usedJSHeapSize
        // 0 is accepted; a missing, negative, infinite or NaN figure is not.
        if (typeof heapBytes !== 'number' || !Number.isFinite(heapBytes) || heapBytes < 0) {
          throw new Error('performance.memory.usedJSHeapSize is unavailable')
        }
        return { heapBytes }
      }
      if (platform === 'electron') {
        const bridge = sources.sornaDesktop
        if (typeof bridge?.getEditorPerformanceMetrics !== 'function') {
          throw new Error('sornaDesktop.getEditorPerformanceMetrics is unavailable')
        }
        // `await` accepts a plain value as well as a promise from the bridge.
        return (await bridge.getEditorPerformanceMetrics()) as { heapBytes: number }
      }
      const plugin = sources.Capacitor?.Plugins?.EditorPerformance
      if (typeof plugin?.getMemoryMetrics !== 'function') {
        throw new Error('EditorPerformance.getMemoryMetrics is unavailable')
      }
      return (await plugin.getMemoryMetrics()) as { heapBytes: number }
    },
  }
}
