/** A file that pictures and embedded objects are made of. */
export interface WordMediaAsset {
  readonly id: string
  readonly fileName?: string
  readonly mimeType: string
  readonly data: Uint8Array<ArrayBuffer>
  /** A form of a picture that every web view shows, where the data itself isn't one. */
  readonly previewData?: Uint8Array<ArrayBuffer>
  readonly previewMimeType?: string
  readonly intrinsicWidthPx?: number
  readonly intrinsicHeightPx?: number
  /** The content address under which participants share the bytes. */
  readonly assetRef?: string
  readonly previewAssetRef?: string
}
