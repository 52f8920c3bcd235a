/*
 * Tells which open families can stand in for a named font, and which family should draw East Asian
 * letters or symbols. Lookups go through an index, built once when the module loads, in which a
 * row's name and aliases lead to the same row. The functions that choose a family for East Asian
 * text or symbols judge a font by the fallbacks in its row, not by its actual glyphs. A family
 * without a row therefore mostly keeps its name. Fallbacks by script are a table of their own,
 * searched by script tag and kind.
 */
import type { EastAsianScript } from '@/text/scripts'
import { normalizeFontFamilyKey } from './family-key'

/**
 * These words are also the second half of keys such as 'latin:mono' in `SCRIPT_FALLBACK_FAMILIES`.
 * Those keys are plain strings, so the compiler won't notice if one is renamed here and not there;
 * the lookup would then quietly settle for another list.
 */
export type FontKind = 'serif' | 'sans' | 'mono'

/**
 * What a replacement promises: the same advance widths, nearly the same, a similar look, or no more than the same
 * script or symbols.
 */
export type FontCompatibility = 'EXACT_METRIC' | 'CLOSE_METRIC' | 'VISUAL_FALLBACK' | 'SCRIPT_FALLBACK'

/**
 * The fallbacks do double duty: they name replacements, and they also show which letters a family
 * is taken to have. If the row of 'Microsoft YaHei' lost 'Noto Sans SC' for a family that
 * `HOLDS_EAST_ASIAN` doesn't match, `eastAsianFontFamily` would start to answer 'SimSun' for
 * simplified Chinese.
 */
export interface FontCatalogRow {
  /**
   * The main name. `entryOfFont` goes from an alias to this name and to no other, so a table of
   * fonts should be keyed by it: an entry stored under one alias isn't found through another.
   */
  readonly family: string
  /** Other names of the same family: localized names, PostScript names, spellings. */
  readonly aliases?: readonly string[]
  /** Absent where the family list of the text decides. */
  readonly kind?: FontKind
  /**
   * The functions below go by `fallbacks` and don't look at this grade, so changing it alone
   * leaves their answers as they are.
   */
  readonly compatibility: FontCompatibility
  /** Most preferred first, never empty; they are not replaced again. */
  readonly fallbacks: readonly string[]
}

/**
 * Takes its values by position to keep the table to one line a family. The kind can't be left out
 * in the middle, so an empty string says that there is none.
 */
function row(
  family: string,
  kind: FontKind | '',
  compatibility: FontCompatibility,
  fallbacks: readonly string[],
  aliases?: readonly string[],
): FontCatalogRow {
  // Spreading undefined or an empty string adds nothing, so an absent alias list or kind leaves no
  // key behind at all. The row for 'Calibri' thus has just `family`, `compatibility` and
  // `fallbacks`.
  return { family, ...(aliases && { aliases }), ...(kind && { kind }), compatibility, fallbacks }
}

/**
 * The names on the left must stand in the same order as the strings. Two swapped strings would
 * still compile, since each is a valid grade, but rows would get the wrong one. `as const` keeps
 * the literal types that `row` asks for.
 */
const [EXACT_METRIC, CLOSE_METRIC, VISUAL_FALLBACK, SCRIPT_FALLBACK] = [
  'EXACT_METRIC',
  'CLOSE_METRIC',
  'VISUAL_FALLBACK',
  'SCRIPT_FALLBACK',
] as const

