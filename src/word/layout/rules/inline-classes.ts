/*
 * Sorts paragraphs by what their inlines hold, so that callers can tell simple lines from others.
 * Each check walks the inline tree and stops at the first node that doesn't fit. What was seen on
 * the way is kept in local variables, since whether a tab or break is allowed depends on the text
 * before it in document order. Tracked changes are read through the view, so the same paragraph
 * may pass in one view and fail in another.
 */
import {
  childrenOf,
  type InlineNode,
  isHiddenHyperlinkField,
  isTcField,
  type ParagraphBlock,
  revisionChildrenForView,
} from '@/word/model'
import { isHiddenTextShown } from './line-metrics'
import { visitParagraphTextRuns } from './text-runs'
import type { WordStyle } from '@/word/model'

/** Text that runs in one direction, without characters that end or stretch a line. */
export const isPlainTextNode = (node: InlineNode): boolean =>
  node.type === 'text' && !/[\t\r\n\ufffc\p{Bidi_Control}]/u.test(node.text)

/** What is anchored beside, behind or before the text and takes no room in a line. */
const isFloating = (node: InlineNode): boolean =>
  (node.type === 'inlinePicture' || node.type === 'inlineDrawing') &&
  (node.wrap === 'behindText' || node.wrap === 'inFrontText')

/** Whether lines hold text only; `view` lets tracked changes, links and page references in. */
export function isTextLineContent(
  inlines: readonly InlineNode[],
  allowsObjects: boolean,
  {
    tabs = false,
    inlineMath = false,
    commentAnchors = false,
    view,
  }: { tabs?: boolean; inlineMath?: boolean; commentAnchors?: boolean; view?: string } = {},
): boolean {
  // `text` tells about the current line only, as a line break resets it; the others hold for the
  // whole paragraph. Nodes must therefore be visited in order.
  const seen = { text: false, break: false, math: false, anchor: false, picture: false }
  const all = (nodes: readonly InlineNode[]) => nodes.every(passes)
  const passes = (node: InlineNode): boolean => {
    switch (node.type) {
      case 'text':
        if (node.text.trim() && !node.format.hidden) seen.text = true
        return isPlainTextNode(node)
      case 'bookmark':
        return all(node.children)
      case 'revision':
        return view !== undefined && all(revisionChildrenForView(node, view))
      case 'hyperlink':
        return view !== undefined && all(node.children)
      case 'field': {
        // Fields nested in the instruction rule out even a link or reference that would pass
        // otherwise.
        if (node.instructionFields?.length) return false
        const isLink = node.fieldType === 'PAGEREF' || (node.fieldType === 'HYPERLINK' && !isHiddenHyperlinkField(node))
        if (view !== undefined && isLink) return all(node.children)
        const isReference = node.fieldType === 'REF' && !node.missing && node.children.length > 0
        // A reference passes only where objects don't, and only with plain text directly in it.
        return !allowsObjects && isReference && node.children.every((child) => child.type === 'text' && passes(child))
      }
      case 'math':
        // The assignment comes last, so math is noted only once it has passed the other tests, and
        // its value true is the result.
        return inlineMath && !node.display && node.compatibility?.level !== 'opaque' && (seen.math = true)
      case 'commentAnchor':
        // Where the caller lets anchors in, those with plain text need nothing else. Others pass
        // only with `inlineMath`, and are noted so that the end can ask for math in the paragraph.
        if (commentAnchors && node.children.every(isPlainTextNode)) return all(node.children)
        return inlineMath && (seen.anchor = true) && all(node.children)
      case 'tab':
        return (tabs || view !== undefined) && seen.text
      case 'break':
        if (node.breakType !== 'line') return false
        // Returns before `seen` is touched, so with objects allowed empty lines do no harm.
        if (allowsObjects) return true
        // A break needs text on its line. "a", break, "b" passes; a break at the start fails here,
        // and one at the end fails after the walk because no text follows.
        seen.break = seen.text
        seen.text = false
        return seen.break
      default:
        return allowsObjects && isFloating(node) && (seen.picture = true)
    }
  }
  if (!all(inlines)) return false
  // Without a noted break, a paragraph without any text passes too.
  const endsInText = !seen.break || seen.text
  return endsInText && (!seen.anchor || seen.math) && !(seen.math && seen.picture)
}

