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
  'wingdings 2': charactersFrom([
    ' 🖊🖋🖌🖍✄✀🕾🕽🗅🗆🗇🗈🗉🗊🗋🗌🗍📋🗑🗔🖵🖶🖷🖸🖭🖯🖱🖒🖓🖘🖙',
    '🖚🖛👈👉🖜🖝🖞🖟🖠🖡👆👇🖢🖣🖑🗴🗸🗵☑⮽☒⮾⮿🛇⦸🙱🙴🙲🙳‽🙹🙺',
    '🙻🙦🙤🙥🙧🙚🙘🙙🙛⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿ ',
    '☉🌕☽☾⸿✝🕇🕜🕝🕞🕟🕠🕡🕢🕣🕤🕥🕦🕧🙨🙩⋅🞄⦁●○🞅🞇🞉⊙⦿🞌',
    '🞍◾■□🞑🞒🞓🞔▣🞕🞖🞗🞘⬩⬥◇🞚◈🞛🞜🞝🞞⬪⬧◊🞠◖◗⯊⯋⯀⯁',
    '⬟⯂⬣⬢⯃⯄🞡🞢🞣🞤🞥🞦🞧🞨🞩🞪🞫🞬🞭🞮🞯🞰🞱🞲🞳🞴🞵🞶🞷🞸🞹🞺',
    '🞻🞼🞽🞾🞿🟀🟂🟄🟆🟉🟊✶🟌🟎🟐🟒✹🟃🟇✯🟍🟔⯌⯍※⁂      ',
  ]),
  'wingdings 3': charactersFrom([
    ' ⭠⭢⭡⭣⭦⭧⭩⭨⭰⭲⭱⭳⭶⭸⭻⭽⭤⭥⭪⭬⭫⭭⭍⮠⮡⮢⮣⮤⮥⮦⮧',
    '⮐⮑⮒⮓⮀⮃⭾⭿⮄⮆⮅⮇⮏⮍⮎⮌⭮⭯⎋⌤⌃⌥␣⍽⇪⮸🢠🢡🢢🢣🢤🢥',
    '🢦🢧🢨🢩🢪🢫🡐🡒🡑🡓🡔🡕🡗🡖🡘🡙▲▼△▽◀▶◁▷◣◢◤◥🞀🞂🞁 ',
    '🞃⯅⯆⯇⯈⮜⮞⮝⮟🠐🠒🠑🠓🠔🠖🠕🠗🠘🠚🠙🠛🠜🠞🠝🠟🠀🠂🠁🠃🠄🠆🠅',
    '🠇🠈🠊🠉🠋🠠🠢🠤🠦🠨🠪🠬🢜🢝🢞🢟🠮🠰🠲🠴🠶🠸🠺🠹🠻🢘🢚🢙🢛🠼🠾🠽',
    '🠿🡀🡂🡁🡃🡄🡆🡅🡇⮨⮩⮪⮫⮬⮭⮮⮯🡠🡢🡡🡣🡤🡥🡧🡦🡰🡲🡱🡳🡴🡵🡷',
    '🡶🢀🢂🢁🢃🢄🢅🢇🢆🢐🢒🢑🢓🢔🢖🢕🢗               ',
  ]),
  webdings: charactersFrom([
    ' 🕷🕸🕲🕶🏆🎖🖇🗨🗩🗰🗱🌶🎗🙾🙼🗕🗖🗗⏴⏵⏶⏷⏪⏩⏮⏭⏸⏹⏺🗚🗳',
    '🛠🏗🏘🏙🏚🏜🏭🏛🏠🏖🏝🛣🔍🏔👁👂🏞🏕🛤🏟🛳🕬🕫🕨🔈🎔🎕🗬🙽🗭🗪🗫',
    '⮔✔🚲⬜🛡📦🛱⬛🚑🛈🛩🛰🟈🕴⬤🛥🚔🗘🗙❓🛲🚇🚍⛳⦸⊖🚭🗮⏐🗯🗲 ',
    '🚹🚺🛉🛊🚼👽🏋⛷🏂🏌🏊🏄🏍🏎🚘🗠🛢💰🏷💳👪🗡🗢🗣✯🖄🖅🖃🖆🖹🖺🖻',
    '🕵🕰🖽🖾📋🗒🗓🕮📚🗞🗟🗃🗂🖼🎭🎜🎘🎙🎧💿🎞📷🎟🎬📽📹📾📻🎚🎛📺💻',
    '🖥🖦🖧🕹🎮🕻🕼📟🖁🖀🖨🖩🖿🖪🗜🔒🔓🗝📥📤🕳🌣🌤🌥🌦☁🌨🌧🌩🌪🌬🌫',
    '🌜🌡🛋🛏🍽🍸🛎🛍Ⓟ♿🛆🖈🎓🗤🗥🗦🗧🛪🐿🐦🐟🐕🐈🙬🙮🙭🙯🗺🌍🌏🌎🕊',
  ]),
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

