import { type FontResolution, type FontResolver, loadPdfFonts, OfficeFontResolver } from '@/text/fonts'
import { isEmoji, isUnseen, signsOf } from '../model'

/** One wrapper for each resolver, so that it remembers its answers. */
const wrappers = new WeakMap<FontResolver, OfficeFontResolver>()

function wrapped(resolver: FontResolver): OfficeFontResolver {
  if (resolver instanceof OfficeFontResolver) return resolver
  let wrapper = wrappers.get(resolver)
  if (!wrapper) wrappers.set(resolver, (wrapper = new OfficeFontResolver({ provider: resolver })))
  return wrapper
}

/**
 * Font files that show a text together: one wherever one is enough. None for text that the font of every PDF reader
 * shows.
 */
export async function resolvePdfFonts(text: string, resolver?: FontResolver): Promise<Uint8Array[]> {
  if (!resolver) return []
  // Emoji come as pictures.
  const letters = signsOf(text).filter((sign) => !isEmoji(sign) && !isUnseen(sign))
  const characters = [...new Set(letters)]
  const { Encodings } = await import('@pdf-lib/standard-fonts')
  const isPlain = (character: string) => Encodings.WinAnsi.canEncodeUnicodeCodePoint(character.codePointAt(0)!)
  if (characters.every(isPlain)) return []
  const chosen: Uint8Array[] = []
  let missing = characters
  while (missing.length) {
    // Fonts for all scripts at once may hold none for a rare one.
    const found = (await bestFontFor(missing, resolver)) ?? (await bestFontFor(missing.slice(0, 1), resolver))
    if (!found) {
      const failure = new Error('No available default PDF font supports all characters in this text.')
      throw Object.assign(failure, { code: 'MissingGlyphs', details: { character: missing[0] } })
    }
    chosen.push(found.bytes)
    missing = missing.filter((character) => !found.has(character))
  }
  return chosen
}

/** The font that shows most of these characters; nothing when none shows any. */
async function bestFontFor(characters: readonly string[], resolver: FontResolver) {
  const [answer, fonts, { create }] = await Promise.all([
    wrapped(resolver).resolve({
      family: 'Noto Sans',
      weight: 400,
      style: 'normal',
      format: 'pdf',
      purpose: 'export',
      characters: characters.join(''),
    }),
    loadPdfFonts(),
    import('fontkit'),
  ])
  let best: { readonly bytes: Uint8Array; readonly has: (character: string) => boolean } | undefined
  let most = 0
  for (const candidate of [...(answer.fallbackFonts ?? []), answer]) {
    const bytes = await programOf(candidate, fonts)
    if (!bytes) continue
    const font = create(bytes as Buffer) as { hasGlyphForCodePoint?: (codePoint: number) => boolean }
    const has = (character: string) => font.hasGlyphForCodePoint?.(character.codePointAt(0)!) === true
    const count = characters.filter(has).length
    if (count > most) [best, most] = [{ bytes, has }, count]
    if (most === characters.length) break
  }
  return best
}

async function programOf(
  answer: FontResolution,
  { loadExportFontBytes, stripAatTables, fontOutlineKind }: Awaited<ReturnType<typeof loadPdfFonts>>,
): Promise<Uint8Array | undefined> {
  if (answer.missing || answer.embeddingAllowed === false) return undefined
  const loaded = await loadExportFontBytes(answer)
  if (!loaded) return undefined
  const bytes = stripAatTables(loaded)
  const kind = fontOutlineKind(bytes)
  return kind === 'truetype' || (kind === 'cff' && answer.embeddingAllowed === true) ? bytes : undefined
}
