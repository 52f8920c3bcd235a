export interface BookItem {
  readonly id: string
  /** Path of the entry. */
  readonly href: string
  readonly mediaType: string
  readonly properties: readonly string[]
  /** Id of what may be shown in its place. */
  readonly fallback?: string
}

export interface SpineItem {
  readonly index: number
  readonly href: string
  readonly mediaType: string
  readonly linear: boolean
  /** Its weight in the progress through the book. */
  readonly size: number
  readonly idref: string
  readonly properties: readonly string[]
}

/** The files of the book: text by path, and the real name and size of a path. */
export interface BookFiles {
  readonly names: readonly string[]
  text(path: string): string | undefined
  resolve(path: string): string | undefined
  size(name: string): number
}
