/** Codes of everyday characters, as ranges of first and of second bytes. */
const everydayCodes: Readonly<Record<string, readonly (readonly [number, number, number, number])[]>> = {
  // Punctuation and full-width forms, first-level hanzi.
  gb18030: [
    [0xa1, 0xa1, 0xa1, 0xfe],
    [0xa3, 0xa3, 0xa1, 0xfe],
    [0xb0, 0xd7, 0xa1, 0xfe],
  ],
  // Punctuation, kana, first-level kanji.
  shift_jis: [
    [0x81, 0x83, 0x40, 0xfc],
    [0x88, 0x97, 0x40, 0xfc],
  ],
  // Punctuation, frequent hanzi.
  big5: [
    [0xa1, 0xa3, 0x40, 0xfe],
    [0xa4, 0xc6, 0x40, 0xfe],
  ],
  // Punctuation, hangul.
  'euc-kr': [
    [0xa1, 0xa1, 0xa1, 0xfe],
    [0xb0, 0xc8, 0xa1, 0xfe],
  ],
  // Punctuation, full-width forms and kana, first-level kanji.
  'euc-jp': [
    [0xa1, 0xa1, 0xa1, 0xfe],
    [0xa3, 0xa5, 0xa1, 0xfe],
    [0xb0, 0xcf, 0xa1, 0xfe],
  ],
}

/** Characters without which hardly a sentence gets by. */
const constantCompanions: Readonly<Record<string, string>> = {
  gb18030: '的一是不了在人有我他这个们中来上大为和国地到以说时要就出会可也你对生能而子那得于着下自之年过发后作里，。、',
  shift_jis: 'のにはをたがでてとしれさいるなもっう、。',
  big5: '的一是不了在人有我他這個們中來上大為和國地到以說時要就出會可也你對生能而子那得於著下自之年過發後作裡，。、',
  'euc-jp': 'のにはをたがでてとしれさいるなもっう、。',
  'euc-kr': '이다는을의에가고하지은로도기를한서어나사',
  'windows-1252': 'éèàäöüßçñáíóúê’',
}

/** Characters beyond ASCII that are looked at. */
const sampleSize = 20_000

/**
 * How likely the bytes are meant in that encoding: the share of everyday characters among those
 * beyond ASCII, and a little for the most frequent ones.
 */
export function everydayShare(bytes: Uint8Array, text: string, encoding: string): number {
  const companions = constantCompanions[encoding]!
  const ranges = everydayCodes[encoding]
  let others = 0
  let everyday = 0
  for (let at = 0; at < bytes.length && others < sampleSize; at++) {
    const lead = bytes[at]!
    if (lead < 0x80) continue
    others++
    if (!ranges) {
      if (isWesternByte(lead)) everyday++
      continue
    }
    if (encoding === 'shift_jis' && lead >= 0xa1 && lead <= 0xdf) continue
    const trail = bytes[++at]!
    if (ranges.some(([low, high, from, to]) => lead >= low && lead <= high && trail >= from && trail <= to)) everyday++
  }
  let frequent = 0
  for (let at = 0, seen = 0; at < text.length && seen < others; at++) {
    if (text.charCodeAt(at) < 0x80) continue
    seen++
    if (companions.includes(text[at]!)) frequent++
  }
  return (everyday + frequent / 2) / Math.max(others, 1)
}

/**
 * Codes of the letters that make up more than half of every text, for alphabets that share their codes with Western
 * letters. Capitals stand so far from them, where there are any.
 */
const otherAlphabets: Readonly<Record<string, { readonly frequent: readonly number[]; readonly toCapital?: number }>> =
  {
    // оеаинтсрвл
    'windows-1251': { frequent: [0xee, 0xe5, 0xe0, 0xe8, 0xed, 0xf2, 0xf1, 0xf0, 0xe2, 0xeb], toCapital: -0x20 },
    'koi8-r': { frequent: [0xcf, 0xc5, 0xc1, 0xc9, 0xce, 0xd4, 0xd3, 0xd2, 0xd7, 0xcc], toCapital: 0x20 },
    // αοιετσνηυρ
    'windows-1253': { frequent: [0xe1, 0xef, 0xe9, 0xe5, 0xf4, 0xf3, 0xed, 0xe7, 0xf5, 0xf1], toCapital: -0x20 },
    // יוהלארתבמש
    'windows-1255': { frequent: [0xe9, 0xe5, 0xe4, 0xec, 0xe0, 0xf8, 0xfa, 0xe1, 0xee, 0xf9] },
    // المينورتبة
    'windows-1256': { frequent: [0xc7, 0xe1, 0xe3, 0xed, 0xe4, 0xe6, 0xd1, 0xca, 0xc8, 0xc9] },
  }

