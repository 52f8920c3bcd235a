/** Numbers as lists, notes and pages write them. */

const ROMAN: readonly [number, string][] = [
  [1000, 'M'],
  [900, 'CM'],
  [500, 'D'],
  [400, 'CD'],
  [100, 'C'],
  [90, 'XC'],
  [50, 'L'],
  [40, 'XL'],
  [10, 'X'],
  [9, 'IX'],
  [5, 'V'],
  [4, 'IV'],
  [1, 'I'],
]

/** Of a whole number from 1; above 3999 that of 3999. */
export function romanNumeral(value: number): string {
  // The cap keeps "M" to three in a row. A value below 1 passes through the loops untouched and
  // gives an empty text.
  let rest = Math.min(value, 3999)
  let text = ''
  // This relies on ROMAN running from large to small with the subtractive pairs in place: 1994
  // takes M, CM, XC and IV. With 5 before 9, nine would come out as VIIII.
  for (const [size, letters] of ROMAN) {
    for (; rest >= size; rest -= size) text += letters
  }
  return text
}

/** a to z, then aa, bb, and so on. */
const repeated = (value: number, letters: string) =>
  letters[(value - 1) % letters.length]!.repeat(Math.ceil(value / letters.length))

/**
 * The position of each word is its value, so the order must stay.
 */
const ONES =
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(
    ' ',
  )
/**
 * The first two places are never read, because words takes values below 20 from ONES.
 */
const TENS = '_ _ twenty thirty forty fifty sixty seventy eighty ninety'.split(' ')

/**
 * Splits off the largest unit and calls itself for the count before it and the rest after it: 1234
 * is "one thousand" and then words(234), "two hundred thirty-four". Needs a whole number from 0.
 */
function words(value: number): string {
  if (value < 20) return ONES[value]!
  if (value < 100) return TENS[Math.floor(value / 10)]! + (value % 10 ? `-${ONES[value % 10]}` : '')
  // Million is the largest unit, so 1e9 reads "one thousand million".
  const [size, name] = value < 1000 ? [100, 'hundred'] : value < 1e6 ? [1000, 'thousand'] : [1e6, 'million']
  const rest = value % size
  return `${words(Math.floor(value / size))} ${name}${rest ? ` ${words(rest)}` : ''}`
}

const IRREGULAR: Readonly<Record<string, string>> = {
  one: 'first',
  two: 'second',
  three: 'third',
  five: 'fifth',
  eight: 'eighth',
  nine: 'ninth',
  twelve: 'twelfth',
}

function ordinalWords(value: number): string {
  // Only the last word changes, and a hyphen ends the match: "twenty-one" becomes "twenty-first".
  // Words outside IRREGULAR take "th", with a final "y" turned to "ie" first, as in "twentieth".
  return words(value).replace(/[a-z]+$/, (last) => IRREGULAR[last] ?? `${last.replace(/y$/, 'ie')}th`)
}

function ordinal(value: number): string {
  // The last two digits decide first, since 11 to 13 take "th" at the end of larger numbers too:
  // 112th, but 122nd.
  const last = value % 100
  const ending = last >= 11 && last <= 13 ? 'th' : (['th', 'st', 'nd', 'rd'][value % 10] ?? 'th')
  return value + ending
}

