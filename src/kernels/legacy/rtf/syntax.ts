import { ConvertError } from '@/ooxml'

/** A control word or symbol, such as `\b0`. */
export interface RtfWord {
  readonly kind: 'word'
  readonly word: string
  readonly value: number | undefined
}

/** Characters in the encoding of their font; those written as numbers are among them. */
export interface RtfText {
  readonly kind: 'text'
  readonly bytes: Uint8Array
}

export interface RtfGroup {
  readonly kind: 'group'
  readonly nodes: readonly RtfNode[]
}

export type RtfNode = RtfWord | RtfText | RtfGroup

const MOST_NODES = 30_000_000
const DEEPEST = 400

const BACKSLASH = 0x5c
const OPEN = 0x7b
const CLOSE = 0x7d
const isLetter = (byte: number | undefined) => byte !== undefined && (byte | 32) >= 0x61 && (byte | 32) <= 0x7a
const isDigit = (byte: number | undefined) => byte !== undefined && byte >= 0x30 && byte <= 0x39
const hexDigit = (byte: number | undefined) => {
  if (byte === undefined) return -1
  if (isDigit(byte)) return byte - 0x30
  const letter = (byte | 32) - 0x61
  return letter >= 0 && letter < 6 ? letter + 10 : -1
}

/** Digits of a picture whose group has lost its beginning stand in the midst of the text. */
export const isPictureData = (bytes: Uint8Array): boolean =>
  bytes.length > 500 && bytes.every((byte) => hexDigit(byte) >= 0)

/** Where the last paragraph ends; -1 without one. */
function lastParagraphEnd(source: Uint8Array): number {
  for (let at = source.length - 4; at >= 0; at--) {
    const isParagraph = source[at] === BACKSLASH && source[at + 1] === 0x70 && source[at + 2] === 0x61
    if (isParagraph && source[at + 3] === 0x72 && !isLetter(source[at + 4])) return at
  }
  return -1
}

/**
 * Reads a file into its groups. Braces that are missing at the end are added, and what follows the last one is left out.
 * `onDamage` hears of a file that ends amid its text, or has lost braces in its middle.
 */
export function parseRtf(source: Uint8Array, onDamage?: (place: 'end' | 'middle') => void): RtfGroup {
  const texts = new Uint8Array(source.length)
  let written = 0
  let at = 0
  let count = 0

  /** Where the next text ends: its bytes are gathered in `texts`. */
  const readText = (): RtfText | undefined => {
    const start = written
    for (; at < source.length; at++) {
      const byte = source[at]!
      if (byte === OPEN || byte === CLOSE) break
      if (byte === 0x0d || byte === 0x0a || byte === 0) continue
      if (byte !== BACKSLASH) {
        texts[written++] = byte
        continue
      }
      const next = source[at + 1]
      if (next === BACKSLASH || next === OPEN || next === CLOSE) {
        texts[written++] = next
        at++
      } else if (next === 0x27) {
        const [high, low] = [hexDigit(source[at + 2]), hexDigit(source[at + 3])]
        if (high >= 0 && low >= 0) texts[written++] = high * 16 + low
        at += 3
      } else break
    }
    return written > start ? { kind: 'text', bytes: texts.subarray(start, written) } : undefined
  }

  const readWord = (): RtfNode => {
    at++
    if (!isLetter(source[at])) {
      const byte = source[at++] ?? 0x20
      const isBreak = byte === 0x0a || byte === 0x0d
      return { kind: 'word', word: isBreak ? 'par' : String.fromCharCode(byte), value: undefined }
    }
    const start = at
    while (isLetter(source[at]) && at - start < 40) at++
    const word = String.fromCharCode(...source.subarray(start, at))
    const isNegative = source[at] === 0x2d && isDigit(source[at + 1])
    if (isNegative) at++
    let value: number | undefined
    for (let digits = 0; isDigit(source[at]); at++) if (digits++ < 12) value = (value ?? 0) * 10 + source[at]! - 0x30
    if (source[at] === 0x20) at++
    if (word === 'bin') {
      const end = Math.min(at + (isNegative ? 0 : (value ?? 0)), source.length)
      const bytes = source.subarray(at, end)
      at = end
      return {
        kind: 'group',
        nodes: [
          { kind: 'word', word: 'bin', value: bytes.length },
          { kind: 'text', bytes },
        ],
      }
    }
    return { kind: 'word', word, value: isNegative ? -value! : value }
  }

  const root: RtfNode[] = []
  const open: RtfNode[][] = [root]
  let textEnd: number | undefined
  while (at < source.length) {
    if (++count > MOST_NODES) throw ConvertError.resourceLimit('nodes', 'the document has too many parts')
    const byte = source[at]!
    const nodes = open.at(-1)!
    if (byte === OPEN) {
      at++
      const inner: RtfNode[] = []
      if (open.length > DEEPEST) throw ConvertError.malformed('groups are nested too deeply')
      nodes.push({ kind: 'group', nodes: inner })
      open.push(inner)
    } else if (byte === CLOSE) {
      at++
      if (open.length > 2) open.pop()
      else {
        textEnd ??= lastParagraphEnd(source)
        // Another document may be glued to this one.
        const isNext =
          source[at] === OPEN && source[at + 2] === 0x72 && source[at + 3] === 0x74 && source[at + 4] === 0x66
        if (at > textEnd || isNext) {
          open.pop()
          break
        }
        onDamage?.('middle')
      }
    } else {
      const text = readText()
      if (text) nodes.push(text)
      else if (source[at] === BACKSLASH) nodes.push(readWord())
    }
  }
  if (open.length > 1) onDamage?.('end')
  const [document] = root
  return document?.kind === 'group' ? document : { kind: 'group', nodes: root }
}

/** The word that says what a group is for, without the star before it. */
export function purposeOf({ nodes }: RtfGroup): { readonly word: string; readonly isOptional: boolean } {
  const [first, second] = nodes
  const isOptional = first?.kind === 'word' && first.word === '*'
  const named = isOptional ? second : first
  return { word: named?.kind === 'word' ? named.word : '', isOptional }
}

export const groupsOf = ({ nodes }: RtfGroup): readonly RtfGroup[] =>
  nodes.filter((node): node is RtfGroup => node.kind === 'group')

export const wordValue = ({ nodes }: RtfGroup, word: string): number | undefined =>
  nodes.find((node): node is RtfWord => node.kind === 'word' && node.word === word)?.value

export const hasWord = ({ nodes }: RtfGroup, word: string): boolean =>
  nodes.some((node) => node.kind === 'word' && node.word === word)

export const findGroup = (group: RtfGroup, word: string): RtfGroup | undefined =>
  groupsOf(group).find((one) => purposeOf(one).word === word)