/** The families that office documents name, and the open ones that stand in for them. */
export const FontCompatibilityCatalog: readonly FontCatalogRow[] = [
  row('Calibri', '', EXACT_METRIC, ['Carlito']),
  row('Cambria', 'serif', CLOSE_METRIC, ['Caladea']),
  row('Arial', '', EXACT_METRIC, ['Liberation Sans', 'Arimo'], ['ArialMT']),
  row('Liberation Sans', '', EXACT_METRIC, ['Arimo', 'Arial']),
  row('Liberation Serif', 'serif', EXACT_METRIC, ['Tinos', 'Times New Roman']),
  row('Liberation Mono', 'mono', EXACT_METRIC, ['Cousine', 'Courier New']),
  row('Tinos', 'serif', EXACT_METRIC, ['Liberation Serif', 'Times New Roman']),
  row('Caladea', 'serif', CLOSE_METRIC, ['Cambria']),
  row('Gelasio', 'serif', EXACT_METRIC, ['Georgia']),
  row('Helvetica', '', CLOSE_METRIC, ['Arial', 'Liberation Sans']),
  row('Times New Roman', 'serif', EXACT_METRIC, ['Liberation Serif', 'Tinos'], ['Times', 'TimesNewRomanPSMT']),
  row('Courier New', 'mono', EXACT_METRIC, ['Liberation Mono', 'Cousine'], ['Courier', 'CourierNewPSMT']),
  row('Calibri Light', '', CLOSE_METRIC, ['Carlito Light', 'Carlito']),
  row('Arial Narrow', '', CLOSE_METRIC, ['Liberation Sans Narrow', 'Archivo Narrow']),
  row('Georgia', 'serif', EXACT_METRIC, ['Gelasio']),
  row('Consolas', 'mono', VISUAL_FALLBACK, ['Cousine', 'Liberation Mono']),
  row('Book Antiqua', 'serif', VISUAL_FALLBACK, ['TeX Gyre Pagella']),
  row('Palatino Linotype', 'serif', VISUAL_FALLBACK, ['TeX Gyre Pagella']),
  row('Bookman Old Style', 'serif', VISUAL_FALLBACK, ['TeX Gyre Bonum']),
  row('Century Gothic', '', VISUAL_FALLBACK, ['TeX Gyre Adventor']),
  row('Segoe UI', '', VISUAL_FALLBACK, ['Noto Sans', 'Inter']),
  row('Tahoma', '', VISUAL_FALLBACK, ['DejaVu Sans', 'Noto Sans']),
  row('Verdana', '', VISUAL_FALLBACK, ['DejaVu Sans', 'Noto Sans']),
  row('Trebuchet MS', '', VISUAL_FALLBACK, ['Carlito', 'Noto Sans']),
  row('Open Sans', '', VISUAL_FALLBACK, ['Noto Sans']),
  row('Roboto', '', VISUAL_FALLBACK, ['Arimo', 'Liberation Sans']),
  row('Lato', '', VISUAL_FALLBACK, ['Carlito']),
  row('Aptos', '', VISUAL_FALLBACK, ['Carlito', 'Arimo', 'Noto Sans']),
  row('Aptos Display', '', VISUAL_FALLBACK, ['Carlito', 'Noto Sans']),
  row('Aptos Narrow', '', VISUAL_FALLBACK, ['Liberation Sans Narrow', 'Arimo', 'Noto Sans']),
  row('Aptos Mono', 'mono', VISUAL_FALLBACK, ['Cousine', 'Liberation Mono']),
  row('Microsoft YaHei', 'sans', SCRIPT_FALLBACK, ['Noto Sans SC'], ['微软雅黑']),
  row('Microsoft YaHei UI', 'sans', SCRIPT_FALLBACK, ['Noto Sans SC']),
  row('DengXian', 'sans', SCRIPT_FALLBACK, ['Noto Sans SC'], ['等线']),
  row('SimHei', 'sans', SCRIPT_FALLBACK, ['Noto Sans SC'], ['黑体']),
  row('SimSun', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['宋体']),
  row('NSimSun', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['新宋体']),
  row('FangSong', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['仿宋']),
  row('KaiTi', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai', 'Noto Serif SC'], ['楷体']),
  row('FangSong_GB2312', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['仿宋_GB2312']),
  row('KaiTi_GB2312', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai', 'Noto Serif SC'], ['楷体_GB2312']),
  row('FZXiaoBiaoSong-B05S', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['方正小标宋简体', '方正小标宋_GBK']),
  row('FZFangSong-Z02S', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['方正仿宋简体', '方正仿宋_GBK']),
  row('FZKai-Z03S', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai', 'Noto Serif SC'], ['方正楷体简体', '方正楷体_GBK']),
  row('STFangsong', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['华文仿宋']),
  row('STKaiti', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai', 'Noto Serif SC'], ['华文楷体']),
  row('STSong', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['华文宋体', 'Songti SC']),
  row('Source Han Serif SC', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['思源宋体', 'Source Han Serif CN']),
  row('Source Han Sans SC', 'sans', SCRIPT_FALLBACK, ['Noto Sans SC'], ['思源黑体', 'Source Han Sans CN']),
  row('Microsoft JhengHei', 'sans', SCRIPT_FALLBACK, ['Noto Sans TC'], ['微軟正黑體']),
  row('MingLiU', 'serif', SCRIPT_FALLBACK, ['Noto Serif TC', 'Noto Serif SC'], ['細明體']),
  row('PMingLiU', 'serif', SCRIPT_FALLBACK, ['Noto Serif TC', 'Noto Serif SC'], ['新細明體']),
  row('Meiryo', 'sans', SCRIPT_FALLBACK, ['Noto Sans JP'], ['メイリオ']),
  row('Meiryo UI', 'sans', SCRIPT_FALLBACK, ['Noto Sans JP']),
  row('Yu Gothic', 'sans', SCRIPT_FALLBACK, ['Noto Sans JP'], ['游ゴシック']),
  row('MS Gothic', 'sans', SCRIPT_FALLBACK, ['Noto Sans JP'], ['ＭＳ ゴシック']),
  row('MS PGothic', 'sans', SCRIPT_FALLBACK, ['Noto Sans JP'], ['ＭＳ Ｐゴシック']),
  row('Yu Mincho', 'serif', SCRIPT_FALLBACK, ['Noto Serif JP', 'Noto Serif SC'], ['游明朝']),
  row('MS Mincho', 'serif', SCRIPT_FALLBACK, ['Noto Serif JP', 'Noto Serif SC'], ['ＭＳ 明朝']),
  row('MS PMincho', 'serif', SCRIPT_FALLBACK, ['Noto Serif JP', 'Noto Serif SC'], ['ＭＳ Ｐ明朝']),
  row('Malgun Gothic', 'sans', SCRIPT_FALLBACK, ['Noto Sans KR'], ['맑은 고딕']),
  row('Gulim', 'sans', SCRIPT_FALLBACK, ['Noto Sans KR'], ['굴림']),
  row('Dotum', 'sans', SCRIPT_FALLBACK, ['Noto Sans KR'], ['돋움']),
  row('Batang', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR'], ['바탕']),
  row('Gungsuh', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR'], ['궁서']),
  row('Cambria Math', 'sans', SCRIPT_FALLBACK, ['STIX Two Math']),
  row('Symbol', 'sans', SCRIPT_FALLBACK, ['Noto Sans Symbols', 'Noto Sans Symbols 2'], ['SymbolMT']),
  row('Segoe UI Symbol', 'sans', SCRIPT_FALLBACK, ['Noto Sans Symbols', 'Noto Sans Symbols 2']),
  // Emoji fonts have digits of their own, as wide as pictures.
  row('Segoe UI Emoji', 'sans', SCRIPT_FALLBACK, ['Noto Sans', 'Noto Color Emoji']),
  row('SAS Monospace', 'mono', VISUAL_FALLBACK, ['Liberation Mono']),
  row(
    'Arial Unicode MS',
    '',
    SCRIPT_FALLBACK,
    [
      'Noto Sans',
      'Noto Sans SC',
      'Noto Sans TC',
      'Noto Sans JP',
      'Noto Sans KR',
      'Noto Sans Arabic',
      'Noto Sans Hebrew',
    ],
    ['Arial Unicode'],
  ),
  row('Palatino', 'serif', VISUAL_FALLBACK, ['TeX Gyre Pagella']),
  row('Cordia New', '', SCRIPT_FALLBACK, ['Noto Sans Thai']),
  row('MS UI Gothic', '', SCRIPT_FALLBACK, ['Noto Sans JP'], ['ＭＳ ＵＩ ゴシック']),
  row('Arial Black', '', EXACT_METRIC, ['Archivo Black', 'Arimo']),
  row('Microsoft YaHei Light', '', SCRIPT_FALLBACK, ['Noto Sans SC'], ['微软雅黑 Light']),
  row('Century Schoolbook', 'serif', VISUAL_FALLBACK, ['TeX Gyre Schola']),
  row('Lucida Grande', '', VISUAL_FALLBACK, ['DejaVu Sans']),
  row('Swis721 BT', '', VISUAL_FALLBACK, ['Inter']),
  row('Helvetica Neue', '', VISUAL_FALLBACK, ['Inter']),
  row('Mangal', '', SCRIPT_FALLBACK, ['Noto Sans Devanagari']),
  row('Albany AMT', '', CLOSE_METRIC, ['Liberation Sans', 'Arimo']),
  row('DotumChe', '', SCRIPT_FALLBACK, ['Noto Sans KR'], ['돋움체']),
  row('GungsuhChe', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR'], ['궁서체']),
  row('Microsoft Sans Serif', '', VISUAL_FALLBACK, ['DejaVu Sans']),
  row('GulimChe', '', SCRIPT_FALLBACK, ['Noto Sans KR'], ['굴림체']),
  row('BatangChe', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR'], ['바탕체']),
  row('Corbel', '', VISUAL_FALLBACK, ['Source Sans Pro']),
  row('Perpetua', 'serif', VISUAL_FALLBACK, ['Noto Serif']),
  row('Tunga', '', SCRIPT_FALLBACK, ['Noto Sans Kannada']),
  row('Lucida Sans Unicode', '', VISUAL_FALLBACK, ['DejaVu Sans']),
  row('CumberlandAMT', 'mono', CLOSE_METRIC, ['Liberation Mono', 'Cousine'], ['Cumberland AMT']),
  row('Myriad Pro', '', VISUAL_FALLBACK, ['Source Sans Pro']),
  row('Angsana New', '', SCRIPT_FALLBACK, ['Noto Sans Thai']),
  row('Myanmar Text', '', SCRIPT_FALLBACK, ['Noto Sans Myanmar']),
  row('Garamond', 'serif', VISUAL_FALLBACK, ['EB Garamond']),
  row('Avenir Next LT Pro', '', VISUAL_FALLBACK, ['Montserrat']),
  row('Franklin Gothic', '', VISUAL_FALLBACK, ['Libre Franklin']),
  row('Sitka Small Semibold', 'serif', VISUAL_FALLBACK, ['Noto Serif']),
  row('Thorndale AMT', 'serif', CLOSE_METRIC, ['Liberation Serif', 'Tinos']),
  row('Gill Sans', '', VISUAL_FALLBACK, ['Source Sans Pro']),
  row('Gilroy', '', VISUAL_FALLBACK, ['Montserrat']),
  row('Monaco', 'mono', VISUAL_FALLBACK, ['Liberation Mono']),
  row('Shruti', '', SCRIPT_FALLBACK, ['Noto Sans Gujarati']),
  row('Latha', '', SCRIPT_FALLBACK, ['Noto Sans Tamil']),
  row('Vrinda', '', SCRIPT_FALLBACK, ['Noto Sans Bengali']),
  row('DengXian Light', '', SCRIPT_FALLBACK, ['Noto Sans SC'], ['等线 Light']),
  row('Ebrima', '', SCRIPT_FALLBACK, ['Noto Sans']),
  row('Lucida Console', 'mono', VISUAL_FALLBACK, ['Cousine']),
  row('Comic Sans MS', '', VISUAL_FALLBACK, ['Comic Neue']),
  row('Arial Rounded MT', '', VISUAL_FALLBACK, ['Nunito']),
  row('Candara', 'sans', VISUAL_FALLBACK, ['Source Sans Pro']),
  row('Leelawadee UI Semilight', '', SCRIPT_FALLBACK, ['Noto Sans Thai']),
  row('MingLiU_HKSCS', 'serif', SCRIPT_FALLBACK, ['Noto Serif HK']),
  row('MingLiU_HKSCS-ExtB', 'serif', SCRIPT_FALLBACK, ['Noto Serif HK'], ['@MingLiU_HKSCS-ExtB']),
  row('Miriam', '', SCRIPT_FALLBACK, ['Noto Sans Hebrew', 'Arimo']),
  row('SimSun-ExtB', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC']),
  row('Sitka Subheading', 'serif', VISUAL_FALLBACK, ['Noto Serif']),
  row('LiSu', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai', 'Noto Serif SC'], ['隶书']),
  row('YouYuan', 'sans', SCRIPT_FALLBACK, ['Noto Sans SC'], ['幼圆']),
  row('STXingkai', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai'], ['华文行楷']),
  row('STZhongsong', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC'], ['华文中宋']),
  row('Univers', '', VISUAL_FALLBACK, ['Inter']),
  row('Albany', '', CLOSE_METRIC, ['Liberation Sans', 'Arimo']),
  row('Andalus', 'serif', VISUAL_FALLBACK, ['Amiri']),
  row('Traditional Arabic', 'serif', SCRIPT_FALLBACK, ['Noto Naskh Arabic']),
  row('Simplified Arabic', 'serif', SCRIPT_FALLBACK, ['Noto Naskh Arabic']),
  row('DFKai-SB', 'serif', SCRIPT_FALLBACK, ['LXGW WenKai'], ['標楷體']),
  row('Gibson', '', VISUAL_FALLBACK, ['Source Sans Pro']),
  row('Graphik', '', VISUAL_FALLBACK, ['Inter']),
  row('Menlo', 'mono', VISUAL_FALLBACK, ['Liberation Mono']),
  row('Söhne', '', VISUAL_FALLBACK, ['Inter']),
  row('TT Norms Pro', '', VISUAL_FALLBACK, ['Montserrat']),
  row('ヒラギノ角ゴ Pro W3', '', SCRIPT_FALLBACK, ['Noto Sans JP']),
  row('한컴돋움', '', SCRIPT_FALLBACK, ['Noto Sans KR']),
  row('휴먼명조', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR']),
  row('Times Roman', 'serif', VISUAL_FALLBACK, ['Tinos', 'Liberation Serif']),
  row('MS Sans Serif', '', VISUAL_FALLBACK, ['DejaVu Sans']),
  row('CG Times', 'serif', VISUAL_FALLBACK, ['Liberation Serif']),
  row('신명조', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR']),
  row('MS Reference Sans Serif', '', SCRIPT_FALLBACK, ['Noto Sans']),
  row('Sabon-Roman', 'serif', VISUAL_FALLBACK, ['EB Garamond']),
  row('ITC Bookman', 'serif', VISUAL_FALLBACK, ['TeX Gyre Bonum']),
  row('Univers Condensed', '', VISUAL_FALLBACK, ['Barlow Condensed']),
  row('New Gulim', '', SCRIPT_FALLBACK, ['Noto Sans KR']),
  row('HYSinMyeongJo-Medium', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR']),
  row('새굴림', '', SCRIPT_FALLBACK, ['Noto Sans KR']),
  row('HY신명조', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR']),
  row('HelveticaNeueLTStd-Roman', '', VISUAL_FALLBACK, ['Inter']),
  row('Adobe Gothic Std', '', SCRIPT_FALLBACK, ['Noto Sans KR'], ['AdobeGothicStd-Bold']),
  row('Avenir LT 85 Heavy', '', VISUAL_FALLBACK, ['Montserrat']),
  row('Avenir LT Std', '', VISUAL_FALLBACK, ['Montserrat']),
  row('David Transparent', '', SCRIPT_FALLBACK, ['Noto Sans Hebrew', 'Tinos']),
  row('HelveticaNeue Condensed', '', VISUAL_FALLBACK, ['Inter']),
  row('Museo Slab 500', 'serif', VISUAL_FALLBACK, ['Roboto Slab']),
  row('Syntax', '', VISUAL_FALLBACK, ['Source Sans Pro'], ['Syntax-Roman']),
  row(
    'Bahnschrift',
    '',
    VISUAL_FALLBACK,
    ['DINish'],
    ['Bahnschrift Light', 'Bahnschrift SemiLight', 'Bahnschrift SemiBold'],
  ),
  row('Bahnschrift Condensed', '', VISUAL_FALLBACK, ['DINish Condensed']),
  row('Bahnschrift SemiCondensed', '', VISUAL_FALLBACK, ['Barlow Semi Condensed'], ['Bahnschrift Semi Condensed']),
  row('ZapfDingbats', '', SCRIPT_FALLBACK, ['D050000L', 'Noto Sans Symbols 2'], ['Zapf Dingbats']),
  row('Apple Symbols', '', SCRIPT_FALLBACK, ['STIX Two Math']),
  row('Constantia', 'serif', VISUAL_FALLBACK, ['Noto Serif']),
  row('Blackadder ITC', '', VISUAL_FALLBACK, ['Italianno']),
  row('Niagara Solid', '', VISUAL_FALLBACK, ['Oswald']),
  row('Bliss Pro Regular', '', VISUAL_FALLBACK, ['Source Sans Pro']),
  row('StoneSerifStd-Medium', 'serif', VISUAL_FALLBACK, ['Noto Serif']),
  row('HG Mincho Light J', 'serif', SCRIPT_FALLBACK, ['Noto Serif JP']),
  row('FZSSK--GBK1-0', 'serif', SCRIPT_FALLBACK, ['Noto Serif SC']),
  row('HY울릉도M', 'serif', SCRIPT_FALLBACK, ['Noto Serif KR']),
  row('한양그래픽', '', SCRIPT_FALLBACK, ['Noto Sans KR']),
]

/** Family key of every name and alias → its row. */
const fontCatalogIndex = new Map(
  FontCompatibilityCatalog.flatMap((entry) =>
    [entry.family, ...(entry.aliases ?? [])].map((name) => [normalizeFontFamilyKey(name), entry] as const),
  ),
)

/**
 * Gives undefined for a family that is neither a row's name nor an alias. That includes
 * replacements without a row of their own, such as 'Carlito'. If two rows shared a key, the later
 * one in the catalog would win, because a Map keeps the last value for a key.
 */
export function findFontCatalogRow(family: string): FontCatalogRow | undefined {
  // The index was filled with keys from the same function, so a raw name must go through it too.
  // 'ArialMT' leads to the row of 'Arial' this way.
  return fontCatalogIndex.get(normalizeFontFamilyKey(family))
}

/** What a table by family keys knows of a family, whichever of its names is given. */
export function entryOfFont<Entry>(table: ReadonlyMap<string, Entry>, family: string): Entry | undefined {
  // The table is asked for the name as given first, so an entry for an alias itself goes before
  // the one for the main name.
  const own = table.get(normalizeFontFamilyKey(family))
  // The catalog is only asked when the table knows nothing; an entry of null counts as known and
  // is returned.
  const row = own === undefined ? findFontCatalogRow(family) : undefined
  // With a table that holds only 'Arial', a question for 'ArialMT' finds no entry of its own, then
  // the row, then the entry under 'Arial'. Without a row, `own` is undefined here anyway.
  return row ? table.get(normalizeFontFamilyKey(row.family)) : own
}

/**
 * Matches whole names, so 'Noto Sans' and 'Noto Sans Thai' don't count. It is tested on names as
 * the catalog spells them, without normalizing, so case and blanks matter. A new fallback with
 * East Asian letters has to be added here as well, or the rows that name it are taken for fonts
 * without such letters.
 */
const HOLDS_EAST_ASIAN = /^(?:Noto (?:Sans|Serif) (?:SC|TC|HK|JP|KR)|LXGW WenKai)$/
/** How fonts with East Asian letters are called that the catalog doesn't know. */
const EAST_ASIAN_NAMES =
  /[\u3040-\u30FF\u3400-\u9FFF\uAC00-\uD7AF]|CJK|Source Han|PingFang|Hiragino|(?:Song|Hei|Kai|Yuan|Lanting)ti|^(?:FZ|HY|HG)[A-Z]/

/** Whether a family has letters for Chinese, Japanese or Korean text. */
export function isEastAsianFamily(family: string): boolean {
  // The family itself is in the list because a replacement such as 'Noto Sans KR' has no row and
  // must be recognized by its own name.
  const names = [family, ...(findFontCatalogRow(family)?.fallbacks ?? [])]
  // The looser pattern is tried on the given name only, the strict one on the fallbacks too.
  // 'PingFang SC' has no row but passes by its name, 'SimSun' passes through 'Noto Serif SC', and
  // 'Arial' passes neither way. 'Arial Unicode MS' counts as well, since some of its fallbacks
  // hold such letters.
  return EAST_ASIAN_NAMES.test(family) || names.some((name) => HOLDS_EAST_ASIAN.test(name))
}

/**
 * Each of these has a row whose fallbacks hold East Asian letters, so `eastAsianFontFamily`
 * returns it unchanged when asked again. One that lacked this would itself be replaced. All four
 * are serif, whatever the kind of the font they replace. The record type demands an entry for
 * every script.
 */
const EAST_ASIAN_STANDARDS: Readonly<Record<EastAsianScript, string>> = {
  hans: 'SimSun',
  hant: 'PMingLiU',
  jpan: 'MS Mincho',
  kore: 'Batang',
}

/** The family that draws East Asian text for which a family is named: a standard one where it has no such letters. */
export function eastAsianFontFamily(family: string, script: EastAsianScript): string {
  // A family that the catalog doesn't know keeps its name, as nothing is known of its letters.
  const row = findFontCatalogRow(family)
  // One matching fallback is enough to keep the family. 'Calibri' has only 'Carlito', so for
  // 'kore' it becomes 'Batang'. 'Meiryo' stays even for 'hans': the script chooses the replacement
  // but plays no part in whether one is needed.
  return row && !row.fallbacks.some((name) => HOLDS_EAST_ASIAN.test(name)) ? EAST_ASIAN_STANDARDS[script] : family
}

/**
 * Open at the end, unlike `HOLDS_EAST_ASIAN`, so 'Noto Sans Symbols 2' matches too, while plain
 * 'Noto Sans' doesn't.
 */
const HOLDS_SYMBOLS = /^(?:Noto (?:Sans Symbols|Color Emoji)|D050000L)/
/** Symbols that text fonts don't have, but for the few that each one has. */
const SYMBOLS = /^(?:(?![☺☻☼♀♂♠♣♥♦♪♫])[\u2600-\u27BF][\uFE0E\uFE0F]?)+$/

/** The family that draws a text for which a family is named: the standard one for symbols where it has no such. */
export function symbolFontFamily(family: string, text: string): string {
  // The whole text must consist of such symbols. '✓' goes on, but 'a✓', a text with a blank and an
  // empty one keep their family, and so does '♥', which the pattern leaves to text fonts. Callers
  // that want a symbol drawn by another font than the words around it must pass it by itself.
  if (!SYMBOLS.test(text)) return family
  const row = findFontCatalogRow(family)
  // Symbol fonts and East Asian ones both keep their symbols: 'Segoe UI Emoji' through 'Noto Color
  // Emoji', 'SimSun' through 'Noto Serif SC'. Without a row this is undefined, which counts as no
  // below, so an unknown family stays.
  const isForText = row && !row.fallbacks.some((name) => HOLDS_SYMBOLS.test(name) || HOLDS_EAST_ASIAN.test(name))
  // 'Calibri' with '✓' gives 'Segoe UI Symbol'. That family's own row leads to 'Noto Sans
  // Symbols', so asking again with the answer changes nothing.
  return isForText ? 'Segoe UI Symbol' : family
}

/**
 * Families that hold the characters of a script, by the script's tag, where it matters with the kind after a colon. The
 * simplified Chinese ones also have what texts of their neighbours seldom need.
 */
export const SCRIPT_FALLBACK_FAMILIES: Readonly<Record<string, readonly string[]>> = {
  'latin:sans': ['Noto Sans'],
  'latin:serif': ['Noto Serif'],
  'latin:mono': ['Liberation Mono', 'Noto Sans Mono'],
  'hans:sans': ['Noto Sans SC'],
  'hans:serif': ['Noto Serif SC'],
  'hant:sans': ['Noto Sans TC', 'Noto Sans SC'],
  'hant:serif': ['Noto Serif TC', 'Noto Serif SC'],
  'jpan:sans': ['Noto Sans JP', 'Noto Sans SC'],
  'jpan:serif': ['Noto Serif JP', 'Noto Serif SC'],
  'kore:sans': ['Noto Sans KR', 'Noto Sans SC'],
  'kore:serif': ['Noto Serif KR', 'Noto Serif SC'],
  'arab:sans': ['Noto Sans Arabic'],
  'arab:serif': ['Noto Naskh Arabic', 'Noto Sans Arabic'],
  'hebr:sans': ['Noto Sans Hebrew', 'Arimo'],
  'hebr:serif': ['Tinos', 'Noto Sans Hebrew'],
  thai: ['Noto Sans Thai'],
  deva: ['Noto Sans Devanagari'],
  beng: ['Noto Sans Bengali'],
  guru: ['Noto Sans Gurmukhi'],
  gujr: ['Noto Sans Gujarati'],
  orya: ['Noto Sans Oriya'],
  taml: ['Noto Sans Tamil'],
  telu: ['Noto Sans Telugu'],
  knda: ['Noto Sans Kannada'],
  mlym: ['Noto Sans Malayalam'],
  mymr: ['Noto Sans Myanmar'],
  math: ['STIX Two Math', 'Noto Sans Math'],
  emoji: ['Noto Color Emoji'],
  symbol: ['Noto Sans Symbols', 'Noto Sans Symbols 2', 'Noto Color Emoji'],
}

/** The families that help out for a script, in the kind of the text where the script has one. */
export function scriptFallbackFamilies(script: string, kind: FontKind): readonly string[] {
  // From the most exact key to the least: 'thai' with 'serif' has no list by kind and takes the
  // one under 'thai', while 'hans' with 'mono' has neither and ends at 'hans:sans'. An unknown
  // script gives an empty list, so callers needn't check for undefined. The lists are the table's
  // own, not copies, so changing one would change it for everyone.
  return (
    SCRIPT_FALLBACK_FAMILIES[`${script}:${kind}`] ??
    SCRIPT_FALLBACK_FAMILIES[script] ??
    SCRIPT_FALLBACK_FAMILIES[`${script}:sans`] ??
    []
  )
}
