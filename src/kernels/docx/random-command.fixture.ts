/*
 * Makes repeatable random edits for tests. A seeded generator supplies numbers, and anyCommand
 * uses them to draw positions, ranges and ids from the document as it stands, then picks one
 * command. The same seed and the same document give the same command, so a failing run can be
 * repeated. Pass the current document each time, since ids from an earlier state may be gone.
 */
import { type DocxCommand, inlineLength, paragraphsOf, type TableBlock, type WordDocument } from '@/word/model'
import { body } from './document.fixture'

/** The same numbers for the same seed. */
export function random(seed: number) {
  let state = seed
  return (below: number) => {
    // Math.imul keeps the low 32 bits and the shift makes them unsigned, so the quotient stays
    // below 1 and the result runs from 0 to below - 1. Seed 1 gives state 1015568748, about 0.236
    // of the range, so pick(20) returns 4.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

const cell = (text: string) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
const table = `<w:tbl><w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="2000"/></w:tblGrid>${['a', 'b', 'c'].map((one) => `<w:tr>${cell(one)}${cell(one)}</w:tr>`).join('')}</w:tbl>`
const linked =
  '<w:p><w:r><w:t xml:space="preserve">See </w:t></w:r><w:hyperlink w:anchor="x"><w:r><w:t>this link</w:t></w:r></w:hyperlink>' +
  '<w:bookmarkStart w:id="1" w:name="x"/><w:r><w:rPr><w:b/></w:rPr><w:t>bold</w:t></w:r><w:bookmarkEnd w:id="1"/></w:p>'
export const start = body('The quick brown fox', 'jumps over', linked, table, 'the lazy dog', 'end')

export function anyCommand(document: WordDocument, pick: (below: number) => number): DocxCommand {
  // Needs a list with items: for an empty one pick(0) is 0 and the result is undefined, whatever
  // the type says.
  const one = <Item>(items: readonly Item[]) => items[pick(items.length)]!
  const paragraphs = paragraphsOf(document)
  // An index past the end is held at the last paragraph: with 3 paragraphs, index 4 becomes 2. The
  // offset may equal the length, which is the place after the last character.
  const at = (index = pick(paragraphs.length)) => {
    const { id: blockId, children } = paragraphs[Math.min(index, paragraphs.length - 1)]!
    return { blockId, offset: pick(inlineLength(children) + 1) }
  }
  const range = () => {
    // The focus lies zero to two paragraphs further on. Within one paragraph the two offsets are
    // drawn apart, so the focus may come before the anchor.
    const from = pick(paragraphs.length)
    return { anchor: at(from), focus: at(from + pick(3)) }
  }
  const blockIds = [one(paragraphs).id]
  const grid = document.blocks.find((block): block is TableBlock => block.type === 'table')
  const pending = document.revisions
  // Each candidate draws its numbers before one is chosen. Adding, removing or moving an entry
  // therefore changes what every seed produces.
  const commands: DocxCommand[] = [
    { type: 'text.insert', at: at(), text: one(['x', 'one\ntwo', '\t']) },
    { type: 'text.delete', range: range() },
    { type: 'text.format', range: range(), format: one([{ bold: true }, { bold: null }, { fontSizePt: 14 }]) },
    { type: 'text.transformCase', range: range(), transform: 'upper' },
    { type: 'paragraph.split', at: at() },
    { type: 'paragraph.delete', blockIds },
    {
      type: 'paragraph.format',
      blockIds,
      format: one([{ alignment: 'center' }, { listType: 'bullet' }, { listType: null }]),
    },
    { type: 'comment.add', range: range(), text: 'Why?' },
    { type: 'footnote.add', at: at(), text: 'Because.' },
    ...(pending.length > 0
      ? [{ type: one(['revision.accept', 'revision.reject'] as const), revisionIds: [one(pending).id] }]
      : []),
    ...(grid ? ([{ type: 'table.row.insert', tableId: grid.id, afterRowId: one(grid.rows).id }] as const) : []),
    ...(grid ? ([{ type: 'table.row.delete', tableId: grid.id, rowIds: [one(grid.rows).id] }] as const) : []),
    ...(grid ? ([{ type: 'table.column.insert', tableId: grid.id, columnIndex: pick(2) }] as const) : []),
    ...(grid
      ? ([{ type: 'table.column.resize', tableId: grid.id, columnIndex: pick(2), widthPt: 60 + 20 * pick(4) }] as const)
      : []),
    ...(grid && (grid.columns?.length ?? 0) > 2
      ? ([{ type: 'table.column.delete', tableId: grid.id, columnIndexes: [pick(3)] }] as const)
      : []),
    ...(grid
      ? [
          {
            type: 'table.cell.format' as const,
            tableId: grid.id,
            cellIds: [one(one(grid.rows).cells).id],
            format: one([{ verticalAlign: 'center' as const }, { verticalAlign: null }]),
          },
        ]
      : []),
    { type: 'section.format', sectionId: one(document.sections).id, format: { marginLeft: 90 + pick(9) } },
  ]
  return one(commands)
}
