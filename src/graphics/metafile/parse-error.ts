export type MetafileErrorCode = 'invalid-record' | 'invalid-header' | 'truncated-record' | 'limit-exceeded'

export class MetafileParseError extends Error {
  override readonly name = 'MetafileParseError'

  constructor(
    text: string,
    /** The place of the fault: in the input, or in the bitmap that was decoded. */
    readonly offset: number,
    readonly code: MetafileErrorCode = 'invalid-record',
  ) {
    super(`${text} at byte ${offset}`)
  }
}
