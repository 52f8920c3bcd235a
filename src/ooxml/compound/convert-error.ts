/**
 * Gives failures of reading older documents one error class, which callers tell apart by its code.
 * Static methods build the message and keep its pieces as fields, so that nobody has to take the
 * text apart; isFatal then derives from the code alone.
 */
export type ConvertErrorCode = 'unsupported' | 'malformed' | 'encrypted' | 'resourceLimit' | 'missingPart' | 'io'

/** Why a document of an older format can't be read or converted. */
export class ConvertError extends Error {
  override readonly name = 'ConvertError'
  readonly part?: string
  readonly detail?: string
  readonly limit?: string

  /**
   * Private, so that an error can only come from the static methods below, which keep code,
   * message and fields in agreement.
   */
  private constructor(
    readonly code: ConvertErrorCode,
    message: string,
    { part, detail, limit, cause }: { part?: string; detail?: string; limit?: string; cause?: unknown } = {},
  ) {
    // Even an undefined cause in the options would give the error a cause property of its own, so
    // the options are left out then.
    super(message, cause === undefined ? undefined : { cause })
    this.part = part
    this.detail = detail
    this.limit = limit
  }

  static unsupported(what: string): ConvertError {
    return new ConvertError('unsupported', `unsupported input: ${what}`, { detail: what })
  }

  static malformed(detail: string): ConvertError {
    return new ConvertError('malformed', `malformed document: ${detail}`, { detail })
  }

  static malformedPart(part: string, detail: string): ConvertError {
    return new ConvertError('malformed', `malformed document (${part}): ${detail}`, { part, detail })
  }

  static encrypted(): ConvertError {
    return new ConvertError('encrypted', 'document is encrypted')
  }

  static resourceLimit(limit: string, detail: string): ConvertError {
    return new ConvertError('resourceLimit', `resource limit exceeded (${limit}): ${detail}`, { limit, detail })
  }

  static missingPart(part: string): ConvertError {
    return new ConvertError('missingPart', `missing required part: ${part}`, { part })
  }

  static io(cause: unknown): ConvertError {
    // Anything can be thrown in JavaScript: a plain string becomes the detail as it is.
    const detail = cause instanceof Error ? cause.message : String(cause)
    return new ConvertError('io', `io error: ${detail}`, { detail, cause })
  }

  /** Whether going on with other parts of the document is pointless. */
  get isFatal(): boolean {
    return this.code === 'resourceLimit'
  }
}
