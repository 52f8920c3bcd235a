/*
 * Checks the commands for breaks, columns, shared pages and watermarks by running them on a real
 * controller. Most cases open a few short paragraphs, compute commands from the current document,
 * hand them to the controller as one transaction and then compare the blocks as short strings.
 * Commands name blocks by id, so they have to be computed from a snapshot taken after the previous
 * change.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import {
  blockPlainText,
  createBlankDocument,
  createParagraph,
  isListItem,
  numberingPresets,
  type ParagraphBlock,
  paragraphsOf,
} from '@/word/model'
import { at, caret, openTexts } from '../../session/session.fixture'
import {
  columnCommands,
  pageBreakAt,
  sectionBreakAt,
  sectionsOfPages,
  useDocxSections,
  watermarkCommands,
} from './sections'

test('what is written after a page break stands behind it', async () => {
  const controller = await openTexts(['One'])
  controller.execute(caret('p1', 3))
  // insertBreak takes the document and the caret from the snapshot and hands its commands to
  // applyChanges. The snapshot is not renewed here, which is enough for a single break.
  const { insertBreak } = useDocxSections({
    snapshot: shallowRef(controller.getSnapshot()),
    applyChanges: (commands: Parameters<typeof controller.transact>[0]) => controller.transact(commands),
  } as never)
  insertBreak('page')
  const { anchor } = controller.getSnapshot().selection!
  controller.execute({ type: 'text.insert', at: anchor, text: 'Two' })
  const shown = ({ children }: ParagraphBlock) => children.map((node) => (node.type === 'text' ? node.text : node.type))
  expect(paragraphsOf(controller.getSnapshot().document).map(shown)).toEqual([['One', 'break'], ['Two']])
  expect(anchor).not.toEqual(at('p1', 3))
  // One undo takes back the typed text, the other the break together with the split of the
  // paragraph.
  controller.undo()
  controller.undo()
  expect(paragraphsOf(controller.getSnapshot().document)).toHaveLength(1)
})

// The picture takes up one place in the offsets, so 3 lies between the text and the picture behind
// it, and 1 between the picture and the text behind it. In both cases the break has to move to the
// far side of the picture, or the page's end would part the two.
test.each<[name: string, beforeText: boolean, offset: number, expected: string[]]>([
  ['behind it', false, 3, ['One,inlinePicture,break', '']],
  ['before it', true, 1, ['break', 'inlinePicture,One']],
])('a picture beside a text stays with it when a page ends %s', async (_name, isFirst, offset, expected) => {
  const text = createParagraph('p1', 'One')
  const picture = { id: 'picture', type: 'inlinePicture', wrap: 'square' } as const
  const children = isFirst ? [picture, ...text.children] : [...text.children, picture]
  const blocks = [{ ...text, children }]
  const controller = await openTexts([], { document: { ...createBlankDocument('News'), blocks } })
  controller.transact(pageBreakAt(controller.getSnapshot().document, at('p1', offset), 'page'))
  const shown = (one: ParagraphBlock) =>
    one.children.map((node) => (node.type === 'text' ? node.text : node.type)).join()
  expect(paragraphsOf(controller.getSnapshot().document).map(shown)).toEqual(expected)
})

// Three ways to the same result: at offset 0 the break goes into the paragraph itself, at 1 the
// paragraph is split in front of the break, and at 3, the end of "Two", a new paragraph is added
// to hold the break.
test.each<[name: string, offset: number, expected: string[]]>([
  ['before a text', 0, ['One', '|xTwo']],
  ['within a text', 1, ['One', 'T', '|xwo']],
  ['behind one', 3, ['One', 'Two', '|x']],
])('a column break %s leaves no empty line above what is typed then', async (_name, offset, expected) => {
  const controller = await openTexts(['One', 'Two'])
  controller.transact(pageBreakAt(controller.getSnapshot().document, at('p2', offset), 'column'))
  // The letter goes wherever the commands left the caret. That it shows up behind the break proves
  // that the caret is in the new column.
  controller.execute({ type: 'text.insert', at: controller.getSnapshot().selection!.anchor, text: 'x' })
  const shown = ({ children }: ParagraphBlock) =>
    children.map((node) => (node.type === 'text' ? node.text : '|')).join('')
  expect(paragraphsOf(controller.getSnapshot().document).map(shown)).toEqual(expected)
})

// An item gets a separate paragraph for the break in front of it. For a column that line is
// squeezed to exactly 1 pt, as it would otherwise push the item down; for a page its line height
// stays unset.
test.each<['page' | 'column', number | undefined]>([
  ['page', undefined],
  ['column', 1],
])('a %s break before an item of a list leaves none without words, nor a gap above it', async (breakType, pt) => {
  const controller = await openTexts(['One', 'Two'])
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  controller.execute({ type: 'paragraph.list', blockIds: ['p1', 'p2'], action: 'apply', definition })
  controller.transact(pageBreakAt(controller.getSnapshot().document, at('p2', 0), breakType))
  const { document, selection } = controller.getSnapshot()
  expect(paragraphsOf(document)[1]!.lineHeightRule?.pt).toBe(pt)
  expect(paragraphsOf(document).map((one) => [blockPlainText(one).trim(), isListItem(one)])).toEqual([
    ['One', true],
    ['', false],
    ['Two', true],
  ])
  // The caret stays with the item rather than in the paragraph added for the break.
  expect(selection?.anchor).toEqual(at('p2', 0))
})

// A section break needs a block to stand behind, so before the very first paragraph an empty one
// is inserted. With the caret at offset 2 the word is not cut: the break follows the whole
// paragraph, and an empty line for writing comes after it.
test.each<[name: string, paragraph: string, offset: number, expected: string[]]>([
  ['before a paragraph at whose start the caret stands', 'p2', 0, ['One', '|', 'Two']],
  ['before the first one too', 'p1', 0, ['', '|', 'One', 'Two']],
  ['else behind it', 'p1', 2, ['One', '|', '', 'Two']],
])('a section break goes %s', async (_name, paragraph, offset, expected) => {
  const controller = await openTexts(['One', 'Two'])
  controller.transact(sectionBreakAt(controller.getSnapshot().document, at(paragraph, offset)))
  const { blocks } = controller.getSnapshot().document
  expect(blocks.map((block) => (block.type === 'sectionBreak' ? '|' : blockPlainText(block)))).toEqual(expected)
})

test('before words with a picture beside them, the picture goes to the new section with them', async () => {
  const text = createParagraph('p2', 'Two')
  const picture = { id: 'picture', type: 'inlinePicture', wrap: 'square' } as const
  const blocks = [createParagraph('p1', 'One'), { ...text, children: [picture, ...text.children] }]
  const controller = await openTexts([], { document: { ...createBlankDocument('News'), blocks } })
  controller.transact(sectionBreakAt(controller.getSnapshot().document, at('p2', 1)))
  // Offset 1 is behind the picture, yet it counts as the paragraph's start. Were it taken for a
  // place within the text, the break would follow "Two" and a fourth block would appear.
  expect(controller.getSnapshot().document.blocks.map(({ type }) => type)).toEqual([
    'paragraph',
    'sectionBreak',
    'paragraph',
  ])
})

/** Each section as the number of its columns and its texts. */
function inColumns(controller: Awaited<ReturnType<typeof openTexts>>): string {
  // A break block carries the section that begins behind it, so the first section has no break and
  // its columns are read from the list of sections.
  const { blocks, sections } = controller.getSnapshot().document
  const shown = blocks.map((block) =>
    block.type === 'sectionBreak' ? `| ${block.section.columnCount ?? 1}` : blockPlainText(block),
  )
  return [sections[0]!.columnCount ?? 1, ...shown].join(' ')
}

