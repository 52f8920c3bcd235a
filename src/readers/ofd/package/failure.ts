/** What went wrong with an OFD document. The code finds the text for people, `ofd.failure.` and the code. */
export class OfdFailure extends Error {
  override readonly name = 'OfdFailure'

  constructor(
    readonly code: string,
    message: string,
    readonly details?: Readonly<Record<string, unknown>>,
  ) {
    super(message)
  }
}
