/*
 * Drives the typing gestures over small documents and checks what they lead to. The first tests
 * hand `createTyping` only the ports that a gesture reads, cast with `as never`, and compare the
 * commands that reach `write`; nothing applies these, so the document stays as it was. Later tests
 * send the commands to a controller and compare the document or selection that results. Where
 * several gestures follow one another, they share one typing object, which remembers a lost look
 * or a link between calls, and its `props.document` must follow the controller, or the next
 * gesture would read old paragraphs.
 */
import { expect, test, vi } from 'vitest'
import {
  collectTextSpans,
  createBlankDocument,
  createParagraph,
  type DocxCommand,
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  type TextRange,
  type WordPosition,
} from '@/word/model'
import { at, openTexts, textsOf } from '../../session/session.fixture'
import { createDocumentRanges } from '../selection/document-ranges'
import { createTyping, type Typing } from './typing'

/**
 * Takes no room in the offsets: in `first`, offset 3 is behind "One" and also the end of the
 * paragraph, with the break still to come.
 */
const pageEnd = { id: 'break', type: 'break', breakType: 'page' } as const
const first: ParagraphBlock = {
  ...createParagraph('p1', 'One'),
  children: [...createParagraph('p1', 'One').children, pageEnd],
}
const second = createParagraph('p2', 'Two')

/** What a gesture between the two paragraphs asks for. */
function pressed(gesture: 'deleteBackward' | 'deleteForward', blocks: readonly ParagraphBlock[]) {
  // Both places touch the same boundary: Backspace starts at the beginning of the second
  // paragraph, Delete behind the three letters of the first. Blocks given to this helper therefore
  // need a `p2`, or a `p1` of three letters.
  const [blockId, offset] = gesture === 'deleteBackward' ? ['p2', 0] : ['p1', 3]
  const written: DocxCommand[] = []
  const caret = { anchor: { blockId, offset }, focus: { blockId, offset } }
  // A collapsed deletion asks the ranges for nothing but the container, through which it finds the
  // neighbours and section breaks. The blocks of the document serve as that container, so
  // paragraphs must stand at its top level.
  const typing = createTyping({
    props: { document: { ...createBlankDocument('Test'), blocks } },
    ranges: { paragraphContainer: (id: string) => ({ blocks, index: blocks.findIndex((one) => one.id === id) }) },
    editingRange: () => caret,
    write: (commands: readonly DocxCommand[]) => written.push(...commands),
  } as never)
  typing[gesture](caret)
  return written
}

// Neither gesture finds a letter on its side, so both end in `joining`, once with the previous and
// once with the next neighbour. It looks for a break from the end of the first paragraph and
// deletes it ahead of the merge; a merge alone would leave the page ending in the middle of the
// joined paragraph.
test.each(['deleteBackward', 'deleteForward'] as const)('%s between two pages joins them', (gesture) => {
  expect(pressed(gesture, [first, second])).toEqual([
    { type: 'break.delete', breakId: 'break' },
    { type: 'paragraph.merge', firstBlockId: 'p1', secondBlockId: 'p2' },
  ])
})

// No merge is expected, because a paragraph whose mark is struck already counts as joined. The
// gesture calls itself at the far side instead: Backspace from the end of "One", offset 3, which
// takes 2 to 3, and Delete from offset 0 of "Two", which takes 0 to 1.
test.each([
  ['deleteBackward', { blockId: 'p1', offset: 2 }, { blockId: 'p1', offset: 3 }],
  ['deleteForward', { blockId: 'p2', offset: 0 }, { blockId: 'p2', offset: 1 }],
] as const)('%s goes on behind a tracked joining', (gesture, anchor, focus) => {
  const markRevision = { id: 'joining', type: 'delete' } as const
  const joined = { ...createParagraph('p1', 'One'), markRevision }
  expect(pressed(gesture, [joined, second])).toEqual([{ type: 'text.delete', range: { anchor, focus } }])
})

// Backspace starts in `p2`, finds `p1` joined already and goes on at its offset 0. There
// `isListItem` would lead to a `paragraph.format` that ends the list, but an empty paragraph with
// a struck mark is passed over, and the merge with `p0` follows.
test('Backspace behind a struck item joins with the text before it, and leaves its list alone', () => {
  const markRevision = { id: 'gone', type: 'delete' } as const
  const struck = { ...createParagraph('p1'), listId: 'list', format: { listType: 'decimal' }, markRevision } as const
  const blocks = [createParagraph('p0', 'Zero'), struck, second]
  expect(pressed('deleteBackward', blocks)).toEqual([
    { type: 'paragraph.merge', firstBlockId: 'p0', secondBlockId: 'p1' },
  ])
})

