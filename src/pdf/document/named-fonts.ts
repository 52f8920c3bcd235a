/*
 * Finds the fonts of a drawn page that the file names without embedding, collects the characters
 * the device can't draw, and adds font faces for them to the page's document. The faces carry the
 * family name that the renderer falls back to, so drawing the page again picks them up. Runs go
 * one after another because they share the record of loaded characters and faces. The revision
 * tells a caller whether a second drawing is worth it.
 */
import type { PDFPageProxy } from 'pdfjs-dist'
import type { FontResolver } from '@/text/fonts'

/** As the renderer keeps it. */
interface RendererFont {
  readonly missingFile?: boolean
  readonly bold?: boolean
  readonly italic?: boolean
  readonly systemFontInfo?: {
    readonly baseFontName: string
    /** A family that the renderer asks after the font's own name, and that only this document uses. */
    readonly loadedName: string
  } | null
}

interface Loaded {
  readonly characters: Set<string>
  faces: readonly FontFace[]
}

/** Brings letters for fonts that a file names without holding them, where the device has none. */
export class NamedFonts {
  private readonly loaded = new Map<string, Loaded>()
  /**
   * The tail of the queue of runs. A failed run rejects for its own caller, but the stored tail
   * swallows the error so that later pages still get their turn.
   */
  private running: Promise<void> = Promise.resolve()
  /** Rises when letters arrive. */
  revision = 0

  constructor(private readonly host?: FontResolver) {}

  /** Whether a page can be drawn better than it was at a revision. Its fonts are known once it is drawn. */
  async load(page: PDFPageProxy, drawnAt: number): Promise<boolean> {
    if (typeof document === 'undefined') return false
    const fonts = new Map<string, RendererFont>()
    for (const [name, data] of page.commonObjs as Iterable<[string, RendererFont | null]>) {
      if (data?.missingFile && data.systemFontInfo) fonts.set(name, data)
    }
    if (fonts.size === 0) return false
    const run = this.running.then(() => this.loadLetters(page, fonts))
    this.running = run.catch(() => undefined)
    await run
    // Letters fetched for another page count too: if two pages were drawn at revision 0 and the
    // first run raises it to 1, the second page is drawn again even if its own run adds nothing.
    return this.revision > drawnAt
  }

  private async loadLetters(page: PDFPageProxy, fonts: ReadonlyMap<string, RendererFont>): Promise<void> {
    const [{ items }, { createOfficeFontResolver, isDrawnAsBox }] = await Promise.all([
      page.getTextContent({ disableNormalization: true }),
      import('@/text/fonts/view'),
    ])
    const texts = new Map<RendererFont, Set<string>>()
    for (const item of items) {
      const font = 'str' in item && fonts.get(item.fontName)
      if (!font) continue
      const characters = texts.get(font) ?? new Set()
      texts.set(font, characters)
      for (const character of item.str) characters.add(character)
    }
    const resolver = createOfficeFontResolver(this.host)
    const isBox = new Map<number, boolean>()
    /** Scripts are missing whole. */
    const isLacking = (character: string) => {
      // Characters are judged in blocks of 256 code points, by the first one met. U+3057 falls in
      // block 0x30, so its answer also holds for U+304F. Anything below U+0300 counts as present.
      const block = character.codePointAt(0)! >> 8
      if (block < 3) return false
      if (!isBox.has(block)) isBox.set(block, isDrawnAsBox(character))
      return isBox.get(block)!
    }
    const loads = Array.from(texts, async ([{ systemFontInfo, bold, italic }, characters]) => {
      const { baseFontName, loadedName } = systemFontInfo!
      const loaded = this.loaded.get(loadedName) ?? { characters: new Set(), faces: [] }
      const before = loaded.characters.size
      for (const character of characters) if (isLacking(character)) loaded.characters.add(character)
      // Nothing new is lacking, so the faces in place still serve and the revision stays.
      if (loaded.characters.size === before) return
      this.loaded.set(loadedName, loaded)
      const look = { weight: bold ? 700 : 400, style: italic ? 'italic' : 'normal' } as const
      const answer = await resolver.resolve({
        format: 'pdf',
        family: baseFontName.replace(/[-,](?:bold|italic|regular|oblique)+$/i, ''),
        ...look,
        purpose: 'export',
        characters: [...loaded.characters].join(''),
      })
      const faces = [answer, ...(answer.fallbackFonts ?? [])].flatMap(({ source, unicodeRange }) =>
        source instanceof Uint8Array
          ? new FontFace(loadedName, source as Uint8Array<ArrayBuffer>, {
              weight: String(look.weight),
              style: look.style,
              ...(unicodeRange && { unicodeRange }),
            })
          : [],
      )
      // The new faces cover the earlier characters as well, so they replace the old ones. They
      // load first, so that the old ones stay in use until the swap.
      await Promise.all(faces.map((face) => face.load()))
      for (const face of loaded.faces) document.fonts.delete(face)
      for (const face of faces) document.fonts.add(face)
      loaded.faces = faces
      this.revision += 1
    })
    await Promise.all(loads)
  }

  dispose(): void {
    for (const { faces } of this.loaded.values()) for (const face of faces) document.fonts.delete(face)
    this.loaded.clear()
  }
}
