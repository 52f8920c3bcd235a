import type { ContentControl } from '../records/annotation'
import type { WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { inlineText, isEmptyInlines } from '../text/text'
import { findBlock, findInlineNode, walkBlocks } from '../text/walk'

/** A control as hosts and panels see it. */
export type ListedContentControl = Omit<ContentControl, 'importedShowingPlaceholder'> & {
  /** Present where a placeholder exists. */
  readonly showingPlaceholder?: boolean
}

export function publicContentControl(document: WordDocument, control: ContentControl): ListedContentControl {
  const { importedShowingPlaceholder: wasShowing, ...listed } = control
  const { placeholder, placeholderDocPart } = listed
  if (placeholder === undefined && placeholderDocPart === undefined) return listed
  const { isEmpty, text } = contentOf(document, control)
  const showingPlaceholder = isEmpty || (wasShowing === true && (!placeholder || placeholder === text))
  return { ...listed, showingPlaceholder }
}

/** Controls of headers, footers and notes are only listed: no command reaches them. */
export const isControlInText = (document: WordDocument, { blockIds = [] }: ContentControl): boolean =>
  blockIds.length === 0 || blockIds.some((id) => findBlock(document, id) !== undefined)

/** The text that a control holds, with a line for each paragraph. Objects among it count for nothing. */
export const contentControlText = (document: WordDocument, control: ContentControl): string =>
  contentOf(document, control).text.replaceAll('\uFFFC', '')

function contentOf(
  document: WordDocument,
  control: ContentControl,
): { readonly isEmpty: boolean; readonly text: string } {
  const { inlineNodeId, rootBlockIds, blockIds } = control
  if (inlineNodeId !== undefined) {
    const node = findInlineNode(document, inlineNodeId)?.node
    const children = node?.type === 'inlineGroup' ? node.children : []
    return { isEmpty: isEmptyInlines(children), text: inlineText(children) }
  }
  const lines: string[] = []
  let isEmpty = true
  const visit = (block: WordBlock) => {
    if (block.type === 'paragraph') lines.push(inlineText(block.children))
    isEmpty &&= block.type === 'paragraph' && isEmptyInlines(block.children)
  }
  for (const id of (rootBlockIds?.length ? rootBlockIds : blockIds) ?? []) {
    const block = findBlock(document, id)
    if (block) walkBlocks([block], visit)
  }
  return { isEmpty, text: lines.join('\n') }
}
