import { foreignPieces } from '@/text/scripts'
import type { PptxMeasure, PptxParagraph, PptxRun, PptxRunStyle } from '../../model'
import { baselineShift } from './baseline'
import { isPainted } from '../paint/colors'
import { DEFAULT_SIZE, fontStack, LINE_HEIGHT, resolveSymbolFontText } from './fonts'
import { createNode, px, rounded, setFacts, setStyles } from '../nodes'
import { autoNumberLabels, showsBullet } from './numbering'
import { withPart } from '../paint/picture-fill'
import type { SlideContext } from '../rendering'
import { renderRun, runFontSize, type TextSetting } from './run'

export interface ParagraphsSetting {
  /** Font scale, 1 for 100 %. */
  readonly scale?: number
  /** Percentage points taken from the line spacing. */
  readonly lineSpacingReduction?: number
  /** Keep the space above the first and below the last paragraph. */
  readonly keepsOuterSpace?: boolean
  readonly defaultRunStyle?: PptxRunStyle
  /** Space above a paragraph that begins a column falls away. */
  readonly isInColumns?: boolean
}

const ALIGNMENTS: Readonly<Record<string, string>> = {
  l: 'left',
  ctr: 'center',
  r: 'right',
  just: 'justify',
  justLow: 'justify',
  dist: 'justify',
  thaiDist: 'justify',
  justDist: 'justify',
}

/** Pixels; percentages are those of a line. */
function space(measure: PptxMeasure | undefined, fontSize: number, scale: number): number {
  if (!measure) return 0
  return measure.unit === 'pt' ? (measure.value * 4 * scale) / 3 : (measure.value / 100) * fontSize * LINE_HEIGHT
}

/** The height of a paragraph's lines in pixels, for text of a size. */
function lineHeightOf(
  { lineSpacing }: PptxParagraph,
  { lineSpacingReduction = 0 }: ParagraphsSetting,
  fontSize: number,
): number {
  if (lineSpacing?.unit === 'pt') return (lineSpacing.value * 4 * (1 - lineSpacingReduction / 100)) / 3
  return (LINE_HEIGHT * fontSize * Math.max(10, (lineSpacing?.value ?? 100) - lineSpacingReduction)) / 100
}

/** Appends one `p` for each paragraph. */
export function renderParagraphs(
  context: SlideContext,
  container: HTMLElement,
  paragraphs: readonly PptxParagraph[],
  setting: ParagraphsSetting = {},
): void {
  const labels = autoNumberLabels(paragraphs)
  paragraphs.forEach((paragraph, i) => {
    const node = renderParagraph(context, paragraph, labels[i], setting)
    if (!setting.keepsOuterSpace) {
      if (i === 0) {
        node.style.removeProperty('padding-top')
        node.style.removeProperty('margin-top')
      }
      if (i === paragraphs.length - 1) node.style.removeProperty('padding-bottom')
    }
    setFacts(node, { paragraphIndex: i })
    container.append(node)
  })
}

function renderParagraph(
  context: SlideContext,
  paragraph: PptxParagraph,
  label: string | undefined,
  setting: ParagraphsSetting,
): HTMLElement {
  const { runs, align, marginLeft = 0, marginRight = 0, indent = 0, rtl, endRunStyle } = paragraph
  const { scale = 1, defaultRunStyle } = setting
  const written = runs.filter(({ text, math }) => text !== '' || math)
  const [first = { ...defaultRunStyle, ...endRunStyle, text: '' }] = written
  const sizesOf = (some: readonly PptxRunStyle[]) => some.map((run) => runFontSize(run, scale))
  const letters = written.filter(({ text, math }) => math || text !== '\n')
  const largest = Math.max(...sizesOf(letters.length > 0 ? letters : [first]))
  const isExact = paragraph.lineSpacing?.unit === 'pt'
  // The smallest text decides how high a line is at least; larger runs make theirs higher by themselves.
  const smallest = isExact ? largest : Math.min(largest, ...sizesOf(written))
  const lineHeight = lineHeightOf(paragraph, setting, largest)
  const families = fontStack(first, first.text, context.ideographLanguage)
  const text: TextSetting = { scale, smallest: isExact ? Infinity : smallest }
  const node = context.document.createElement('p')
  const isBulleted = showsBullet(paragraph)
  // Its bullet comes with the first letters, which already stand where they will be then.
  const isAwaitingBullet = paragraph.bullet === true && !isBulleted
  if (rtl) node.dir = 'rtl'
  setStyles(node, {
    'font-size': px(smallest),
    'font-family': families,
    'line-height': isExact ? px(lineHeight) : String(rounded(lineHeight / largest)),
    // Left is left, also in lines that begin on the right.
    'text-align': align || rtl ? (ALIGNMENTS[align ?? 'l'] ?? 'left') : undefined,
    'text-align-last': /^(?:dist|thaiDist|justDist)$/.test(align ?? '') ? 'justify' : undefined,
    'padding-inline-start': marginLeft ? px(marginLeft) : undefined,
    'padding-inline-end': marginRight ? px(marginRight) : undefined,
    'text-indent': indent && !(isAwaitingBullet && indent < 0) ? px(Math.max(indent, -marginLeft)) : undefined,
    [setting.isInColumns ? 'margin-top' : 'padding-top']: positive(space(paragraph.spaceBefore, largest, scale)),
    'padding-bottom': positive(space(paragraph.spaceAfter, largest, scale)),
    'inset-block-start': px(baselineShift({ fontStack: families, fontSize: largest, lineHeight })),
    'tab-size': paragraph.defaultTabSize ? px(paragraph.defaultTabSize) : undefined,
    // For the caret in a line without letters, and behind a tab.
    '--qrn-kit-pptx-caret': isPainted(first.color) ? first.color : undefined,
  })
  setFacts(node, {
    level: paragraph.level,
    fontAlign: paragraph.fontAlign,
    tabStops: paragraph.tabStops,
    defaultTabSize: paragraph.defaultTabSize,
  })
  if (isBulleted) node.append(renderBullet(context, paragraph, label, first, setting))
  const foreign = rtl ? foreignRuns(written) : undefined
  for (const run of written) {
    const drawn = renderRun(context, run, text)
    if (foreign?.has(run)) setStyles(drawn, { direction: 'ltr', 'unicode-bidi': 'embed' })
    node.append(drawn)
  }
  // An empty last line has no height of its own.
  if (written.length === 0 || written.at(-1)!.text === '\n') {
    const end = context.document.createElement('br')
    setFacts(end, { placeholder: true })
    node.append(end)
  }
  return node
}