/** Chinese and Japanese numerals: digits from zero, and the units ten, hundred, thousand, ten thousand. */
function counting(value: number, digits: string, units: string, dropsFirstOne: boolean): string {
  // A count of ten thousands from 1e4 up would need a unit beyond the four given, so such numbers
  // stay in plain digits.
  if (value >= 1e8) return String(value)
  if (value >= 1e4) {
    const rest = value % 1e4
    // A rest below 1000 leaves the thousands empty, which one zero marks: 10500 is 一万〇五百, while
    // 12345 needs none. The rest never drops its leading one, so 10012 ends in 一十二.
    const zero = rest > 0 && rest < 1000 ? digits[0] : ''
    return (
      counting(Math.floor(value / 1e4), digits, units, dropsFirstOne) +
      units[3] +
      zero +
      (rest ? counting(rest, digits, units, false) : '')
    )
  }
  let text = ''
  let hasGap = false
  for (let power = 3; power >= 0; power--) {
    const digit = Math.floor(value / 10 ** power) % 10
    if (digit === 0) {
      // A zero is only remembered here and written before the next digit that isn't zero. Several
      // in a row thus give one, as in 一千〇五 for 1005, and those at the start or end give none.
      hasGap = text !== ''
      continue
    }
    text += `${hasGap ? digits[0] : ''}${digits[digit]}${power ? units[power - 1] : ''}`
    hasGap = false
  }
  // From 10 to 19 the text starts with the digit one, which is cut off here: 十二 instead of 一十二.
  return dropsFirstOne && value >= 10 && value < 20 ? text.slice(1) : text
}

const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
/**
 * Starts over after the last character, so 13 in a set of twelve gives the first again. Needs a
 * value from 1, and characters of one UTF-16 unit each, because it indexes by unit.
 */
const cycle = (value: number, characters: string) => characters[(value - 1) % characters.length]!

/** One of the characters that exist for 1 to 20. */
const enclosed = (value: number, first: string): string | undefined =>
  value <= 20 ? String.fromCodePoint(first.codePointAt(0)! + value - 1) : undefined

/**
 * Apart from decimalZero, these functions are reached from formatListNumber with values from 1
 * only; repeated and cycle depend on that.
 */
