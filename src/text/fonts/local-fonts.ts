/*
 * Resolves a font request against a fixed list of device faces. The family key must match; slant
 * and then weight only rank the faces that remain, so a known family gets an answer even in
 * another style. The chosen face's bytes are then read, and its container format and embedding
 * rights come from those bytes, not from the face's description.
 */
import { normalizeFontFamilyKey } from './family-key'
import { type FontResolver, type FontResolveRequest, throwIfFontResolutionAborted } from './resolution'
import { FS_TYPE, readFsType, recognizeFontContainer } from './sfnt'

/** A face installed on the device. */
export interface LocalFontFace {
  readonly family: string
  readonly postscriptName: string
  /** Style name such as "SemiBold Italic". */
  readonly style?: string
  readonly fingerprint?: string
  bytes(): Promise<Uint8Array>
}

/** Answers from the faces installed on the device; each is read once. */
export function createLocalFontResolver(faces: readonly LocalFontFace[]): FontResolver {
  const sources = new Map<LocalFontFace, Promise<Uint8Array>>()
  const readOnce = (face: LocalFontFace) => {
    let source = sources.get(face)
    if (!source) {
      source = face.bytes()
      sources.set(face, source)
      // A failed read leaves the map, so a later request tries again, while requests already
      // waiting share the rejection.
      source.catch(() => sources.delete(face))
    }
    return source
  }
  return {
    async resolve(request) {
      throwIfFontResolutionAborted(request)
      const { family } = request
      const face = matchFace(faces, request)
      if (!face) return { requestedFamily: family, missing: true, message: `No local font matched ${family}.` }
      const source = await readOnce(face)
      // The abort may have come during the read; the bytes stay stored for the next request.
      throwIfFontResolutionAborted(request)
      const { allowed, message } = localFontEmbeddingPermission(source)
      return {
        requestedFamily: family,
        resolvedFamily: face.family,
        source,
        format: recognizeFontContainer(source),
        postScriptName: face.postscriptName,
        fingerprint: face.fingerprint ?? `local-font:${face.postscriptName}`,
        weight: fontWeightFromStyleName(face.style ?? ''),
        style: isItalic(face) ? 'italic' : 'normal',
        ...(allowed !== undefined && { embeddingAllowed: allowed }),
        ...(message !== undefined && { message }),
      }
    },
  }
}

/** The face of the family with the right slant, and of these the one nearest in weight. */
function matchFace(faces: readonly LocalFontFace[], request: FontResolveRequest): LocalFontFace | undefined {
  const key = normalizeFontFamilyKey(request.family)
  // A wrong slant costs more than named weights lie apart. For 700 italic, "Light Italic" is 400
  // away and an upright "Bold" 1000, so the light one wins.
  const distance = (face: LocalFontFace) =>
    (isItalic(face) === (request.style === 'italic') ? 0 : 1000) +
    Math.abs(fontWeightFromStyleName(face.style ?? '') - (request.weight ?? 400))
  // On a tie the earlier face stays: with 400 asked, 300 and 500 are equally near.
  return faces
    .filter((face) => normalizeFontFamilyKey(face.family) === key)
    .reduce<LocalFontFace | undefined>(
      (best, face) => (best && distance(best) <= distance(face) ? best : face),
      undefined,
    )
}

function isItalic({ style = '' }: LocalFontFace): boolean {
  return /italic|oblique/i.test(style)
}

/**
 * The first match wins, so compound names stand before their last word: "semi bold" also contains
 * the word "bold" and would otherwise give 700.
 */
const WEIGHT_NAMES: readonly (readonly [RegExp, number])[] = [
  [/\b(?:thin|hairline)\b/, 100],
  [/\b(?:extra light|extralight|ultra light|ultralight)\b/, 200],
  [/\blight\b/, 300],
  [/\b(?:semi bold|semibold|demi bold|demibold)\b/, 600],
  [/\b(?:extra bold|extrabold|ultra bold|ultrabold)\b/, 800],
  [/\b(?:black|heavy)\b/, 900],
  [/\bbold\b/, 700],
  [/\bmedium\b/, 500],
]

export function fontWeightFromStyleName(style: string): number {
  // An underscore counts as a word character for `\b`, so "Bold_Italic" gives 700 only once it is
  // a space.
  const words = style.replace(/[-_]/g, ' ').toLocaleLowerCase()
  return WEIGHT_NAMES.find(([name]) => name.test(words))?.[1] ?? 400
}

/** Whether a font lets itself be embedded in exported files; nothing when it doesn't tell. */
export function localFontEmbeddingPermission(bytes: Uint8Array): { allowed?: boolean; message?: string } {
  const rights = readFsType(bytes)
  // The empty object keeps `embeddingAllowed` out of the answer, so unknown rights don't pass for
  // a permission.
  if (rights === undefined) return {}
  if (rights & FS_TYPE.restricted) return { allowed: false, message: 'The local font marks embedding as restricted.' }
  if (rights & FS_TYPE.bitmapsOnly) return { allowed: false, message: 'The local font permits bitmap embedding only.' }
  if (rights & FS_TYPE.noSubsetting) {
    return { allowed: false, message: 'The local font forbids subsetting, so it is not embedded.' }
  }
  return { allowed: true }
}
