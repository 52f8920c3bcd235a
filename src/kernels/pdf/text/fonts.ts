import type { PdfFile, PdfValue } from '@/kernels/pdf-core'
import { isEmoji, isUnseen, signsOf } from '@/pdf/model'
import { embeddedFont } from './embedded-font'
import { emojiFont } from './emoji-font'
import { documentFont, standardFont, type TextFont } from './font'
import { FontSet } from './font-set'

/** Font files that were sent with an edit. Texts of many scripts need several. */
export interface SentFonts {
  readonly form?: readonly Uint8Array[]
  readonly annotation?: readonly Uint8Array[]
  /** Texts whose letters the usual font has keep that font. */
  readonly onlyWhereNeeded?: boolean
  /** PNG pictures of the emoji in the texts. */
  readonly emoji?: Readonly<Record<string, Uint8Array>>
}

/** The fonts of one edit: each is written once, whatever it is used for. */
export class EditFonts {
  private readonly embedded = new Map<'form' | 'annotation', readonly TextFont[]>()
  private standard: TextFont | undefined
  private emoji: TextFont | undefined

  constructor(
    private readonly file: PdfFile,
    private readonly sent: SentFonts,
  ) {}

  /** The fonts that were sent for texts of this kind, else one that the document has, else Helvetica. */
  choose(kind: 'form' | 'annotation', text: string, own?: PdfValue): FontSet {
    const signs = signsOf(text)
    const letters = signs.filter((sign) => !isEmoji(sign))
    const font = this.letterFont(kind, letters.join(''), own)
    if (letters.length === signs.length) return font
    return font.with((this.emoji ??= emojiFont(this.file, this.sent.emoji ?? {})))
  }

  private letterFont(kind: 'form' | 'annotation', text: string, own?: PdfValue): FontSet {
    const files = this.sent[kind]
    const characters = [...text].filter((character) => !isUnseen(character))
    const known = own ? documentFont(this.file, own, text) : undefined
    const usual = known ?? (this.standard ??= shared(this.file, standardFont()))
    if (!files?.length || (this.sent.onlyWhereNeeded && characters.every(usual.has))) return new FontSet([usual])
    let fonts = this.embedded.get(kind)
    if (!fonts) this.embedded.set(kind, (fonts = files.map((bytes) => embeddedFont(this.file, bytes))))
    const neededFor = (those: readonly string[]) =>
      fonts.filter((font) => those.some((one) => fonts.find(({ has }) => has(one)) === font))
    // One symbol doesn't change how the letters look, and how far apart their lines stand.
    if (this.sent.onlyWhereNeeded && characters.every((one) => usual.has(one) || !/[\p{L}\p{M}\p{N}]/u.test(one))) {
      return new FontSet([usual, ...neededFor(characters.filter((one) => !usual.has(one)))], [usual])
    }
    const whole = fonts.find((font) => characters.every(font.has))
    const needed = neededFor(characters)
    return new FontSet(whole ? [whole] : needed.length ? needed : fonts)
  }

  finish(): void {
    for (const font of [...this.embedded.values()].flat()) font.finish?.()
    this.emoji?.finish?.()
  }
}

/** Makes the font's dictionary an object of its own, so that all drawings name the same. */
function shared(file: PdfFile, font: TextFont): TextFont {
  let ref: PdfValue = null
  return { ...font, resource: () => (ref ??= file.add(font.resource())) }
}
