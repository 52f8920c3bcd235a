/** What every answer to `context.get` begins with. */
export interface WordAiContext {
  readonly version: 3
  readonly format: 'docx'
  readonly editorKind: 'docx'
  readonly revision: number
  readonly mode: 'edit' | 'readonly'
  readonly access: 'read' | 'readWrite'
  readonly dirty: boolean
  /** A table of contents no longer shows what the document says. */
  readonly tocStale?: true
  readonly repairsAppliedCount?: number
  readonly documentName?: string
}
