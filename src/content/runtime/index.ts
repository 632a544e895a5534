// Part of the first page load. Modules that only editors need are imported from their own files.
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