// Text below the selection returns to one column in a section of its own. At the document's end
// that section holds just an empty line, hence the trailing space after "1"; an empty last line
// that is already there serves instead of a new one. A selection of the whole document, or a mere
// caret, changes the section without adding any.
test.each<[name: string, from: string, to: string, expected: string]>([
  ['in the middle', 'p2', 'p3', '1 One | 2 Two Three | 1 Four'],
  ['at the start', 'p1', 'p2', '2 One Two | 1 Three Four'],
  ['at the end, equally high', 'p3', 'p4', '1 One Two | 2 Three Four | 1 '],
  ['down to an empty last line', 'p3', 'p5', '1 One Two | 2 Three Four | 1 '],
  ['everywhere', 'p1', 'p4', '2 One Two Three Four'],
  ['and nothing selected', 'p2', 'p2', '2 One Two Three Four'],
])('columns hold the selected paragraphs: %s', async (_name, from, to, expected) => {
  const controller = await openTexts(['One', 'Two', 'Three', 'Four', ...(to === 'p5' ? [''] : [])])
  // The anchor lies at the later end, as when selecting backwards, so the commands have to sort
  // both ends first. At p5 the selection stops at offset 0, which leaves that paragraph out.
  const selection = { anchor: at(to, to === 'p5' ? 0 : 2), focus: at(from, 2) }
  const { document } = controller.getSnapshot()
  controller.transact(columnCommands(document, selection, document.sections[0]!, 2))
  const { sections } = controller.getSnapshot().document
  expect(inColumns(controller)).toBe(expected)
  // A new section of another type would start a new page instead of going on below the text. The
  // first section has none before it and is skipped.
  expect(sections.slice(1).every(({ sectionType }) => sectionType === 'continuous')).toBe(true)
  // A single undo is enough because all commands of a choice went through one transaction.
  controller.undo()
  expect(controller.getSnapshot().document.sections).toHaveLength(1)
})

