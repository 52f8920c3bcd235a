/*
 * Estimates the page count and finds content too large for its page, without rendering.
 * `estimateLayout` paginates the document and passes each page to `issuesOn`, which compares
 * heights and object widths with the page geometry. Font metrics, if given, surround both steps,
 * so that pagination and checks measure alike.
 */
import { childrenOf, type InlineNode, type WordDocument } from '@/word/model'
import {
  estimateBlockHeight,
  type FontLineMetrics,
  type LayoutPage,
  sourceOf,
  WordPaginator,
  withFontLineMetrics,
  drawnSettings,
  withLayoutSettings,
} from '../../layout'

interface LayoutIssue {
  readonly blockId: string
  readonly pageIndex: number
  readonly kind: 'blockHeight' | 'objectWidth'
  readonly overflowPx: number
}

const TOLERANCE = 1

/**
 * Looks through nested inline nodes, but not inside a picture or drawing. An object without a
 * width counts as 0.
 */
function widestObject(nodes: readonly InlineNode[]): number {
  let widest = 0
  for (const node of nodes) {
    const isObject = node.type === 'inlinePicture' || node.type === 'inlineDrawing'
    widest = Math.max(widest, isObject ? (node.widthPx ?? 0) : widestObject(childrenOf(node) ?? []))
  }
  return widest
}

function issuesOn({ index, blocks, geometry }: LayoutPage, document: WordDocument): LayoutIssue[] {
  const { contentHeight, columnWidth } = geometry
  return blocks.flatMap((piece) => {
    const { id: blockId } = sourceOf(piece)
    const height = estimateBlockHeight(piece, columnWidth, { styles: document.styles, view: 'final' })
    const tooHigh = height - contentHeight
    // Only paragraphs directly on the page are checked for width; a wide picture in a table cell
    // is not reported here.
    const tooWide = piece.type === 'paragraph' ? widestObject(piece.children) - columnWidth : 0
    const issue = (kind: LayoutIssue['kind'], overflowPx: number): LayoutIssue => ({
      blockId,
      pageIndex: index,
      kind,
      overflowPx: Math.round(overflowPx * 10) / 10,
    })
    // A piece may give both issues, or none if it exceeds by 1 px or less.
    return [
      ...(tooHigh > TOLERANCE ? [issue('blockHeight', tooHigh)] : []),
      ...(tooWide > TOLERANCE ? [issue('objectWidth', tooWide)] : []),
    ]
  })
}

/** How many pages the document takes, and what is too large for them, without showing it. */
export function estimateLayout(document: WordDocument, fontLineMetrics: FontLineMetrics | undefined) {
  const work = () => {
    const pages = new WordPaginator().paginate(document, fontLineMetrics ? { fontLineMetrics } : {})
    // The heights are estimated inside the callback, so that they are taken while the document's
    // layout settings apply.
    const issues = withLayoutSettings(drawnSettings(document), () => pages.flatMap((page) => issuesOn(page, document)))
    return { pageCount: pages.length, issues }
  }
  const { pageCount, issues } = fontLineMetrics ? withFontLineMetrics(fontLineMetrics, work) : work()
  return {
    revision: document.revision,
    measurement: 'estimated',
    pageCount,
    issues,
    visualValidation: 'notRun',
    note: 'Headless pagination estimates; verify final typography, clipping and page breaks with a rendered PDF.',
  }
}
