import {
  chainFontResolvers,
  fitFont,
  type FontResolution,
  type FontResolver,
  type FontResolveRequest,
  FURTHER_LETTERS,
  isInRanges,
  mergeFontSlices,
  normalizeFontFamilyKey,
  OfficeFontResolver,
  parseUnicodeRange,
  setBoundedCacheEntry,
  type StandIn,
  standInFor,
  throwIfFontResolutionAborted,
  woffToSfnt,
} from '@/text/fonts'
import { faceWeightOf, type OpenFontSlice } from './font-slices'
import { createDeviceFontResolver } from './local-fonts'

type FontFiles = () => Promise<{ readonly openFontSlices: readonly OpenFontSlice[] }>

/** Lists of files are long: those of further scripts and looks load with the first document that asks for one. */
const commonFiles: FontFiles = () => import('./open-font-files')
const FURTHER_FILES: Readonly<Record<string, FontFiles>> = {
  arabic: () => import('./arabic-font-files'),
  jp: () => import('./japanese-font-files'),
  kr: () => import('./korean-font-files'),
  tc: () => import('./traditional-chinese-font-files'),
  latin: () => import('./further-latin-font-files'),
  asian: () => import('./asian-letters-font-files'),
  emoji: () => import('./emoji-font-files'),
}
const FURTHER_LATIN = /^(?:archivo narrow|comic neue|eb garamond|montserrat|source sans pro)$/
const ASIAN =
  /^noto sans (?:hebrew|thai|devanagari|bengali|gurmukhi|gujarati|oriya|tamil|telugu|kannada|malayalam|myanmar)$/
function filesOf(family: string): FontFiles {
  const key = normalizeFontFamilyKey(family)
  const further = FURTHER_LATIN.test(key)
    ? 'latin'
    : ASIAN.test(key)
      ? 'asian'
      : /^noto (?:sans|serif|naskh|color) (\w+)$/.exec(key)?.[1]
  return FURTHER_FILES[further ?? ''] ?? commonFiles
}

const installed = new WeakMap<FontFaceSet, Map<FontFiles, Promise<void>>>()

/**
 * Makes the open fonts known to the page: Arimo, Tinos, Cousine, Carlito and others, which are as wide as the common
 * office fonts, and the Noto fonts for everything else, Chinese, symbols and equations among it. The browser loads each
 * file when a text first needs one of its characters. Japanese, Korean and Traditional Chinese come with the resolver.
 * Another window needs its own kind of `Face`: when one of ours arrives, it doesn't draw its texts again.
 */
export async function installOpenFonts(
  fontSet: FontFaceSet = document.fonts,
  Face: typeof FontFace = FontFace,
): Promise<void> {
  await Promise.all([installFiles(fontSet, commonFiles, Face), installFurtherLetters(fontSet, Face)])
}

const withLetters = new WeakSet<FontFaceSet>()

async function installFurtherLetters(fontSet: FontFaceSet, Face: typeof FontFace): Promise<void> {
  if (withLetters.has(fontSet)) return
  withLetters.add(fontSet)
  const lists = [FURTHER_FILES.arabic!, FURTHER_FILES.asian!, FURTHER_FILES.emoji!]
  try {
    // Texts with serifs name an Arabic font of their own.
    const [found] = await Promise.all([
      Promise.all(lists.map((files) => files())),
      installFiles(fontSet, FURTHER_FILES.arabic!, Face),
    ])
    for (const slice of found.flatMap(({ openFontSlices }) => openFontSlices))
      if (slice.family !== 'Noto Naskh Arabic') fontSet.add(faceOf(slice, FURTHER_LETTERS, Face))
  } catch (error) {
    // The next document asks for them again.
    withLetters.delete(fontSet)
    throw error
  }
}

function installFiles(fontSet: FontFaceSet, files: FontFiles, Face?: typeof FontFace): Promise<void> {
  let known = installed.get(fontSet)
  if (!known) {
    installed.set(fontSet, (known = new Map()))
    if (fontSet === document.fonts) window.addEventListener('online', () => renewFailedFaces(fontSet))
  }
  let done = known.get(files)
  if (!done) {
    done = files().then(({ openFontSlices }) => {
      for (const slice of openFontSlices) fontSet.add(faceOf(slice, slice.family, Face))
    })
    known.set(files, done)
    done.catch(() => known.delete(files))
  }
  return done
}