const FORMATS: Readonly<Record<string, (value: number) => string>> = {
  decimal: String,
  // Pads to two digits and cuts nothing: 0 is "00", 5 is "05" and 123 stays.
  decimalZero: (value) => String(value).padStart(2, '0'),
  upperRoman: romanNumeral,
  lowerRoman: (value) => romanNumeral(value).toLowerCase(),
  upperLetter: (value) => repeated(value, 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'),
  lowerLetter: (value) => repeated(value, 'abcdefghijklmnopqrstuvwxyz'),
  russianLower: (value) => repeated(value, 'абвгдежзиклмнопрстуфхцчшщыэюя'),
  russianUpper: (value) => repeated(value, 'АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЫЭЮЯ'),
  arabicAlpha: (value) => repeated(value, 'أبتثجحخدذرزسشصضطظعغفقكلمنهوي'),
  arabicAbjad: (value) => repeated(value, 'أبجدهوزحطيكلمنسعفصقرشتثخذضظغ'),
  hebrew2: (value) => repeated(value, 'אבגדהוזחטיכלמנסעפצקרשת'),
  ordinal,
  cardinalText: (value) => capitalized(words(value)),
  ordinalText: (value) => capitalized(ordinalWords(value)),
  hex: (value) => value.toString(16).toUpperCase(),
  chicago: (value) => repeated(value, '*†‡§'),
  numberInDash: (value) => `- ${value} -`,
  decimalEnclosedCircle: (value) => enclosed(value, '①') ?? String(value),
  decimalEnclosedCircleChinese: (value) => enclosed(value, '①') ?? String(value),
  // Past 20 no such character exists, so the sign is imitated with ordinary ones: 21 is "(21)".
  decimalEnclosedParen: (value) => enclosed(value, '⑴') ?? `(${value})`,
  decimalEnclosedFullstop: (value) => enclosed(value, '⒈') ?? `${value}.`,
  // The full-width digits follow each other from 0xff10, so adding the digit finds its character.
  // The Thai and Hindi formats below do the same from their own zero.
  decimalFullWidth: (value) => String(value).replace(/\d/g, (digit) => String.fromCharCode(0xff10 + Number(digit))),
  chineseCounting: (value) => counting(value, '〇一二三四五六七八九', '十百千万', true),
  chineseCountingThousand: (value) => counting(value, '〇一二三四五六七八九', '十百千万', true),
  // The formal numerals keep the leading one: 12 is 壹拾贰.
  chineseLegalSimplified: (value) => counting(value, '零壹贰叁肆伍陆柒捌玖', '拾佰仟萬', false),
  taiwaneseCounting: (value) => counting(value, '○一二三四五六七八九', '十百千萬', true),
  taiwaneseCountingThousand: (value) => counting(value, '○一二三四五六七八九', '十百千萬', true),
  japaneseCounting: (value) => counting(value, '〇一二三四五六七八九', '十百千万', true),
  japaneseLegal: (value) => counting(value, '零壱弐参四伍六七八九', '拾百阡萬', false),
  // Replaces digit by digit without units: 21 is 二一, where counting gives 二十一.
  ideographDigital: (value) => String(value).replace(/\d/g, (digit) => '〇一二三四五六七八九'[Number(digit)]!),
  ideographTraditional: (value) => cycle(value, '甲乙丙丁戊己庚辛壬癸'),
  ideographZodiac: (value) => cycle(value, '子丑寅卯辰巳午未申酉戌亥'),
  aiueo: (value) => cycle(value, 'ｱｲｳｴｵｶｷｸｹｺｻｼｽｾｿﾀﾁﾂﾃﾄﾅﾆﾇﾈﾉﾊﾋﾌﾍﾎﾏﾐﾑﾒﾓﾔﾕﾖﾗﾘﾙﾚﾛﾜｦﾝ'),
  aiueoFullWidth: (value) =>
    cycle(value, 'アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン'),
  iroha: (value) => cycle(value, 'ｲﾛﾊﾆﾎﾍﾄﾁﾘﾇﾙｦﾜｶﾖﾀﾚｿﾂﾈﾅﾗﾑｳヰﾉｵｸﾔﾏｹﾌｺｴﾃｱｻｷﾕﾒﾐｼヱﾋﾓｾｽ'),
  ganada: (value) => cycle(value, '가나다라마바사아자차카타파하'),
  chosung: (value) => cycle(value, 'ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ'),
  thaiNumbers: (value) => String(value).replace(/\d/g, (digit) => String.fromCharCode(0x0e50 + Number(digit))),
  hindiNumbers: (value) => String(value).replace(/\d/g, (digit) => String.fromCharCode(0x0966 + Number(digit))),
  none: () => '',
  bullet: () => '',
}

/** Formats that nobody knows write plain digits; so do numbers below one, which letters can't tell. */
export function formatListNumber(value: number, format: string): string {
  // This comes before the check for values below one; otherwise a zero in a list without numbers
  // would show as "0".
  if (format === 'none' || format === 'bullet') return ''
  return value < 1 && format !== 'decimalZero' ? String(value) : (FORMATS[format] ?? String)(value)
}

/** Letters and signs that count in other scripts, and hardly stand alone for anything else. */
const OTHER_LETTERS = [
  'arabicAbjad',
  'hebrew2',
  'aiueoFullWidth',
  'ganada',
  'russianLower',
  'russianUpper',
  'decimalEnclosedCircle',
]
let otherLetters: ReadonlyMap<string, { readonly format: string; readonly number: number }> | undefined

/** What a list's letter in another script than Latin counts; nothing for words and numerals. */
export function readOtherLetter(letter: string): { readonly format: string; readonly number: number } | undefined {
  // Built on the first call and kept for later ones. The keys are what formatListNumber itself
  // writes for 1 to 20, the range of the circled characters, so ב leads to hebrew2 and 2.
  otherLetters ??= new Map(
    OTHER_LETTERS.flatMap((format) =>
      Array.from({ length: 20 }, (_, at) => [formatListNumber(at + 1, format), { format, number: at + 1 }] as const),
    ),
  )
  return otherLetters.get(letter)
}
