/** A refusal or failure of the Word engine. Callers branch on `code` and, where given, `details.reason`. */
export class WordEditorError extends Error {
  override readonly name = 'WordEditorError'

  constructor(
    readonly code: string,
    message: string,
    readonly details?: Readonly<Record<string, unknown>>,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}
