export type ChineseScript = 'hans' | 'hant'
export type EastAsianScript = ChineseScript | 'jpan' | 'kore'

/** Scripts that run from right to left, or whose letters change and move beside others. */
const COMPLEX_SCRIPTS = {
  // Its comma, semicolon and question mark serve its neighbours too.
  arab: /\p{Script_Extensions=Arabic}/u,
  hebr: /\p{Script=Hebrew}/u,
  thai: /\p{Script=Thai}/u,
  deva: /\p{Script=Devanagari}/u,
  beng: /\p{Script=Bengali}/u,
  guru: /\p{Script=Gurmukhi}/u,
  gujr: /\p{Script=Gujarati}/u,
  orya: /\p{Script=Oriya}/u,
  taml: /\p{Script=Tamil}/u,
  telu: /\p{Script=Telugu}/u,
  knda: /\p{Script=Kannada}/u,
  mlym: /\p{Script=Malayalam}/u,
  mymr: /\p{Script=Myanmar}/u,
} as const
export type ComplexScript = keyof typeof COMPLEX_SCRIPTS

/** The script that decides which font draws a character. */
export type ScriptTag = EastAsianScript | ComplexScript | 'latin' | 'emoji' | 'symbol' | 'math' | 'unknown'

export function isEastAsianScript(script: ScriptTag): script is EastAsianScript {
  return script === 'hans' || script === 'hant' || script === 'jpan' || script === 'kore'
}

export function isComplexScript(script: ScriptTag): script is ComplexScript {
  return Object.hasOwn(COMPLEX_SCRIPTS, script)
}

/**
 * The script of one character. Chinese characters and East Asian punctuation belong to the language of the text;
 * `defaultChinese` serves where it names none. The hint "eastAsia" draws characters that many scripts share, such as ×,
 * into the East Asian ones.
 */
export function classifyScript(
  grapheme: string,
  language = '',
  defaultChinese: ChineseScript = 'hans',
  hint?: string,
): ScriptTag {
  const own = ownScript(grapheme)
  if (own === 'jpan' || own === 'kore') return own
  if (own === 'han' || (hint === 'eastAsia' && SHARED.test(grapheme))) return eastAsianScript(language, defaultChinese)
  return own
}

type OwnScript = Exclude<ScriptTag, ChineseScript> | 'han'

/** What decides without the language, in the order of precedence. */
const OWN_SCRIPTS: readonly (readonly [RegExp, OwnScript])[] = [
  [/[\p{Script=Hiragana}\p{Script=Katakana}\u3099-\u309C\u30A0\u30FC]/u, 'jpan'],
  [/\p{Script=Hangul}/u, 'kore'],
  [/[\p{Script=Han}\u3000-\u303F\u30FB\u3190-\u33FF\uFE30-\uFE6F\uFF00-\uFFEF]/u, 'han'],
  ...Object.entries(COMPLEX_SCRIPTS).map(([script, pattern]) => [pattern, script as ComplexScript] as const),
  [/\p{Script=Latin}/u, 'latin'],
  // Pictures that are coloured by themselves, and others that a sign behind them makes so.
  [/(?:\p{Emoji_Presentation}(?!\uFE0E)|\uFE0F)/u, 'emoji'],
  [/[\p{Extended_Pictographic}\u20E3]/u, 'symbol'],
  [/\p{Math}/u, 'math'],
  [/\p{Symbol}/u, 'symbol'],
  // oxlint-disable-next-line no-control-regex -- all of ASCII is meant
  [/^[\0-\x7F]*$/, 'latin'],
]

/** Characters that a font hint can make East Asian, looked for at the beginning only. */
const SHARED =
  /^[\u00A1\u00A4\u00A7\u00A8\u00AA\u00AD\u00AF\u00B0-\u00B4\u00B6-\u00BA\u00BC-\u00BF\u00D7\u00F7\u02B0-\u03CF\u0400-\u04FF\u2000-\u27BF\u2E80-\u2EFF\uE000-\uF8FF\uFB00-\uFB1C]/

export const isEastAsianLanguage = (language = ''): boolean => /^(?:ja|ko|zh)(?:-|$)/i.test(language)

/** The languages that letters of their own give away. */
const TELLING_LETTERS = [
  [/[\p{Script=Hiragana}\p{Script=Katakana}]/u, 'ja'],
  [/\p{Script=Hangul}/u, 'ko'],
  [/\p{Script=Bopomofo}/u, 'zh-TW'],
] as const
const EAST_ASIAN = /[\u1100-\u11FF\u2E80-\uFFDC]/

/** The language by which the ideographs beside a text are read, when its other letters tell. */
export function eastAsianLanguageOf(text: string): string | undefined {
  return EAST_ASIAN.test(text) ? TELLING_LETTERS.find(([letters]) => letters.test(text))?.[1] : undefined
}

/**
 * The language of a document that shows two. Kana decide: Korean has hardly any ideographs that could be drawn wrongly.
 */
export const commonEastAsianLanguage = (one: string | undefined, other: string | undefined): string | undefined =>
  other === 'ja' ? other : (one ?? other)

const known = new Map<string, OwnScript>()
const KNOWN_LIMIT = 20_000

function ownScript(grapheme: string): OwnScript {
  let script = known.get(grapheme)
  if (script === undefined) {
    script = OWN_SCRIPTS.find(([pattern]) => pattern.test(grapheme))?.[1] ?? 'unknown'
    if (known.size >= KNOWN_LIMIT) known.clear()
    known.set(grapheme, script)
  }
  return script
}

function eastAsianScript(language: string, defaultChinese: ChineseScript): EastAsianScript {
  if (language === '') return defaultChinese
  const tag = language.toLowerCase().replaceAll('_', '-')
  if (/^ja(?:-|$)/.test(tag)) return 'jpan'
  if (/^ko(?:-|$)/.test(tag)) return 'kore'
  if (/^zh-(?:hant|tw|hk|mo)(?:-|$)/.test(tag)) return 'hant'
  if (/^zh-(?:hans|cn|sg)(?:-|$)/.test(tag)) return 'hans'
  return defaultChinese
}