/**
 * Makes the letters of a Japanese or Korean text known to the page. Where it doesn't know them yet when it draws the
 * text, it loads all of those that Chinese fonts have of them. Nothing for other texts.
 */
export function installLettersOf(text: string, fontSet: FontFaceSet = document.fonts): Promise<void> | undefined {
  const files = /[\u3040-\u30ff]/.test(text) ? 'jp' : /[\uac00-\ud7af]/.test(text) ? 'kr' : undefined
  // A list that doesn't come is asked for again with the text's fonts.
  return files && installFiles(fontSet, FURTHER_FILES[files]!).catch(() => {})
}

/** Makes the East Asian letters of an open font known to the page by another name. */
export async function addEastAsianLetters(family: string, name: string): Promise<void> {
  const { openFontSlices } = await filesOf(family)()
  for (const slice of openFontSlices) {
    const ranges = slice.unicodeRange.split(',').filter((range) => parseInt(range.trim().slice(2), 16) >= 0x2e80)
    if (slice.family !== family || ranges.length === 0) continue
    document.fonts.add(faceOf({ ...slice, unicodeRange: ranges.join() }, name))
  }
}

/** Devices draw emoji by themselves, not all by files with colours. */
const OWN_EMOJI = ['Apple Color Emoji', 'Segoe UI Emoji', 'Noto Color Emoji']
  .map((name) => `local("${name}"), `)
  .join('')

function faceOf(slice: OpenFontSlice, name = slice.family, Face: typeof FontFace = FontFace): FontFace {
  const { family, weight, style, unicodeRange, url } = slice
  const source = `${family === 'Noto Color Emoji' ? OWN_EMOJI : ''}url(${JSON.stringify(url)})`
  const face = new Face(name, source, { weight: String(weight), style, unicodeRange })
  successors.set(face, () => faceOf(slice, name, Face))
  return face
}

const successors = new WeakMap<FontFace, () => FontFace>()

/** Browsers never ask again for a face that couldn't be fetched: once there is a connection, another takes its place. */
function renewFailedFaces(fontSet: FontFaceSet): void {
  for (const face of fontSet) {
    const successor = face.status === 'error' && successors.get(face)
    if (!successor) continue
    fontSet.delete(face)
    fontSet.add(successor())
  }
}

/**
 * Loads the bold and slanted Latin letters of the open fonts that the page draws with, one file after the other, so that
 * they are there without a connection, too.
 */
export async function fetchStylesAhead(fontSet: FontFaceSet = document.fonts): Promise<void> {
  const faces = [...fontSet].filter((face) => successors.has(face) && face.unicodeRange.startsWith('U+0-'))
  const drawn = new Set(faces.filter(({ status }) => status === 'loaded').map(({ family }) => family))
  for (const face of faces) {
    if (face.status !== 'unloaded' || !/^[47]00$/.test(face.weight) || !drawn.has(face.family)) continue
    if (!navigator.onLine) return
    try {
      await face.load()
    } catch {
      return
    }
  }
}

/** Merged fonts can have megabytes; the last ones serve the other texts of the same export. */
const FONTS_KEPT = 8

/**
 * Answers from the open fonts. For drawing, the answer comes once the characters can be drawn and measured under the
 * family's own name; for export it brings a font with the characters asked for; for measuring it only tells which it has.
 */
