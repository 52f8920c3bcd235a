import { normalizeFontFamilyKey } from './family-key'

/** Family key → font code (0x20 to 0xFF) → the Unicode character that looks the same. */
const WINGDINGS_CODE_POINTS: Readonly<Record<string, ReadonlyMap<number, number>>> = {
  wingdings: charactersFrom([
    ' 🖉✂✁👓🕭🕮🕯🕿✆🖂🖃📪📫📬📭🗀🗁🗎🗏🗐🗄⌛🖮🖰🖲🖳🖴🖫🖬✇✍',
    '🖎✌🖏👍👎☜☞☝☟🖐☺😐☹💣☠🏳🏱✈☼🌢❄🕆✞🕈✠✡☪☯🕉☸♈♉',
    '♊♋♌♍♎♏♐♑♒♓🙰🙵⚫🔾◼🞏🞐❑❒⬧⧫◆❖⬥⌧⮹⌘🏵🏶🙶🙷 ',
    '⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿🙢🙠🙡🙣🙞🙜🙝🙟∙•',
    '⬝⭘🞆🞈🞊🞋🔿▪🞎🟁🟅★🟋🟏🟓🟑⯐⌖⯎⯏⯑✪✰🕐🕑🕒🕓🕔🕕🕖🕗🕘',
    '🕙🕚🕛⮰⮱⮲⮳⮴⮵⮶⮷🙪🙫🙕🙔🙗🙖🙐🙑🙒🙓⌫⌦⮘⮚⮙⮛⮈⮊⮉⮋🡨',
    '🡪🡩🡫🡬🡭🡯🡮🡸🡺🡹🡻🡼🡽🡿🡾⇦⇨⇧⇩⬄⇳⬁⬀⬃⬂🢬🢭🗶✓🗷🗹 ',
  ]),
  'wingdings 2': new Map([
    [0x52, 0x2611],
    [0x85, 0x271d],
    [0x96, 0x1f784],
    [0xa3, 0x25a1],
    [0xab, 0x1f797],
    [0xae, 0x2b25],
  ]),
  'wingdings 3': new Map([
    [0x71, 0x25bc],
    [0xda, 0x1f872],
  ]),
  webdings: new Map(),
}

/** A table from the characters for 0x20 to 0xFF; a blank stands for a code without one. */
function charactersFrom(rows: readonly string[]): ReadonlyMap<number, number> {
  const characters = [...rows.join('')].map((character, i) => [0x20 + i, character.codePointAt(0)!] as const)
  return new Map(characters.filter(([, codePoint]) => codePoint !== 0x20))
}

export function isWingdingsFamily(family: string): boolean {
  return Object.hasOwn(WINGDINGS_CODE_POINTS, normalizeFontFamilyKey(family))
}

/** Documents store the codes of symbol fonts as they are or in the private-use area. */
function symbolCode(codePoint: number): number {
  return codePoint >= 0xf020 && codePoint <= 0xf0ff ? codePoint - 0xf000 : codePoint
}

/** The Unicode character of a Wingdings code; nothing for other families and for the many codes without one. */
export function mapWingdingsCodePoint(family: string, codePoint: number): number | undefined {
  if (!isWingdingsFamily(family)) return undefined
  return WINGDINGS_CODE_POINTS[normalizeFontFamilyKey(family)]!.get(symbolCode(codePoint))
}

/** The family that draws a character which `mapWingdingsCodePoint` gave. */
export function wingdingsFallbackFamily(codePoint: number): string {
  return codePoint === 0x271d ? 'Noto Sans Symbols' : 'Noto Sans Symbols 2'
}

export function isSymbolFontFamily(family: string | undefined): boolean {
  const key = normalizeFontFamilyKey(family ?? '')
  return key === 'symbol' || key === 'symbolmt'
}

/** The characters of the Symbol font from 0x20 on, sixteen a line; a blank within the table has none. */
const SYMBOL_CHARACTERS = [
  ' !∀#∃%&∋()∗+,−./',
  '0123456789:;<=>?',
  '≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟ',
  'ΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_',
  '‾αβχδεφγηιϕκλμνο',
  'πθρστυϖωξψζ{|}∼ ',
  '                ',
  '                ',
  '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓',
  '°±″≥×∝∂•÷≠≡≈…⏐⎯↵',
  'ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉',
  '∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓',
  '◊〈®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪',
  ' 〉∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭ ',
].join('')

/** The Unicode character that a character set in the Symbol font shows; without one the text comes back unchanged. */
export function mapSymbolFontChar(text: string): string {
  const code = symbolCode(text.codePointAt(0) ?? 0)
  if (code < 0x20 || code > 0xff) return text
  const character = SYMBOL_CHARACTERS[code - 0x20]!
  return character === ' ' && code !== 0x20 ? text : character
}

export function mapSymbolFontText(text: string): string {
  return text.replace(/[\x20-\xFF\uF020-\uF0FF]/g, mapSymbolFontChar)
}
