import type { FontCompatibility } from './catalog'
import { normalizeFontFamilyKey } from './family-key'

/** Bytes, a blob, or the text of a CSS source such as `local("Arial")`. */
export type FontSource = string | Blob | ArrayBuffer | Uint8Array

export interface FontResolveRequest {
  /** The kind of document that asks: "docx", "pptx", "xlsx", "vsdx" or "pdf". */
  readonly format: string
  readonly documentId?: string
  /** As the document names it. */
  readonly family: string
  /** 400 when absent. */
  readonly weight?: number
  readonly style?: 'normal' | 'italic'
  readonly language?: string
  /** Families that the text names behind this one, for characters that it lacks. */
  readonly otherFamilies?: readonly string[]
  /** The characters that the document shows in this face, each once. */
  readonly characters?: string
  /** Drawing in an editor, metrics for layout, or embedding in an exported file. */
  readonly purpose?: 'render' | 'measure' | 'export'
  readonly signal?: AbortSignal
}

/** An answer is usable when it isn't `missing` and has a `source` or a `resolvedFamily`. */
export interface FontResolution {
  readonly requestedFamily: string
  readonly resolvedFamily?: string
  readonly source?: FontSource
  /** Container of the bytes: "ttf" for plain OpenType data. */
  readonly format?: string
  /** Stable identity of the face's bytes. */
  readonly fingerprint?: string
  readonly postScriptName?: string
  /** Weight and style of the face supplied; 400 and "normal" when absent. */
  readonly weight?: number
  readonly style?: 'normal' | 'italic'
  readonly missing?: boolean
  /** Why the answer is missing or restricted, as a sentence. */
  readonly message?: string
  readonly substituted?: boolean
  readonly reason?: 'EXACT' | 'GLYPH_FALLBACK'
  /** Whether `hasGlyph` knows the face's characters. */
  readonly coverage?: 'known' | 'unknown'
  readonly hasGlyph?: (codePoint: number) => boolean | undefined
  /** Further faces for characters that this one lacks, most preferred first. */
  readonly fallbackFonts?: readonly FontResolution[]
  /** The characters the face is meant for, as in CSS; all when absent. */
  readonly unicodeRange?: string
  /** CSS `size-adjust` of a substitute. */
  readonly sizeAdjust?: string
  /** How close a substitute from the catalog comes. */
  readonly compatibility?: FontCompatibility
  /** False when the font forbids embedding in exported files; absent when unknown. */
  readonly embeddingAllowed?: boolean
  /** The family has no face of the requested weight or style, which must be drawn synthetically. */
  readonly originalStyleUnavailable?: boolean
}

export interface FontResolver {
  resolve(request: FontResolveRequest): Promise<FontResolution>
}

export function isUsableFont(resolution: FontResolution): boolean {
  return !resolution.missing && (resolution.source !== undefined || Boolean(resolution.resolvedFamily))
}

export function isSameFontFamily(first: string | undefined, second: string): boolean {
  return first !== undefined && normalizeFontFamilyKey(first) === normalizeFontFamilyKey(second)
}

/**
 * A resolver's answer as the rest of the system may rely on it: it names the family asked for, and what lacks both a
 * font and a family is missing.
 */
export function normalizeFontResolution(family: string, answer: FontResolution | undefined | null): FontResolution {
  if (!answer) return { requestedFamily: family, missing: true }
  const named = answer.requestedFamily === family ? answer : { ...answer, requestedFamily: family }
  return named.missing || isUsableFont(named) ? named : { ...named, missing: true }
}

/** Two answers with equal keys are the same face. */
export function fontFaceKey({ fingerprint, resolvedFamily, weight, style }: FontResolution): string {
  return [fingerprint ?? resolvedFamily, weight, style].join('\0')
}

export function isSameFontFace(first: FontResolution, second: FontResolution): boolean {
  return fontFaceKey(first) === fontFaceKey(second)
}

/** Throws the signal's reason, or an AbortError with `message`, once the request has been aborted. */
export function throwIfFontResolutionAborted(
  { signal }: Pick<FontResolveRequest, 'signal'>,
  message = 'Font resolution was aborted',
): void {
  if (signal?.aborted) throw signal.reason ?? new DOMException(message, 'AbortError')
}

export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError'
}

export function failureMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
