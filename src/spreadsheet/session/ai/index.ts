export type { SpreadsheetAiContext } from './context'
export { createSpreadsheetAi, type SpreadsheetAi, type SpreadsheetAiOptions } from './service'
export type { AiActor } from './write-commands'
