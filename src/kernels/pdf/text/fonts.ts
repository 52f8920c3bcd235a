import type { PdfFile, PdfValue } from '@/kernels/pdf-core'
import { embeddedFont } from './embedded-font'
import { documentFont, standardFont, type TextFont } from './font'

/** Font files that were sent with an edit. */
export interface SentFonts {
  readonly form?: Uint8Array
  readonly annotation?: Uint8Array
}

/** The fonts of one edit: each is written once, whatever it is used for. */
export class EditFonts {
  private readonly embedded = new Map<keyof SentFonts, TextFont>()
  private standard: TextFont | undefined

  constructor(
    private readonly file: PdfFile,
    private readonly sent: SentFonts,
  ) {}

  /** The font that was sent for texts of this kind, else one that the document has, else Helvetica. */
  choose(kind: keyof SentFonts, text: string, own?: PdfValue): TextFont {
    const bytes = this.sent[kind]
    if (bytes) {
      let font = this.embedded.get(kind)
      if (!font) this.embedded.set(kind, (font = embeddedFont(this.file, bytes)))
      return font
    }
    const known = own ? documentFont(this.file, own, text) : undefined
    return known ?? (this.standard ??= shared(this.file, standardFont()))
  }

  finish(): void {
    for (const font of this.embedded.values()) font.finish?.()
  }
}

/** Makes the font's dictionary an object of its own, so that all drawings name the same. */
function shared(file: PdfFile, font: TextFont): TextFont {
  let ref: PdfValue = null
  return { ...font, resource: () => (ref ??= file.add(font.resource())) }
}