/**
 * The encoding of a text of single bytes that is Cyrillic, Greek, Hebrew or Arabic rather than Western. All use the same codes, but
 * Western words have few letters beyond ASCII, which stand among others, while those words have nothing else.
 */
export function otherAlphabet(bytes: Uint8Array): string | undefined {
  const isBeyondAscii = (byte = 0) => byte >= 0xc0
  const isAsciiLetter = (byte = 0) => (byte | 0x20) >= 0x61 && (byte | 0x20) <= 0x7a
  const counts = new Uint32Array(0x100)
  let letters = 0
  let among = 0
  let apart = 0
  for (let at = 0; at < bytes.length && letters < sampleSize; at++) {
    if (!isBeyondAscii(bytes[at])) continue
    letters++
    counts[bytes[at]!]!++
    for (const neighbour of [bytes[at - 1], bytes[at + 1]]) {
      if (isBeyondAscii(neighbour)) among++
      else if (isAsciiLetter(neighbour)) apart++
    }
  }
  if (among <= apart) return undefined
  let best: { readonly encoding: string; readonly share: number } | undefined
  for (const [encoding, { frequent, toCapital }] of Object.entries(otherAlphabets)) {
    const small = frequent.reduce((sum, code) => sum + counts[code]!, 0)
    const capital = toCapital ? frequent.reduce((sum, code) => sum + counts[code + toCapital]!, 0) : 0
    if (small + capital <= letters / 3) continue
    // One alphabet's capitals have the codes of another's small letters, and there are more small ones.
    const share = small + capital / 2
    if (!best || share > best.share) best = { encoding, share }
  }
  return best?.encoding
}

/** Letters in Windows-1250 that are signs in Windows-1252, as ł and ³, and š and ž, which Western languages lack. */
const CENTRAL_LETTERS = new Set([
  0x8a, 0x8d, 0x8e, 0x8f, 0x9a, 0x9d, 0x9e, 0xa3, 0xa5, 0xaa, 0xaf, 0xb3, 0xb9, 0xba, 0xbc, 0xbe, 0xbf,
])

/** Whether a text of single bytes is Polish, Czech, Hungarian or the like rather than Western. */
export function isCentralEuropean(bytes: Uint8Array): boolean {
  const isLetter = (byte = 0) => byte >= 0xc0 || ((byte | 0x20) >= 0x61 && (byte | 0x20) <= 0x7a)
  const counts = new Uint32Array(0x100)
  let others = 0
  let central = 0
  for (let at = 0; at < bytes.length && others < sampleSize; at++) {
    const byte = bytes[at]!
    if (byte < 0x80) continue
    others++
    counts[byte]!++
    // Signs stand inside no word; "zł" is the Polish money.
    const isInside = isLetter(bytes[at - 1]) && (isLetter(bytes[at + 1]) || bytes[at - 1] === 0x7a)
    if (CENTRAL_LETTERS.has(byte) && isInside) central++
  }
  // Hungarian ő has the code of õ, which goes with ã in Portuguese and with ä in Estonian.
  if (!counts[0xe3] && !counts[0xe4] && (counts[0xf6] || counts[0xfc])) central += counts[0xf5]!
  return central > others / 50
}

/** Accented letters and common signs, not the odd symbols between them. */
function isWesternByte(byte: number): boolean {
  if (byte >= 0xc0) return byte !== 0xd7 && byte !== 0xf7
  return [
    0x80, 0x85, 0x91, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0xa0, 0xa3, 0xa7, 0xa9, 0xab, 0xae, 0xb0, 0xb4, 0xbb,
  ].includes(byte)
}
