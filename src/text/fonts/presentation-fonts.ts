import { chainFontResolvers } from './resolver-chain'
import type { FontResolution, FontResolver, FontResolveRequest } from './resolution'
import { recognizeFontContainer } from './sfnt'

export interface EmbeddedFontFace {
  /** Path of the part that holds the font. */
  readonly target?: string
  /** "External" for a target outside the package. */
  readonly targetMode?: string
  readonly partMissing?: boolean
}

export interface EmbeddedFont {
  readonly typeface?: string
  readonly regular?: EmbeddedFontFace
  readonly bold?: EmbeddedFontFace
  readonly italic?: EmbeddedFontFace
  readonly boldItalic?: EmbeddedFontFace
}

/** What the fonts of a presentation are read from. */
export interface PresentationFontSource {
  readonly properties: { readonly presentation?: { readonly embeddedFonts?: readonly EmbeddedFont[] } }
  /** The bytes of a part; nothing when the package lacks it. */
  loadPartBytes(path: string): Promise<Uint8Array | undefined> | Uint8Array | undefined
}

/** The largest font taken from a presentation, packed or unpacked. */
const MAX_FONT_BYTES = 64 * 1024 * 1024

/** The host's fonts first; a font of the presentation goes before a substitute of the host's. */
export function createEmbeddedFontResolver(source?: PresentationFontSource, host?: FontResolver): FontResolver {
  return chainFontResolvers(host, source && createDeckEmbeddedFontResolver(source))
}

/** Answers from the fonts that a presentation embeds. */
export function createDeckEmbeddedFontResolver(source: PresentationFontSource): FontResolver {
  return {
    async resolve(request) {
      const missing = (message: string): FontResolution => ({ requestedFamily: request.family, missing: true, message })
      const family = request.family.trim().toLocaleLowerCase()
      const fonts = source.properties.presentation?.embeddedFonts ?? []
      const font = fonts.find(({ typeface }) => typeface?.trim().toLocaleLowerCase() === family)
      if (!font) return missing('The presentation does not embed this font.')
      const face = chooseFace(font, request)
      if (!face?.target || face.targetMode === 'External' || face.partMissing) {
        return missing('The embedded font part is unavailable.')
      }
      const part = await source.loadPartBytes(face.target)
      if (!part) return missing('The embedded font part is missing.')

      let bytes: Uint8Array = part
      let format = recognizeFontContainer(bytes)
      if (!format && bytes[34] === 0x4c && bytes[35] === 0x50) {
        if (bytes.length > MAX_FONT_BYTES) return missing('The embedded EOT exceeds the font size limit.')
        try {
          const { eotToTtf } = await import('./eot')
          bytes = await eotToTtf(bytes, { maxOutputBytes: MAX_FONT_BYTES })
        } catch {
          return missing('The embedded EOT could not be decoded.')
        }
        format = recognizeFontContainer(bytes)
      }
      if (!format) return missing('The embedded font uses a container the browser cannot load directly.')
      return {
        requestedFamily: request.family,
        resolvedFamily: font.typeface ?? request.family,
        source: bytes,
        format,
        fingerprint: `pptx:${face.target}`,
      }
    },
  }
}

const FACE_ORDER = {
  boldItalic: ['boldItalic', 'bold', 'italic', 'regular'],
  bold: ['bold', 'regular', 'boldItalic', 'italic'],
  italic: ['italic', 'regular', 'boldItalic', 'bold'],
  regular: ['regular', 'bold', 'italic', 'boldItalic'],
} as const

function chooseFace(font: EmbeddedFont, { weight = 400, style }: FontResolveRequest): EmbeddedFontFace | undefined {
  const isBold = weight >= 600
  const wanted = style === 'italic' ? (isBold ? 'boldItalic' : 'italic') : isBold ? 'bold' : 'regular'
  const slot = FACE_ORDER[wanted].find((name) => font[name])
  return slot && font[slot]
}
