/** A failure that an AI caller can act on: a code, sentences on what to do next, and where in the batch it happened. */

export interface AiErrorOptions {
  /** Index of the failing command in its batch. */
  readonly commandIndex?: number
  /** The failing field, rooted at the command, as in `commands[2].range`. */
  readonly path?: string
  readonly details?: unknown
  readonly cause?: unknown
}

export class AiError extends Error {
  override name = 'AiError'
  readonly code: string
  declare readonly commandIndex?: number
  declare readonly path?: string
  declare readonly details?: unknown

  constructor(code: string, message: string, options: AiErrorOptions = {}) {
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.code = code
    if (options.commandIndex !== undefined) this.commandIndex = options.commandIndex
    if (options.path !== undefined) this.path = options.path
    if (options.details !== undefined) this.details = options.details
  }
}

export type AiErrorClass = new (code: string, message: string, options?: AiErrorOptions) => Error

/** Makes the errors of one command family. Framework functions that can fail take one and default to `AiError`. */
export type AiErrorFactory = (code: string, message: string, options?: AiErrorOptions) => Error

export function aiErrorFactoryOf(errorClass: AiErrorClass): AiErrorFactory {
  return (code, message, options) => new errorClass(code, message, options)
}

/** An `AiError` class whose instances carry a family's own name. */
export function createAiErrorClass(name: string): typeof AiError {
  return class extends AiError {
    override name = name
  }
}

export const aiError: AiErrorFactory = aiErrorFactoryOf(AiError)