const MARKS = new Set(['bookmarkStart', 'bookmarkEnd', 'commentRangeStart', 'commentRangeEnd'])

/** Nothing but marks and, if one is named, breaks of one kind. */
export function isEmptyInlineContent(inlines: readonly InlineNode[], breakType?: string, view?: string): boolean {
  return inlines.every((node) => {
    if (node.type === 'text') return node.text === ''
    if (node.type === 'break') return node.breakType === breakType
    if (node.type === 'revision') {
      return view !== undefined && isEmptyInlineContent(revisionChildrenForView(node, view), breakType, view)
    }
    // With a break kind named, any group may be looked into, as the break can stand inside it;
    // otherwise only groups that stand for marks. Either way the content must be empty as well,
    // and an empty list counts as empty.
    const isMark =
      node.type === 'bookmark' ||
      node.type === 'commentAnchor' ||
      (node.type === 'inlineGroup' && (breakType !== undefined || MARKS.has(node.sourceType ?? '')))
    return isMark && isEmptyInlineContent(childrenOf(node) ?? [], breakType, view)
  })
}

/** Whether lines of a simple paragraph differ in height because its texts differ in size. */
export function hasMixedLineSizes(
  paragraph: ParagraphBlock,
  defaultSize: number,
  view: string,
  styles: readonly WordStyle[],
  allowsTabBullet = false,
): boolean {
  const { numbering, generatedList, markRevision, propertyRevision } = paragraph
  if (generatedList) return false
  // A numbered paragraph qualifies only as a bullet with a tab, where the caller allows it,
  // without tracked changes to its mark or properties. The marker must not bring a size, style or
  // raised position of its own, as only the text is compared below.
  if (numbering) {
    const marker = numbering.__textFormat ?? {}
    const isPlain =
      !marker.fontSizePt &&
      !marker.characterStyleId &&
      !marker.baselineOffsetPt &&
      !marker.superscript &&
      !marker.subscript
    const isTabBullet = numbering.format === 'bullet' && numbering.suffix === 'tab'
    if (!allowsTabBullet || !isTabBullet || markRevision || propertyRevision || !isPlain) return false
  }
  let first: number | undefined
  let differs = false
  visitParagraphTextRuns(paragraph, view, styles, ({ fontSizePt = defaultSize, baselineOffsetPt }) => {
    // Runs without a size count with the default: at a default of 11, an unsized run and one of 11
    // are equal, while one of 14 differs. A baseline offset counts even on the first run.
    first ??= fontSizePt
    // Each run overwrites `differs`, so the result relies on the visit ending once true is
    // returned.
    return (differs = fontSizePt !== first || !!baselineOffsetPt)
  })
  return differs && isSimpleLine(paragraph, view)
}

/**
 * `hasText` belongs to the current line, but unlike in `isTextLineContent` a break may end the
 * paragraph: "a" and a break passes, while a second break after it fails for want of text.
 */
function isSimpleLine({ children, numbering, format }: ParagraphBlock, view: string): boolean {
  // True without any tab stops as well.
  const hasOnlyLeftStops = (format.tabStops ?? []).every(({ alignment }) => /^(?:left|start|clear)$/.test(alignment))
  let hasText = false
  const passes = (node: InlineNode): boolean => {
    switch (node.type) {
      case 'text': {
        const { hidden, superscript, subscript, baselineOffsetPt } = node.format
        if (node.text.trim() && (!hidden || isHiddenTextShown())) hasText = true
        // In a numbered paragraph, raised or lowered text isn't simple; in others it is.
        return !/[\t\r\n]/.test(node.text) && !(numbering && (superscript || subscript || baselineOffsetPt))
      }
      case 'tab':
        return hasText && hasOnlyLeftStops
      case 'break': {
        const isEnd = node.breakType === 'line' && hasText
        hasText = false
        return isEnd
      }
      case 'field':
        return !node.formField && !isTcField(node) && node.children.every(passes)
      case 'revision':
        // Every view but the original is read as the final one.
        return revisionChildrenForView(node, view === 'original' ? view : 'final').every(passes)
      default:
        // Containers count by their content; a node without children, such as a picture, fails.
        return childrenOf(node)?.every(passes) ?? false
    }
  }
  return children.every(passes)
}