export function createOpenFontResolver(fontSet: FontFaceSet = document.fonts): FontResolver {
  const fonts = new Map<string, Promise<Uint8Array>>()
  async function answer(request: FontResolveRequest, standIn?: StandIn): Promise<FontResolution> {
    throwIfFontResolutionAborted(request)
    const files = filesOf(standIn?.family ?? request.family)
    if (files === FURTHER_FILES.emoji && request.purpose === 'export') {
      return { requestedFamily: request.family, missing: true, message: 'Emoji are exported as pictures.' }
    }
    const { openFontSlices } = await files()
    const slices = slicesFor(openFontSlices, {
      ...request,
      ...(standIn && { family: standIn.family }),
      ...(standIn?.weight && { weight: standIn.weight }),
    })
    const [first] = slices
    if (!first) return { requestedFamily: request.family, missing: true, message: `${request.family} is no open font.` }
    const found: FontResolution = {
      requestedFamily: request.family,
      resolvedFamily: first.family,
      weight: standIn?.weight ? (request.weight ?? 400) : first.weight,
      style: first.style,
      embeddingAllowed: true,
    }
    const substitute = standIn && { substituted: true }
    const ranges = slices.flatMap(({ unicodeRange }) => parseUnicodeRange(unicodeRange))
    const coverage = { coverage: 'known', hasGlyph: (codePoint: number) => isInRanges(codePoint, ranges) } as const
    if (request.purpose === 'measure') return { ...found, ...substitute, ...coverage }
    const characters = request.characters || ' '
    if (!standIn && request.purpose !== 'export') {
      await installFiles(fontSet, files)
      // Without a connection the page draws the letters by what it has. A font of the device in the name of this family
      // would take those of its other styles, too.
      await fontSet
        .load(`${first.style} ${first.weight} 16px ${JSON.stringify(first.family)}`, characters)
        .catch(() => {})
      throwIfFontResolutionAborted(request)
      return { ...found, ...coverage }
    }
    const needed = slicesWith(slices, characters)
    const key = [standIn && normalizeFontFamilyKey(request.family), ...needed.map(({ url }) => url)].join('\n')
    let font = fonts.get(key)
    if (!font) {
      font = Promise.all(needed.map(loadSlice)).then((loaded) => {
        const whole = mergeFontSlices(loaded)
        return standIn ? fitFont(whole, standIn, faceNameOf(first)) : whole
      })
      setBoundedCacheEntry(fonts, key, font, FONTS_KEPT)
      font.catch(() => fonts.delete(key))
    }
    const source = await font
    throwIfFontResolutionAborted(request)
    return { ...found, ...substitute, source, format: 'ttf', fingerprint: `open-font:${key}` }
  }

  return {
    async resolve(request) {
      const standIn = standInFor(request.family)
      if (!standIn?.latin) return answer(request, standIn)
      const [letters, others] = splitLetters(request.characters)
      const latin = await answer({ ...request, characters: letters }, standIn.latin)
      if (!others) return latin
      const main = await answer({ ...request, characters: others }, standIn)
      return { ...main, unicodeRange: OTHERS, fallbackFonts: [{ ...latin, unicodeRange: LETTERS }] }
    },
  }
}

/** Answers for every family: from the host, from the device for exported files, or from the open fonts. */
export const createOfficeFontResolver = (host?: FontResolver): FontResolver =>
  new OfficeFontResolver({ provider: chainFontResolvers(host, createDeviceFontResolver(), createOpenFontResolver()) })

/** What the Latin half of a stand-in draws, and the other half. */
const [LETTERS, OTHERS] = ['U+0-1FFF', 'U+2000-10FFFF']

function splitLetters(characters = ''): readonly [letters: string, others: string] {
  const isLetter = (character: string) => character < '\u2000'
  const all = Array.from(characters)
  return [all.filter(isLetter).join(''), all.filter((character) => !isLetter(character)).join('')]
}

const faceNameOf = ({ weight, style }: OpenFontSlice) =>
  style === 'italic' ? (weight > 400 ? 'boldItalic' : 'italic') : weight > 400 ? 'bold' : 'regular'

/** All slices of the family's face that comes nearest: some families have no italics or only one weight. */
function slicesFor(slices: readonly OpenFontSlice[], request: FontResolveRequest): readonly OpenFontSlice[] {
  const family = normalizeFontFamilyKey(request.family)
  const all = slices.filter((slice) => slice.family.toLowerCase() === family)
  const heaviest = Math.max(
    ...all.map(({ weight }) => weight).filter((weight) => weight <= faceWeightOf(request.weight)),
  )
  const weighted = all.filter(({ weight }) => weight === heaviest)
  const own = weighted.length > 0 ? weighted : all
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
  // What the page has drawn with is there without a connection, too, and its address changes with it.
  const response = await fetch(url, { cache: 'force-cache' })
  if (!response.ok) throw new Error(`Unable to load a font: HTTP ${response.status}.`)
  return woffToSfnt(new Uint8Array(await response.arrayBuffer()))
}
