import type { PDFFont, PDFHexString } from '@cantoo/pdf-lib'
import { JOINER } from '@/text/scripts'

type Layout = (text: string, features?: unknown, script?: string, language?: string, direction?: string) => unknown

/** Letters that run from right to left. Without any, a text with digits of their scripts runs the other way. */
const RIGHT_TO_LEFT = /[\u0590-\u065f\u066d-\u06ef\u06fa-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/
const DIGIT = /[\u0660-\u066c\u06f0-\u06f9]/

const NUMBER = /^[\d.,:%]+$/

interface GlyphRun {
  readonly glyphs: readonly unknown[]
  readonly positions: readonly unknown[]
}

/** Joiners at the ends of a text have shaped its letters, and are left out then. Glyphs stand from left to right. */
function withoutJoiners(text: string, { glyphs, positions }: GlyphRun): GlyphRun {
  const [from, to] = [text.endsWith(JOINER) ? 1 : 0, glyphs.length - (text.startsWith(JOINER) ? 1 : 0)]
  return { glyphs: glyphs.slice(from, to), positions: positions.slice(from, to) }
}

/** Long texts seldom come twice. */
const LONGEST_KEPT = 64
const MOST_KEPT = 50_000

function remembered<Value>(known: Map<string, Value>, text: string, make: () => Value): Value {
  if (text.length > LONGEST_KEPT) return make()
  let value = known.get(text)
  if (value === undefined) {
    if (known.size >= MOST_KEPT) known.clear()
    known.set(text, (value = make()))
  }
  return value
}

/**
 * Lays out and encodes each word once for a font: asking whether it has the letters, measuring and writing them all need
 * it. Numbers in Arabic and Persian digits are laid out as they are read.
 */
export function layOutOnce(font: PDFFont): void {
  // The library keeps the program of embedded fonts to itself.
  const { font: program } = (font as unknown as { readonly embedder: { readonly font?: { layout?: Layout } } }).embedder
  const layOut = program?.layout?.bind(program)
  if (!program || !layOut) return
  const laidOut = new Map<string, unknown>()
  const signs = new Map<string, GlyphRun>()
  /** Of digits and signs between them the font only says how each one looks. */
  const numberRun = (text: string): GlyphRun => {
    const parts = Array.from(text, (sign) => remembered(signs, sign, () => layOut(sign) as GlyphRun))
    return { glyphs: parts.flatMap(({ glyphs }) => glyphs), positions: parts.flatMap(({ positions }) => positions) }
  }
  program.layout = (text, features, script, language, direction) => {
    const isNumber = direction === undefined && DIGIT.test(text) && !RIGHT_TO_LEFT.test(text)
    const made = () => {
      if (NUMBER.test(text)) return numberRun(text)
      const run = layOut(text, features, script, language, isNumber ? 'ltr' : direction)
      const isPart = RIGHT_TO_LEFT.test(text) && (text.startsWith(JOINER) || text.endsWith(JOINER))
      return isPart ? withoutJoiners(text, run as GlyphRun) : run
    }
    return features === undefined && script === undefined ? remembered(laidOut, text, made) : made()
  }
  const encoded = new Map<string, PDFHexString>()
  const encode = font.encodeText.bind(font)
  // An empty text stands for whatever somebody has put into the layout.
  font.encodeText = (text) => (text ? remembered(encoded, text, () => encode(text)) : encode(text))
}
