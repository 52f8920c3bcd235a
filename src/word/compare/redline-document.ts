/*
 * Merges two documents into one that carries their differences. The body is compared first, then
 * headers and footers, notes and comments are laid over the result as far as the scope asks for
 * them. These steps share what beginComparison returns, and changes outside the body are placed at
 * its first paragraph. The counts and revision records are read last, when those steps have run.
 */
import {
  childrenOf,
  hasCommentAnchor,
  type InlineNode,
  mapParagraphs,
  type ParagraphBlock,
  type WordDocument,
} from '@/word/model'
import { beginComparison } from './begin-comparison'
import { BlockRedline } from './block-redline'
import { withComments } from './carry-comments'
import { redlineNotes, redlineSections } from './run-redline'
import { type ComparisonOptions, wholeScope } from './scope'
import { withSectionEnds } from './section-ends'
import { SeenLooks } from './seen-looks'

export interface RedlineDocument {
  /** The revised document with its differences as tracked changes. */
  readonly document: WordDocument
  /** Blocks of the body, rows and columns of tables. */
  readonly inserted: number
  readonly deleted: number
  readonly changedParagraphs: number
}

/**
 * Compares two documents that have no pending changes. To accept all changes of the result gives the revised one, to
 * refuse them the original, as far as is seen.
 */
export function buildRedlineDocument(
  original: WordDocument,
  revised: WordDocument,
  options: ComparisonOptions = {},
  nextId?: () => string,
): RedlineDocument {
  const scope = { ...wholeScope, ...options.comparisonScope }
  const { comparison, marks, originals, tokenizer } = beginComparison(original, revised, scope, options, nextId)
  const redline = new BlockRedline({ ...comparison, looks: [new SeenLooks(original), new SeenLooks(revised)] })
  const blocks = withSectionEnds(redline.run(original.blocks, revised.blocks), original.blocks, marks)

  let document = originals.controls.addTo(redline.neighbours.fill({ ...originals.document, blocks }))
  // Changes in headers, footers and notes are placed here. Tables aren't searched, so a body of
  // tables alone gives undefined, and the section or note then lends its own id.
  const first = blocks.find((block) => block.type === 'paragraph')?.id
  if (scope.headersFooters) {
    const sections = redlineSections(comparison, original.sections, revised.sections, first)
    document = { ...document, sections }
  }
  if (scope.footnotesEndnotes) {
    const noted = { ...comparison, tokenizer }
    // What stands past the length of the revised list, whose notes must therefore come first: with
    // 2 revised notes and 3 in the document, the third is kept. Without it, the lists below would
    // lose that note.
    const added = <Note extends { readonly id: string }>(all: readonly Note[], own: readonly Note[]) =>
      all.slice(own.length)
    document = {
      ...document,
      footnotes: [
        ...redlineNotes(noted, 'footnote', original.footnotes, revised.footnotes, first),
        ...added(document.footnotes, revised.footnotes),
      ],
      endnotes: [
        ...redlineNotes(noted, 'endnote', original.endnotes, revised.endnotes, first),
        ...added(document.endnotes, revised.endnotes),
      ],
    }
  }
  if (scope.comments) {
    document = withComments(original, document, new Map([...originals.copies, ...redline.places]))
  } else if (!nextId) {
    // A caller that passes nextId keeps anchors and comments even when the scope leaves comments
    // out.
    document = { ...document, blocks: mapParagraphs(document.blocks, withoutAnchors), comments: [] }
  }
  return {
    document: { ...document, revisions: marks.records },
    inserted: redline.inserted,
    deleted: redline.deleted,
    changedParagraphs: redline.changedParagraphs,
  }
}

function withoutAnchors(paragraph: ParagraphBlock): ParagraphBlock {
  // An anchor gives way to its children, which are searched in turn, so nested anchors go too;
  // other nodes with children are copied around what is left.
  const free = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node) => {
      const children = childrenOf(node)
      if (!children) return [node]
      return node.type === 'commentAnchor' ? free(children) : [{ ...node, children: free(children) } as InlineNode]
    })
  return hasCommentAnchor(paragraph.children) ? { ...paragraph, children: free(paragraph.children) } : paragraph
}
