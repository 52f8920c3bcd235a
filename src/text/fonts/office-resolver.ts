import { classifyScript, type ScriptTag, splitGraphemes } from '@/text/scripts'
import { setBoundedCacheEntry } from './bounded-cache'
import { findFontCatalogRow, scriptFallbackFamilies } from './catalog'
import { readSfntCmapCoverage } from './coverage'
import { normalizeFontFamilyKey } from './family-key'
import {
  failureMessage,
  type FontResolution,
  type FontResolver,
  type FontResolveRequest,
  isAbortError,
  isSameFontFace,
  isSameFontFamily,
  isUsableFont,
  normalizeFontResolution,
  throwIfFontResolutionAborted,
} from './resolution'
import { isSymbolFontFamily, isWingdingsFamily } from './symbol-fonts'
import { resolveThemeFontSlot } from './theme-slots'
import { unicodeRangeOf } from './unicode-range'

export interface OfficeFontResolverOptions {
  readonly provider: FontResolver
  /** Family → other names of the same font, as the document gives them. */
  readonly previewAlternates?: ReadonlyMap<string, readonly string[]>
  /** Whether exported files may use the alternates too. */
  readonly allowExportAlternates?: boolean
}

/** A part of a text that one face draws. */
export interface ResolvedText {
  readonly text: string
  readonly resolution: FontResolution
}

/** Answers can hold whole fonts. */
const ANSWERS_KEPT = 128

/**
 * Makes complete answers of a provider's: a substitute where the family is missing, the characters that a face has,
 * and further faces for those it lacks. A face of the family asked for always goes before a substitute.
 */
export class OfficeFontResolver implements FontResolver {
  private readonly options: OfficeFontResolverOptions
  /** Alternates by the key of their family. */
  private readonly alternates: ReadonlyMap<string, readonly string[]>
  private readonly answers = new Map<string, FontResolution>()

  constructor(options: OfficeFontResolverOptions) {
    this.options = options
    this.alternates = new Map(
      Array.from(options.previewAlternates ?? [], ([family, names]) => [normalizeFontFamilyKey(family), names]),
    )
  }

  async resolve(request: FontResolveRequest): Promise<FontResolution> {
    throwIfFontResolutionAborted(request)
    const key = JSON.stringify([
      request.format,
      request.documentId,
      normalizeFontFamilyKey(request.family),
      request.weight,
      request.style,
      request.language,
      request.characters,
      request.otherFamilies,
      request.purpose,
    ])
    const known = this.answers.get(key)
    if (known) return { ...known, requestedFamily: request.family }
    const main = await this.mainFace(request)
    const fallbackFonts = await this.glyphFallbacks(request, main)
    const answer = fallbackFonts.length > 0 ? { ...main, fallbackFonts } : main
    // What is missing now may be there the next time: the host can install a font.
    if (!answer.missing) setBoundedCacheEntry(this.answers, key, answer, ANSWERS_KEPT)
    return answer
  }

  /** The parts of a text, in order, each with the face that has its characters. */
  async resolveText(request: FontResolveRequest, text: string): Promise<ResolvedText[]> {
    const main = await this.resolve({ ...request, characters: [...new Set(text)].join('') })
    const faces = [main, ...(main.fallbackFonts ?? [])]
    const pieces: { text: string; resolution: FontResolution }[] = []
    for (const grapheme of splitGraphemes(text)) {
      const codePoints = visibleCodePoints(grapheme)
      const last = pieces.at(-1)
      // Blanks stay with what stands before them, so that words don't fall apart.
      const resolution =
        codePoints.length === 0 && last
          ? last.resolution
          : (faces.find((face) => isUsableFont(face) && codePoints.every((point) => hasGlyph(face, point))) ?? main)
      if (last && (last.resolution === resolution || isSameFontFace(last.resolution, resolution))) last.text += grapheme
      else pieces.push({ text: grapheme, resolution })
    }
    return pieces
  }

  private async mainFace(request: FontResolveRequest): Promise<FontResolution> {
    const family = resolveThemeFontSlot(request.family, undefined)
    if (!family?.trim()) {
      return { requestedFamily: request.family, missing: true, message: 'The theme font has no family.' }
    }
    const own = await this.ownFace(request)
    if (isOwnFace(own, request.family)) return withCoverage({ ...own, substituted: false, reason: 'EXACT' })

    const alternates = this.alternates.get(normalizeFontFamilyKey(request.family)) ?? []
    if (request.purpose !== 'export' || this.options.allowExportAlternates) {
      for (const name of alternates) {
        const face = await this.ask({ ...request, family: name })
        if (isOwnFace(face, name)) {
          return withCoverage({ ...face, requestedFamily: request.family, resolvedFamily: name, substituted: true })
        }
      }
    }
    // The codes of symbol fonts would show as letters in any other font.
    if (isWingdingsFamily(request.family) || isSymbolFontFamily(request.family)) return own

    const row = findFontCatalogRow(request.family)
    if (isUsableFont(own)) {
      const listed = row?.fallbacks.some((name) => isSameFontFamily(own.resolvedFamily, name))
      return withCoverage({
        ...own,
        substituted: true,
        ...(listed && row && { compatibility: row.compatibility }),
      })
    }
    const script = mainScript(request.characters ?? '', request.language)
    const scriptFamilies = scriptFallbackFamilies(script, row?.kind ?? 'sans')
    for (const name of [...(row?.fallbacks ?? []), ...scriptFamilies]) {
      const face = await this.ask({ ...request, family: name })
      if (isOwnFace(face, name)) {
        return withCoverage({
          ...face,
          requestedFamily: request.family,
          resolvedFamily: name,
          substituted: true,
          compatibility: row?.fallbacks.includes(name) ? row.compatibility : 'SCRIPT_FALLBACK',
        })
      }
    }
    return own
  }

