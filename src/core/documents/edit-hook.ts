/**
 * What co-authoring does in a session's place, while several people work on the document. A format adds how it takes
 * edits.
 */
export interface EditHook {
  /** The document is being closed. */
  dispose(): void
}
