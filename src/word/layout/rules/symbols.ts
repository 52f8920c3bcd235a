import {
  isSymbolFontFamily,
  isWingdingsFamily,
  mapSymbolFontChar,
  mapWingdingsCodePoint,
  normalizeFontFamilyKey,
  wingdingsFallbackFamily,
} from '@/text/fonts'
import {
  type InlineNode,
  type ParagraphBlock,
  resolveSymbolCharacter,
  type SymbolGlyph,
  type TextFormat,
  type TextNode,
} from '@/word/model'
import type { LayoutKeys } from '../piece'
import { isTextLineContent, isPlainTextNode } from './inline-classes'

export interface SymbolPiece {
  readonly start: number
  /** The run's own characters. */
  readonly source: string
  readonly symbol?: SymbolGlyph
}

/** A text by what symbol fonts draw in it and what not; nothing when they draw nothing. */
export function splitSymbolRuns(run: TextNode, format: TextFormat, text = run.text): SymbolPiece[] | undefined {
  const isSymbolRun = run.sourceType === 'symbol'
  const families = [format.fontFamily, ...Object.values(format.fontSlots ?? {})]
  if (isSymbolRun ? text.length !== 1 : !families.some((family) => family && isWingdingsFamily(family)))
    return undefined
  const pieces: SymbolPiece[] = []
  let plain = 0
  let end = 0
  const endPlain = (at: number) => {
    if (at > plain) pieces.push({ start: plain, source: text.slice(plain, at) })
  }
  for (const character of text) {
    const start = end
    end += character.length
    const symbol = resolveSymbolCharacter(run, format, character)
    if (!symbol) continue
    endPlain(start)
    pieces.push({ start, source: character, symbol })
    plain = end
  }
  if (pieces.length === 0) return undefined
  endPlain(text.length)
  return pieces
}

export interface BulletGlyph {
  readonly source: string
  readonly family: string | undefined
  readonly text: string
  readonly shape?: 'square' | 'round'
  /** Draws the text in place of the marker's font. */
  readonly unicodeFont?: string
}

const SQUARE = 0x25aa
const ROUND = '\uf0b7'

export function bulletMarkerGlyph({ numbering }: ParagraphBlock, family?: string): BulletGlyph | undefined {
  const source = numbering?.levelText ?? ''
  if (numbering?.format !== 'bullet' || [...source].length !== 1) return undefined
  const code = family ? mapWingdingsCodePoint(family, source.codePointAt(0)!) : undefined
  if (code !== undefined) {
    const look = code === SQUARE ? { shape: 'square' as const } : { unicodeFont: wingdingsFallbackFamily(code) }
    return { source, family, text: String.fromCodePoint(code), ...look }
  }
  if (!family || !isSymbolFontFamily(family) || !/^[\uf020-\uf0ff]$/.test(source)) return undefined
  const text = mapSymbolFontChar(source)
  return text === source ? undefined : { source, family, text, ...(source === ROUND && { shape: 'round' }) }
}

/** A paragraph that begins with a bullet which somebody typed. */
export function isSymbolBulletParagraph(paragraph: ParagraphBlock & LayoutKeys): boolean {
  const [first] = paragraph.children
  if ((paragraph.__layoutStartOffset ?? 0) > 0 || first?.type !== 'text') return false
  if (first.sourceType !== 'symbol') return ['·', '-', '−'].includes(first.text)
  const { font = '', char = '' } = first.__wordSymbolSource ?? {}
  const code = char.trim().toLowerCase().replace(/^0x/, '')
  if (!isSymbolFontFamily(font)) return false
  if (first.text === '\uf02d') return code === 'f02d'
  return first.text === ROUND && code === 'f0b7' && paragraph.children.every(isPlainTextNode)
}

const BIDI = /\p{Bidi_Control}/u
const OTHER_SCRIPT = /[^\p{Script=Han}\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}]/u
const count = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0

/** How the lines of a bullet paragraph are fitted; nothing for the ordinary way. */
export function bulletLineFitMode(
  paragraph: ParagraphBlock,
  rightToLeft: boolean,
  wrapped: boolean,
  wingdings = false,
): 'single' | 'wrapped' | undefined {
  const { numbering, generatedList, children } = paragraph
  if (rightToLeft || generatedList) return undefined
  let size: number | undefined
  if (numbering) {
    const bullet = wrapped ? plainBullet(paragraph, wingdings) : undefined
    if (!bullet) return undefined
    size = bullet.size
  }
  let hasBreak = false
  let shown = ''
  const passes = (node: InlineNode): boolean => {
    if (node.type === 'bookmark') return node.children.every(passes)
    if (node.type === 'break' && node.breakType === 'line') return wrapped && (hasBreak = true)
    if (node.type !== 'text' || BIDI.test(node.text) || OTHER_SCRIPT.test(node.text)) return false
    if (node.format.hidden) return true
    shown += node.text
    return size === undefined || !node.text.trim() || node.format.fontSizePt === size
  }
  if (!children.every(passes)) return undefined
  const han = count(shown, /\p{Script=Han}/gu)
  const latin = count(shown, /[\p{Script=Latin}0-9]/gu)
  const startsWithHan = /^\p{Script=Han}/u.test(shown.replace(/^[^\p{Script=Han}\p{Script=Latin}]+/u, ''))
  if (wrapped && ((startsWithHan && han > latin) || (wingdings && !numbering && han > 0 && latin > 0))) {
    return !hasBreak || isTextLineContent(children, false) ? 'wrapped' : undefined
  }
  return hasBreak ? undefined : 'single'
}

/** The bullet of a list that looks as its font draws it; nothing for any other. */
function plainBullet(paragraph: ParagraphBlock, wingdings: boolean): { size?: number } | undefined {
  const { numbering, __paragraphMarkFormat: mark = {} } = paragraph
  const marker = numbering?.__textFormat ?? {}
  const family = normalizeFontFamilyKey(marker.fontSlots?.ascii ?? marker.fontFamily ?? '')
  const isSymbol = family === 'symbol' && numbering?.levelText === ROUND
  const isWingding = wingdings && family === 'wingdings' && numbering?.levelText === '\uf0a7'
  const isChanged = ({ characterStyleId, bold, italic, baselineOffsetPt, superscript, subscript }: TextFormat) =>
    !!(characterStyleId || bold || italic || baselineOffsetPt || superscript || subscript)
  if (numbering?.format !== 'bullet' || numbering.suffix !== 'tab' || !(isSymbol || isWingding)) return undefined
  if (marker.fontSizePt || (isSymbol && mark.fontSizePt) || isChanged(marker) || isChanged(mark)) return undefined
  return mark.fontSizePt ? { size: mark.fontSizePt } : {}
}
