import { type FontResolution, type FontResolver, loadPdfFonts, OfficeFontResolver } from '@/text/fonts'

/** One wrapper for each resolver, so that it remembers its answers. */
const wrappers = new WeakMap<FontResolver, OfficeFontResolver>()

function wrapped(resolver: FontResolver): OfficeFontResolver {
  if (resolver instanceof OfficeFontResolver) return resolver
  let wrapper = wrappers.get(resolver)
  if (!wrapper) wrappers.set(resolver, (wrapper = new OfficeFontResolver({ provider: resolver })))
  return wrapper
}

/** A font file that shows all of a text; nothing for text that the font of every PDF reader shows. */
export async function resolveDefaultPdfFont(text: string, resolver?: FontResolver): Promise<Uint8Array | undefined> {
  if (!resolver) return undefined
  const characters = [...new Set(text)].filter((character) => !/[\r\n\t]/.test(character))
  const { Encodings } = await import('@pdf-lib/standard-fonts')
  const isPlain = (character: string) => Encodings.WinAnsi.canEncodeUnicodeCodePoint(character.codePointAt(0)!)
  if (characters.every(isPlain)) return undefined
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
  for (const candidate of [...(answer.fallbackFonts ?? []), answer]) {
    const bytes = await programOf(candidate, fonts)
    if (!bytes) continue
    const font = create(bytes as Buffer) as { hasGlyphForCodePoint?: (codePoint: number) => boolean }
    if (characters.every((character) => font.hasGlyphForCodePoint?.(character.codePointAt(0)!))) return bytes
  }
  throw new Error('No available default PDF font supports all characters in this text.')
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
