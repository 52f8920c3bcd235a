/*
 * Measures, from the model alone, the room that objects and floating tables take beside text. It
 * answers three separate questions: how large the wrapped objects of some inlines are, which
 * single object stands beside a paragraph's text, and whether two tables fit side by side. No
 * state is kept between calls. An undefined result means that the case isn't the simple one
 * handled here, not that there is nothing to lay out.
 */
import { childrenOf, type InlineNode, isTcField, type ParagraphBlock, type TableBlock } from '@/word/model'
import { cssLengthPx, lengthPx } from './lengths'
import { anchoredOffset, isInline, isSkipped, isWrapped } from './objects'

/** A picture behind the text that text still flows around. Pixels. */
export interface BehindTextFloatGap {
  readonly offsetPx: number
  readonly verticalClearancePx: number
  readonly side: 'right' | 'bothSides'
  readonly rightGap: number
}

/**
 * Missing, infinite and negative lengths count as 0.
 */
const positive = (value: number | undefined): number => (Number.isFinite(value) ? Math.max(0, value!) : 0)

export function behindTextFloatGap(node: InlineNode): BehindTextFloatGap | undefined {
  if (node.type !== 'inlinePicture' || !node.src || node.runHidden || node.rotation) return undefined
  const { wrap, wrapText = 'bothSides', horizontalPosition, verticalPosition, alignment } = node
  // Offsets from anything but the column are dropped here, and the check for a finite number below
  // then turns the picture away.
  const offset = horizontalPosition?.relativeTo === 'column' ? horizontalPosition.offsetPx : undefined
  const isBehind =
    wrap === 'square' &&
    node.__docxBehindDocument === true &&
    alignment !== 'right' &&
    verticalPosition?.relativeTo === 'paragraph'
  if (!isBehind || !Number.isFinite(offset) || (wrapText !== 'right' && wrapText !== 'bothSides')) return undefined
  return {
    offsetPx: offset!,
    verticalClearancePx: positive(verticalPosition.offsetPx),
    side: wrapText,
    rightGap: node.distanceFromTextPx?.right ?? 0,
  }
}

export interface FloatBox {
  readonly width: number
  readonly height: number
}

/** The room of all objects that the text flows around. `textStart` is where the text of the column begins. */
export function positionedObjectExtents(inlines: readonly InlineNode[], textStart?: number): FloatBox[] {
  // Containers are entered and add their objects to the same flat list, in document order.
  return inlines.flatMap((node): FloatBox[] => {
    if (isTcField(node)) return []
    const children = childrenOf(node)
    if (children) return positionedObjectExtents(children, textStart)
    const isObject = node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape'
    if (!isObject || !isWrapped(node)) return []
    const { top, right, bottom, left } = node.distanceFromTextPx ?? {}
    const width = node.widthPx ?? 0
    // The width of such a picture is measured from where the text begins, so without `textStart`
    // it is treated like other objects.
    const gap = textStart === undefined ? undefined : behindTextFloatGap(node)
    // With a gap, the width reaches from the start of the text to the picture's right side,
    // including what is free at its left. A picture 100 wide at offset 30 with 9 at its right
    // takes 100 + 9 + 30 - 10 = 129 from text that begins at 10.
    return [
      {
        width: gap
          ? Math.max(0, width + gap.rightGap + gap.offsetPx - textStart!)
          : width + positive(left) + positive(right),
        height: (node.heightPx ?? 0) + positive(top) + positive(bottom) + (gap?.verticalClearancePx ?? 0),
      },
    ]
  })
}

export interface AnchoredSideObject {
  readonly drawingId: string
  readonly isPicture: boolean
  /** From the top of the paragraph, distances from the text included. */
  readonly topPx: number
  readonly bottomPx: number
}

