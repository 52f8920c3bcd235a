import { vsdxDeepEqual, type VsdxTextContent } from '@/diagram/model'
import { changesBetween } from '@/text/differences'
import { widthEstimate } from '@/text/fonts'
import type { ShapeCells } from '../sheet/shape-cells'
import type { TextSize } from '../sheet/formula'

/** Rather too wide than too narrow: a line would break elsewhere otherwise. */
const RESERVE = 1.06
const LINE_HEIGHT = 1.2

/** Estimated without fonts, in the unit of the letters' size. */
export const widthOf = (text: string, size: number, fontFamily?: string): number =>
  size * RESERVE * widthEstimate(text, fontFamily)

/** Lines as they were typed, each of words with their widths, and the size of its largest letters; inches. */
function linesOf({ text = '', textRuns, textFormat }: VsdxTextContent) {
  const lines: { words: number[]; size: number }[] = [{ words: [], size: 0 }]
  for (const run of textRuns?.length ? textRuns : [{ text, format: textFormat }]) {
    const { fontSizePt = 12, fontFamily } = run.format ?? textFormat ?? {}
    const size = fontSizePt / 72
    for (const [index, part] of run.text.split('\n').entries()) {
      if (index) lines.push({ words: [], size })
      const line = lines.at(-1)!
      if (part || !line.size) line.size = Math.max(line.size, size)
      // A word of several formats counts as several.
      line.words.push(...(part.match(/\S+\s*|\s+/g) ?? []).map((word) => widthOf(word, size, fontFamily)))
    }
  }
  // A break at the very end begins no line.
  return lines.length > 1 && (textRuns?.at(-1)?.text ?? text).endsWith('\n') ? lines.slice(0, -1) : lines
}

/** Whether both need the same room, whatever else is different about them. */
export const isSameSize = (a: VsdxTextContent, b: VsdxTextContent): boolean =>
  (a.text === b.text && a.textRuns === b.textRuns && a.textFormat === b.textFormat) ||
  vsdxDeepEqual(linesOf(a), linesOf(b))

const widest = (lines: ReturnType<typeof linesOf>) =>
  Math.max(...lines.map(({ words }) => words.reduce((sum, word) => sum + word, 0)))

/**
 * How much wider than estimated a text may be that takes the place of a measured one: the letters that stay are as wide as
 * before.
 */
function reserveFor({ text: before = '' }: VsdxTextContent, { text: now = '' }: VsdxTextContent): number {
  // The same words are in other letters.
  if (before === now) return RESERVE
  const added = changesBetween(before, now).reduce((sum, { text }) => sum + text.length, 0)
  return 1 + (RESERVE - 1) * (added / (now.length || 1))
}

/** How many times as wide and high a text is as the one for which a shape was measured, rather too wide. */
export function growthOf(measured: VsdxTextContent, now: VsdxTextContent): { width: number; height: number } {
  const [before, after] = [linesOf(measured), linesOf(now)]
  if (isSameSize(measured, now) || !widest(before)) return { width: 1, height: 1 }
  const heightOf = (lines: typeof before) => lines.reduce((sum, { size }) => sum + size, 0)
  return {
    width: (widest(after) / widest(before)) * reserveFor(measured, now),
    height: heightOf(after) / heightOf(before),
  }
}

/** How many times as wide as its longest line a box is, that in inches. */
export const shareOf = (width: number, content: VsdxTextContent): number => width / widest(linesOf(content))

/** Whether a box was made for its text: else it was as narrow or wide as it may be. */
export const isMadeFor = (share: number): boolean => share > 0.7 && share < 1.2

/**
 * How much room a text takes in the box of a shape, with its margins, estimated without fonts. `measured` is the text for
 * which another program has measured that box: it tells how wide the font is.
 */
export function textSizeIn(shape: ShapeCells, content: VsdxTextContent, measured: VsdxTextContent): TextSize {
  const margins = (one: string, other: string) => (shape.number(one) ?? 0) + (shape.number(other) ?? 0)
  const [beside, above] = [margins('LeftMargin', 'RightMargin'), margins('TopMargin', 'BottomMargin')]
  const share = shareOf((shape.numberAt('', '', 'TxtWidth') ?? 0) - beside, measured)
  const isMeasured = isMadeFor(share)
  const stretch = isMeasured ? share : 1
  // The letters of the two texts may differ more in this font than in the estimate.
  const reserve = isMeasured ? reserveFor(measured, content) : RESERVE
  const lines = linesOf(content).map(({ words, size }) => ({ words: words.map((word) => word * stretch), size }))
  return {
    width: (most = Infinity) => Math.min(most, beside + widest(lines) * reserve),
    height(width) {
      const room = width - beside + 1e-6
      const heightOf = ({ words, size }: (typeof lines)[number]) => {
        let [count, filled] = [1, 0]
        for (const word of words) {
          if (filled && filled + word > room) [count, filled] = [count + 1, 0]
          filled += word
        }
        return count * size * LINE_HEIGHT
      }
      return above + lines.reduce((sum, line) => sum + heightOf(line), 0)
    },
  }
}
