export {
  decideEditorRuntime,
  type EditorRuntimeDecision,
  type EditorRuntimeMode,
  type EditorRuntimeReason,
  formatDocumentSize,
  isFarBeyondMode,
} from './decideEditorRuntime'
export {
  escalateEditorRuntime,
  getEditorRuntimeDecision,
  getEditorRuntimeState,
  isEditorCapabilityEnabled,
  setEditorRuntimeDecision,
  startEditorRuntime,
  subscribeEditorRuntime,
} from './runtimeState'
export { useEditorReadyWatchdog } from './useEditorReadyWatchdog'
export { useHeavyNodeRendering } from './useHeavyNodeRendering'
