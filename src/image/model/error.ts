/** A refusal that an AI caller or the editor can act on. */
export class ImageError extends Error {
  override readonly name = 'ImageError'

  constructor(
    readonly code: string,
    message: string,
    readonly details?: Readonly<Record<string, unknown>>,
  ) {
    super(message)
  }
}
