export type MarkdownErrorCode =
  | 'NotReady'
  | 'ReadOnly'
  | 'RevisionConflict'
  | 'LimitExceeded'
  | 'PictureInCode'
  | 'InvalidArgument'
  | 'NotSupported'
  | 'ActionFailed'

/** A refusal of the Markdown editor, with a sentence that says what to do next. */
export class MarkdownEditorError extends Error {
  override readonly name = 'MarkdownEditorError'

  constructor(
    /** One of `MarkdownErrorCode`, or whatever a kernel reported. */
    readonly code: MarkdownErrorCode | (string & {}),
    message: string,
    readonly details?: Readonly<Record<string, unknown>>,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function invalidArgument(message: string, details?: Readonly<Record<string, unknown>>): MarkdownEditorError {
  return new MarkdownEditorError('InvalidArgument', message, details)
}
