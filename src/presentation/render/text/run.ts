import { MATHML_NAMESPACE, renderMathAstMathMl } from '@/text/equations'
import { splitCenterGroupMath } from '@/text/equations/view'
import type { PptxRun } from '../../model'
import { isPainted } from '../paint/colors'
import { glowText, reflectionCss, shadowText } from '../paint/effects'
import { resolveFieldText } from './fields'
import { cssFontWeightOf, DEFAULT_SIZE, fontStack, kanaSpacing, resolveSymbolFontText, symbolFamilyOf } from './fonts'
import { gradientFillCss } from '../paint/gradients'
import { applyLinkAttributes, resolveLinkTarget } from '../links'
import { createNode, px, rounded, setFacts, setStyles } from '../nodes'
import type { SlideContext } from '../rendering'

/** How the text around a run is set. */
export interface TextSetting {
  /** By which font sizes are multiplied so that the text fits its box. */
  readonly scale: number
  /** The font size, in pixels, for which every line has room; larger runs make theirs higher. No end: none does. */
  readonly smallest: number
}

/** Pixels. */
export const runFontSize = ({ fontSize = DEFAULT_SIZE }: { readonly fontSize?: number }, scale: number): number =>
  (fontSize * scale * 4) / 3

function fillWithEquation(node: HTMLElement, { math }: PptxRun): void {
  const { tree, plainText, display, justification } = math!
  setFacts(node, { math: true, mathText: plainText, mathDisplay: display, mathJustification: justification })
  if (!tree) {
    node.textContent = plainText
    return
  }
  const parsed = new DOMParser().parseFromString(renderMathAstMathMl(tree), 'application/xml').documentElement
  if (parsed.namespaceURI !== MATHML_NAMESPACE) {
    node.textContent = plainText
    return
  }
  node.append(node.ownerDocument.importNode(parsed, true))
  if (justification === 'centerGroup') splitCenterGroupMath(node)
}

/** Lines also end between a word's closing bracket and a sign, where not every browser lets them. */
const BREAKS = /(?<=\p{L}\))(?=[+$£€¥])/u

function fillWithText(node: HTMLElement, text: string): void {
  const [first = '', ...others] = text.split(BREAKS)
  node.textContent = first
  for (const part of others) node.append(node.ownerDocument.createElement('wbr'), part)
}

/** One run as a span, a line break or a link. Its text is the model's text, so that positions agree. */
export function renderRun(context: SlideContext, run: PptxRun, setting: TextSetting): HTMLElement {
  const { document } = context
  const { scale } = setting
  if (run.text === '\n' && !run.math) {
    const lineBreak = document.createElement('br')
    const size = runFontSize(run, scale)
    setStyles(lineBreak, { 'font-size': px(size), 'line-height': size <= setting.smallest ? 0 : undefined })
    setFacts(lineBreak, { lineBreak: true })
    return lineBreak
  }
  const span = document.createElement('span')
  const text = resolveFieldText(run, context)
  const symbols = run.math || run.fieldType ? undefined : resolveSymbolFontText(text, symbolFamilyOf(run, text))
  if (run.math) fillWithEquation(span, run)
  else fillWithText(span, symbols?.text ?? text)
  if (run.text === '\t') setFacts(span, { tab: true })

  const { baseline = 0, italic, color, highlight, characterSpacing, capitalization, kerning } = run
  const size = runFontSize(run, scale)
  const isUnderlined = run.underline ?? !!run.hyperlink
  const decoration = [isUnderlined && 'underline', run.strike && 'line-through'].filter(Boolean).join(' ')
  setStyles(span, {
    'font-size': px(baseline ? (size * 2) / 3 : size),
    'font-family': fontStack(symbols?.family ? { fontFamily: symbols.family } : run, text, context.ideographLanguage),
    'font-weight': cssFontWeightOf(run, text),
    'font-feature-settings': kanaSpacing(run, text),
    'font-style': italic ? 'italic' : undefined,
    color: isPainted(color) ? color : undefined,
    // Letters of another font would stand higher or lower in a line of their own, and so make the common one higher.
    'line-height': baseline || size <= setting.smallest ? 0 : undefined,
    'background-color': isPainted(highlight) ? highlight : undefined,
    'letter-spacing': characterSpacing ? px((characterSpacing * 4) / 3) : undefined,
    'font-kerning':
      kerning !== undefined && kerning > 0 && (run.fontSize ?? 0) * scale >= kerning ? 'normal' : undefined,
    'text-transform': capitalization === 'all' ? 'uppercase' : undefined,
    'font-variant-caps': capitalization === 'small' ? 'small-caps' : undefined,
    'text-decoration-line': decoration || undefined,
    'text-decoration-style': isUnderlined ? run.underlineStyle : undefined,
    'text-decoration-color': isUnderlined ? run.underlineColor : undefined,
    // A third above the line is 0.45 of the smaller size.
    ...(baseline && { position: 'relative', top: `${rounded((-1.5 * baseline) / 100)}em` }),
  })
  applyTextEffects(span, run, size)
  if (run.language) span.lang = run.language
  setFacts(span, {
    fieldType: run.fieldType,
    fieldId: run.fieldId,
    baseline: run.baseline,
    hyperlinkTooltip: run.hyperlinkTooltip,
    hoverHyperlink: run.hoverHyperlink,
  })

  const link = resolveLinkTarget(run.hyperlink, run.hyperlinkAction, context)
  if (!link.href) return span
  const anchor = createNode(document, 'a', 'link')
  applyLinkAttributes(anchor, link)
  if (run.hyperlinkTooltip) anchor.title = run.hyperlinkTooltip
  anchor.append(span)
  return anchor
}

function applyTextEffects(span: HTMLElement, run: PptxRun, size: number): void {
  const { outline, fillGradient, shadow, glow, softEdge, reflection } = run
  const width = outline?.width ?? 1
  if (outline && width > 0 && isPainted(outline.color ?? run.color ?? 'currentColor')) {
    setStyles(span, {
      '-webkit-text-stroke': `${px(width)} ${outline.color ?? run.color ?? 'currentColor'}`,
      'paint-order': 'stroke fill',
    })
  }
  if (fillGradient) {
    // The text's own box, roughly: it is only known once the text stands.
    const box = { width: size * Math.max(1, run.text.length) * 0.5, height: size * 1.2 }
    setStyles(span, {
      'background-image': gradientFillCss(fillGradient, box),
      'background-clip': 'text',
      '-webkit-text-fill-color': 'transparent',
    })
  }
  const shadows = [shadow && shadowText(shadow), glow && glowText(glow)].filter(Boolean)
  if (shadows.length > 0) setStyles(span, { 'text-shadow': shadows.join(', ') })
  if (softEdge) setStyles(span, { filter: `blur(${px(softEdge)})` })
  if (reflection) setStyles(span, { '-webkit-box-reflect': reflectionCss(reflection) })
}
