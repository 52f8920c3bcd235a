/** What the host finds behind one of its own paths. */
export interface AiResolvedResource {
  /**
   * Either this or a non-empty `url` must be there; both may be.
   */
  readonly blob?: Blob
  readonly url?: string
  readonly mimeType?: string
  /** Bytes. */
  readonly size?: number
  readonly fileName?: string
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Fails with the family's error when the host answers something else. */
export function checkAiResolvedResource(value: unknown, refuse: (message: string) => Error): AiResolvedResource {
  if (typeof value !== 'object' || value === null) {
    throw refuse('The host resource resolver must return a resource descriptor.')
  }
  const { blob, url, mimeType, size, fileName } = value as Readonly<Record<string, unknown>>
  // An empty `url` is refused only when no blob stands beside it.
  if (!isText(url) && !(blob instanceof Blob)) {
    throw refuse('The resolved resource must provide a non-empty `url` or a `blob`.')
  }
  if (mimeType !== undefined && !isText(mimeType)) {
    throw refuse('Resolved resource `mimeType` must be a non-empty string.')
  }
  // Zero passes, while NaN, Infinity and numeric strings such as "12" don't.
  if (size !== undefined && !(typeof size === 'number' && Number.isFinite(size) && size >= 0)) {
    throw refuse('Resolved resource `size` must be a non-negative finite number.')
  }
  if (fileName !== undefined && !isText(fileName)) {
    throw refuse('Resolved resource `fileName` must be a non-empty string.')
  }
  // The host's own object is passed on, not a copy, so fields that aren't checked here stay on it.
  return value as AiResolvedResource
}
