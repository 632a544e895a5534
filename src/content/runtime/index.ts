export { type ContentProfile, profileContent } from './contentProfile'
export {
  decideEditorRuntime,
  type EditorCapabilities,
  type EditorCapability,
  type EditorRuntimeDecision,
  type EditorRuntimeMode,
  type EditorRuntimeReason,
  formatDocumentSize,
} from './decideEditorRuntime'
export {
  type EditorRuntimeState,
  editorRuntimeChangeEvent,
  escalateEditorRuntime,
  getEditorRuntimeDecision,
  getEditorRuntimeState,
  isEditorCapabilityEnabled,
  setEditorRuntimeDecision,
  startEditorRuntime,
  subscribeEditorRuntime,
} from './runtimeState'
export { EDITOR_READY_TIMEOUT_MS, useEditorReadyWatchdog } from './useEditorReadyWatchdog'
export { type HeavyNodeOptions, type HeavyNodeRendering, useHeavyNodeRendering } from './useHeavyNodeRendering'