test.each([[['One', 'Two', 'Three']], [['One', 'Two', 'Three', '']]])(
  'columns that fill their page have no line below them, which would need another one: %j',
  async (texts) => {
    const controller = await openTexts(texts)
    const { document } = controller.getSnapshot()
    const selection = { anchor: at('p2', 0), focus: at('p3', 5) }
    // The last argument says that the page is full. No section is then begun below the columns,
    // and an empty last line becomes part of them; it leaves a space at the end of the string,
    // which is trimmed below.
    controller.transact(columnCommands(document, selection, document.sections[0]!, 2, true))
    expect(inColumns(controller).trim()).toBe('1 One | 2 Two Three')
  },
)

// The first choice puts breaks around "Three". The second one begins its own sections around "Two"
// to "Four" and has to delete those older breaks, or four would remain instead of two. With a
// count of 1 the selection still keeps a section of its own.
test.each<[name: string, count: number, expected: string]>([
  ['columns hold all that is selected, also where some of it had columns', 2, '1 One | 2 Two Three Four | 1 Five'],
  ['what had columns is one column again with the text around it', 1, '1 One | 1 Two Three Four | 1 Five'],
])('%s', async (_name, count, expected) => {
  const controller = await openTexts(['One', 'Two', 'Three', 'Four', 'Five'])
  const choose = (from: string, to: string, columns: number) => {
    // Read anew for each choice, as the second one must see the sections that the first one made.
    const { document } = controller.getSnapshot()
    const selection = { anchor: at(to, 2), focus: at(from, 0) }
    controller.transact(columnCommands(document, selection, document.sections[0]!, columns))
  }
  choose('p3', 'p3', 3)
  choose('p2', 'p4', count)
  expect(inColumns(controller)).toBe(expected)
})

test('Arabic text begins in the right column, and English in the left one again', async () => {
  const controller = await openTexts(['One'])
  const choose = (rightToLeft: boolean) => {
    // The direction has to be set before the document is read: the commands take it from the
    // paragraph that holds the anchor.
    controller.execute({ type: 'paragraph.format', blockIds: ['p1'], format: { rightToLeft } })
    const { document } = controller.getSnapshot()
    controller.transact(columnCommands(document, { anchor: at('p1', 0), focus: at('p1', 0) }, document.sections[0]!, 2))
    return controller.getSnapshot().document.sections[0]!.rightToLeft
  }
  // Going back to English removes the setting, so it reads undefined and not false.
  expect([choose(true), choose(false)]).toEqual([true, undefined])
})

const A4 = { pageSize: { width: 794, height: 1123 } }
/**
 * To share a page, a section has to be continuous and also fit the page of the one before it.
 */
const within = { sectionType: 'continuous', ...A4 } as const

// From "c" the search goes back over "b" to "a", which begins the page. "d" is continuous but lies
// across, so it stands alone, and "e" begins a page because it isn't continuous.
test.each([
  ['a', 'a b c'],
  ['c', 'a b c'],
  ['d', 'd'],
  ['e', 'e f'],
])('whoever sets up the pages of section %s sets up those of %s', (id, expected) => {
  const sections = [
    { id: 'a', ...A4 },
    { id: 'b', ...within },
    { id: 'c', ...within },
    { id: 'd', sectionType: 'continuous', pageSize: { width: 1123, height: 794 } } as const,
    { id: 'e', ...A4 },
    { id: 'f', ...within },
  ]
  expect(
    sectionsOfPages(sections, id)
      .map((section) => section.id)
      .join(' '),
  ).toBe(expected)
})

test('a watermark stands on every page, whatever headers they have', async () => {
  const controller = await openTexts(['Title', 'Columns', 'Appendix'])
  controller.execute({ type: 'section.insert', afterBlockId: 'p1', sectionType: 'continuous' })
  controller.execute({ type: 'section.insert', afterBlockId: 'p2', sectionType: 'nextPage' })
  const { id: sectionId } = controller.getSnapshot().document.sections[2]!
  // With a header of its own the third section no longer repeats the one before, so it needs a
  // command for itself. The second has been given none and shows the watermark of the first.
  controller.execute({ type: 'headerFooter.set', sectionId, kind: 'header', text: 'Its own' })
  const shown = () => controller.getSnapshot().document.sections.map(({ watermark }) => watermark)
  controller.transact(watermarkCommands(controller.getSnapshot().document, 'Draft'))
  expect(shown()).toEqual(['Draft', 'Draft', 'Draft'])
  // The text is taken away through the same headers that received it, after which no section
  // reports a watermark.
  controller.transact(watermarkCommands(controller.getSnapshot().document, ''))
  expect(shown()).toEqual([undefined, undefined, undefined])
})
