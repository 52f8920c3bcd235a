/** How a file finds the format or converter that takes it: by its name, by its MIME type, else by asking. */

export interface FileKinds {
  readonly extensions: readonly string[]
  readonly mimeTypes: readonly string[]
}

export interface FileRequest {
  readonly fileName?: string
  readonly mimeType?: string
}

export function normalizeId(id: string): string {
  return id.trim().toLowerCase()
}

/** Extensions without dots and MIME types without parameters, in lower case. */
export function normalizeFileKinds(kinds: FileKinds): FileKinds {
  const distinct = (values: readonly string[]) => Object.freeze([...new Set(values.filter(Boolean))])
  return {
    extensions: distinct(kinds.extensions.map(normalizeExtension)),
    mimeTypes: distinct(kinds.mimeTypes.map(normalizeMimeType)),
  }
}

export function normalizeExtension(extension: string): string {
  return normalizeId(extension).replace(/^\.+/, '')
}

function normalizeMimeType(type: string): string {
  return normalizeId(type.split(';', 1)[0]!)
}

export function matchesFile(kinds: FileKinds, { fileName, mimeType }: FileRequest): boolean {
  const dot = fileName?.lastIndexOf('.') ?? -1
  return (
    (dot >= 0 && kinds.extensions.includes(normalizeExtension(fileName!.slice(dot)))) ||
    (!!mimeType && kinds.mimeTypes.includes(normalizeMimeType(mimeType)))
  )
}

/** The one that takes the file, or several that all would, or none. */
export interface Choice<T> {
  readonly chosen?: T
  readonly rivals: readonly T[]
}

/**
 * One match decides. Otherwise the matches, or all candidates without a match, are asked one after another, and the
 * only one to confirm decides.
 */
export async function chooseForFile<T>(
  candidates: readonly T[],
  matches: (candidate: T) => boolean,
  confirms: (candidate: T) => boolean | undefined | Promise<boolean | undefined>,
): Promise<Choice<T>> {
  const matching = candidates.filter(matches)
  if (matching.length === 1) return { chosen: matching[0], rivals: [] }
  const confirmed: T[] = []
  for (const candidate of matching.length ? matching : candidates) {
    if (await confirms(candidate)) confirmed.push(candidate)
  }
  if (confirmed.length === 1) return { chosen: confirmed[0], rivals: [] }
  return { rivals: confirmed.length ? confirmed : matching }
}
