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
}

/** Characters without which hardly a sentence gets by. */
const constantCompanions: Readonly<Record<string, string>> = {
  gb18030: '的一是不了在人有我他这个们中来上大为和国地到以说时要就出会可也你对生能而子那得于着下自之年过发后作里，。、',
  shift_jis: 'のにはをたがでてとしれさいるなもっう、。',
  big5: '的一是不了在人有我他這個們中來上大為和國地到以說時要就出會可也你對生能而子那得於著下自之年過發後作裡，。、',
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

/** Codes of оеаинтсрвл, small and capital, in windows-1251: more than half of every Russian text. */
const frequentCyrillic = new Set(
  [0xee, 0xe5, 0xe0, 0xe8, 0xed, 0xf2, 0xf1, 0xf0, 0xe2, 0xeb].flatMap((code) => [code, code - 0x20]),
)

/**
 * Whether a text of single bytes is Cyrillic rather than Western. Both use the same codes, but Western words have few
 * letters beyond ASCII, which stand among others, while Cyrillic words have nothing else.
 */
export function isMostlyCyrillic(bytes: Uint8Array): boolean {
  const isBeyondAscii = (byte = 0) => byte >= 0xc0
  const isAsciiLetter = (byte = 0) => (byte | 0x20) >= 0x61 && (byte | 0x20) <= 0x7a
  let letters = 0
  let frequent = 0
  let among = 0
  let apart = 0
  for (let at = 0; at < bytes.length && letters < sampleSize; at++) {
    if (!isBeyondAscii(bytes[at])) continue
    letters++
    if (frequentCyrillic.has(bytes[at]!)) frequent++
    for (const neighbour of [bytes[at - 1], bytes[at + 1]]) {
      if (isBeyondAscii(neighbour)) among++
      else if (isAsciiLetter(neighbour)) apart++
    }
  }
  return among > apart && frequent > letters / 3
}

/** Accented letters and common signs, not the odd symbols between them. */
function isWesternByte(byte: number): boolean {
  if (byte >= 0xc0) return byte !== 0xd7 && byte !== 0xf7
  return [
    0x80, 0x85, 0x91, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0xa0, 0xa3, 0xa7, 0xa9, 0xab, 0xae, 0xb0, 0xb4, 0xbb,
  ].includes(byte)
}