// The second layout has a carrier, an empty paragraph that only holds the section break, and it
// must go along with the break. Going back from index 3, the break is at 2 and the carrier at 1;
// going forward from index 0, the carrier is stepped over to reach the same 2. Without a carrier
// the break is at 1, and the block before it is an ordinary paragraph that has to stay.
test.each(['deleteBackward', 'deleteForward'] as const)('%s between two sections takes their break back', (gesture) => {
  const one = createParagraph('p1', 'One')
  const sectionBreak = { id: 'next', type: 'sectionBreak', section: { id: 's2' } } as const
  const carrier = { ...createParagraph('carrier'), sectionBreakCarrier: true }
  const joining = { type: 'break.delete', breakId: 'next' }
  expect(pressed(gesture, [one, sectionBreak, second] as never)).toEqual([joining])
  expect(pressed(gesture, [one, carrier, sectionBreak, second] as never)).toEqual([
    joining,
    { type: 'paragraph.delete', blockIds: ['carrier'] },
  ])
})

test('Enter at the start of a table with which a document begins makes room above it', () => {
  const cell = (id: string) => ({ id: `cell-${id}`, blocks: [createParagraph(id, 'Cell')] })
  const table = { id: 'table', type: 'table', rows: [{ id: 'row', cells: [cell('a'), cell('b')] }] } as const
  // Makes a new typing object for each place and keeps the command types alone, since the three
  // cases differ in which command is written.
  const written = (blockId: string, offset: number) => {
    const commands: DocxCommand[] = []
    const at = { blockId, offset }
    createTyping({
      props: { document: { ...createBlankDocument('Test'), blocks: [table, first] } },
      ranges: { startOfRange: () => at },
      // The start of the range is asked for even where nothing is selected, so both ports have to
      // answer with the same caret.
      editingRange: () => ({ anchor: at, focus: at }),
      write: (made: readonly DocxCommand[]) => commands.push(...made),
    } as never).insertEditingBreak(false)
    return commands.map(({ type }) => type)
  }
  // Room is made only from offset 0 of the first paragraph in the first cell. One letter further
  // on, or at the start of the second cell, Enter splits the paragraph as elsewhere.
  expect([written('a', 0), written('a', 1), written('b', 0)]).toEqual([
    ['paragraph.insert'],
    ['paragraph.split'],
    ['paragraph.split'],
  ])
})

/** What Enter writes at a place. */
function enterAt(at: WordPosition, blocks: readonly object[]): readonly DocxCommand[] {
  const commands: DocxCommand[] = []
  createTyping({
    props: { document: { ...createBlankDocument('Test'), blocks } },
    ranges: { startOfRange: () => at },
    editingRange: () => ({ anchor: at, focus: at }),
    write: (made: readonly DocxCommand[]) => commands.push(...made),
  } as never).insertEditingBreak(false)
  return commands
}

// An item is empty when stepping over objects from offset 0 reaches its end, here 0 and 0. The
// struck one is just as empty, but its mark counts as joined with the next paragraph, so it falls
// through to the ordinary split.
test('Enter in an empty item ends its list; behind a struck one it begins another', () => {
  const item = { ...createParagraph('p1'), listId: 'list', format: { listType: 'decimal' } } as const
  const written = (paragraph: object) =>
    enterAt({ blockId: 'p1', offset: 0 }, [paragraph, second]).map(({ type }) => type)
  expect(written(item)).toEqual(['paragraph.format'])
  // A heading keeps its number on Enter only when that comes from its style. This one has a
  // `listId` of its own, so it leaves the list like any other item.
  expect(written({ ...item, styleId: 'Heading1' })).toEqual(['paragraph.format'])
  expect(written({ ...item, markRevision: { id: 'gone', type: 'delete' } })).toEqual(['paragraph.split'])
})

// Offset 3 alone can't tell the place before the page break from the one behind it. `breaks: 0`
// does: the split comes before the break, and the new line stays on that page.
test('Enter at the end of a page begins a line there, not on the next page', () => {
  const at = { blockId: 'p1', offset: 3 }
  expect(enterAt(at, [first, second])).toEqual([{ type: 'paragraph.split', at: { ...at, breaks: 0 } }])
})

