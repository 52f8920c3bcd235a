/*
 * Answers requests to show a place in the document, and reports whether it was revealed and
 * selected and, where known, its location. Comments, content controls to be selected, and images
 * that are found each have a way of their own. Everything else goes by its block: the range or
 * whole paragraph is selected if wanted, flashed if wanted, and then revealed.
 */
import type { RevealAnswer, RevealRequest } from '@/word/ai'
import { findInlineNode, findParagraph, inlineLength, type WordPosition } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/** Shows connected applications' places: selects them unless that isn't wanted, and lights them up on demand. */
export function createTargetRevealer(editor: DocxEditorController) {
  const locatorOf = ({ blockId }: WordPosition) => {
    const paraId = findParagraph(editor.snapshot.value.document, blockId)?.sourceParaId
    return paraId === undefined ? undefined : { paraId }
  }
  return async ({ target, blockId, select, highlight }: RevealRequest): Promise<RevealAnswer> => {
    const { document } = editor.snapshot.value
    const start = { blockId, offset: 0 }
    if (target.kind === 'comment') {
      const isThere = editor.focusComment(target.id)
      return { revealed: isThere, selected: isThere }
    }
    // A control that isn't to be selected goes on to the steps for blocks below.
    if (target.kind === 'contentControl' && select) {
      const revealed = editor.scrollToCCById(target.id)
      return { revealed, selected: revealed, location: { locator: { contentControlId: target.id } } }
    }
    // An image that is no longer there is treated as its block.
    const object = target.kind === 'image' ? findInlineNode(document, target.id) : undefined
    if (object) {
      if (select) editor.selectObject(object.node.id, object.paragraph.id)
      return { revealed: await editor.revealInlineObject(object.node.id, object.paragraph.id), selected: select }
    }
    const paragraph = findParagraph(document, blockId)
    // Targets without a range stand for their whole paragraph, from 0 to its inline length. If the
    // paragraph is gone there is no range, and nothing gets selected.
    const range =
      target.kind === 'range'
        ? target.range
        : paragraph && { anchor: start, focus: { blockId, offset: inlineLength(paragraph.children) } }
    const selected = select && range !== undefined && editor.setEditorSelection(range) !== undefined
    const locator = locatorOf(range?.anchor ?? start)
    // The locator names a single paragraph, so offsets are passed on only when both ends lie in
    // it. A range over two paragraphs gets a location without highlights.
    const isInOne = target.kind === 'range' && target.range.anchor.blockId === target.range.focus.blockId
    if (highlight) {
      editor.flashPlace(range && target.kind === 'range' ? { range } : { blockIds: [blockId] })
    }
    return {
      revealed: await editor.revealBlock(blockId),
      selected,
      ...(locator && {
        location: {
          locator,
          ...(isInOne && {
            highlights: [
              { type: 'position', start: target.range.anchor.offset, end: target.range.focus.offset } as const,
            ],
          }),
        },
      }),
    }
  }
}
