/*
 * Answers font requests from the fonts packed in a Word document. Names are indexed once, when the
 * resolver is made; each request then goes from name to record to face, and only after that are
 * bytes read, so an unknown family costs no read.
 */
import type { FontResolution, FontResolver } from '@/text/fonts'
import { fontNameMatches } from '@/word/model'
import type { EmbeddedFontRecord } from '@/word/session/model'

export interface EmbeddedFontPackage {
  readonly fonts: readonly EmbeddedFontRecord[]
  /** The font itself, its obfuscation undone. Nothing when the package lacks it. */
  readFont(path: string, key: string | undefined): Uint8Array | undefined
}

type Face = EmbeddedFontRecord['embedFontRefs'][number]['type']

/** Answers from the fonts that a Word document brings along. */
export function createWordEmbeddedFontResolver({ fonts, readFont }: EmbeddedFontPackage): FontResolver {
  // Keys are trimmed and in lower case, as in the lookup below. When two fonts share a name, the
  // later one wins, even where it's only an alternate name.
  const byName = new Map(
    fonts.flatMap((font) =>
      [font.name, ...(font.alternateNames ?? [])].map((name) => [name.trim().toLowerCase(), font]),
    ),
  )
  return {
    async resolve({ family, weight = 400, style }): Promise<FontResolution> {
      const missing = { requestedFamily: family, missing: true }
      const font = byName.get(family.trim().toLowerCase())
      const isItalic = style === 'italic'
      // Bold starts at 600: 700 italic wants "boldItalic", 500 upright wants "regular".
      const wanted: Face = weight >= 600 ? (isItalic ? 'boldItalic' : 'bold') : isItalic ? 'italic' : 'regular'
      const references = font?.embedFontRefs ?? []
      // A record without the wanted face still answers, with its regular face or else its first.
      const reference =
        references.find(({ type }) => type === wanted) ??
        references.find(({ type }) => type === 'regular') ??
        references[0]
      const source = reference && readFont(reference.partPath, reference.key)
      if (!font || !source || !fontNameMatches(family, font, source)) return missing
      // Weight and style tell of the face found, so a bold request met by a regular face says 400.
      return {
        requestedFamily: family,
        resolvedFamily: family,
        source,
        format: 'ttf',
        fingerprint: `word-embedded:${reference.id}:${reference.key ?? ''}`,
        weight: reference.type === 'bold' || reference.type === 'boldItalic' ? 700 : 400,
        style: reference.type === 'italic' || reference.type === 'boldItalic' ? 'italic' : 'normal',
        substituted: false,
      }
    },
  }
}