// The paragraph reads "Mr AB", with "Mr A" at 0 to 4 and the control's only letter at 4 to 5.
// Backspace from 5 empties the control, which gets its placeholder back, while a tracked deletion
// is written as a plain `text.delete`. Backspace from 4 takes the "A" and leaves the control
// alone.
test.each([
  ['its last letter', 5, 4, false, 'contentControl.data.set'],
  ['its last letter, tracked', 5, 4, true, 'text.delete'],
  ['a letter before it', 4, 3, false, 'text.delete'],
])('a field of a form asks for its text again once %s is deleted', (_name, from, to, trackChanges, expected) => {
  const held = { ...createParagraph('', 'B').children[0]!, id: 'text' }
  const group = { id: 'group', type: 'inlineGroup', contentControlId: 'c', children: [held] }
  const block = { ...createParagraph('p1', 'Mr A'), children: [...createParagraph('p1', 'Mr A').children, group] }
  const contentControls = [{ id: 'c', inlineNodeId: 'group', blockIds: ['p1'], placeholder: 'Name?' }]
  const commands: DocxCommand[] = []
  const caret = { blockId: 'p1', offset: from }
  createTyping({
    props: { document: { ...createBlankDocument('Test'), blocks: [block], contentControls, trackChanges } },
    ranges: {},
    editingRange: () => ({ anchor: caret, focus: caret }),
    write: (made: readonly DocxCommand[]) => commands.push(...made),
  } as never).deleteBackward({ anchor: caret, focus: caret })
  expect(commands[0]!.type).toBe(expected)
  const selected = commands.find((command) => command.type === 'selection.set')
  // The caret is expected behind the placeholder: 4, where the control begins, and the 5 letters
  // of "Name?" make 9. `find` takes the first selection among the commands.
  if (!trackChanges && from === 5) expect(selected).toMatchObject({ selection: { focus: { offset: to + 5 } } })
})

// The four letters of "Who?" are the prompt and not an answer, so the deletion comes to no
// commands. `remove` then returns before it writes, as even an empty write could count as a step.
test('what a field asks for stays, and Backspace over it is no step to take back', () => {
  const group = {
    id: 'group',
    type: 'inlineGroup',
    contentControlId: 'c',
    children: createParagraph('', 'Who?').children,
  }
  const control = {
    id: 'c',
    inlineNodeId: 'group',
    blockIds: ['p1'],
    placeholder: 'Who?',
    importedShowingPlaceholder: true,
  }
  const blocks = [{ ...createParagraph('p1'), children: [group] }]
  const write = vi.fn()
  const props = { document: { ...createBlankDocument('Test'), blocks, contentControls: [control] } }
  const range = { anchor: { blockId: 'p1', offset: 0 }, focus: { blockId: 'p1', offset: 4 } }
  createTyping({ props, ranges: {}, editingRange: () => range, write } as never).deleteBackward(range)
  expect(write).not.toHaveBeenCalled()
})

// A field of one line gets the line break turned into a space. With several lines, the text is cut
// into "Ada", the break and "Lovelace", and inserted in reverse at one unchanged place: each part
// pushes the later ones on, so they end up in reading order. The caret is then set 12 units on,
// behind both words. A list that still shows its prompt refuses typed text, so nothing is written.
test.each([
  ['a text of one line', 'text', false, false, ['text.insert Ada Lovelace']],
  // All at one place, the last first.
  [
    'a text of several lines',
    'text',
    true,
    false,
    ['text.insert Lovelace', 'break.insert', 'text.insert Ada', 'selection.set'],
  ],
  ['a list that asks for a choice', 'dropDownList', false, true, []],
])('what %s in a protected form makes of two lines', (_name, type, isMultiLine, asks, expected) => {
  const group = { id: 'group', type: 'inlineGroup', contentControlId: 'c', children: createParagraph('', 'X').children }
  const control = { id: 'c', inlineNodeId: 'group', blockIds: ['p1'], type, isMultiLine }
  const document = {
    ...createBlankDocument('Test'),
    blocks: [{ ...createParagraph('p1'), children: [group] }],
    contentControls: [{ ...control, ...(asks && { importedShowingPlaceholder: true }) }],
    documentProtection: { mode: 'forms', enforcement: true },
  }
  const commands: DocxCommand[] = []
  const caret = { blockId: 'p1', offset: 1 }
  createTyping({
    props: { document },
    ranges: { startOfRange: () => caret },
    editingRange: () => ({ anchor: caret, focus: caret }),
    write: (made: readonly DocxCommand[]) => commands.push(...made),
  } as never).replaceSelection('Ada\nLovelace')
  // Shows the inserted text beside the type, so that the joined line and the reversed order can
  // both be seen.
  expect(commands.map((one) => (one.type === 'text.insert' ? `${one.type} ${one.text}` : one.type))).toEqual(expected)
})