const RIGHT_TO_LEFT_LANGUAGE = /^(?:ar|ckb|dv|fa|he|iw|ps|sd|ug|ur|yi)\b/i

/** The runs of a line from right to left whose language has their signs where they were written. */
function foreignRuns(runs: readonly PptxRun[]): ReadonlySet<PptxRun> {
  const isTurned = ({ language = '' }: PptxRun) => RIGHT_TO_LEFT_LANGUAGE.test(language)
  const isForeign = (run: PptxRun) => run.language !== undefined && !isTurned(run) && !run.math && run.text !== '\n'
  // Where no run is in the line's own language, they don't tell how numbers run.
  return foreignPieces(runs, isForeign, runs.some(isTurned))
}

const positive = (value: number) => (value > 0 ? px(value) : undefined)

/** The bullet takes the room of the hanging indent, so that the text begins where its other lines do. */
function renderBullet(
  context: SlideContext,
  paragraph: PptxParagraph,
  label: string | undefined,
  style: PptxRunStyle,
  { scale = 1, defaultRunStyle }: ParagraphsSetting,
): HTMLElement {
  const {
    bulletChar,
    bulletFontFamily,
    bulletColor,
    bulletSize,
    bulletImage,
    indent = 0,
    marginLeft = 0,
    endRunStyle,
  } = paragraph
  const node = createNode(context.document, 'span', 'bullet')
  const mark = context.document.createElement('span')
  node.append(mark)
  node.contentEditable = 'false'
  node.setAttribute('aria-hidden', 'true')
  // Some files repeat the character; one bullet is meant.
  const glyph = (bulletChar && String.fromCodePoint(bulletChar.codePointAt(0)!)) ?? label ?? '•'
  const family = bulletFontFamily ?? style.fontFamily
  const symbols = bulletChar === undefined ? undefined : resolveSymbolFontText(glyph, family)
  const fontSize = runFontSize({ fontSize: style.fontSize ?? DEFAULT_SIZE }, scale)
  const size =
    bulletSize?.unit === 'pt' ? (bulletSize.value * 4 * scale) / 3 : (fontSize * (bulletSize?.value ?? 100)) / 100
  // Links have a colour of their own, which their bullets don't take.
  const text = style.hyperlink
    ? (paragraph.runs.find((run) => run.text !== '' && !run.hyperlink) ?? {
        ...defaultRunStyle,
        ...endRunStyle,
        ...(style.unlinkedColor !== undefined && { color: style.unlinkedColor }),
      })
    : style
  const color = bulletColor ?? text.color
  mark.textContent = symbols?.text ?? glyph
  const hanging = Math.min(-indent, marginLeft)
  setStyles(node, { color: isPainted(color) ? color : undefined })
  setStyles(mark, {
    'font-size': px(size),
    'font-family': fontStack({ fontFamily: symbols?.family ?? family }, mark.textContent),
    'font-weight': label !== undefined && bulletChar === undefined && style.bold ? '700' : undefined,
    'min-width': hanging > 0 ? px(hanging) : undefined,
    'margin-inline-end': hanging > 0 ? undefined : '0.35em',
  })
  if (bulletImage) {
    setFacts(node, { bulletImageRelId: bulletImage.relId, bulletImageSourcePath: bulletImage.sourcePath })
    withPart(context, bulletImage, (resource) => {
      if (!resource?.url) return setFacts(node, { bulletImageMissing: true })
      const image = createNode(context.document, 'img', 'bullet-image')
      image.alt = ''
      image.src = resource.url
      mark.replaceChildren(image)
    })
  }
  return node
}