  /** The family's face of this weight and style, or its regular one, which is then drawn bold or slanted. */
  private async ownFace(request: FontResolveRequest): Promise<FontResolution> {
    const answer = await this.ask(request)
    const isRegular = (request.weight ?? 400) < 600 && request.style !== 'italic'
    if (isRegular || isOwnFace(answer, request.family)) return answer
    const regular = await this.ask({ ...request, weight: 400, style: 'normal' })
    if (!isOwnFace(regular, request.family)) return answer
    return { ...regular, weight: 400, style: 'normal', originalStyleUnavailable: true }
  }

  /** Faces for the characters that the main one surely lacks, beside those that the provider named itself. */
  private async glyphFallbacks(request: FontResolveRequest, main: FontResolution): Promise<FontResolution[]> {
    const fallbacks = await Promise.all((main.fallbackFonts ?? []).map(withCoverage))
    if (isWingdingsFamily(request.family) || isSymbolFontFamily(request.family)) return fallbacks
    const faces = isUsableFont(main) ? [main, ...fallbacks] : fallbacks
    let lacking = visibleCodePoints(request.characters ?? '').filter(
      (point) => !faces.some((face) => hasGlyph(face, point)),
    )
    const row = findFontCatalogRow(request.family)
    const asked = new Set<string>()
    for (let next = lacking[0]; next !== undefined; next = lacking[0]) {
      const script = classifyScript(String.fromCodePoint(next), request.language)
      const candidates = [
        ...(request.otherFamilies ?? []),
        ...(row?.fallbacks ?? []),
        ...scriptFallbackFamilies(script, row?.kind ?? 'sans'),
      ]
      const name = candidates.find((candidate) => !asked.has(candidate))
      if (name === undefined) {
        lacking = lacking.slice(1)
        continue
      }
      asked.add(name)
      const characters = String.fromCodePoint(...lacking)
      const face = await withCoverage(await this.ask({ ...request, family: name, characters }))
      const drawn = new Set(face.coverage === 'known' ? lacking.filter((point) => face.hasGlyph!(point)) : [])
      if (!isOwnFace(face, name) || drawn.size === 0) continue
      fallbacks.push({
        ...face,
        requestedFamily: request.family,
        resolvedFamily: name,
        substituted: true,
        reason: 'GLYPH_FALLBACK',
        unicodeRange: unicodeRangeOf(drawn),
      })
      lacking = lacking.filter((point) => !drawn.has(point))
    }
    return fallbacks
  }

  private async ask(request: FontResolveRequest): Promise<FontResolution> {
    try {
      const answer = await this.options.provider.resolve(request)
      throwIfFontResolutionAborted(request)
      return normalizeFontResolution(request.family, answer)
    } catch (error) {
      throwIfFontResolutionAborted(request)
      if (isAbortError(error)) throw error
      return { requestedFamily: request.family, missing: true, message: failureMessage(error) }
    }
  }
}

/** The script of most characters, Latin when there are none. */
function mainScript(characters: string, language: string | undefined): ScriptTag {
  const counts = new Map<ScriptTag, number>([['latin', 0]])
  for (const character of characters) {
    const script = classifyScript(character, language)
    if (script !== 'unknown') counts.set(script, (counts.get(script) ?? 0) + 1)
  }
  return [...counts].reduce((most, next) => (next[1] > most[1] ? next : most))[0]
}

function isOwnFace(answer: FontResolution, family: string): boolean {
  return (
    isUsableFont(answer) &&
    !answer.substituted &&
    (answer.resolvedFamily === undefined || isSameFontFamily(answer.resolvedFamily, family))
  )
}

/** True too where the characters of a face are unknown. */
function hasGlyph(face: FontResolution, codePoint: number): boolean {
  return face.hasGlyph?.(codePoint) ?? true
}

/** The code points that need a glyph: no blanks, controls, joiners or variation selectors. */
function visibleCodePoints(text: string): number[] {
  return Array.from(text.replace(/[\s\p{C}\uFE00-\uFE0F]/gu, ''), (character) => character.codePointAt(0)!)
}

async function withCoverage(face: FontResolution): Promise<FontResolution> {
  if (face.coverage === 'known' && face.hasGlyph) return face
  const { source } = face
  const bytes =
    source instanceof Uint8Array
      ? source
      : source instanceof ArrayBuffer
        ? new Uint8Array(source)
        : source instanceof Blob
          ? new Uint8Array(await source.arrayBuffer())
          : undefined
  const covers = bytes && readSfntCmapCoverage(bytes)
  if (covers) return { ...face, coverage: 'known', hasGlyph: covers }
  return face.hasGlyph ? { ...face, coverage: 'known' } : { ...face, coverage: 'unknown' }
}
