import {
  controlAt,
  controlEmptiedBy,
  type DocxCommand,
  fieldAround,
  findInlineNode,
  findTable,
  formTextAt,
  hasLockedContents,
  inlineControlRange,
  inlineLength,
  isFormOnly,
  isTypedIn,
  type ParagraphBlock,
  paragraphsOf,
  promptAt,
  promptOf,
  selectionFormat,
  tableDeleteCommand,
  textRemoval,
  type TextFormat,
  type TextRange,
  type WordDocument,
  type WordSelection,
} from '@/word/model'

/** The paragraphs in the selected cells of a table. */
export function tableSelectionParagraphs(document: WordDocument, selection: WordSelection): ParagraphBlock[] {
  const table = findTable(document, selection.anchor.blockId)
  if (!table) return []
  const ids = new Set(selection.objectIds?.filter((id) => id !== table.id))
  return table.rows.flatMap((row) =>
    row.cells
      .filter((cell) => ids.size === 0 || ids.has(row.id) || ids.has(cell.id))
      .flatMap((cell) => paragraphsOf(cell)),
  )
}

const wholeParagraph = ({ id: blockId, children }: ParagraphBlock): TextRange => ({
  anchor: { blockId, offset: 0 },
  focus: { blockId, offset: inlineLength(children) },
})

function objectDeletion(document: WordDocument, id: string): DocxCommand | undefined {
  if (document.contentControls.some((control) => control.id === id)) return { type: 'contentControl.delete', id }
  switch (findInlineNode(document, id)?.node.type) {
    case 'inlinePicture':
      return { type: 'picture.delete', pictureId: id }
    case 'inlineShape':
      return { type: 'shape.delete', shapeId: id }
    case 'inlineDrawing':
      return { type: 'drawing.delete', drawingId: id }
    case 'math':
      return { type: 'math.delete', mathId: id }
    case 'break':
      return { type: 'break.delete', breakId: id }
    default:
      return undefined
  }
}

/** Of a range within one paragraph. */
const lengthOf = ({ anchor, focus }: TextRange) => Math.abs(focus.offset - anchor.offset)

/** What stands in the texts of older forms until they are filled in: on paper, it is the line to write on. */
const BLANKS = '\u2002'.repeat(5)

/** Puts the blanks back into the text of an older form that is emptied. They look as it did. */
function blankingCommands(document: WordDocument, range: TextRange): DocxCommand[] | undefined {
  const field = isFormOnly(document) && !document.trackChanges ? formTextAt(document, range) : undefined
  if (!field || lengthOf(field) === 0 || lengthOf(field) > lengthOf(range)) return undefined
  if (promptAt(document, field)) return []
  const { anchor, focus } = field
  return [
    { type: 'text.insert', at: focus, text: BLANKS },
    ...textRemoval(document, field).commands,
    {
      type: 'selection.set',
      selection: { kind: 'text', anchor, focus: { ...anchor, offset: anchor.offset + BLANKS.length } },
    },
  ]
}

/** A field of a form that is emptied asks for its text again, unless the deletion is tracked, as choices aren't. */
export function fieldEmptyingCommands(document: WordDocument, range: TextRange): DocxCommand[] | undefined {
  const emptied = controlEmptiedBy(document, range)
  if (!emptied) return blankingCommands(document, range)
  if (document.trackChanges && emptied.control.type !== 'dropDownList') return undefined
  const { control, start } = emptied
  const end = start.offset + promptOf(control).length
  return [
    { type: 'contentControl.data.set', id: control.id, values: [{ kind: 'empty' }] },
    { type: 'selection.set', selection: { kind: 'text', anchor: start, focus: { ...start, offset: end } } },
  ]
}

