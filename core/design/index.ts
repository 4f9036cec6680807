/** Exports for browser hosts, which draw the forms of design mode. */
export { computedViewEditorPath, computedViewEditorRoute } from './computed-view-link';
export { resolveEditedScreen } from './edited-screen';
export { EditorConfig } from './editor-config';
export { ConditionSet } from './editors/conditions';
export {
  DefaultValueEditorModel,
  isFormulaDefault,
  parseDefault,
  serializeDefault,
} from './editors/default-value';
export { FormulaEditorModel } from './editors/formula';
export { scanTokens } from './editors/formula-text';
export { DEFAULT_WIDGET_CREDENTIAL_FIELD, JsonEditor, resolveCredentialId } from './editors/json-value';
export { ModelBrowser } from './editors/model-browser';
export { buildModelScreen } from './editors/model-screen';
export { parseViewOrderPairs, ViewOrderHandler } from './editors/view-order';
export { EDITOR_BREAKPOINTS, ScreenEditor } from './screen-editor';
