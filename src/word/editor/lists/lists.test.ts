/*
 * Runs the list commands against a stub editor and checks the command that comes out. The stub
 * holds only the members that the tested path reads, which works because the computed values are
 * lazy, and it is cast to skip the type check. Its applyChange collects commands and leaves the
 * snapshot alone, so the assertions are about what is asked of the document, not how it looks
 * afterwards. The last test calls the grouping of the gallery directly.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import {
  createBlankDocument,
  createParagraph,
  type DocxCommand,
  numberingPresets,
  type ParagraphBlock,
} from '@/word/model'
import { groupListDefinitions } from './list-gallery'
import { useDocxLists } from './lists'

// Item b is in list 1, whose kind is numbering. A multilevel scheme or another numbering therefore
// reaches every paragraph with listId 1, so a and b, while bullets differ in kind and stay with b.
test.each([
  ['multilevel', ['a', 'b']],
  ['numbering', ['a', 'b']],
  ['bullet', ['b']],
])('a %s list, chosen with the caret in the second item of a numbered list, changes %j', (kind, expected) => {
  const blocks = ['a', 'text', 'b', 'other'].map((id) => createParagraph(id, id))
  const listIds: Record<string, string> = { a: '1', b: '1', other: '2' }
  const numbers = numberingPresets().find((preset) => preset.kind === 'numbering')!
  // The definition needs id 1, since the kind of the caret's list is looked up by that id. The
  // paragraph in list 2 shows that a change stops at the list's own items.
  const document = {
    ...createBlankDocument('Contract'),
    numberingDefinitions: [{ ...numbers, id: '1' }],
    blocks: blocks.map((one) => (listIds[one.id] ? { ...one, listId: listIds[one.id] } : one)),
  }
  const changed: DocxCommand[] = []
  const lists = useDocxLists({
    snapshot: ref({ document, selection: null }),
    selectedParagraphIds: () => ['b'],
    // push returns the new length, and changeList takes anything but undefined as success.
    applyChange: (command: DocxCommand) => changed.push(command),
  } as never)
  lists.applyListDefinition(numberingPresets().find((preset) => preset.kind === kind)!)
  expect(changed).toMatchObject([{ type: 'paragraph.list', blockIds: expected }])
})

// In the first case p1 and p3 are blank and in no list, so they drop out. In the second nothing
// would remain, and the whole selection is used instead.
test.each([
  ['between others stay as they are', ['one', '', 'two', ''], ['p0', 'p2']],
  ['alone are numbered', ['', ''], ['p0', 'p1']],
])('blank lines that are selected %s', (_, texts, expected) => {
  const blocks = texts.map((text, index) => createParagraph(`p${index}`, text))
  const changed: DocxCommand[] = []
  useDocxLists({
    snapshot: ref({ document: { ...createBlankDocument('Contract'), blocks }, selection: null }),
    selectedParagraphIds: () => blocks.map(({ id }) => id),
    applyChange: (command: DocxCommand) => changed.push(command),
  } as never).applyListDefinition(numberingPresets().find(({ kind }) => kind === 'numbering')!)
  expect(changed).toMatchObject([{ type: 'paragraph.list', blockIds: expected }])
})

test('a list button goes on with the list right above, whatever was used elsewhere', () => {
  const preset = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  const [above, next] = ['above', 'next'].map((id) => createParagraph(id, id)) as [ParagraphBlock, ParagraphBlock]
  // Both definitions are multilevel and list 1 comes first, so a plain search by kind would find
  // 1. Only the look at the paragraph above gives 2.
  const document = {
    ...createBlankDocument('Contract'),
    blocks: [{ ...above, listId: '2' }, next],
    numberingDefinitions: ['1', '2'].map((id) => ({ ...preset, id })),
  }
  const changed: DocxCommand[] = []
  useDocxLists({
    snapshot: ref({ document, selection: null }),
    selectionFormat: ref({}),
    selectedParagraphIds: () => ['next'],
    i18n: ref({ locale: 'en' }),
    applyChange: (command: DocxCommand) => changed.push(command),
  } as never).primaryListAction('multilevel')
  expect(changed).toMatchObject([{ action: 'apply', listId: '2', blockIds: ['next'] }])
})

test('a list button gives marks, also where the headings of a file have a list without any', () => {
  const preset = numberingPresets().find(({ kind }) => kind === 'numbering')!
  // Format none with an empty text on the first level keeps a definition out of the available
  // lists. The search then reaches the built-in preset, which is sent whole because the document
  // has no definition with its id.
  const levels = preset.levels.map((level) => ({ ...level, format: 'none', levelText: '' }))
  const document = {
    ...createBlankDocument('Report'),
    blocks: [createParagraph('text', 'text')],
    numberingDefinitions: [{ ...preset, id: '1', levels }],
  }
  const changed: DocxCommand[] = []
  useDocxLists({
    snapshot: ref({ document, selection: null }),
    selectionFormat: ref({}),
    selectedParagraphIds: () => ['text'],
    i18n: ref({ locale: 'en' }),
    applyChange: (command: DocxCommand) => changed.push(command),
  } as never).primaryListAction('numbering')
  expect(changed).toMatchObject([{ action: 'apply', definition: { id: preset.id } }])
})

test('headings that were numbered one by one follow their styles as soon as a list belongs to these', () => {
  const preset = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  const text = createParagraph('text', 'text')
  const headings = ['1', '2'].map((level) => ({ ...text, id: level, styleId: `Heading${level}`, listId: '7' }))
  // The plain paragraph shares list 7 with the headings and holds the selection, yet must not be
  // in the command: paragraphs are picked by the styles that the levels name.
  const document = { ...createBlankDocument('Report'), blocks: [...headings, { ...text, listId: '7' }] }
  const changed: DocxCommand[] = []
  const lists = useDocxLists({
    snapshot: ref({ document, selection: null }),
    selectedParagraphIds: () => ['text'],
    i18n: ref({ locale: 'en' }),
    applyChange: (command: DocxCommand) => changed.push(command),
  } as never)
  lists.openNewListDesigner('multilevel')
  const levels = preset.levels.map((level, index) => ({ ...level, style: `Heading${index + 1}` }))
  lists.saveListDefinition({ ...preset, levels })
  expect(changed).toMatchObject([{ type: 'paragraph.list', blockIds: ['1', '2'] }])
})

test('lists that look the same have one card, that of the list with the caret', () => {
  const [preset, other] = numberingPresets().filter(({ kind }) => kind === 'numbering')
  // Three copies in the document and the preset itself look alike, so four definitions fold into
  // one card, represented by 2. The second preset keeps its own.
  const own = ['1', '2', '3'].map((id) => ({ ...preset!, id, source: 'document' as const }))
  const groups = groupListDefinitions([...own, preset!, other!], 'numbering', ['1', '2'], '2')
  expect(groups.map(({ definitions }) => definitions.map(({ id }) => id))).toEqual([['2'], [other!.id]])
})
