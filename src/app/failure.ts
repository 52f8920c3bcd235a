import { type AppText, appTexts } from './texts'

/** A failure that is told to the person: `key` names its text, in the language that they chose. */
export class AppFailure extends Error {
  override readonly name = 'AppFailure'

  constructor(
    readonly key: AppText,
    readonly parameters: Readonly<Record<string, string | number>> = {},
    options?: ErrorOptions,
  ) {
    super(
      appTexts[key][1].replace(/\{(\w+)\}/g, (_, name: string) => String(parameters[name])),
      options,
    )
  }
}

/** The person ended it: nothing failed, and nothing is shown. */
export function cancelled(): DOMException {
  return new DOMException('The person cancelled.', 'AbortError')
}

export function isCancellation(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'AbortError'
}
