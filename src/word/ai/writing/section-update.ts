/*
 * Turns new paragraphs for a section into the smallest run of block commands that gets there.
 * Paragraphs equal at the start and at the end are set aside first; of what lies between, old and
 * new are paired in order and rewritten in place. Old ones left over are deleted, new ones left
 * over are inserted after the last one kept, in the look of an existing paragraph. Blocks other
 * than plain paragraphs make the whole update fail before it returns a command.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  collectCommentAnchors,
  type DocxCommand,
  headingLevelOf,
  type ParagraphBlock,
  paragraphText,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { refusal } from '../errors'
import { sensitiveBlockIds } from '../reading/sensitive-blocks'
import { resolveSection, type SectionSelector } from '../sections'
import { setsAny } from './new-formats'

/**
 * Without a `styleId`, a paragraph that stays or is rewritten retains its style, and an inserted
 * one borrows that of the model.
 */
interface NewParagraph {
  readonly text: string
  readonly styleId?: string
}

/** Only plain text goes without asking. */
function assertSectionUpdateParagraph(document: WordDocument, block: WordBlock): asserts block is ParagraphBlock {
  const isPlain =
    block.type === 'paragraph' &&
    !block.generatedList &&
    headingLevelOf(document, block) === undefined &&
    block.children.every(({ type }) => type === 'text') &&
    !sensitiveBlockIds(document).has(block.id) &&
    ![...collectCommentAnchors(document.blocks).values()].some(
      ({ range }) => range.anchor.blockId === block.id || range.focus.blockId === block.id,
    )
  if (isPlain) return
  throw refusal(
    'UnsafeReplacement',
    'Section updates require plain unannotated body paragraphs; headings, objects, references and annotations are preserved.',
    { blockId: block.id },
  )
}

/** A new paragraph that looks like the one it follows the example of. */
function insertStyledParagraph(
  { text, styleId }: NewParagraph,
  after: string,
  model: ParagraphBlock | undefined,
): { readonly id: string; readonly commands: readonly DocxCommand[] } {
  // The id is made here because the format commands, and the next insertion's `after`, name this
  // paragraph before it exists.
  const id = `section-${crypto.randomUUID()}`
  const own = styleId ?? model?.styleId
  const format = { ...(styleId === undefined && model?.format), ...(own !== undefined && { styleId: own }) }
  const run = model?.children.find((node) => node.type === 'text')
  // A style given by name decides the look alone, so the model's own paragraph and letter formats
  // are left out then.
  const letters = styleId === undefined && run?.type === 'text' ? run.format : {}
  const range = { anchor: { blockId: id, offset: 0 }, focus: { blockId: id, offset: text.length } }
  return {
    id,
    commands: [
      { type: 'paragraph.insert', id, after, text, inheritTypography: false },
      ...(setsAny(format) ? [{ type: 'paragraph.format', blockIds: [id], format } as const] : []),
      ...(text && setsAny(letters) ? [{ type: 'text.format', range, format: letters } as const] : []),
    ],
  }
}

/** The text right below a heading, up to the next one, becomes other text. What stays the same isn't touched. */
export function updateSection(document: WordDocument, command: AiCommandInput): readonly AiCommandInput[] {
  const { within, paragraphs } = command as AiCommandInput & {
    readonly within: SectionSelector
    readonly paragraphs: readonly NewParagraph[]
  }
  const section = resolveSection(document, within)
  const below = document.blocks.slice(section.start + 1, section.end)
  const next = below.findIndex((block) => block.type === 'paragraph' && headingLevelOf(document, block) !== undefined)
  const old = next < 0 ? below : below.slice(0, next)
  const isSame = (block: WordBlock | undefined, { text, styleId }: NewParagraph) =>
    block?.type === 'paragraph' && paragraphText(block) === text && (styleId === undefined || block.styleId === styleId)

  // Old A, B, C against new A, X, C gives start 1 and end 1, so only B and X are compared further.
  // The bound `most - start` keeps the two ends from counting one paragraph twice: old A against
  // new A, A gives start 1, end 0 and one insertion.
  const most = Math.min(old.length, paragraphs.length)
  let start = 0
  while (start < most && isSame(old[start], paragraphs[start]!)) start++
  let end = 0
  while (end < most - start && isSame(old.at(-1 - end), paragraphs.at(-1 - end)!)) end++
  const [gone, come] = [old.slice(start, old.length - end), paragraphs.slice(start, paragraphs.length - end)]

  const shared = Math.min(gone.length, come.length)
  const changed = gone.slice(0, shared).flatMap((block, index): AiCommandInput[] => {
    const { text, styleId } = come[index]!
    // These two cases can't pass the check, so this line throws for them. Paragraphs rewritten in
    // place keep their id and skip the rest of the check, which deleted ones have to pass.
    if (block.type !== 'paragraph' || block.generatedList) assertSectionUpdateParagraph(document, block)
    const { id } = block
    return [
      { type: 'paragraph.setText', blockId: id, text },
      ...(styleId !== undefined && styleId !== (block as ParagraphBlock).styleId
        ? [{ type: 'paragraph.format', blockIds: [id], format: { styleId } }]
        : []),
    ]
  })
  const deleted = gone.slice(shared).map((block) => {
    assertSectionUpdateParagraph(document, block)
    return block.id
  })
  // Falls back from the last rewritten block to the last unchanged one before it, then to the
  // heading. It moves on with each insertion, or the new paragraphs would end up in reverse order.
  let after = gone[shared - 1]?.id ?? old[start - 1]?.id ?? section.blockId
  const model = old.findLast(
    (block): block is ParagraphBlock =>
      block.type === 'paragraph' && !block.generatedList && paragraphText(block) !== '',
  )
  const inserted = come.slice(shared).flatMap((paragraph) => {
    const { id, commands } = insertStyledParagraph(paragraph, after, model)
    after = id
    return commands as unknown as readonly AiCommandInput[]
  })
  // Deletions and insertions never occur together, since `shared` is the shorter of the two
  // lengths.
  return [...changed, ...(deleted.length > 0 ? [{ type: 'paragraph.delete', blockIds: deleted }] : []), ...inserted]
}
