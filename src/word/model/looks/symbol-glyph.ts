import {
  isSymbolFontFamily,
  isWingdingsFamily,
  normalizeFontFamilyKey,
  readableSymbol,
  wingdingsFallbackFamily,
  writtenSymbols,
} from '@/text/fonts'
import { splitScriptRuns } from '@/text/scripts'
import type { TextFormat } from '../records/format'
import type { TextNode } from '../records/inline'

/** A character of a symbol font as an ordinary one, with the format that draws it. */
export interface SymbolGlyph {
  readonly text: string
  readonly sourceFamily: string
  readonly format: TextFormat
}

const EMPTY_BOX = '□'

type SymbolRun = Pick<TextNode, 'sourceType' | 'format' | '__wordSymbolSource'>

/** `format` is the run's effective format. Nothing for longer texts and for characters that stand for themselves. */
export function resolveSymbolCharacter(run: SymbolRun, format: TextFormat, text: string): SymbolGlyph | undefined {
  if (text.length !== 1 || !text.trim()) return undefined
  const family = symbolFamily(run, format, text)
  if (!family) return undefined
  const isEmptyBox = text === EMPTY_BOX && normalizeFontFamilyKey(family) === 'wingdings 2'
  const symbol = isEmptyBox
    ? { text, family: wingdingsFallbackFamily(EMPTY_BOX.charCodeAt(0)) }
    : readableSymbol(family, text)
  if (!symbol) return undefined
  const { fontSlots: _, ...rest } = format
  return { text: symbol.text, sourceFamily: family, format: { ...rest, fontFamily: symbol.family } }
}

/** The run for places without symbol fonts: its signs as characters that most fonts have. */
export function withWrittenSymbols(run: TextNode): TextNode {
  const family = symbolFamily(run, run.format, run.text)
  const text = writtenSymbols(family ?? '', run.text)
  if (text === undefined) return run
  const { fontFamily: _, fontSlots: __, ...format } = run.format
  return { id: run.id, type: 'text', text, format }
}

function symbolFamily(run: SymbolRun, format: TextFormat, text: string): string | undefined {
  if (run.sourceType === 'symbol') return run.__wordSymbolSource?.font ?? run.format.fontFamily
  const { fontSlots: slots, language, fontHint } = format
  const preferred = slots?.ascii ?? slots?.hAnsi ?? (slots ? undefined : format.fontFamily)
  const family = splitScriptRuns(text, slots ?? {}, language, preferred, undefined, fontHint)[0]?.family
  // Codes of symbol fonts are often stored with the symbol font in the East Asian slot only.
  const eastAsian = slots?.eastAsia
  const isFontCode = /[\uf020-\uf0ff]/.test(text)
  return isFontCode && eastAsian && isCodeFont(eastAsian) && !isCodeFont(family ?? '') ? eastAsian : family
}

const isCodeFont = (family: string) => isWingdingsFamily(family) || isSymbolFontFamily(family)
