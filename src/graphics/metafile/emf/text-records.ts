/*
 * Decodes text output, font creation and the text settings. The output records come in a wide
 * form, read as UTF-16, and a byte form, decoded with the charset that the context holds at that
 * moment; an undefined charset marks the wide form on the way down. Single and multiple text
 * records share one block reader, while the small text record has its own compact layout.
 */
import { type BinaryReader, decodeMetafileText } from '../binary-reader'
import { gdiColor } from '../color'
import type { TextCommand } from '../command'
import type { FontObject } from '../drawing-objects'
import { MetafileParseError } from '../parse-error'
import { advancesOfCharacters } from '../text-encoding'
import { type EmfDecoder, type EmfDecoders, MAX_COUNT } from './decoder'

function readLogFontW(reader: BinaryReader, offset: number): FontObject {
  // The 92 bytes are 28 of fixed fields and 64 for the face name, which is 32 UTF-16 units.
  reader.require(offset, 92)
  return {
    kind: 'font',
    height: reader.i32(offset),
    width: reader.i32(offset + 4),
    escapement: reader.i32(offset + 8),
    orientation: reader.i32(offset + 12),
    weight: reader.i32(offset + 16),
    italic: reader.u8(offset + 20) !== 0,
    underline: reader.u8(offset + 21) !== 0,
    strikeOut: reader.u8(offset + 22) !== 0,
    charset: reader.u8(offset + 23),
    // Behind the name of a shorter font stands what was in memory.
    faceName: reader.utf16le(offset + 28, 64).split('\0', 1)[0]!,
  }
}

const PAIRED_ADVANCES = 0x2000

/** Where, how much and how; the text and its advances stand elsewhere in the record. */
function readEmfTextBlock(reader: BinaryReader, offset: number, charset: string | undefined): TextCommand {
  // The count means bytes in the byte form and UTF-16 units in the wide form, so the wide text
  // takes count * 2 bytes.
  const count = reader.u32(offset + 8)
  const textOffset = reader.u32(offset + 12)
  const options = reader.u32(offset + 16)
  const bytes = charset === undefined ? undefined : reader.slice(textOffset, count)
  const text = bytes ? decodeMetafileText(bytes, charset) : reader.utf16le(textOffset, count * 2)
  const isPaired = (options & PAIRED_ADVANCES) !== 0
  // Paired advances hold a horizontal and a vertical value for each unit, so 5 units need 10
  // values.
  const advances = readAdvances(reader, reader.u32(offset + 36), isPaired ? count * 2 : count)
  // In the byte form there is one advance for each byte, but a character may take more than one
  // byte, so the list is fitted to the characters. Wide text and paired advances keep their list
  // as stored.
  const dx = bytes && advances && !isPaired ? advancesOfCharacters(bytes, advances, charset!) : advances
  return {
    kind: 'text',
    point: reader.point(offset),
    text,
    options,
    bounds: reader.rect(offset + 20),
    ...(dx && { dx }),
  }
}

function readAdvances(reader: BinaryReader, offset: number, count: number): number[] | undefined {
  // Advances are optional: if they are absent or don't fit, the text is still returned, only
  // without dx.
  if (offset === 0 || count > Math.floor((reader.length - offset) / 4)) return undefined
  return Array.from({ length: count }, (_, index) => reader.i32(offset + index * 4))
}

const textOut =
  (isWide: boolean): EmfDecoder =>
  (reader, { charset }) =>
    readEmfTextBlock(reader, 36, isWide ? undefined : charset)

const polyTextOut =
  (isWide: boolean): EmfDecoder =>
  (reader, { charset }) => {
    const count = reader.u32(36)
    // Each block takes 40 bytes, from its point to the offset of its advances at 36. The blocks
    // get the reader of the whole record, since their text offsets count from its start.
    if (count > MAX_COUNT || count > Math.floor((reader.length - 40) / 40)) return undefined
    const commands = Array.from({ length: count }, (_, index) =>
      readEmfTextBlock(reader, 40 + index * 40, isWide ? undefined : charset),
    )
    return { kind: 'group', commands }
  }

const NO_BOUNDS = 0x100
const ONE_BYTE = 0x200

const smallTextOut: EmfDecoder = (reader) => {
  const count = reader.u32(16)
  const options = reader.u32(20)
  // The bounds take 16 bytes at 36 and push the text to 52; with the NO_BOUNDS flag the text
  // starts at 36 itself. Five characters with both flags set thus fill bytes 36 to 40.
  const hasBounds = !(options & NO_BOUNDS)
  const offset = hasBounds ? 52 : 36
  const size = options & ONE_BYTE ? count : count * 2
  if (count > MAX_COUNT || !reader.contains(offset, size)) {
    throw new MetafileParseError('SmallTextOut string exceeds record', reader.start + offset, 'truncated-record')
  }
  const text =
    options & ONE_BYTE ? decodeMetafileText(reader.slice(offset, size), 'iso-8859-1') : reader.utf16le(offset, size)
  return { kind: 'text', point: reader.point(8), text, options, ...(hasBounds && { bounds: reader.rect(36) }) }
}

export const TEXT_RECORDS: EmfDecoders = {
  22: (reader) => ({ kind: 'set-text-align', align: reader.u32(8) }),
  24: (reader) => ({ kind: 'set-text-color', color: gdiColor(reader.u32(8)) }),
  82: (reader) => ({ kind: 'create-object', handle: reader.u32(8), object: readLogFontW(reader, 12) }),
  83: textOut(false),
  84: textOut(true),
  96: polyTextOut(false),
  97: polyTextOut(true),
  108: smallTextOut,
  120: (reader) => ({ kind: 'set-text-justification', breakExtra: reader.i32(8), breakCount: reader.i32(12) }),
}