// "Ida" stands at 0 to 3 and "Quill" at 3 to 8. Were "Quill" deleted first, offset 3 would also be
// the end of the field before, and the new text would go on in that one. So it is inserted at 8
// before the deletion. "Featherstone" has 12 letters and is cut to the 7 that `maxLength` allows.
test.each([
  ['F', 'F'],
  ['Featherstone', 'Feather'],
])('%s typed over one of two touching fields of an older form stays in it, as far as it fits', async (text, last) => {
  const field = (id: string, text: string) => {
    const { children } = createParagraph(id, text)
    const formField = { maxLength: 7 }
    return { id, type: 'field', fieldType: 'FORMTEXT', instruction: 'FORMTEXT', formField, children } as const
  }
  const blocks = [{ ...createParagraph('p1'), children: [field('first', 'Ida'), field('last', 'Quill')] }]
  const documentProtection = { mode: 'forms', enforcement: true } as const
  const controller = await openTexts([], { document: { ...createBlankDocument('Form'), blocks, documentProtection } })
  const document = () => controller.getDocument()
  const typing = createTyping({
    props: { document: document() },
    ranges: createDocumentRanges(document),
    editingRange: () => ({ anchor: at('p1', 3), focus: at('p1', 8) }),
    write: (commands: readonly DocxCommand[]) => controller.transact(commands),
  } as never)
  typing.replaceSelection(text)
  const [paragraph] = document().blocks as [ParagraphBlock]
  expect(paragraph.children.map((node) => inlineText([node]))).toEqual(['Ida', last])
  // The caret goes behind the new text in the second field: at 4 for "F" and at 10 for "Feather".
  const end = at('p1', 3 + last.length)
  expect(controller.getSnapshot().selection).toMatchObject({ anchor: end, focus: end })
})

// An emptied field gets five en spaces, which take over the underline of the deleted text. Typing
// then has to replace them all, so that "Bo" is the whole content of the same field and still
// underlined.
test('the text of an older form that is emptied has its blanks again, which look as it did', async () => {
  const text = { id: 't', type: 'text', text: 'Ida', format: { underline: 'single' } } as const
  const field = { id: 'f', type: 'field', fieldType: 'FORMTEXT', instruction: 'FORMTEXT', formField: {} } as const
  const blocks = [{ ...createParagraph('p1'), children: [{ ...field, children: [text] }] }]
  const documentProtection = { mode: 'forms', enforcement: true } as const
  const controller = await openTexts([], { document: { ...createBlankDocument('Form'), blocks, documentProtection } })
  const props = { document: controller.getDocument() }
  const typing = createTyping({
    props,
    ranges: createDocumentRanges(() => props.document),
    editingRange: () => controller.getSnapshot().selection,
    write(commands: readonly DocxCommand[]) {
      controller.transact(commands)
      // The second gesture looks up the blanks in `props.document`, so it has to see the result of
      // the first.
      props.document = controller.getDocument()
    },
  } as never)
  const written = () => (props.document.blocks[0] as ParagraphBlock).children[0]
  typing.deleteBackward({ anchor: at('p1', 0), focus: at('p1', 3) })
  expect(written()).toMatchObject({ children: [{ text: '\u2002'.repeat(5), format: { underline: 'single' } }] })
  typing.replaceSelection('Bo')
  expect(written()).toMatchObject({ id: 'f', children: [{ text: 'Bo', format: { underline: 'single' } }] })
})

/** A paragraph that is written in at a place. */
async function writingIn(children: readonly InlineNode[], offset: number, trackChanges = false) {
  const document = { ...createBlankDocument('Terms'), blocks: [{ ...createParagraph('p1'), children }], trackChanges }
  const controller = await openTexts([], { document })
  const props = { document: controller.getDocument() }
  const place = at('p1', offset)
  // The caret is read from the controller's selection, which therefore has to be set before the
  // first gesture.
  controller.transact([{ type: 'selection.set', selection: { kind: 'text', anchor: place, focus: place } }])
  const caret = () => controller.getSnapshot().selection!
  const typing = createTyping({
    props,
    ranges: createDocumentRanges(() => props.document),
    editingRange: caret,
    write(commands: readonly DocxCommand[]) {
      controller.transact(commands)
      props.document = controller.getDocument()
    },
  } as never)
  return { typing, caret, spans: () => collectTextSpans((props.document.blocks[0] as ParagraphBlock).children) }
}
/**
 * Gives no node for an empty text, so that a word can stand alone in its paragraph. The text
 * serves as the id as well, so the pieces of one paragraph must differ.
 */
