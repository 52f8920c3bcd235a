import { WordEditorError } from '@/word/model'

/** A fault of a table's data or of a plan for it. */
export class TableDatasetError extends WordEditorError {}

type Details = Readonly<Record<string, unknown>>

export const tableError = (code: string, message: string, details?: Details) =>
  new TableDatasetError(code, message, details)

export const invalidTable = (message: string, details?: Details) => tableError('InvalidArgument', message, details)
