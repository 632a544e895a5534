import { readLocalStorage } from '@/lib/localStorage'
import type { EditorPerformanceRun, EditorPerformanceScenarioOptions } from './scenario'

type EditorPerfRunner = (options: EditorPerformanceScenarioOptions) => Promise<EditorPerformanceRun>

declare global {
  interface Window {
    __SORNA_EDITOR_PERF__?: EditorPerfRunner
  }
}

/** The entry point for external performance tests. Their code is loaded with the first call. */
export function installEditorPerfRunner(target: Window = window): EditorPerfRunner {
  const run: EditorPerfRunner = async (options) => (await import('./runScenario')).runEditorPerformanceScenario(options)
  target.__SORNA_EDITOR_PERF__ = run
  return run
}

/** Only if a developer has enabled it. Has to be the outermost middleware around `fetch`. */
export function installSaveSignoffRecorder(): void {
  if (isSaveSignoffEnabled()) void import('./saveSignoff').then((recorder) => recorder.installSaveSignoffRecorder())
}

function isSaveSignoffEnabled(): boolean {
  const isAsked = new URLSearchParams(location.search).get('issue210Perf') === '1'
  return isAsked || readLocalStorage('sorna.issue210.signoff') === '1'
}
