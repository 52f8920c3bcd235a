import {
  type FontRequirement,
  type FontResolution,
  type FontResolver,
  isInRanges,
  normalizeFontFamilyKey,
  parseUnicodeRange,
} from '@/text/fonts'
import type { FontLineMetrics } from '@/word/layout'
import { hasKnownLines } from './font-usage'

/** An ideograph that a face lacks, and the family that has it. */
interface Alternate {
  readonly face: FontRequirement
  readonly character: string
  readonly family: string
}

/** Whether the answer is a file of the very face that was asked for, or one that the page makes bold or slanted. */
function isExactFace(answer: FontResolution, { weight = 400, style = 'normal' }: FontRequirement): boolean {
  const { weight: given = 400, style: drawn = 'normal', source } = answer
  const isSame = given === weight && drawn === style
  const isMadeSo = (given === weight || (given === 400 && weight === 700)) && (drawn === style || drawn === 'normal')
  return (
    (answer.originalStyleUnavailable ? !isSame && isMadeSo : isSame) &&
    !answer.missing &&
    answer.substituted === false &&
    answer.compatibility === undefined &&
    answer.sizeAdjust === undefined &&
    answer.coverage === 'known' &&
    answer.hasGlyph !== undefined &&
    Boolean(answer.resolvedFamily && answer.fingerprint) &&
    source !== undefined &&
    typeof source !== 'string'
  )
}

/** What a host's fonts have in place of the ideographs that a face lacks. Nothing where they don't tell for certain. */
export async function findAlternates(
  resolver: FontResolver,
  face: FontRequirement,
  request: { readonly documentId?: string; readonly signal?: AbortSignal } = {},
): Promise<readonly Alternate[]> {
  const answer = await resolver.resolve({ ...face, ...request, format: 'docx' })
  const own = normalizeFontFamilyKey(face.family)
  const isOwn = normalizeFontFamilyKey(answer.resolvedFamily ?? '') === own
  if (!isExactFace(answer, face) || answer.reason !== 'EXACT' || !isOwn || answer.unicodeRange) return []
  let others: readonly { readonly other: FontResolution; readonly has: (codePoint: number) => boolean }[]
  try {
    others = (answer.fallbackFonts ?? []).map((other) => {
      const ranges = other.unicodeRange === undefined ? undefined : parseUnicodeRange(other.unicodeRange)
      return { other, has: (codePoint) => !ranges || isInRanges(codePoint, ranges) }
    })
  } catch {
    // Faces for characters that nobody can tell are no answer.
    return []
  }
  return Array.from(face.characters ?? '').flatMap((character): readonly Alternate[] => {
    const codePoint = character.codePointAt(0)!
    if (answer.hasGlyph!(codePoint) !== false) return []
    const [only, ...more] = others.filter(({ other, has }) => has(codePoint) && other.hasGlyph?.(codePoint) !== false)
    if (!only || more.length > 0) return []
    const { other } = only
    const family = other.resolvedFamily ?? ''
    const isSure = other.reason === 'GLYPH_FALLBACK' && isExactFace(other, face) && other.hasGlyph!(codePoint) === true
    return isSure && hasKnownLines(family) && normalizeFontFamilyKey(family) !== own
      ? [{ face, character, family }]
      : []
  })
}

const keyOf = (family: string, weight = 400, isItalic: boolean, character: string) =>
  `${normalizeFontFamilyKey(family)} ${weight} ${isItalic} ${character}`

/** Finds the family of an ideograph while text is laid out. Nothing when there are no alternates. */
export function alternateLookup(alternates: readonly Alternate[]): FontLineMetrics['alternate'] {
  if (alternates.length === 0) return undefined
  const families = new Map(
    alternates.map(({ face, character, family }) => {
      return [keyOf(face.family, face.weight, face.style === 'italic', character), family] as const
    }),
  )
  return (family, weight, isItalic, character) => families.get(keyOf(family, weight, isItalic, character))
}

/** The faces to load so that alternates can be drawn. */
export function alternateFaces(alternates: readonly Alternate[]): FontRequirement[] {
  const faces = new Map<string, FontRequirement>()
  for (const { face, character, family } of alternates) {
    const key = keyOf(family, face.weight, face.style === 'italic', '')
    const characters = (faces.get(key)?.characters ?? '') + character
    faces.set(key, { ...face, family, characters, purpose: 'render' })
  }
  return [...faces.values()]
}
