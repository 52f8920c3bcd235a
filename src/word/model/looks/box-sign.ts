import type { TextNode } from '../records/inline'

interface CheckSymbols {
  readonly unchecked: readonly number[]
  readonly checked: readonly number[]
}

const FONTS: Readonly<Record<string, CheckSymbols>> = {
  wingdings: { unchecked: [0x6f, 0x70, 0x71, 0x72, 0xa8], checked: [0xfd, 0xfe, 0x78] },
  'wingdings 2': { unchecked: [0x2a, 0x30, 0x35, 0xa3], checked: [0x51, 0x52, 0x53, 0x54, 0x55, 0x56] },
}
const UNCHECKED = '☐□▢◻⬜'
const CHECKED = '☑☒✅⮽🗹'

/** Whether a character shows a ticked or an empty box in its font; nothing when it's no box. */
export function symbolCheckState(character: string, fontFamily: string | undefined): boolean | undefined {
  const family = (fontFamily ?? '')
    .trim()
    .replace(/^(["'])(.*)\1$/, '$2')
    .trim()
    .toLowerCase()
  const code = character.codePointAt(0) ?? 0
  const symbol = code >= 0xf000 && code <= 0xf0ff ? code - 0xf000 : code
  const font = FONTS[family]
  if (font && symbol < 0x100) {
    if (font.unchecked.includes(symbol)) return false
    return font.checked.includes(symbol) ? true : undefined
  }
  const first = String.fromCodePoint(code)
  if (UNCHECKED.includes(first)) return false
  return CHECKED.includes(first) ? true : undefined
}

/** Whether a text is only a box that stands in a font of its own, which what is typed beside it doesn't take. */
export const isBoxSign = ({ text, format }: Pick<TextNode, 'text' | 'format'>): boolean =>
  format.fontFamily !== undefined &&
  text.length === String.fromCodePoint(text.codePointAt(0) ?? 0).length &&
  symbolCheckState(text, format.fontFamily) !== undefined