/** The one object that stands beside a paragraph's text, if there is exactly one. */
export function anchoredSideObject({ children }: ParagraphBlock): AnchoredSideObject | undefined {
  let found: AnchoredSideObject | undefined
  let hasText = false
  let hasMark = false
  // False turns the whole paragraph down, not just the node, because `every` passes it up through
  // all levels.
  const passes = (node: InlineNode): boolean => {
    if (node.type === 'text') {
      // Hidden or blank text is allowed but doesn't count as text that the object could stand
      // beside.
      hasText ||= !node.format.hidden && node.text.trim() !== ''
      return true
    }
    if (node.type === 'tab' || (node.type === 'break' && node.breakType === 'line')) return true
    const isCaption =
      node.type === 'field' && node.fieldType === 'SEQ' && node.children.every(({ type }) => type === 'text')
    if (node.type === 'bookmark' || isCaption) {
      hasMark = true
      return (node as { children: readonly InlineNode[] }).children.every(passes)
    }
    if (node.type !== 'inlineDrawing' && node.type !== 'inlinePicture') return false
    if (isSkipped(node)) return true
    const offset = isInline(node) ? undefined : anchoredOffset(node)
    const isPicture = node.type === 'inlinePicture'
    // A second object, one in the line, one without a finite offset, or a picture that isn't at
    // the left rules the paragraph out. Drawings aren't checked for their side.
    if (found || !Number.isFinite(offset) || (isPicture && !isAtLeft(node))) return false
    const { top, bottom } = node.distanceFromTextPx ?? {}
    // An object at offset 10 that is 50 high, with distances of 5, reaches from 5 to 65. The
    // offset isn't clamped, so the top may be negative.
    const end = offset! + positive(node.heightPx) + positive(bottom)
    found = { drawingId: node.id, isPicture, topPx: offset! - positive(top), bottomPx: end }
    return true
  }
  // Marks can only be judged here, as a bookmark or caption may come before the picture that
  // permits it.
  if (!children.every(passes) || !found || !hasText || (hasMark && !found.isPicture)) return undefined
  return found
}

const isAtLeft = (node: Extract<InlineNode, { type: 'inlinePicture' }>): boolean =>
  !!node.src &&
  !node.runHidden &&
  !node.rotation &&
  /^(?:column|margin)$/.test(node.horizontalPosition?.relativeTo ?? '') &&
  (node.alignment ?? node.horizontalPosition?.align ?? 'left') === 'left'

/** How far a table stands from the right edge beside one that floats at the left; nothing when both don't fit. */
export function floatPairInset(
  first: TableBlock,
  second: TableBlock | undefined,
  available: number,
): { rightInset?: number } | undefined {
  const { position: one } = first
  // Missing `x` and `y` count as 0, so a table without them still floats at the left.
  const floatsLeft =
    first.style?.float === 'left' &&
    one?.verticalAnchor === 'text' &&
    !one.ySpec &&
    (one.xSpec ?? 'left') === 'left' &&
    cssLengthPx(one.x) === 0 &&
    cssLengthPx(one.y) >= 0
  if (!floatsLeft || !second) return undefined
  const two = second.position
  const isCentred =
    two?.horizontalAnchor === 'margin' &&
    two.verticalAnchor === 'text' &&
    two.xSpec === 'center' &&
    !two.ySpec &&
    second.style?.float === 'left'
  const isRight = second.alignment === 'right' && !two && !second.style?.float
  if (!isCentred && !isRight) return undefined
  // A percentage gives no length here, as no base is passed; the style's width is tried next, and
  // without either the tables aren't paired.
  const [width, other] = [first, second].map((table) => lengthPx(table.width) ?? lengthPx(table.style?.width))
  if (!width || !other || width < 0 || other < 0 || width + other > available) return undefined
  // A right-aligned table in the flow fits but needs no inset. The empty object differs from
  // undefined, which means no pair.
  if (!isCentred) return {}
  // Both must hang at the same height, or they wouldn't stand side by side.
  if (one.horizontalAnchor !== 'margin' || cssLengthPx(one.y) !== cssLengthPx(two.y)) return undefined
  const keepsApart = [first, second].some(({ overlap }) => overlap === 'never' || overlap === false)
  const gap = keepsApart ? Math.max(0, cssLengthPx(one.rightFromText), cssLengthPx(two.leftFromText)) : 0
  // Centred if there is room, else pushed right by the first table. With 600 available, a first
  // table of 200 and a second of 300, the centre would begin at 150, so it begins at 200 and the
  // inset is 100. A gap of 120 would make it end at 620, and there is no pair.
  const left = Math.max((available - other) / 2, width + gap)
  return left + other > available ? undefined : { rightInset: available - left - other }
}
