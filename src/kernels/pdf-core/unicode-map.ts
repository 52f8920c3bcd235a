/*
 * Turns the character codes of a font into text. A map embedded in the font is parsed first, and
 * the encoding serves as a second source for codes that the map leaves out. The embedded map is
 * read as a stream of tokens: operands pile up until a keyword tells what they were. The encoding
 * starts from a standard table, built once for each name and then shared, and the font's own
 * differences are laid over a copy of it.
 */
import { Encodings } from '@pdf-lib/standard-fonts'
import type { PdfFile } from './file'
import { PdfKeyword, PdfLexer } from './lexer'
import { isDict, isList, isName, type PdfDict, PdfStream, PdfString, type PdfValue } from './objects'

/** What a font's codes mean as text; undefined for codes that it doesn't tell. */
export type UnicodeMap = (code: number) => string | undefined

export function readUnicodeMap(file: PdfFile, font: PdfDict): UnicodeMap {
  const map = file.get(font.raw('ToUnicode'))
  const stated = map instanceof PdfStream ? parseUnicodeMap(file.decode(map).data) : undefined
  // Type0 fonts get no fallback, since their codes may span several bytes and a table of
  // single-byte codes would give wrong letters.
  const named = isName(font.raw('Subtype'), 'Type0') ? undefined : encodingMap(file, font)
  return (code) => stated?.get(code) ?? named?.get(code)
}

/**
 * Bytes count from the highest: 01 02 gives 1 * 256 + 2 = 258.
 */
const codeOf = (value: PdfValue | undefined) =>
  value instanceof PdfString ? value.bytes.reduce((sum, byte) => sum * 256 + byte, 0) : undefined

const wideText = (value: PdfValue | undefined): string => {
  if (!(value instanceof PdfString)) return ''
  let text = ''
  // Two bytes make one UTF-16 unit, so surrogate pairs join by themselves; an odd last byte is
  // dropped.
  for (let index = 0; index + 1 < value.bytes.length; index += 2) {
    text += String.fromCharCode((value.bytes[index]! << 8) | value.bytes[index + 1]!)
  }
  return text
}

function parseUnicodeMap(data: Uint8Array): Map<number, string> {
  const map = new Map<number, string>()
  const lexer = new PdfLexer(data, 0, data.length, false)
  let operands: PdfValue[] = []
  for (let token = lexer.next(); token !== undefined; token = lexer.next()) {
    if (!(token instanceof PdfKeyword)) {
      operands.push(token)
      continue
    }
    if (token.text === 'endbfchar') {
      for (let index = 0; index + 1 < operands.length; index += 2) {
        const code = codeOf(operands[index])
        if (code !== undefined) map.set(code, wideText(operands[index + 1]))
      }
    } else if (token.text === 'endbfrange') {
      for (let index = 0; index + 2 < operands.length; index += 3) {
        const [low, high] = [codeOf(operands[index]), codeOf(operands[index + 1])]
        const target = operands[index + 2]
        // A range of damaged codes could otherwise fill the map with millions of entries.
        if (low === undefined || high === undefined || high - low > 0xffff) continue
        const text = wideText(target)
        // With low 5 and the text "A", code 7 becomes "C": only the last unit counts up. A list
        // instead holds one text for each code, counted from low.
        for (let code = low; code <= high; code++) {
          if (isList(target)) map.set(code, wideText(target[code - low]))
          else if (text)
            map.set(code, text.slice(0, -1) + String.fromCharCode(text.charCodeAt(text.length - 1) + code - low))
        }
      }
    }
    // Any keyword clears the operands, so the count before a section's opening word never mixes
    // with its pairs.
    operands = []
  }
  return map
}

type KnownEncoding = keyof typeof Encodings

interface KnownCharacters {
  readonly byCode: ReadonlyMap<number, string>
  /** By the names of their signs. */
  readonly byName: ReadonlyMap<string, string>
  readonly names: ReadonlyMap<number, string>
}

const known = new Map<KnownEncoding, KnownCharacters>()

/** The characters of an encoding that files needn't describe. */
export function knownCharacters(name: KnownEncoding = 'WinAnsi'): KnownCharacters {
  let characters = known.get(name)
  if (characters) return characters
  const encoding = Encodings[name]
  const entries = encoding.supportedCodePoints.map((unicode) => ({
    character: String.fromCodePoint(unicode),
    ...encoding.encodeUnicodeCodePoint(unicode),
  }))
  characters = {
    byCode: new Map(entries.map(({ code, character }) => [code, character])),
    byName: new Map(entries.map((entry) => [entry.name, entry.character])),
    names: new Map(entries.map((entry) => [entry.code, entry.name])),
  }
  known.set(name, characters)
  return characters
}

function encodingMap(file: PdfFile, font: PdfDict): ReadonlyMap<number, string> {
  const { byCode, byName } = knownCharacters()
  const encoding = file.get(font.raw('Encoding'))
  if (!isDict(encoding)) return byCode
  const map = new Map(byCode)
  let code = 0
  for (const entry of file.list(encoding.raw('Differences'))) {
    const value = file.get(entry)
    // A number sets the code for the names after it: 65 /B /C maps 65 to "B" and 66 to "C".
    if (typeof value === 'number') code = value
    else if (isName(value)) {
      const unicode = /^uni([0-9a-f]{4})$/i.exec(value.text)?.[1]
      const character = byName.get(value.text) ?? (unicode && String.fromCharCode(parseInt(unicode, 16)))
      if (character) map.set(code, character)
      else map.delete(code)
      code++
    }
  }
  return map
}