/** Faces, crosses and faiths, the zodiac, numbers in circles, keys. */
const IN_NOTO_SANS_SYMBOLS =
  /[\u2303\u238b\u2460-\u24ff\u262a-\u263a\u263d-\u2653\u26f3\u26f7\u271d-\u2721\u2776-\u2793\u{1f10b}\u{1f10c}\u{1f546}-\u{1f549}\u{1f610}]/u

/** The family that draws a character which `mapWingdingsCodePoint` gave. */
export function wingdingsFallbackFamily(codePoint: number): string {
  return IN_NOTO_SANS_SYMBOLS.test(String.fromCodePoint(codePoint)) ? 'Noto Sans Symbols' : 'Noto Sans Symbols 2'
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

export interface ReadableSymbol {
  readonly text: string
  /** The open family that draws it. */
  readonly family: string
}

/**
 * A character of any symbol font as the one that every device can show. Nothing for other families, and for codes
 * without such a character.
 */
export function readableSymbol(family: string, character: string): ReadableSymbol | undefined {
  if (!isSymbolFontFamily(family)) {
    const codePoint = mapWingdingsCodePoint(family, character.codePointAt(0)!)
    return codePoint === undefined
      ? undefined
      : { text: String.fromCodePoint(codePoint), family: wingdingsFallbackFamily(codePoint) }
  }
  const text = mapSymbolFontChar(character)
  return text === character && text > 'ÿ' ? undefined : { text, family: familyOf(text) }
}

/** Letters of the Symbol font look like those of Times; its other signs are mathematical. */
function familyOf(character: string): string {
  if (/[♣♦♥♠◊]/.test(character)) return 'Noto Sans Symbols 2'
  return /[\u2100-\u2121\u2123-\u23ff]/.test(character) ? 'Noto Sans Math' : 'Times New Roman'
}

/** Signs that few fonts have, as those that nearly every device shows. */
const COMMON_SIGNS: ReadonlyMap<string, string> = new Map(
  ['☒🗷🗵', '☑🗹', '✓🗸', '✗🗶', '✘🗴', '●⚫⬤', '■◼⬛', '□◻⬜🞏🞐', '➤⮚', '◆⬥', '•∙', '▸🞂', '◂🞀', '▴🞁', '▾🞃'].flatMap(
    (signs) => {
      const [common, ...rare] = signs
      return rare.map((one) => [one, common!] as const)
    },
  ),
)

/** Arrows of the newer blocks stand in the order of the usual ones, four or eight together. */
function commonSign(character: string): string {
  const code = character.codePointAt(0)!
  if (code >= 0x1f800 && code < 0x1f850) return '←↑→↓'[code % 4]!
  if (code === 0x1f858 || code === 0x1f859) return '↔↕'[code % 8]!
  if (code >= 0x1f850 && code < 0x1f898) return '←↑→↓↖↗↘↙'[code % 8]!
  return COMMON_SIGNS.get(character) ?? character
}

/** A text of a symbol font for places that have no such fonts; nothing for texts of other fonts. */
export function writtenSymbols(family: string, text: string): string | undefined {
  if (!isSymbolFontFamily(family) && !isWingdingsFamily(family)) return undefined
  const signs = Array.from(text, (one) => (/\s/.test(one) ? one : (readableSymbol(family, one)?.text ?? one)))
  return signs.map(commonSign).join('')
}
