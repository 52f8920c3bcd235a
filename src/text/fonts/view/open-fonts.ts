import {
  type FontResolution,
  type FontResolver,
  type FontResolveRequest,
  isInRanges,
  mergeFontSlices,
  normalizeFontFamilyKey,
  parseUnicodeRange,
  setBoundedCacheEntry,
  throwIfFontResolutionAborted,
  woffToSfnt,
} from '@/text/fonts'
import type { OpenFontSlice } from './open-font-files'

const installed = new WeakMap<FontFaceSet, Promise<void>>()

/**
 * Makes the open fonts known to the page: Arimo, Tinos, Cousine, Carlito and Caladea, which are as wide as the common
 * office fonts, and the Noto fonts for everything else, Chinese, symbols and equations among it. The browser loads each
 * file when a text first needs one of its characters.
 */
export function installOpenFonts(fontSet: FontFaceSet = document.fonts): Promise<void> {
  let done = installed.get(fontSet)
  if (!done) {
    done = import('./open-font-files').then(({ openFontSlices }) => {
      for (const { family, weight, style, unicodeRange, url } of openFontSlices) {
        fontSet.add(
          new FontFace(family, `url(${JSON.stringify(url)})`, { weight: String(weight), style, unicodeRange }),
        )
      }
    })
    installed.set(fontSet, done)
    done.catch(() => installed.delete(fontSet))
  }
  return done
}

/** Merged fonts can have megabytes; the last ones serve the other texts of the same export. */
const FONTS_KEPT = 8

/**
 * Answers from the open fonts. For drawing, the answer comes once the characters can be drawn and measured under the
 * family's own name; for other purposes it brings a font with the characters asked for.
 */
export function createOpenFontResolver(fontSet: FontFaceSet = document.fonts): FontResolver {
  const fonts = new Map<string, Promise<Uint8Array>>()
  return {
    async resolve(request) {
      throwIfFontResolutionAborted(request)
      const { openFontSlices } = await import('./open-font-files')
      const slices = slicesFor(openFontSlices, request)
      const [first] = slices
      if (!first)
        return { requestedFamily: request.family, missing: true, message: `${request.family} is no open font.` }
      const answer: FontResolution = {
        requestedFamily: request.family,
        resolvedFamily: first.family,
        weight: first.weight,
        style: first.style,
        embeddingAllowed: true,
      }
      const characters = request.characters || ' '
      if ((request.purpose ?? 'render') === 'render') {
        const ranges = slices.flatMap(({ unicodeRange }) => parseUnicodeRange(unicodeRange))
        await installOpenFonts(fontSet)
        await fontSet.load(`${first.style} ${first.weight} 16px ${JSON.stringify(first.family)}`, characters)
        throwIfFontResolutionAborted(request)
        return { ...answer, coverage: 'known', hasGlyph: (codePoint) => isInRanges(codePoint, ranges) }
      }
      const needed = slicesWith(slices, characters)
      const key = needed.map(({ url }) => url).join('\n')
      let font = fonts.get(key)
      if (!font) {
        font = Promise.all(needed.map(loadSlice)).then(mergeFontSlices)
        setBoundedCacheEntry(fonts, key, font, FONTS_KEPT)
        font.catch(() => fonts.delete(key))
      }
      const source = await font
      throwIfFontResolutionAborted(request)
      return { ...answer, source, format: 'ttf', fingerprint: `open-font:${key}` }
    },
  }
}

/** All slices of the family's face that comes nearest; Chinese families have no italics. */
function slicesFor(slices: readonly OpenFontSlice[], request: FontResolveRequest): readonly OpenFontSlice[] {
  const family = normalizeFontFamilyKey(request.family)
  const weight = (request.weight ?? 400) >= 600 ? 700 : 400
  const own = slices.filter((slice) => slice.family.toLowerCase() === family && slice.weight === weight)
  const styled = own.filter((slice) => slice.style === (request.style ?? 'normal'))
  return styled.length > 0 ? styled : own
}

/** The slices with these characters, the common letters first; those alone where no slice has any. */
function slicesWith(slices: readonly OpenFontSlice[], characters: string): readonly OpenFontSlice[] {
  const points = Array.from(characters, (character) => character.codePointAt(0)!)
  const needed = slices.filter(({ unicodeRange }) => {
    const ranges = parseUnicodeRange(unicodeRange)
    return points.some((point) => isInRanges(point, ranges))
  })
  return needed.length > 0 ? [...needed].reverse() : slices.slice(-1)
}

async function loadSlice({ url }: OpenFontSlice): Promise<Uint8Array> {
  const response = await fetch(url)
  if (!response.ok) throw new Error(`Unable to load a font: HTTP ${response.status}.`)
  return woffToSfnt(new Uint8Array(await response.arrayBuffer()))
}