const piece = (text: string, format: object) =>
  text ? [{ ...createParagraph('', text).children[0]!, id: text, format } as InlineNode] : []

// Each Backspace notes the look and the place of its letter before the deletion is written. After
// the fourth, the caret is back where the word began, for instance at 4 behind "The ", and the
// note fits this place. "L" uses it up and gets whatever the place lacks of the bold look; the
// other letters go on from there.
test.each([
  ['a bold word', false, 'The ', ' is', {}],
  ['a bold word, with changes tracked', true, 'The ', ' is', {}],
  ['all of a title', false, '', '', { fontSizePt: 30, color: '#FFFFFF' }],
])('%s that is taken out letter by letter comes back in its look', async (_, trackChanges, before, after, look) => {
  const format = { bold: true, ...look }
  const children = [...piece(before, {}), ...piece('Shed', format), ...piece(after, {})]
  const { typing, caret, spans } = await writingIn(children, before.length + 4, trackChanges)
  for (let letter = 0; letter < 4; letter++) typing.deleteBackward(caret())
  for (const letter of 'Loft') typing.replaceSelection(letter)
  expect(spans().find(({ text }) => text.includes('Loft'))).toMatchObject({ text: 'Loft', format })
})

// Delete at 5 takes the space between "Name:" and the underlined tab. A star typed there could
// take on the tab's line, but the noted look of the space had none, so an underline that the place
// would give is switched off with `null`.
test('what takes the place of the space before a blank to fill in has no line', async () => {
  const blank = { id: 'blank', type: 'tab', format: { underline: 'single' } } as const
  const { typing, caret, spans } = await writingIn([...piece('Name: ', {}), blank], 5)
  typing.deleteForward(caret())
  typing.replaceSelection('*')
  const written = spans()
  expect([written.map(({ text }) => text).join(''), written.some(({ format }) => format.underline)]).toEqual([
    'Name:*',
    false,
  ])
})

/** A star stands for a picture beside the text. */
const withPictures = (id: string, text: string): ParagraphBlock => ({
  ...createParagraph(id),
  children: text.split(/(\*)/).flatMap((part, index) => {
    // The position in the split text keeps the ids of several pictures in one paragraph apart.
    if (part === '*') return { id: `${id}-picture-${index}`, type: 'inlinePicture', wrap: 'square' } as const
    return part ? { id: `${id}-text-${index}`, type: 'text', text: part, format: {} } : []
  }),
})
/**
 * Paragraphs count from 1, as in their ids, and offsets from 0. A picture takes up one offset like
 * a letter, so "**Old" reaches from 0 to 5.
 */
type Places = readonly [paragraph: number, offset: number]

