/*
 * Works out which words a chosen reference leads to, writes the field code for them, and previews
 * what such a field would say. `referredWords` gives a range and, if one fits exactly, a bookmark
 * to reuse; `referenceCode` needs a bookmark's name, so that has to be settled first.
 * `resultWithBookmark` tries a name on a copy of the blocks and leaves the given document as it
 * was.
 */
import type { ReferenceOptions } from '../commands'
import type { ParagraphBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import type { BookmarkNode, FieldNode } from '../records/inline'
import type { TextRange } from '../records/position'
import { inlineOffsetOf } from '../text/span'
import { inlineLength } from '../text/text'
import { mapParagraphs } from '../text/map-nodes'
import { splitInlines } from '../text/split'
import { findParagraph, walkInlineNodes } from '../text/walk'
import { bookmarkOffsets } from './bookmark'
import { withBoxedCaptions } from './boxed-captions'
import { captionParts } from './caption'
import { FieldResults } from './field-results'

/** Words that a reference leads to. The field names a bookmark round them. */
export interface ReferredWords {
  readonly range: TextRange
  /** The one that other references use already. */
  readonly bookmark?: string
}

function wordsOf(paragraph: ParagraphBlock, start: number, end: number): ReferredWords {
  // Both ends have to match: a `_Ref` bookmark round "Figure 1" is no use for a reference to the
  // entire caption.
  const known = [...bookmarkOffsets(paragraph)].find(
    ([name, range]) => name.startsWith('_Ref') && range.start === start && range.end === end,
  )
  const { id: blockId } = paragraph
  return {
    range: { anchor: { blockId, offset: start }, focus: { blockId, offset: end } },
    ...(known && { bookmark: known[0] }),
  }
}

/** Nothing when the paragraph or the note's mark is gone. Bookmarks are referred to by themselves. */
export function referredWords(
  document: WordDocument,
  { targetType, targetId, insertAs }: ReferenceOptions,
): ReferredWords | undefined {
  if (targetType === 'footnote' || targetType === 'endnote') {
    let words: ReferredWords | undefined
    walkInlineNodes(document.blocks, (node, paragraph) => {
      const noteId =
        node.type === 'footnoteReference'
          ? node.footnoteId
          : node.type === 'endnoteReference'
            ? node.endnoteId
            : undefined
      // The first mark of the note wins. The node's type is compared as well as the id, so an
      // endnote with the same id isn't taken for a footnote.
      if (words || noteId !== targetId || node.type !== `${targetType}Reference`) return
      const offset = inlineOffsetOf(paragraph.children, node.id) ?? 0
      // A note's mark takes up one offset.
      words = wordsOf(paragraph, offset, offset + 1)
    })
    return words
  }
  const paragraph = findParagraph(withBoxedCaptions(document), targetId)
  if (!paragraph) return undefined
  const parts = targetType === 'caption' ? captionParts(paragraph) : undefined
  const isPart = insertAs === 'labelAndNumber' || insertAs === 'captionText' || insertAs === 'entireCaption'
  // Forms such as `pageNumber` aren't parts of a caption, so they cover the whole paragraph even
  // when the target is a caption.
  const { start, end } = parts && isPart ? parts[insertAs] : { start: 0, end: inlineLength(paragraph.children) }
  return wordsOf(paragraph, start, end)
}

/**
 * Four forms share a plain REF: what they show depends on the words that the bookmark covers, not
 * on the code.
 */
const FORMS: Readonly<Record<ReferenceOptions['insertAs'], readonly [type: string, switches: string]>> = {
  text: ['REF', ''],
  entireCaption: ['REF', ''],
  labelAndNumber: ['REF', ''],
  captionText: ['REF', ''],
  aboveBelow: ['REF', ' \\p'],
  paragraphNumber: ['REF', ' \\r'],
  paragraphNumberNoContext: ['REF', ' \\n'],
  paragraphNumberFullContext: ['REF', ' \\w'],
  pageNumber: ['PAGEREF', ''],
  noteNumber: ['NOTEREF', ''],
  noteNumberFormatted: ['NOTEREF', ' \\f'],
}

/** The code of the field that refers to a bookmark. */
export function referenceCode(
  bookmark: string,
  { insertAs, includePosition, hyperlink = true, preserveFormatting }: ReferenceOptions,
): string {
  const [type, switches] = FORMS[insertAs]
  // `aboveBelow` brings its own `\p`, which mustn't be written twice. A `paragraphNumber` with
  // position and link becomes `REF _Ref1 \r \p \h`.
  const position = includePosition && insertAs !== 'aboveBelow' ? ' \\p' : ''
  return `${type} ${bookmark}${switches}${position}${hyperlink ? ' \\h' : ''}${preserveFormatting ? ' \\* MERGEFORMAT' : ''}`
}

/** What a field would say if a bookmark stood round some words. */
export function resultWithBookmark(
  document: WordDocument,
  field: FieldNode,
  name: string,
  { anchor, focus }: TextRange,
): string | undefined {
  const blocks = mapParagraphs(document.blocks, (paragraph) => {
    if (paragraph.id !== anchor.blockId) return paragraph
    // The end is cut first, so that the anchor's offset still holds in what is left before it.
    const [before, behind] = splitInlines(paragraph.children, focus.offset)
    const [start, children] = splitInlines(before, anchor.offset)
    const bookmark: BookmarkNode = { id: name, type: 'bookmark', name, children }
    return { ...paragraph, children: [...start, bookmark, ...behind] }
  })
  return new FieldResults({ ...document, blocks }).of(field)?.text
}
