/*
 * Tests how paragraphs get, keep and lose their list numbers. Each test opens a small document,
 * runs commands on it and compares the markers, indents or formats that result. Many do so twice,
 * on the kernel that ran the commands and on one that opened its saved file, because a number that
 * is right in memory can still be lost or changed by saving. The helpers below read the markers
 * and make the reopened copy.
 */
import { expect, test } from 'vitest'
import { type DocxCommand, numberingPresets, paragraphsOf, resolveParagraphFormats } from '@/word/model'
import { body, ids, openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/**
 * One entry for each paragraph in document order, with '' for those without a number, so an
 * expected array shows gaps as well.
 */
const markers = ({ document }: WordKernel) => paragraphsOf(document).map(({ numbering }) => numbering?.marker ?? '')
/**
 * Goes through the saved file and into a new kernel, so nothing that was kept only in memory can
 * help the result.
 */
const reopened = (kernel: WordKernel) => {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}

/**
 * The two styles have no numbering of their own; it has to come from the commands.
 */
const styles = ['Heading1', 'Heading2']
  .map((id) => `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${id}"/></w:style>`)
  .join('')
const paragraph = (style: string) =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${style}</w:t></w:r></w:p>`

test('a list whose levels belong to styles numbers all paragraphs of these, and new ones', () => {
  const kernel = openDocument({
    styles,
    body: [paragraph('Heading1'), paragraph('Heading2'), '<w:p/>', paragraph('Heading2'), paragraph('Heading1')].join(
      '',
    ),
  })
  const preset = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  const texts = ['%1', '%1.%2']
  const levels = preset.levels.map((level, index) =>
    index < 2
      ? { ...level, levelText: texts[index]!, style: styles[index] && ['Heading1', 'Heading2'][index]! }
      : level,
  )
  // The command names the second paragraph alone. That the others are numbered as well must come
  // from the styles that the levels name.
  const define = (changed: typeof levels, action: 'apply' | 'updateDefinition'): DocxCommand => {
    return { type: 'paragraph.list', blockIds: [ids(kernel)[1]!], action, definition: { ...preset, levels: changed } }
  }
  run(kernel, define(levels, 'apply'))
  // Both kernels stand in the array before the first round, so the copy is saved without the
  // paragraph that this loop turns into a heading, and each makes that change itself.
  for (const one of [kernel, reopened(kernel)]) {
    expect(markers(one)).toEqual(['1', '1.1', '', '1.2', '2'])
    const { id } = paragraphsOf(one.document)[2]!
    run(one, { type: 'paragraph.format', blockIds: [id], format: { styleId: 'Heading1' } })
    // The empty paragraph is now a Heading1 and takes number 2, so the Heading2 after it moves
    // from 1.2 to 2.1 and the last heading from 2 to 3.
    expect(markers(one)).toEqual(['1', '1.1', '2', '2.1', '3'])
  }
  // The second level no longer names Heading2. Its paragraphs must lose their numbers, while the
  // three of Heading1 count 1, 2, 3.
  const without = levels.map(({ style, ...level }) =>
    style === 'Heading2' ? level : { ...level, ...(style && { style }) },
  )
  run(kernel, define(without, 'updateDefinition'))
  for (const one of [kernel, reopened(kernel)]) expect(markers(one)).toEqual(['1', '', '2', '', '3'])
})

test('paragraphs that become a list together are one, whatever stands between', () => {
  const kernel = openDocument(body('Scope', 'All trees', 'Times', 'In winter', 'Price'))
  // Takes the first, third and fifth paragraph, with plain ones left between them.
  const blockIds = ids(kernel).filter((_id, index) => index % 2 === 0)
  run(kernel, { type: 'paragraph.format', blockIds, format: { listType: 'decimal' } })
  expect(markers(kernel)).toEqual(['1.', '', '2.', '', '3.'])
})

// The style comes with a left indent of 102 twentieths of a point, or 5.1 pt. It must give way to
// the indent of the list level, or the heading would stand in the wrong place.
test('a list places the headings of a style that brings an indent, also when it changes', () => {
  const kernel = openDocument({
    styles:
      '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:pPr><w:ind w:left="102"/></w:pPr></w:style>',
    body: paragraph('Heading1'),
  })
  const preset = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  // The second round changes the list that the first one made, so the style by then holds the 28
  // pt of the list and must move on to 40.
  for (const [indent, action] of [[28, 'apply'] as const, [40, 'updateDefinition'] as const]) {
    const place = { leftIndentPt: indent, hangingIndentPt: indent }
    const levels = preset.levels.map((level, index) => (index ? level : { ...level, ...place, style: 'Heading1' }))
    run(kernel, { type: 'paragraph.list', blockIds: ids(kernel), action, definition: { ...preset, levels } })
    for (const { document } of [kernel, reopened(kernel)]) {
      const { paragraphFormat } = resolveParagraphFormats(document.styles, paragraphsOf(document)[0]!)
      // The hanging indent of a level shows up as a negative first-line indent of the paragraph.
      expect(paragraphFormat).toMatchObject({ leftIndentPt: indent, firstLineIndentPt: -indent })
    }
  }
})

// With a count of 5 one command gets all headings, with 1 each gets a command of its own. The
// levels must not depend on that.
test.each([
  ['all at once', 5],
  ['one by one', 1],
])('headings that are numbered %s have the levels of their styles', (_, count) => {
  const names = ['Heading1', 'Heading2', 'Heading2', 'Heading1', 'Heading2']
  const kernel = openDocument({ styles, body: names.map(paragraph).join('') })
  const definition = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  for (let from = 0; from < names.length; from += count) {
    const blockIds = ids(kernel).slice(from, from + count)
    run(kernel, { type: 'paragraph.list', blockIds, action: 'apply', definition })
  }
  // One by one, a level follows from the heading before: a Heading2 after a Heading1 on level 0
  // gets 0 + 2 - 1 = 1, and the next Heading1 gets 1 + 1 - 2 = 0.
  expect(markers(kernel)).toEqual(['1.', '1.1.', '1.2.', '2.', '2.1.'])
})

test('items that get a new list together are in one, also around another list', () => {
  const kernel = openDocument(body('One', 'between', 'two'))
  const [first, between, last] = ids(kernel)
  const apply = (kind: string, blockIds: string[]) => {
    const definition = numberingPresets().find((preset) => preset.kind === kind)!
    run(kernel, { type: 'paragraph.list', action: 'apply', blockIds, definition })
  }
  apply('bullet', [between!])
  // The bullet item is the nearest list before the last paragraph. The two count on as 1 and 2
  // only because the second joins the list that the first was given.
  apply('multilevel', [first!, last!])
  expect(markers(kernel)).toEqual(['1.', '•', '2.'])
})

test('a list of one level moves its items and keeps their bullets', () => {
  const level =
    '<w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="•"/><w:pPr><w:ind w:left="360"/></w:pPr></w:lvl>'
  const kernel = openDocument({
    numbering: `<w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
    body: '<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr></w:p>',
  })
  run(kernel, { type: 'paragraph.list', blockIds: ids(kernel), action: 'demote' })
  const [paragraph] = paragraphsOf(kernel.document)
  // The level indents by 360 twentieths of a point, or 18 pt. As the list has no second level to
  // go to, demoting adds 36 pt and leaves the level, and with it the bullet, alone: 18 + 36 = 54.
  expect([markers(kernel), paragraph!.format.leftIndentPt]).toEqual([['•'], 54])
})

