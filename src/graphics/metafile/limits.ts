export interface MetafileLimits {
  /** Length of the input, and of an object put together from several records. */
  readonly maxBytes: number
  /** Records of one document; while drawing, of a document with all that are nested in it. */
  readonly maxRecords: number
  readonly maxRecordBytes: number
  /** Pixels of a bitmap and of any surface that is drawn on. */
  readonly maxBitmapPixels: number
  /** Width and height of a document, a bitmap and a surface. */
  readonly maxDimension: number
  /** How deep metafiles may stand within metafiles. */
  readonly maxNesting: number
}

export const DEFAULT_LIMITS: MetafileLimits = Object.freeze({
  maxBytes: 64 * 1024 * 1024,
  maxRecords: 100_000,
  maxRecordBytes: 32 * 1024 * 1024,
  maxBitmapPixels: 64_000_000,
  maxDimension: 32_768,
  maxNesting: 8,
})

export function resolveMetafileLimits(options: { readonly limits?: Partial<MetafileLimits> } = {}): MetafileLimits {
  const limits = { ...DEFAULT_LIMITS, ...options.limits }
  for (const [key, value] of Object.entries(limits)) {
    if (!Number.isSafeInteger(value) || value <= 0) throw new RangeError(`${key} must be a positive safe integer`)
  }
  return limits
}

export function exceedsBitmapLimits(width: number, height: number, limits: MetafileLimits): boolean {
  return width > limits.maxDimension || height > limits.maxDimension || width * height > limits.maxBitmapPixels
}
