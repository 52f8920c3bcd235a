export * from './capability'
export {
  areSwitches,
  type CommandTargetDomain,
  commandRow,
  commandTypesWith,
  type DocxCommand,
  type DocxCommandType,
} from './command'
export type { ControlValue } from './controls'
export type { DrawingChartSpec } from './drawings'
export type { CommandControls, CommandLists, CommandMedia, Patch, RichInsertParagraph } from './fields'
export type { EquationInput, EquationOperation } from './objects'
export type { ReferenceOptions } from './references'
export {
  commandFacts,
  isDocxCommandType,
  WORD_EDITOR_CURRENT_UI_COMMAND_TYPES,
  WORD_EDITOR_PUBLIC_COMMAND_TYPES,
} from './schema'
export * from './host-contract'
export type { HeaderFooterKind, HeaderFooterVariant } from './sections'
