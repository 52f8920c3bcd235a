/**
 * Why an archive is refused. "foreign": it is no ZIP archive at all; "limit": it would take more than the caller
 * allows; "unsupported": it uses a compression that isn't known here.
 */
export type ZipErrorCode = 'foreign' | 'damaged' | 'encrypted' | 'limit' | 'unsupported'

export class ZipError extends Error {
  override readonly name = 'ZipError'

  constructor(
    readonly code: ZipErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}
