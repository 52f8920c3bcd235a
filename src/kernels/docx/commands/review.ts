/*
 * Settles tracked changes and writes a suggested wording for a zone as a tracked change of its
 * own. The zone is first turned into a text range, whose present text must equal the text the
 * suggestion was made for. Only then is the edit switched to tracking, and the new lines or
 * paragraphs take the place of that range.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  inlineLength,
  type ParagraphBlock,
  type RichInsertParagraph,
  selectionText,
  type TextRange,
  walkBlocks,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { decideRevisions } from '../track/resolve'
import { askAgain } from './controls'
import type { CommandFamily } from './family'
import { insertContent } from './insert-blocks'
import { insertLines, replaceWithin, richBlocks } from './text'

/** The text of a zone, from its first paragraph to its last. */
function zoneRange(edit: DocumentEdit, zoneId: string): TextRange {
  // An unknown zone and one whose blocks hold no paragraph end alike, in NotFound below.
  const zone = edit.get('zones')?.find((one) => one.id === zoneId)
  const paragraphs: ParagraphBlock[] = []
  const blocks = (zone?.blockIds ?? []).map((id) => edit.block(id))
  walkBlocks(blocks, (block) => void (block.type === 'paragraph' && paragraphs.push(block)))
  const last = paragraphs.at(-1)
  if (!zone || !last) throw new KernelFailure('NotFound', `Zone ${zoneId} not found.`)
  // A zone without a start or end of its own reaches from offset 0 of its first paragraph to the
  // full length of its last.
  return {
    anchor: zone.start ?? { blockId: paragraphs[0]!.id, offset: 0 },
    focus: zone.end ?? { blockId: last.id, offset: inlineLength(last.children) },
  }
}

export const reviewCommands = {
  'revision.accept': (edit, { revisionIds }) => decideRevisions(edit, revisionIds, true),
  'revision.reject'(edit, { revisionIds }) {
    // Read before the decision, since askAgain needs the document as it was.
    const { document } = edit
    decideRevisions(edit, revisionIds, false)
    askAgain(edit, document)
  },

  'revision.suggestReplace'(edit, { zoneId, originalText, content, provenance }) {
    const range = zoneRange(edit, zoneId)
    // Compared before tracking is set or text replaced, so an outdated suggestion throws with the
    // edit untouched.
    if (selectionText(edit.document, range) !== originalText) {
      throw new KernelFailure('RevisionConflict', 'The text of the zone has changed.')
    }
    if (typeof content !== 'string' && !Array.isArray(content)) {
      throw new KernelFailure('InvalidArgument', 'A suggestion is a text or a list of paragraphs.')
    }
    edit.isTracked = true
    edit.provenance = provenance ?? edit.provenance
    replaceWithin(edit, range, (at) => {
      if (typeof content === 'string') return insertLines(edit, at, content)
      // The character style at that place is left out of the format that the new paragraphs start
      // from.
      const { characterStyleId: _, ...base } = edit.typingFormat(edit.paragraph(at.blockId), at.offset)
      insertContent(edit, at, richBlocks(edit, content as readonly RichInsertParagraph[], base))
    })
  },
} satisfies CommandFamily
