/*
 * Builds a Type3 font in which each emoji is a picture, with codes given in the order of first
 * use. `encode` fills the list `used`, and `finish` derives glyph names, widths, drawings and the
 * Unicode map from it, so it has to run after all text is encoded. `resource` reserves the object
 * that `finish` fills.
 */
import { addPicture, latin1Bytes, PdfDict, type PdfFile, PdfName, type PdfRef, PdfStream } from '@/kernels/pdf-core'
import { emojiPicture } from '@/pdf/model'
import type { TextFont } from './font'
import { unicodeMap } from './unicode-map'

const { side, below } = emojiPicture
/** A font of this kind has a byte for each sign. */
const mostSigns = 255

/** Emoji have their colours from fonts that no PDF file can hold. In this one each is a PNG picture. */
export function emojiFont(file: PdfFile, pictures: Readonly<Record<string, Uint8Array>>): TextFont {
  // Pictures beyond the first 255 count as missing, so a code never exceeds `ff`.
  const known = new Set(Object.keys(pictures).slice(0, mostSigns))
  const used: string[] = []
  let ref: PdfRef | undefined

  const write = () => {
    if (!ref) return
    const names = used.map((_, index) => `e${index + 1}`)
    const drawing = (name: string) => {
      // Glyph space is in thousandths, which the FontMatrix of 0.001 scales back.
      const size = side * 1000
      return file.add(
        new PdfStream(
          new PdfDict(),
          latin1Bytes(`${size} 0 d0 q ${size} 0 0 ${size} 0 ${-below * 1000} cm /${name} Do Q`),
        ),
      )
    }
    // Both the drawings and their pictures are keyed by these names: drawing `e1` paints the
    // XObject `e1`.
    const byName = <Value>(value: (name: string, index: number) => Value) =>
      Object.fromEntries(names.map((name, index) => [name, value(name, index)]))
    file.set(
      ref,
      PdfDict.of({
        Type: PdfName.of('Font'),
        Subtype: PdfName.of('Type3'),
        FontBBox: [0, -below * 1000, side * 1000, (side - below) * 1000],
        FontMatrix: [0.001, 0, 0, 0.001, 0, 0],
        FirstChar: 1,
        LastChar: used.length,
        Widths: used.map(() => side * 1000),
        Encoding: PdfDict.of({
          Type: PdfName.of('Encoding'),
          Differences: [1, ...names.map((name) => PdfName.of(name))],
        }),
        CharProcs: PdfDict.of(byName(drawing)),
        Resources: PdfDict.of({
          XObject: PdfDict.of(byName((_, index) => addPicture(file, pictures[used[index]!]!).ref)),
        }),
        ToUnicode: file.add(
          unicodeMap(
            used.map((text, index) => ({ id: index + 1, text })),
            1,
          ),
        ),
      }),
    )
  }

  return {
    has: (sign) => known.has(sign),
    width: () => side,
    encode(signs) {
      const codes = signs.map(({ character }) => {
        // A repeated sign keeps its code. Codes start at 1, matching FirstChar, so the tenth
        // different sign is `0a`.
        if (!used.includes(character)) used.push(character)
        return (used.indexOf(character) + 1).toString(16).padStart(2, '0')
      })
      return `<${codes.join('')}>`
    },
    ascent: side - below,
    descent: -below,
    resource: () => (ref ??= file.add(null)),
    finish: write,
  }
}