/** Takes text away. What a field asks isn't taken apart, but selected, and then stays. */
export function textDeleteCommands(document: WordDocument, range: TextRange): DocxCommand[] {
  const asked = promptAt(document, { kind: 'text', ...range })
  if (asked?.control) {
    const isPart = lengthOf(asked.range) > lengthOf(range)
    return isPart ? [{ type: 'selection.set', selection: { kind: 'text', ...asked.range } }] : []
  }
  return (
    fieldEmptyingCommands(document, range) ?? [
      ...textRemoval(document, range).commands,
      ...askingAgain(document, range),
    ]
  )
}

/** Fields that can't be taken away stay when their line goes, and ask for their text again. */
function askingAgain(document: WordDocument, { anchor, focus }: TextRange): DocxCommand[] {
  if (document.trackChanges || isFormOnly(document) || anchor.blockId !== focus.blockId) return []
  const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  const staying = document.contentControls.filter((control) => {
    const range = control.lock === 'sdtLocked' && isTypedIn(control) ? inlineControlRange(document, control) : undefined
    return range?.anchor.blockId === anchor.blockId && from <= range.anchor.offset && range.focus.offset <= to
  })
  if (staying.length === 0) return []
  const start = { blockId: anchor.blockId, offset: from }
  return [
    ...staying.map(({ id }) => ({ type: 'contentControl.data.set', id, values: [{ kind: 'empty' }] }) as const),
    { type: 'selection.set', selection: { kind: 'text', anchor: start, focus: start } },
  ]
}

/** Empties a paragraph of a cell. A field stays, and in a protected form all that can't be filled in. */
function emptyingCommands(document: WordDocument, paragraph: ParagraphBlock): DocxCommand[] {
  const range = wholeParagraph(paragraph)
  const control = controlAt(document, range)
  const isKept = isFormOnly(document) && (control?.checkBox !== undefined || !fieldAround(document, range))
  const isAsking = promptAt(document, range)?.control !== undefined
  if (isKept || isAsking || (control && hasLockedContents(control))) return []
  const emptying = fieldEmptyingCommands(document, range)?.filter(({ type }) => type !== 'selection.set')
  return emptying ?? [{ type: 'text.delete', range }]
}

/** What Backspace, Delete or cutting does to a selected table range or to objects; nothing where it deletes text as usual. */
export function selectionDeleteCommands(
  document: WordDocument,
  selection: WordSelection,
  key: 'Backspace' | 'Delete' | 'Cut',
): DocxCommand[] | undefined {
  if (selection.kind === 'table') {
    const structural = tableDeleteCommand(document, selection)
    if (structural && (key !== 'Delete' || structural.type === 'table.delete')) return [structural]
    const filled = tableSelectionParagraphs(document, selection).filter(({ children }) => inlineLength(children) > 0)
    // Fields go along with what is cut.
    if (key === 'Cut') return filled.map((paragraph) => ({ type: 'text.delete', range: wholeParagraph(paragraph) }))
    return filled.flatMap((paragraph) => emptyingCommands(document, paragraph))
  }
  if (selection.kind !== 'object' || !selection.objectIds?.length) return undefined
  const commands = [...new Set(selection.objectIds)].map((id) => objectDeletion(document, id))
  return commands.every((command) => command !== undefined) ? commands : undefined
}

/** Whether a deletion only empties the selected cells. They stay chosen then, so that they can be filled again. */
export const areCellsLeft = (selection: WordSelection, deletion: readonly DocxCommand[]): boolean =>
  selection.kind === 'table' &&
  deletion.every(({ type }) => type === 'text.delete' || type === 'contentControl.data.set')

/** The format that Ctrl+B, Ctrl+I or Ctrl+U gives a range: the opposite of what all of it shows, by its styles too. */
export function toggledInlineFormat(document: WordDocument, range: TextRange, letter: 'b' | 'i' | 'u'): TextFormat {
  const { bold, italic, underline } = selectionFormat(document, range)
  if (letter === 'b') return { bold: bold !== true }
  if (letter === 'i') return { italic: italic !== true }
  return { underline: underline === 'single' ? 'none' : 'single' }
}