test('items that repeat the indents of their list are saved where they stand', () => {
  const indent = (level: number) => `<w:ind w:left="${(level + 1) * 720}" w:hanging="360"/>`
  const levels = [0, 1].map(
    (level) =>
      `<w:lvl w:ilvl="${level}"><w:numFmt w:val="bullet"/><w:lvlText w:val="•"/><w:pPr>${indent(level)}</w:pPr></w:lvl>`,
  )
  // The item states the same indent that its level gives, 720 twentieths or 36 pt. That copy must
  // not hold it in place when its level changes or it leaves the list.
  const item = `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>${indent(0)}</w:pPr></w:p>`
  const kernel = openDocument({
    numbering: `<w:abstractNum w:abstractNumId="0">${levels.join('')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
    body: item.repeat(3),
  })
  const [, deeper, left] = ids(kernel)
  run(kernel, { type: 'paragraph.list', blockIds: [deeper!], action: 'demote' })
  run(kernel, { type: 'paragraph.format', blockIds: [left!], format: { listType: null } })
  for (const { document } of [kernel, reopened(kernel)]) {
    // The first item is untouched, the second has the 72 pt of the next level, and the third has
    // left the list and its indent.
    expect(paragraphsOf(document).map(({ format }) => format.leftIndentPt)).toEqual([36, 72, undefined])
  }
})

test('items whose list the file has lost don’t come into a new one', () => {
  // The item refers to list 1, but the document is opened without any numbering. A new list that
  // took the number 1 would draw this item in.
  const item =
    '<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>Old</w:t></w:r></w:p>'
  const kernel = openDocument({ body: `${item}<w:p><w:r><w:t>New</w:t></w:r></w:p>` })
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  run(kernel, { type: 'paragraph.list', blockIds: ids(kernel).slice(1), action: 'apply', definition })
  expect(markers(kernel)).toEqual(['', '1.'])
})

test('a paragraph right above a numbered one is numbered with it, and so are several', () => {
  const kernel = openDocument(body('a', 'b', 'c', '', 'd'))
  // Each call is one command, and the ids are read anew for it.
  const number = (...places: number[]) => {
    const blockIds = places.map((place) => ids(kernel)[place]!)
    run(kernel, { type: 'paragraph.format', blockIds, format: { listType: 'decimal' } })
  }
  number(2)
  // Nothing stands above these two, so they join the list right below them, and "c" goes from 1 to
  // 3.
  number(0, 1)
  // An empty paragraph without a number stands above "d", so a new list begins there.
  number(4)
  expect(markers(kernel)).toEqual(['1.', '2.', '3.', '', '1.'])
})

test('the sign of a new list looks as it does after opening', () => {
  const kernel = openDocument({ body: '<w:p><w:r><w:t>One</w:t></w:r></w:p>' })
  const definition = numberingPresets().find(({ kind }) => kind === 'bullet')!
  const levels = definition.levels.map((level) => ({ ...level, markerFontFamily: 'Symbol', markerColor: 'C43E1C' }))
  run(kernel, { type: 'paragraph.list', blockIds: ids(kernel), action: 'apply', definition: { ...definition, levels } })
  const lookOf = ({ document }: WordKernel) => paragraphsOf(document)[0]!.numbering?.__textFormat
  expect(lookOf(kernel)).toMatchObject({ fontFamily: 'Symbol', color: 'C43E1C' })
  // The look after opening may hold more than the one before saving, but whatever that one says
  // must be there.
  expect(lookOf(reopened(kernel))).toMatchObject(lookOf(kernel)!)
})

test.each<[name: string, change: (blockIds: string[]) => DocxCommand]>([
  ['look', (blockIds) => ({ type: 'paragraph.format', blockIds, format: { alignment: 'center' } })],
  ['level', (blockIds) => ({ type: 'paragraph.list', blockIds, action: 'demote' })],
])('an item has its number again when its new %s is refused after opening', (_name, change) => {
  const made = openDocument(body('One', 'two'))
  const definition = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  run(made, { type: 'paragraph.list', blockIds: ids(made), action: 'apply', definition })
  expect(markers(made)).toEqual(['1.', '2.'])
  // Only this command is tracked; the list itself was made without a revision and has to survive
  // the rejection.
  run(made, change([ids(made)[1]!]), { intents: [{ tracked: true }] })
  // The rejection runs on the reopened file, so the former list and level must come from what was
  // saved with the revision.
  const kernel = reopened(made)
  run(kernel, { type: 'revision.reject', revisionIds: kernel.document.revisions.map(({ id }) => id) })
  expect(markers(kernel)).toEqual(['1.', '2.'])
})

test('an item whose new look is refused counts those that came before it meanwhile', () => {
  const kernel = openDocument(body('One', 'three'))
  const definition = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  run(kernel, { type: 'paragraph.list', blockIds: ids(kernel), action: 'apply', definition })
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'paragraph.format', blockIds: ids(kernel).slice(1), format: { alignment: 'center' } })
  // Collected before the text is inserted, so the rejection below covers the centring and not the
  // new paragraph.
  const revisionIds = kernel.document.revisions.map(({ id }) => id)
  // Offset 3 is the end of "One", where the line break makes a new item. "three" was second when
  // its look changed and must come back as third.
  run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 3 }, text: '\ntwo' })
  run(kernel, { type: 'revision.reject', revisionIds })
  expect(markers(kernel)).toEqual(['1.', '2.', '3.'])
})

test('items that change places are numbered in their new order, as whoever opens the file sees them', () => {
  const kernel = openDocument(body('One', 'two', 'three', 'plain'))
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  run(kernel, { type: 'paragraph.list', blockIds: ids(kernel).slice(0, 3), action: 'apply', definition })
  // "One" goes behind "plain", which gives two, three, plain, One.
  run(kernel, { type: 'document.blocks.move', blockIds: [ids(kernel)[0]!], afterBlockId: ids(kernel)[3]! })
  expect(markers(kernel)).toEqual(markers(reopened(kernel)))
  // Equal markers alone could both be wrong, so the expected numbers are spelled out, too.
  expect(markers(kernel)).toEqual(['1.', '2.', '', '3.'])
})

test('an item that is moved with tracking goes on counting in its list', () => {
  const kernel = openDocument(body('One', 'two', 'three'))
  const definition = numberingPresets().find(({ kind }) => kind === 'multilevel')!
  run(kernel, { type: 'paragraph.list', blockIds: ids(kernel), action: 'apply', definition })
  // The ids are taken before the move, which puts the first item behind the last.
  const [first, , last] = ids(kernel)
  const move = { type: 'document.blocks.move', blockIds: [first!], afterBlockId: last! } as const
  run(kernel, move, { intents: [{ tracked: true }] })
  run(kernel, { type: 'revision.accept' })
  expect(markers(kernel)).toEqual(['1.', '2.', '3.'])
})

// The commands have no blocks yet, as ids exist only once the document is open; the test fills
// them in.
test.each<[string, DocxCommand<'paragraph.list' | 'paragraph.format'>]>([
  ['an item of a style that begins a list anew', { type: 'paragraph.list', blockIds: [], action: 'startNew' }],
  [
    'an item that loses its own indents',
    { type: 'paragraph.format', blockIds: [], format: { leftIndentPt: null, firstLineIndentPt: null } },
  ],
])('%s looks as in the saved file', (_, command) => {
  const kernel = openDocument(body('One', 'Two'))
  const [first] = ids(kernel)
  run(kernel, { type: 'paragraph.format', blockIds: [first!], format: { listType: 'bullet' } })
  const { listId, listLevel } = paragraphsOf(kernel.document)[0]!
  // The style is bound to the list that the first item was just given, so the second one is an
  // item through its style alone.
  const style = { id: 'Item', name: 'Item', listId: listId!, listLevel: listLevel! }
  run(kernel, { type: 'style.set', style })
  run(kernel, { type: 'paragraph.format', blockIds: [ids(kernel)[1]!], format: { styleId: 'Item' } })
  run(kernel, { ...command, blockIds: ids(kernel) } as DocxCommand)
  const formats = ({ document }: WordKernel) => paragraphsOf(document).map(({ format }) => format)
  // Compares the paragraphs' own formats, so an indent that is written out on one side and left to
  // the list on the other makes the test fail.
  expect(formats(kernel)).toEqual(formats(reopened(kernel)))
})
