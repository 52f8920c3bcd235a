import { decodeLeniently } from './decode'

/** Which bytes a legacy encoding writes for a character. */
export interface CodeTable {
  /** One- or two-byte code of each character up to U+FFFF; 0 for none. */
  readonly codes: Uint16Array
  /** Codes of characters above U+FFFF. */
  readonly supplementary: ReadonlyMap<number, number>
  /** Position + 1 of a character among the four-byte codes of GB18030. */
  readonly fourByte?: Uint16Array
}

const tables = new Map<string, CodeTable>()

/** Built on first use, by decoding every code once. */
export function codeTable(encoding: string): CodeTable {
  let table = tables.get(encoding)
  if (!table) tables.set(encoding, (table = buildTable(encoding)))
  return table
}

const separator = 0x0a

function buildTable(encoding: string): CodeTable {
  const codes = new Uint16Array(0x10000)
  const supplementary = new Map<number, number>()

  // GB18030 reads 80h as the euro sign but writes its two-byte code.
  for (let byte = encoding === 'gb18030' ? 0x81 : 0x80; byte < 0x100; byte++) {
    const text = decodeLeniently(new Uint8Array([byte]), encoding)
    if (text.length === 1 && text !== '\ufffd') codes[text.charCodeAt(0)] ||= byte
  }
  if (!/^(gb18030|gbk|big5|shift_jis|euc-kr|euc-jp)$/.test(encoding)) return { codes, supplementary }

  for (const lead of leadBytes(encoding)) {
    const bytes = new Uint8Array(3 * 0xbf)
    for (let trail = 0x40; trail < 0xff; trail++) bytes.set([lead, trail, separator], 3 * (trail - 0x40))
    const characters = decodeLeniently(bytes, encoding).split('\n')
    characters.forEach((text, index) => {
      const code = (lead << 8) | (0x40 + index)
      const first = text.codePointAt(0)
      if (first === undefined || first < 0x80 || text.includes('\ufffd')) return
      if (text.length === 1) {
        if (codes[first] === 0 || usesLastCode(encoding, first)) codes[first] = code
      } else if (first > 0xffff && text.length === 2 && !supplementary.has(first)) supplementary.set(first, code)
    })
  }
  if (encoding !== 'gb18030') return { codes, supplementary }
  return { codes, supplementary, fourByte: fourBytePositions(codes) }
}

/** In the order in which codes are preferred, where a character has several. */
function leadBytes(encoding: string): number[] {
  const leads = Array.from({ length: 0x7e }, (_, index) => 0x81 + index)
  // Shift_JIS: NEC's copies of IBM's characters; Big5: the Hong Kong additions.
  if (encoding === 'shift_jis') return leads.filter((lead) => lead !== 0xed && lead !== 0xee).concat(0xed, 0xee)
  if (encoding === 'big5') return [...leads.filter((lead) => lead >= 0xa1), ...leads.filter((lead) => lead < 0xa1)]
  return leads
}

/** Six characters of Big5 stand among the symbols too, but are written with their later code. */
function usesLastCode(encoding: string, character: number): boolean {
  return encoding === 'big5' && [0x2550, 0x255e, 0x2561, 0x256a, 0x5341, 0x5345].includes(character)
}

const fourByteCharacters = 39420

function fourBytePositions(codes: Uint16Array): Uint16Array {
  const bytes = new Uint8Array(5 * fourByteCharacters)
  for (let position = 0; position < fourByteCharacters; position++) {
    bytes.set(fourByteCode(position), 5 * position)
    bytes[5 * position + 4] = separator
  }
  const positions = new Uint16Array(0x10000)
  decodeLeniently(bytes, 'gb18030')
    .split('\n')
    .forEach((text, position) => {
      const character = text.charCodeAt(0)
      if (text.length === 1 && codes[character] === 0 && character !== 0xfffd) positions[character] ||= position + 1
    })
  // The replacement character itself has a code too, which looks like a failure above.
  positions[0xfffd] = 0
  return positions
}

/** The bytes at a position in the four-byte part of GB18030; characters above U+FFFF begin at 189,000. */
export function fourByteCode(position: number): [number, number, number, number] {
  return [
    0x81 + Math.floor(position / 12600),
    0x30 + (Math.floor(position / 1260) % 10),
    0x81 + (Math.floor(position / 10) % 126),
    0x30 + (position % 10),
  ]
}

export const firstSupplementaryPosition = 189000