// Read a row as texts, start, end, gesture and result. In the story, the selection ends at 3 in
// "End*.", before the star: the letters up to there go, while the pictures of all three paragraphs
// stay, which makes "*A**.". Backspace at 3 in "Ol*d" first steps over the star to 2 and takes the
// "l". Enter at 4 in "New*Old" moves back to 3, so that the picture goes with "Old". In the last
// row, the first paragraph goes whole, and its picture with it.
test.each<[string, string[], Places, Places, (typing: Typing, range: TextRange) => void, string[]]>([
  ['a title typed anew', ['**Old'], [1, 0], [1, 5], (typing) => typing.replaceSelection('New'), ['**New']],
  ['a title round a picture', ['O*ld*'], [1, 0], [1, 5], (typing) => typing.replaceSelection('New'), ['New**']],
  [
    'a story typed anew',
    ['*One', 'T*wo', 'End*.'],
    [1, 0],
    [3, 3],
    (typing) => typing.replaceSelection('A'),
    ['*A**.'],
  ],
  ['typing in front of a title', ['*Old'], [1, 0], [1, 0], (typing) => typing.replaceSelection('B'), ['B*Old']],
  ['typing behind a title', ['Old*'], [1, 4], [1, 4], (typing) => typing.replaceSelection('er'), ['Older*']],
  ['Delete before a picture', ['*Old'], [1, 0], [1, 0], (typing, range) => typing.deleteForward(range), ['*ld']],
  ['Backspace behind one', ['Ol*d'], [1, 3], [1, 3], (typing, range) => typing.deleteBackward(range), ['O*d']],
  ['Backspace at the start', ['A', '*B'], [2, 1], [2, 1], (typing, range) => typing.deleteBackward(range), ['A*B']],
  ['Enter at the start', ['*Old'], [1, 1], [1, 1], (typing) => typing.insertEditingBreak(false), ['', '*Old']],
  [
    'Enter behind a line typed above',
    ['New*Old'],
    [1, 4],
    [1, 4],
    (typing) => typing.insertEditingBreak(false),
    ['New', '*Old'],
  ],
  ['Enter at the end', ['Old*'], [1, 3], [1, 3], (typing) => typing.insertEditingBreak(false), ['Old*', '']],
  ['parts of two', ['On*e', 'Tw*o'], [1, 1], [2, 3], (typing, range) => typing.deleteForward(range), ['O**o']],
  ['one that goes whole', ['*One', '*Two'], [1, 1], [2, 0], (typing, range) => typing.deleteForward(range), ['*Two']],
])('pictures beside the text stay with their paragraph: %s', async (_name, texts, from, to, act, expected) => {
  const blocks = texts.map((text, index) => withPictures(`p${index + 1}`, text))
  const controller = await openTexts([], { document: { ...createBlankDocument('News'), blocks } })
  const document = () => controller.getDocument()
  const range = { anchor: at(`p${from[0]}`, from[1]), focus: at(`p${to[0]}`, to[1]) }
  const typing = createTyping({
    props: { document: document() },
    ranges: createDocumentRanges(document),
    editingRange: () => range,
    write: (commands: readonly DocxCommand[]) => controller.transact(commands),
  } as never)
  act(typing, range)
  // Objects come back as U+FFFC, the object replacement character, and are turned into stars again
  // to compare them with the rows.
  expect(textsOf(controller).map((text) => text.replaceAll('\uFFFC', '*'))).toEqual(expected)
})

// The link "OWASP guide" covers 4 to 15, with "OWASP" at 4 to 9 and "guide" at 10 to 15. The first
// letter replaces the selection and notes the link; the next two are typed at a bare caret and
// stay in it only because the same typing object remembers its id.
test.each([
  ['its first word', 4, 9, 'new guide'],
  ['its last word', 10, 15, 'OWASP new'],
  ['all its words', 4, 15, 'new'],
])('what is typed over a link, %s, stays in it and looks like it', async (_name, from, to, linked) => {
  const look = { color: '#0000FF' }
  const words = createParagraph('', 'OWASP guide').children.map((node) => ({ ...node, id: 'words', format: look }))
  const link = { id: 'link', type: 'hyperlink', url: 'https://example.org', children: words } as InlineNode
  for (const trackChanges of [false, true]) {
    const children = [...createParagraph('a', 'The ').children, link, ...createParagraph('b', ' says').children]
    const blocks = [{ ...createParagraph('p1'), children }]
    const controller = await openTexts([], { document: { ...createBlankDocument('Links'), blocks, trackChanges } })
    const document = () => controller.getDocument()
    let range: TextRange = { anchor: at('p1', from), focus: at('p1', to) }
    const typing = createTyping({
      props: {
        // A getter, so that each letter is typed into the document as the one before it left it.
        get document() {
          return document()
        },
      },
      ranges: createDocumentRanges(document),
      editingRange: () => range,
      write: (commands: readonly DocxCommand[]) => controller.transact(commands),
    } as never)
    for (const letter of 'new') {
      typing.replaceSelection(letter)
      // The first letter replaces the selected words. From then on the range has to follow the
      // caret, or the next letter would replace the old offsets again.
      range = controller.getSnapshot().selection!
    }
    // Settles the tracked replacement, so that the same text is expected of both runs.
    controller.execute({ type: 'revision.accept' })
    const found = (document().blocks[0] as ParagraphBlock).children.filter(({ type }) => type === 'hyperlink')
    // `trackChanges` stands on both sides merely to show in a failure which of the two runs it
    // was.
    expect([trackChanges, inlineText(found)]).toEqual([trackChanges, linked])
    expect(collectTextSpans(found).map(({ format }) => format)).toEqual(collectTextSpans(found).map(() => look))
  }
})
