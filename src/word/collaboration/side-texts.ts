import {
  blockPlainText,
  type DocxCommand,
  findInlineNode,
  type HeaderFooterMarkup,
  headerFooterVariant,
  linePropertiesOf,
  type PlainRun,
  type RichTextParagraph,
  stableModelJson,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { blocksOfBoth, linesOfBoth } from '@/word/session'
import { blocksOfShape } from '../regions/text-box-content'

/*
 * Notes, text boxes, headers and footers are written as a whole. When somebody else has written in the same one
 * meanwhile, a change that is still on its way brings what both have written.
 */

type NoteEdit = DocxCommand<'footnote.edit'> | DocxCommand<'endnote.edit'>

/** What a command writes in when that isn't the paragraph itself, but has its place there. */
export function isWrittenBeside(command: DocxCommand): boolean {
  return ['footnote.edit', 'endnote.edit', 'drawing.element.update', 'headerFooter.set'].includes(command.type)
}

const isSame = (a: unknown, b: unknown) => a === b || stableModelJson(a) === stableModelJson(b)

/** Lines as they are written: what is marked in them is found again by whoever takes the text. */
const withoutMarks = <Run extends PlainRun>(runs: readonly Run[]): Run[] =>
  runs.flatMap(({ revision, ...run }) => (revision?.type === 'delete' ? [] : (run as Run)))

function headerOf(
  { sectionId, kind = 'header', variant = 'default' }: DocxCommand<'headerFooter.set'>,
  { sections }: WordDocument,
) {
  const section = sections.find(({ id }) => id === sectionId) ?? sections[0]
  const { content = [{ runs: [] }] } = headerFooterVariant(section?.[kind], variant)
  return content.map((markup): HeaderFooterMarkup => {
    const { changes: _, markup: __, ...line } = markup
    return { ...line, runs: withoutMarks(line.runs) }
  })
}

function linesOf(command: NoteEdit, document: WordDocument): readonly RichTextParagraph[] | undefined {
  const note =
    command.type === 'footnote.edit'
      ? document.footnotes.find(({ id }) => id === command.footnoteId)
      : document.endnotes.find(({ id }) => id === command.endnoteId)
  if (!note) return undefined
  const plain = () => note.text.split('\n').map((text): RichTextParagraph => ({ runs: text ? [{ text }] : [] }))
  return (note.body ?? plain()).map(({ runs, format, controls, cells, ...line }) => ({
    runs: withoutMarks(runs),
    ...(format && { format }),
    ...linePropertiesOf(line),
    ...(controls && { controls }),
    ...(cells && { cells }),
  }))
}

function boxOf({ drawingId, elementId }: DocxCommand<'drawing.element.update'>, document: WordDocument) {
  const node = findInlineNode(document, drawingId)?.node
  return node?.type === 'inlineDrawing' ? node.elements.find(({ id }) => id === elementId) : undefined
}

/**
 * The command as it is to be made now, when it led from the document `before` to the one `after` it. Nothing when what it
 * writes in is gone.
 */
export function withBothTexts(
  command: DocxCommand,
  before: WordDocument,
  after: WordDocument,
  now: WordDocument,
): DocxCommand | undefined {
  if (command.type === 'footnote.edit' || command.type === 'endnote.edit') {
    const [from, mine, theirs] = [before, after, now].map((document) => linesOf(command, document))
    if (!from || !mine || !theirs) return theirs && command
    if (isSame(from, theirs)) return command
    const body = linesOfBoth(from, mine, theirs)!
    if (command.body) return { ...command, body }
    return { ...command, text: body.map(({ runs }) => runs.map(({ text }) => text).join('')).join('\n') }
  }
  if (command.type === 'headerFooter.set') {
    const [from, mine, theirs] = [before, after, now].map((document) => headerOf(command, document))
    if (!command.content || isSame(from, theirs)) return command
    return { ...command, content: linesOfBoth(from!, mine!, theirs!)! }
  }
  if (command.type !== 'drawing.element.update') return command
  const { textBlocks: mine } = command.changes
  const [old, present] = [before, now].map((document) => boxOf(command, document))
  if (!old || !present) return present && command
  const [from, theirs] = [old, present].map((box) => (box.text ? blocksOfShape(box) : (box.textBlocks ?? []))) as [
    WordBlock[],
    WordBlock[],
  ]
  if (!mine || isSame(from, theirs)) return command
  const newId = (of: string) => `${of}-${crypto.randomUUID().slice(0, 8)}`
  const textBlocks = blocksOfBoth(from, mine, theirs, newId)
  const text = command.changes.text !== undefined && { text: textBlocks.map(blockPlainText).join('\n') }
  return { ...command, changes: { ...command.changes, textBlocks, ...text } }
}
