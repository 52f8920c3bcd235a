/** A medium as it was registered. */
export interface MediaRecord {
  readonly bytes: Uint8Array
  readonly mimeType: string
  readonly fileName?: string
  /** A picture's own size in pixels. */
  readonly size?: { readonly width: number; readonly height: number }
  /** A picture of it that every program can show. */
  readonly preview?: { readonly bytes: Uint8Array; readonly mimeType: string }
}
