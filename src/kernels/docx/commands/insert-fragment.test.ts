/*
 * Tests cutting, copying and pasting through the kernel, on small documents written as markup. A
 * run typically opens a document, captures a fragment from a text range or a table selection, may
 * take that content out, and sends the fragment back as a command. Then texts, records, sections,
 * numbers or formats are compared. Ids are read from the kernel at each step, since a paste
 * changes which paragraph stands at an index. Where the file matters too, the document is saved
 * and opened in a second kernel, whose state is compared.
 */
import { expect, test } from 'vitest'
import {
  beginsWithinPage,
  blockPlainText,
  captureClipboardFragment,
  type ClipboardFragment,
  childrenOf,
  collectGeneratedLists,
  controlsWithin,
  createBlankDocument,
  createParagraph,
  type InlineNode,
  looksOfBlocks,
  paragraphsOf,
  parseClipboardFragment,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveTableStyle,
  serializeClipboardFragment,
  type TableBlock,
  type TableCell,
  tableDeleteCommand,
  takenOut,
  takeOutCommands,
  textGround,
  type TextRange,
  walkInlineNodes,
  type DocxCommand,
  type WordPosition,
} from '@/word/model'
import { readZip } from '@/ooxml'
import { body, ids, openDocument, run, texts } from '../document.fixture'
import { NAMESPACES } from '../package/new-package'
import { WordKernel } from '../word-kernel'

/**
 * The space attribute keeps blanks at the ends, such as the one in 'Name: ', which would shift the
 * offsets that the tests count.
 */
const text = (letters: string) => `<w:r><w:t xml:space="preserve">${letters}</w:t></w:r>`
const char = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
/**
 * A field in its long form: begin, code, separate, result and end each have a run of their own.
 * Its code takes no offsets, so a field that shows «City» is six long.
 */
const field = (code: string, result: string) =>
  `${char('begin')}<w:r><w:instrText>${code}</w:instrText></w:r>${char('separate')}${text(result)}${char('end')}`
/**
 * Takes runs as well as whole paragraphs, which makes it a control within a line or one around
 * blocks. The tag is what shown() prints behind the colon.
 */
const control = (content: string) =>
  `<w:sdt><w:sdtPr><w:tag w:val="name"/><w:id w:val="77"/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
/**
 * The id has to be 3, the one that open() gives to its comment.
 */
const commented = (letters: string) =>
  `<w:commentRangeStart w:id="3"/>${text(letters)}<w:commentRangeEnd w:id="3"/><w:r><w:commentReference w:id="3"/></w:r>`
const bookmark = (letters: string) =>
  `<w:bookmarkStart w:id="5" w:name="place"/>${text(letters)}<w:bookmarkEnd w:id="5"/>`
const math = (letters: string) => `<m:r><m:t>${letters}</m:t></m:r>`
/**
 * Counts as a single offset in its paragraph, however many letters it holds, and is shown as a/b.
 */
const fraction = `<m:oMath><m:f><m:num>${math('a')}</m:num><m:den>${math('b')}</m:den></m:f></m:oMath>`
const inserted = (letters: string) =>
  `<w:ins w:id="9" w:author="Bob" w:date="2026-01-01T00:00:00Z">${text(letters)}</w:ins>`

const type = (name: string) => `application/vnd.openxmlformats-officedocument.wordprocessingml.${name}+xml`
/**
 * One word serves as file name, root element and content type, so it must be the element name that
 * the format uses, such as footnotes or comments.
 */
const part = (kind: string, content: string) => ({
  path: `word/${kind}.xml`,
  kind,
  type: type(kind),
  text: `<w:${kind}${NAMESPACES}>${content}</w:${kind}>`,
})
/** Notes and comments are there when the text refers to them. */
function open(...paragraphs: string[]): WordKernel {
  // The finished markup is searched, so a reference is found at any depth. Both parts are there in
  // either case, but without a note or comment in them when nothing refers to one. A document
  // opened with plain words therefore begins with counts of zero.
  const all = body(...paragraphs)
  return openDocument({
    body: all,
    parts: [
      part(
        'footnotes',
        all.includes('footnoteReference') ? `<w:footnote w:id="2">${body('said so')}</w:footnote>` : '',
      ),
      part('comments', all.includes('comment') ? `<w:comment w:id="3" w:author="Eve">${body('why?')}</w:comment>` : ''),
    ],
  })
}

/** All that the text says, with what stands beside it. */
function shown({ document }: WordKernel): string[] {
  // Each kind of node gets its own signs, so a plain string shows whether something is still
  // around the same letters: a bookmark gives <place: bc>, a control [cd: name], a change by Bob
  // +cd: Bob+. Nodes of other kinds add just what is inside them.
  const say = (nodes: readonly InlineNode[]): string =>
    nodes
      .map((node) => {
        // Taken before the kind is known. Nodes without children give an empty string here.
        const inner = say(childrenOf(node) ?? [])
        if (node.type === 'text') return node.text
        if (node.type === 'footnoteReference')
          return `^${document.footnotes.find(({ id }) => id === node.footnoteId)?.text.trim()}^`
        if (node.type === 'commentAnchor') {
          const { author, text: said } = document.comments.find(({ id }) => id === node.commentId)!
          return `(${inner}: ${author} ${said})`
        }
        if (node.type === 'inlineGroup' && node.contentControlId !== undefined)
          return `[${inner}: ${document.contentControls.find(({ inlineNodeId }) => inlineNodeId === node.id)?.tag}]`
        if (node.type === 'field') return `{${node.instruction.trim()}: ${inner}}`
        if (node.type === 'bookmark') return `<${node.name}: ${inner}>`
        if (node.type === 'math') return `=${node.textFallback}=`
        if (node.type === 'revision')
          return `+${inner}: ${document.revisions.find(({ id }) => id === node.revisionId)?.author}+`
        return inner
      })
      .join('')
  const { footnotes, comments, contentControls, revisions } = document
  // Joined in the order footnotes, comments, controls, revisions: '1 0 0 0' is one footnote and
  // nothing else. A record that stays behind without its text shows up here, though no paragraph
  // would tell of it.
  const counts = [footnotes, comments, contentControls, revisions].map(({ length }) => length).join(' ')
  return [...paragraphsOf(document).map(({ children }) => say(children)), counts]
}

/**
 * Both ends lie in one paragraph, so the range never takes in a paragraph mark. Offsets count
 * letters, and a note or an equation as one.
 */
const rangeIn = (kernel: WordKernel, paragraph: number, from: number, to: number): TextRange => {
  const blockId = ids(kernel)[paragraph]!
  return { anchor: { blockId, offset: from }, focus: { blockId, offset: to } }
}
/**
 * The paragraph is an index into the ids as they are at the call, so a second paste with the same
 * number may go to another paragraph.
 */
const paste = (kernel: WordKernel, fragment: ClipboardFragment, paragraph: number, offset: number) =>
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[paragraph]!, offset }, fragment })

test('a paragraph that is cut with its end comes back as it was, and leaves its neighbour so', () => {
  const heading = `<w:p><w:pPr><w:jc w:val="center"/></w:pPr><w:bookmarkStart w:id="5" w:name="place"/><w:bookmarkEnd w:id="5"/>${text('Head')}</w:p>`
  const kernel = open(heading, control(body('Filled')), 'end')
  const start = shown(kernel)
  const [first, second] = ids(kernel)
  // It ends at offset 0 of the second paragraph: the first goes as a whole, with its mark, and the
  // second gives no letters.
  const range = { anchor: { blockId: first!, offset: 0 }, focus: { blockId: second!, offset: 0 } }
  const fragment = captureClipboardFragment(kernel.document, range)!
  // The commands are worked out from the document that still has the content, so they have to be
  // made before anything is deleted.
  run(kernel, takeOutCommands(kernel.document, fragment, [{ type: 'text.delete', range }]))
  // The control around 'Filled' is still counted, while the empty bookmark before 'Head' has gone
  // with its paragraph.
  expect(shown(kernel)).toEqual(['Filled', 'end', '0 0 1 0'])
  paste(kernel, fragment, 0, 0)
  expect(shown(kernel)).toEqual(start)
  // Three values, for the heading, 'Filled' and 'end'. A centred second one would mean that the
  // paragraph at the place of the paste took over the format of the heading.
  expect(paragraphsOf(kernel.document).map(({ format }) => format.alignment)).toEqual(['center', undefined, undefined])
  const [one] = kernel.document.contentControls
  // The heading came in right before the control, which must not grow to hold it.
  expect(one!.blockIds).toEqual([ids(kernel)[1]])
})

test('one writes on behind a field that was pasted, not in it', () => {
  const kernel = open(`<w:p>${text('Name: ')}${control(text('who?'))}</w:p>`, '')
  // Six letters of 'Name: ' and four of 'who?' make ten, so the range ends exactly where the
  // control does.
  const fragment = captureClipboardFragment(kernel.document, rangeIn(kernel, 0, 0, 10))!
  const { selection } = paste(kernel, fragment, 1, 0).receipt
  // The receipt says where the caret is after the paste. If it were still in the control, the mark
  // would come out inside the brackets, as [who?!: name].
  run(kernel, { type: 'text.insert', at: selection!.focus, text: '!' })
  expect(shown(kernel)).toEqual(['Name: [who?: name]', 'Name: [who?: name]!', '0 0 2 0'])
})

// The range holds 'b' and its note. Accepting leaves 'x' and 'endb^said so^', rejecting leaves the
// first paragraph as it was. In both cases a single note is counted, so neither the old place nor
// the new one leaves a second record.
test.each([
  ['accept', ['x', 'endb^said so^', '1 0 0 0']],
  ['reject', ['xb^said so^', 'end', '1 0 0 0']],
] as const)('a note stands at one of two places once its tracked move is decided: %s', (decision, expected) => {
  const kernel = open(`<w:p>${text('xb')}<w:r><w:footnoteReference w:id="2"/></w:r></w:p>`, 'end')
  run(kernel, { type: 'tracking.set', enabled: true })
  const range = rangeIn(kernel, 0, 1, 3)
  const fragment = captureClipboardFragment(kernel.document, range)!
  const at = { blockId: ids(kernel)[1]!, offset: 3 }
  const deletion = takeOutCommands(kernel.document, fragment, [{ type: 'text.delete', range }])
  const tracked = { tracked: true }
  // Cut and paste go in one run, and both are marked as tracked. The decision after it names no
  // revision, so it settles the deletion together with the insertion.
  run(kernel, [...deletion, { type: 'fragment.insert', at, fragment }], { intents: [tracked, tracked] })
  run(kernel, { type: `revision.${decision}` })
  expect(shown(kernel)).toEqual(expected)
})

test('a wide page that is cut with the text around it is wide where it comes to', () => {
  // Section settings in a paragraph end the section that this paragraph is in. The body therefore
  // has a page of 900 with 'first' and 'before', one of 1200 with 'wide', and one of 900 with
  // 'after' and 'last', which takes its size from the end of the body.
  const section = (width: number, height: number) =>
    `<w:p><w:pPr><w:sectPr><w:pgSz w:w="${width}" w:h="${height}"/></w:sectPr></w:pPr></w:p>`
  const kernel = openDocument({
    body: body('first', 'before') + section(900, 1200) + body('wide') + section(1200, 900) + body('after', 'last'),
    section: '<w:sectPr><w:pgSz w:w="900" w:h="1200"/></w:sectPr>',
  })
  // The model gives widths in pixels, and 1440 twips to an inch over 96 pixels makes 15 twips
  // each: 60 turns into the 900 of the markup again. Rounding takes away what the division left.
  const widthsIn = ({ document }: WordKernel) =>
    document.sections.map(({ pageSize }) => Math.round(Number(pageSize!.width) * 15))
  const widths = () => widthsIn(kernel)
  // Breaks are blocks of their own in the model and appear as a bar, so their places between the
  // paragraphs are compared too.
  const order = () =>
    kernel.document.blocks.map((block) => (block.type === 'sectionBreak' ? '|' : blockPlainText(block)))
  const start = order()
  // Looks for the whole text and gives the first match. Later in the test 'wide' and 'after' occur
  // more than once, while 'first' and 'last' stay unique and can still serve as places.
  const at = (letters: string) => paragraphsOf(kernel.document).find((one) => blockPlainText(one) === letters)!.id
  const range = { anchor: { blockId: at('before'), offset: 0 }, focus: { blockId: at('last'), offset: 0 } }
  const fragment = captureClipboardFragment(kernel.document, range)!
  run(kernel, takeOutCommands(kernel.document, fragment, [{ type: 'text.delete', range }]))
  // With both breaks cut, one section of 900 is left for the two paragraphs.
  expect([order(), widths()]).toEqual([['first', 'last'], [900]])
  // The id at index 1 is that of 'last' now, as two paragraphs remain.
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[1]!, offset: 0 }, fragment })
  expect([order(), widths()]).toEqual([start, [900, 1200, 900]])
  // From the wide page on, in a document that begins with it.
  const wide = { anchor: { blockId: at('wide'), offset: 0 }, focus: { blockId: at('last'), offset: 0 } }
  // This piece begins on the wide page but has no break before 'wide', since that one lies outside
  // the range.
  const piece = captureClipboardFragment(kernel.document, wide)!
  run(kernel, { type: 'fragment.insert', at: { blockId: at('first'), offset: 0 }, fragment: piece })
  // One break and one section came in. 'after' and 'first' share a page of 900, and nothing stands
  // between them.
  expect([order().slice(0, 5), widths()]).toEqual([
    ['wide', '', '|', 'after', 'first'],
    [1200, 900, 1200, 900],
  ])
  // Between the lines of others, which stay as they are.
  run(kernel, { type: 'fragment.insert', at: { blockId: at('last'), offset: 0 }, fragment: piece })
  // In the middle of a page a break is also needed in front of 'wide', to end the page of 'after'.
  // Two sections are added, 1200 and 900, which makes six, and 'last' is still on 900.
  expect([order().slice(-7), widths()]).toEqual([
    ['after', '|', 'wide', '', '|', 'after', 'last'],
    [1200, 900, 1200, 900, 1200, 900],
  ])
  kernel.save()
  const other = openDocument({ body: body('own'), section: '<w:sectPr><w:pgSz w:w="700" w:h="900"/></w:sectPr>' })
  paste(other, { ...piece, styles: [] }, 0, 0)
  // Here the page of 'after' is 900 and that of 'own' is 700, so the two can't share one as
  // before: three sections come out, with the document's own at the end.
  expect(widthsIn(other)).toEqual([1200, 900, 700])
})

test('pages put in behind a cover are no second beginning: the next page has its footer, and numbers count on', () => {
  const size = (width: number) => `<w:pgSz w:w="${width}" w:h="1200"/>`
  const ending = (letters: string, width: number) =>
    `<w:p><w:pPr><w:sectPr>${size(width)}</w:sectPr></w:pPr>${text(letters)}</w:p>`
  const source = openDocument({ body: ending('wide', 1500) + body('end') })
  const [wide, end] = paragraphsOf(source.document)
  // The range stops before the first letter of 'end', so it holds the wide page and the break
  // behind it.
  const range = { anchor: { blockId: wide!.id, offset: 0 }, focus: { blockId: end!.id, offset: 0 } }
  const fragment = captureClipboardFragment(source.document, range)!
  const beginnings = (place: number) => {
    // The section starts its numbers at 0 and has a different first page. Both say something about
    // a beginning, and neither may be repeated when the section is cut in two.
    const section = `<w:sectPr>${size(900)}<w:pgNumType w:start="0"/><w:titlePg/></w:sectPr>`
    const kernel = openDocument({ body: body('cover', 'chapter'), section })
    run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[place]!, offset: 0 }, fragment })
    // Read from the saved file, so the values are those that opening finds there, not just those
    // in the kernel's memory.
    const again = new WordKernel()
    again.open(kernel.save())
    return again.document.sections.map(
      ({ header, footer }) =>
        `${header?.pageNumberStart ?? footer?.pageNumberStart ?? '-'} ${header?.differentFirstPage ?? false}`,
    )
  }
  // Only the cover has the start number and the first page. If the section of 'chapter' had kept
  // them, its numbers would begin at 0 again and its first page would go without the usual footer.
  expect(beginnings(1)).toEqual(['0 true', '- false', '- false', '- false'])
  // Put before the cover, they leave it as it is.
  expect(beginnings(0).at(-1)).toBe('0 true')
})

test('wide pages of another document have the headers of even pages here at once, as after opening', () => {
  const section = (width: number) => `<w:sectPr><w:pgSz w:w="${width}" w:h="1200"/></w:sectPr>`
  const there = openDocument({ body: `<w:p><w:pPr>${section(1500)}</w:pPr>${text('wide')}</w:p>${body('end')}` })
  const copied = captureClipboardFragment(there.document, {
    anchor: { blockId: ids(there)[0]!, offset: 0 },
    focus: { blockId: ids(there).at(-1)!, offset: 3 },
  })!
  const here = openDocument({ body: body('one', 'two'), section: section(900) })
  const [{ id: sectionId }] = here.document.sections as [{ id: string }]
  // This names the header of one section, but the file format keeps the switch for odd and even
  // pages once for the whole document.
  run(here, { type: 'headerFooter.configure', sectionId, kind: 'header', differentOddEven: true })
  // The looks of the source go along, as for any paste between two documents here that is to keep
  // its styles.
  paste(here, { ...copied, ...looksOfBlocks(there.document, copied.blocks) }, 1, 0)
  const again = new WordKernel()
  again.open(here.save())
  const sides = ({ document }: WordKernel) =>
    document.sections.map(({ header, footer }) => [header?.differentOddEven, footer?.differentOddEven])
  // Sections that came from outside must have the switch in the kernel already, or the pages would
  // look different after the next opening.
  expect(sides(here)).toEqual(sides(again))
  // Two sides that both have no value would be equal as well. This makes sure that the value is
  // true for headers and footers alike.
  expect(new Set(sides(here).flat())).toEqual(new Set([true]))
})

test('a page with columns stays one page in a new document, with its border but without its watermark', () => {
  const border = '<w:pgBorders><w:top w:val="single" w:sz="8" w:space="24" w:color="808080"/></w:pgBorders>'
  // Within this test type is a piece of markup, not the helper of that name. With an empty string
  // the section has no type, and it begins on a new page.
  const columns = (count: number, type: string) =>
    `<w:sectPr>${type}<w:pgSz w:w="11906" w:h="16838"/>${border}<w:cols w:num="${count}"/></w:sectPr>`
  const continuous = '<w:type w:val="continuous"/>'
  const ending = (letters: string, section: string) => `<w:p><w:pPr>${section}</w:pPr>${text(letters)}</w:p>`
  // Three sections: 'title' in one column, 'news' in two on the same page, and 'end' in one again
  // below them.
  const source = openDocument({
    body: ending('title', columns(1, '')) + ending('news', columns(2, continuous)) + body('end'),
    section: columns(1, continuous),
  })
  run(source, { type: 'section.format', sectionId: source.document.sections[0]!.id, format: { watermark: 'DRAFT' } })
  const { document } = source
  // The command names the first section, and the watermark shows in all three. So the pasted
  // sections do bring one along, which the new document must leave out.
  expect(document.sections.map(({ watermark }) => watermark)).toEqual(['DRAFT', 'DRAFT', 'DRAFT'])
  const [first, last] = [paragraphsOf(document)[0]!, paragraphsOf(document).at(-1)!]
  const range = { anchor: { blockId: first.id, offset: 0 }, focus: { blockId: last.id, offset: 3 } }
  const fragment = { ...captureClipboardFragment(document, range)!, styles: document.styles }
  const kernel = new WordKernel()
  kernel.openModel(createBlankDocument(''))
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, fragment })
  const { sections } = kernel.document
  // The expected list is built from the sections found, so this compares only their border and
  // watermark. Their number is checked by the columns below.
  expect(sections.map(({ pageBorder, watermark }) => [pageBorder?.preset, watermark])).toEqual(
    sections.map(() => ['box', undefined]),
  )
  expect(sections.map(({ columnCount = 1 }) => columnCount)).toEqual([1, 2, 1])
  // Without the first one, each section has the index of the one before it: index 0 pairs the
  // second section with the first. Both pairs must go on within a page.
  expect(sections.slice(1).every((one, index) => beginsWithinPage(one, sections[index]!))).toBe(true)

  // Moved before another chapter, which goes on below the columns.
  const news = paragraphsOf(document)[1]!
  const moved = { anchor: { blockId: news.id, offset: 0 }, focus: { blockId: last.id, offset: 0 } }
  const piece = captureClipboardFragment(document, moved)!
  run(source, { type: 'fragment.insert', at: { blockId: first.id, offset: 0 }, fragment: piece })
  // The columns have moved to the front, but the types stay with the places: what now begins the
  // document starts a new page, and 'title', which did so before, goes on below the columns. The
  // old 'news' is still there, as this is a copy, hence four sections.
  expect(source.document.sections.map(({ columnCount = 1, sectionType }) => `${columnCount} ${sectionType}`)).toEqual([
    '2 nextPage',
    '1 continuous',
    '2 continuous',
    '1 continuous',
  ])
})

test('a table of contents goes with its field, and comes back with one', () => {
  // The field begins in 'One' and ends only in the paragraph of 'after', so it runs across three
  // paragraphs, of which two are entries.
  const code = `${char('begin')}<w:r><w:instrText> TOC \\o </w:instrText></w:r>${char('separate')}`
  const entries = [`<w:p>${code}${text('One')}</w:p>`, 'Two', `<w:p>${char('end')}${text('after')}</w:p>`]
  const kernel = open('before', ...entries, 'last')
  // Reads the lists from a saved and reopened copy, where a field without its end or its beginning
  // would be found as such. It gives the number of entries of each list.
  const listed = () => {
    const again = new WordKernel()
    again.open(kernel.save())
    return collectGeneratedLists(again.document).map(({ blockIds }) => blockIds.length)
  }
  expect(listed()).toEqual([2])
  const [, first, , behind] = ids(kernel)
  // The end of the field lies behind this range, in the paragraph of 'after'. Cutting the two
  // entries thus takes the beginning of a field and leaves its end.
  const range = { anchor: { blockId: first!, offset: 0 }, focus: { blockId: behind!, offset: 0 } }
  const fragment = captureClipboardFragment(kernel.document, range)!
  run(kernel, takeOutCommands(kernel.document, fragment, [{ type: 'text.delete', range }]))
  // No list is left, so 'after' hasn't become part of one, and its words are unchanged.
  expect([texts(kernel), listed()]).toEqual([['before', 'after', 'last'], []])
  paste(kernel, fragment, 0, 0)
  // The entries form a list of two again, and 'before', right behind them, isn't drawn into it.
  expect([texts(kernel), listed()]).toEqual([['One', 'Two', 'before', 'after', 'last'], [2]])
})

// A whole list that is put elsewhere starts at 1 again. Right below itself it counts on with 3 and
// 4. A single item counts on wherever it is put, here as 3 behind two plain paragraphs.
test.each([
  ['the whole list elsewhere', 0, 1, 4, ['1.', '2.', '-', '-', '1.', '2.', '-']],
  ['the whole list right below itself', 0, 1, 2, ['1.', '2.', '3.', '4.', '-', '-', '-']],
  ['one item elsewhere', 1, 1, 4, ['1.', '2.', '-', '-', '3.', '-']],
])('pasted numbers: %s', (_, from, to, place, expected) => {
  const item = `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${text('item')}</w:p>`
  const kernel = openDocument({
    body: body(item, item, 'three', 'four', 'five'),
    numbering:
      '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum>' +
      '<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>',
  })
  const all = ids(kernel)
  // Ends at the start of the paragraph behind the last item, so that the mark of that item, which
  // carries its number, is in the range.
  const selection = { anchor: { blockId: all[from]!, offset: 0 }, focus: { blockId: all[to + 1]!, offset: 0 } }
  const fragment = captureClipboardFragment(kernel.document, selection)!
  run(kernel, { type: 'fragment.insert', at: { blockId: all[place]!, offset: 0 }, fragment })
  expect(paragraphsOf(kernel.document).map(({ numbering }) => numbering?.marker ?? '-')).toEqual(expected)
})

test('an item pasted among those of another list is one of them', () => {
  const item = (list: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="${list}"/></w:numPr></w:pPr>${text('item')}</w:p>`
  const list = (id: number) =>
    `<w:abstractNum w:abstractNumId="${id}"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum>`
  const numbering =
    list(1) + list(2) + [1, 2].map((id) => `<w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`).join('')
  const kernel = openDocument({ body: body(item(1), item(1), 'between', item(2), item(2)), numbering })
  const all = ids(kernel)
  const selection = { anchor: { blockId: all[1]!, offset: 0 }, focus: { blockId: all[2]!, offset: 0 } }
  const fragment = captureClipboardFragment(kernel.document, selection)!
  // The place is the second item of the second list, so the copy comes between its two items.
  run(kernel, { type: 'fragment.insert', at: { blockId: all[4]!, offset: 0 }, fragment })
  const numbers = paragraphsOf(kernel.document).map((one) => one.numbering?.marker ?? '-')
  // Had the copy stayed in the first list, its number would be 3 and the item behind it would
  // still be 2. The texts are the same, so the numbers alone show the list.
  expect(numbers).toEqual(['1.', '2.', '-', '1.', '2.', '3.'])
})

/**
 * The levels of four items, the third one step further in. They say bullet, while the list that
 * they come into has numbers.
 */
const pastedItems = [0, 0, 1, 0].map((level) => ({ kind: 'bullet', level }))

// The same items in two forms: paragraphs in a fragment, with their list beside them, and rich
// text with runs. Both must give the same numbers.
test.each<(at: WordPosition) => DocxCommand>([
  (at) => {
    const items = pastedItems.map((list, index) => ({ ...createParagraph(`p${index}`, 'new'), __pastedList: list }))
    return { type: 'fragment.insert', at, fragment: { version: 1, blocks: items } }
  },
  (at) => {
    const paragraphs = pastedItems.map((list) => ({ runs: [{ text: 'new' }], list }))
    return { type: 'text.insertRich', at, paragraphs }
  },
])('items of a page that come into the words of an item count on with it', (paste) => {
  const item = `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${text('item')}</w:p>`
  const level = (at: number) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%${at + 1}."/></w:lvl>`
  const numbering = `<w:abstractNum w:abstractNumId="1">${level(0)}${level(1)}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num>`
  const kernel = openDocument({ body: body(item, item), numbering })
  // Offset 2 cuts 'item' into 'it' and 'em'. The first new item joins the front part and the last
  // one the rest.
  run(kernel, paste({ blockId: ids(kernel)[0]!, offset: 2 }))
  const numbers = paragraphsOf(kernel.document).map((one) => one.numbering?.marker ?? '-')
  // Two paragraphs and four items make five, since two of the items went into the halves. They
  // count 1, 2, then 1 on the inner level, then 3, and the old second item becomes 4.
  expect(numbers).toEqual(['1.', '2.', '1.', '3.', '4.'])
})

test('a copied paragraph has a note of its own', () => {
  const kernel = open(`<w:p>${text('a')}<w:r><w:footnoteReference w:id="2"/></w:r></w:p>`)
  run(kernel, { type: 'document.blocks.copy', blockIds: ids(kernel) })
  // Two footnotes are counted. With one shared by both paragraphs the lines would look the same,
  // but the count would be 1.
  expect(shown(kernel)).toEqual(['a^said so^', 'a^said so^', '2 0 0 0'])
})

test('a piece of a link that is pasted into the link is no link in it', () => {
  const link = `<w:hyperlink w:anchor="place">${text('abcd')}</w:hyperlink>`
  const kernel = open(`<w:p>${link}</w:p>`)
  const fragment = captureClipboardFragment(kernel.document, rangeIn(kernel, 0, 1, 3))!
  paste(kernel, fragment, 0, 2)
  // The link is still the one child of the paragraph that is looked for, so 'bc' went into it and
  // didn't cut it in two.
  expect(kernel.document.blocks[0]).toMatchObject({ children: [{ type: 'hyperlink' }] })
  expect(
    new TextDecoder().decode(readZip(kernel.save()).get('word/document.xml')!.bytes()).split('<w:hyperlink '),
  ).toHaveLength(2)
})

/**
 * Each string is a row and each letter a cell. The grid takes its number of columns from the first
 * row, so the rows have to be equally long.
 */
const table = (...rows: string[]) =>
  `<w:tbl><w:tblGrid>${'<w:gridCol w:w="900"/>'.repeat(rows[0]!.length)}</w:tblGrid>${rows
    .map((row) => `<w:tr>${[...row].map((letter) => `<w:tc>${body(letter)}</w:tc>`).join('')}</w:tr>`)
    .join('')}</w:tbl>`

// Whole rows and columns go in beside the others, and other cells replace what they meet. 'ad' put
// on h needs a fourth row: 'a' replaces h, and 'd' comes below it between two empty cells, which
// gives 'gai d'. 'ab' put on c needs a fourth column in the same way.
test.each<[name: string, chosen: string, at: string, expected: string]>([
  ['rows, which stay rows', 'row 0', 'h', 'def abc ghi'],
  ['the last row, which comes back', 'row 2', '', 'abc def ghi'],
  ['columns, which stay columns', 'adg', 'c', 'abac dedf ghgi'],
  ['cells, which fill others', 'ad', 'h', 'abc def gai d'],
  ['cells, which fill their own places again', 'be', 'b', 'abc def ghi'],
  ['cells, for which there is a column too few', 'ab', 'c', 'abab def ghi'],
  ['one cell, which goes to the letters', 'a', 'h', 'abc def gahi'],
])('pastes %s', (_name, chosen, at, expected) => {
  const kernel = open(table('abc', 'def', 'ghi') + body('end'))
  const [block] = kernel.document.blocks
  const { rows } = block as TableBlock
  const cells = rows.flatMap((row) => row.cells)
  const letterOf = (cell: TableCell) => blockPlainText(cell.blocks[0]!)
  // Rows are chosen by the id of the row, but columns by the ids of all their cells. So 'adg' is a
  // column merely because it has each cell of one.
  const objectIds = chosen.startsWith('row')
    ? [rows[Number(chosen.slice(4))]!.id]
    : cells.filter((cell) => chosen.includes(letterOf(cell))).map(({ id }) => id)
  const place = { blockId: block!.id, offset: 0 }
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: [block!.id, ...objectIds] } as const
  const fragment = captureClipboardFragment(kernel.document, selection)!
  // Rows are cut, while columns and cells are copied. That is why 'def' moves up in the first case
  // and the letters of columns appear twice.
  if (chosen.startsWith('row')) run(kernel, { type: 'table.row.delete', tableId: block!.id, rowIds: objectIds })
  // Without a letter no cell is found, and the paragraph behind the table takes the row. The row
  // then goes on with the table above, as the expected text shows.
  const target = cells.find((cell) => letterOf(cell) === at)?.blocks[0]!.id
  run(kernel, { type: 'fragment.insert', at: { blockId: target ?? ids(kernel).at(-1)!, offset: 0 }, fragment })
  // Read again after the paste, because the rows and cells above were taken from the state before
  // it.
  const after = kernel.document.blocks[0] as TableBlock
  expect(after.rows.map((row) => row.cells.map(letterOf).join('')).join(' ')).toBe(expected)
  // The table and 'end': the piece left no table of its own and no empty paragraph.
  expect(kernel.document.blocks).toHaveLength(2)
  kernel.save()
})

test('pastes cells into a merged row, which has a cell for each then', () => {
  const kernel = open(table('abc', 'def', 'ghi') + body('end'))
  const [{ id: tableId, rows }] = kernel.document.blocks as [TableBlock]
  // The third row is a single cell across three columns now, holding the paragraphs of g, h and i.
  run(kernel, { type: 'table.cells.merge', tableId, cellIds: rows[2]!.cells.map(({ id }) => id) })
  const place = { blockId: tableId, offset: 0 }
  // The first two cells of the first two rows, a block of two by two, which isn't a whole row or
  // column.
  const chosen = rows.slice(0, 2).flatMap(({ cells }) => cells.slice(0, 2).map(({ id }) => id))
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: [tableId, ...chosen] } as const
  const fragment = captureClipboardFragment(kernel.document, selection)!
  run(kernel, { type: 'fragment.insert', at: { blockId: rows[2]!.cells[0]!.blocks[0]!.id, offset: 0 }, fragment })
  const after = (kernel.document.blocks[0] as TableBlock).rows
  // 'a' and 'b' both meet the merged cell, so it is split into its three columns first, and its
  // old text goes. The block starts in the third of three rows and is two high, so one row is
  // added. The third cells get nothing from it.
  expect(after.map(({ cells }) => cells.map(({ blocks }) => blocks.map(blockPlainText).join('/')))).toEqual([
    ['a', 'b', 'c'],
    ['d', 'e', 'f'],
    ['a', 'b', ''],
    ['d', 'e', ''],
  ])
})

test.each(['pasted', 'inserted'])('a row %s between those of a repeating section is an item of it', (way) => {
  // Hides the helper of the same name in this test: here the kind and the id differ from control
  // to control.
  const control = (kind: string, id: number, content: string) =>
    `<w:sdt><w:sdtPr><w:id w:val="${id}"/><w15:${kind}/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const row = (said: string) => `<w:tr><w:tc><w:p>${text(said)}</w:p></w:tc></w:tr>`
  // The items get the ids 8 and 9, inside the section with the id 7. 'Guests' stands before the
  // section as an ordinary row.
  const items = ['Ann', 'Bo'].map((name, index) => control('repeatingSectionItem', 8 + index, row(name)))
  const kernel = open(`<w:tbl>${row('Guests')}${control('repeatingSection', 7, items.join(''))}</w:tbl>`, 'end')
  const { id: tableId, rows } = kernel.document.blocks[0] as TableBlock
  const place = { blockId: tableId, offset: 0 }
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: [tableId, rows[1]!.id] } as const
  const fragment = captureClipboardFragment(kernel.document, selection)!
  // Before 'Bo', which is an item of the section, so the new row comes between two items.
  const at = { blockId: rows[2]!.cells[0]!.blocks[0]!.id, offset: 0 }
  if (way === 'pasted') run(kernel, { type: 'fragment.insert', at, fragment })
  else run(kernel, { type: 'table.row.insert', tableId, afterRowId: rows[1]!.id, values: [['Ann']] })
  const again = new WordKernel()
  again.open(kernel.save())
  const { blocks, contentControls } = again.document
  // Rows are told apart by their id, because two of them read 'Ann' in the end.
  const names = new Map(
    (blocks[0] as TableBlock).rows.map((one) => [
      one.id,
      one.cells.map((cell) => blockPlainText(cell.blocks[0]!)).join(),
    ]),
  )
  // The section has grown to three rows, and the new row has an item control of its own below it.
  // 'Guests' is in none of them.
  expect(
    contentControls.map(({ type, parentId, rowIds }) => [type, parentId, rowIds!.map((id) => names.get(id)).join(' ')]),
  ).toEqual([
    ['repeatingSection', undefined, 'Ann Ann Bo'],
    ['repeatingSectionItem', '7', 'Ann'],
    ['repeatingSectionItem', '7', 'Ann'],
    ['repeatingSectionItem', '7', 'Bo'],
  ])
})

// The first row put before the third turns A1*B1 into A3*B3. The old third row moves down and
// becomes A4*B4, and the total takes in the new row, from C1:C3 to C1:C4. SUM(ABOVE) names no
// cells and stays. In the last case the total is put where it stood, so both copies sum C1:C3.
test.each<[name: string, chosen: readonly number[], at: number, expected: string]>([
  ['a row further down', [0], 2, 'A1*B1 A2*B2 A3*B3 A4*B4 SUM(C1:C4)+SUM(ABOVE)'],
  ['rows behind the table', [0, 1], -1, 'A1*B1 A2*B2 A3*B3 SUM(C1:C3)+SUM(ABOVE) A5*B5 A6*B6'],
  ['rows before others', [1, 2], 0, 'A1*B1 A2*B2 A3*B3 A4*B4 A5*B5 SUM(C3:C5)+SUM(ABOVE)'],
  [
    'a total, which counts what stands above it',
    [3],
    3,
    'A1*B1 A2*B2 A3*B3 SUM(C1:C3)+SUM(ABOVE) SUM(C1:C3)+SUM(ABOVE)',
  ],
])('a pasted formula counts its own row: %s', (_name, chosen, at, expected) => {
  const formulas = ['A1*B1', 'A2*B2', 'A3*B3', 'SUM(C1:C3)+SUM(ABOVE)']
  // A letter alone is wrapped in a run here, while the field is markup already, which its length
  // tells.
  const rows = formulas.map(
    (formula) =>
      `<w:tr>${['2', '3', field(`=${formula}`, '6')].map((cell) => `<w:tc><w:p>${cell.length > 1 ? cell : text(cell)}</w:p></w:tc>`).join('')}</w:tr>`,
  )
  const kernel = open(
    `<w:tbl><w:tblGrid>${'<w:gridCol w:w="900"/>'.repeat(3)}</w:tblGrid>${rows.join('')}</w:tbl>`,
    'end',
  )
  const { id, rows: given } = kernel.document.blocks[0] as TableBlock
  const place = { blockId: id, offset: 0 }
  const objectIds = [id, ...chosen.map((row) => given[row]!.id)]
  const fragment = captureClipboardFragment(kernel.document, { kind: 'table', anchor: place, focus: place, objectIds })!
  // With -1 there is no such row, so the paragraph behind the table is the target, and the rows
  // are added at its end.
  const target = given[at]?.cells[0]!.blocks[0]!.id ?? ids(kernel).at(-1)!
  // The fragment goes through its text form, so the place that the formulas are counted from has
  // to survive that.
  const sent = parseClipboardFragment(serializeClipboardFragment(fragment))!
  run(kernel, { type: 'fragment.insert', at: { blockId: target, offset: 0 }, fragment: sent })
  // A field is shown as {=SUM(C1:C3)+SUM(ABOVE): 6}. The pattern stops at the colon before the
  // result, but lets one colon pass when a cell of column C follows it.
  const found = shown(kernel).flatMap((said) => /=([^:]*(?::C\d[^:]*)?):/.exec(said)?.[1] ?? [])
  expect(found.join(' ')).toBe(expected)
})

// Unlike copies, cut cells keep naming the same cells. When the first column goes behind the
// second, A1*B1 becomes B1*A1. When the first row goes below the total, the sum shrinks to C1:C1,
// the item becomes A3*B3, and C3*2 follows the total up to C2*2.
test.each<[name: string, chosen: string, at: string, expected: string]>([
  ['a factor, to the other side', 'column 0', 'C1', 'B1*A1 B2*A2 SUM(C1:C2) C3*2'],
  ['amounts, to the front', 'column 2', 'A1', 'B1*C1 B2*C2 SUM(A1:A2) A3*2'],
  ['the total, to the end', 'row 2', 'end', 'A1*B1 A2*B2 C4*2 SUM(C1:C2)'],
  ['an item, to the top', 'row 1', 'A1', 'A1*B1 A2*B2 SUM(C1:C2) C3*2'],
  ['an item, out of the list', 'row 0', 'A4', 'A1*B1 SUM(C1:C1) A3*B3 C2*2'],
  ['an item, though the cut was undone', 'row 0', 'end', 'A1*B1 A2*B2 SUM(C1:C2) C3*2 A5*B5'],
])('formulas name the same cells when some are cut and pasted: %s', (name, chosen, at, expected) => {
  const row = (formula: string) =>
    `<w:tr>${[text('2'), text('3'), field(`=${formula}`, '6')].map((cell) => `<w:tc><w:p>${cell}</w:p></w:tc>`).join('')}</w:tr>`
  const grid = `<w:tblGrid>${'<w:gridCol w:w="900"/>'.repeat(3)}</w:tblGrid>`
  const kernel = open(`<w:tbl>${grid}${['A1*B1', 'A2*B2', 'SUM(C1:C2)', 'C3*2'].map(row).join('')}</w:tbl>`, 'end')
  const { id, rows } = kernel.document.blocks[0] as TableBlock
  const [part, index] = [chosen.split(' ')[0], Number(chosen.split(' ')[1])]
  const place = { blockId: id, offset: 0 }
  // A row is named by its own id, a column by the ids of its cells.
  const objectIds = [id, ...(part === 'row' ? [rows[index]!.id] : rows.map(({ cells }) => cells[index]!.id))]
  const selection = { kind: 'table', anchor: place, focus: place, objectIds } as const
  // Marks the fragment as cut from this table, which must happen while the cells are still in the
  // document.
  const fragment = takenOut(kernel.document, captureClipboardFragment(kernel.document, selection)!)
  // 'C1' gives row 0 and cell 2. For 'end' the second letter is no number, so no row is found and
  // the paragraph behind the table is used.
  const target = rows[Number(at[1]) - 1]?.cells['ABC'.indexOf(at[0]!)]!.blocks[0]!.id ?? ids(kernel).at(-1)!
  // In the last case nothing is deleted, which is the state after an undone cut. The cells are
  // still there, so the paste counts as a copy and its formula names its own new row, A5*B5.
  if (!name.endsWith('undone')) run(kernel, tableDeleteCommand(kernel.document, selection)!)
  const sent = parseClipboardFragment(serializeClipboardFragment(fragment))!
  run(kernel, { type: 'fragment.insert', at: { blockId: target, offset: 0 }, fragment: sent })
  const found: string[] = []
  walkInlineNodes(kernel.document.blocks, (node) => void (node.type === 'field' && found.push(node.instruction.trim())))
  // The fields are met in the order of the text, row by row, so the places in the expected string
  // are the rows.
  expect(found.join(' ').replaceAll('=', '')).toBe(expected)
})

test('a table that comes into a cell is no wider than the cell', () => {
  const table = (widths: readonly number[]) => {
    const total = widths.reduce((sum, width) => sum + width, 0)
    const grid = widths.map((width) => `<w:gridCol w:w="${width}"/>`).join('')
    const cells = widths.map((width) => `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/></w:tcPr><w:p/></w:tc>`)
    const properties = `<w:tblPr><w:tblW w:w="${total}" w:type="dxa"/><w:tblLayout w:type="fixed"/></w:tblPr>`
    return `<w:tbl>${properties}<w:tblGrid>${grid}</w:tblGrid><w:tr>${cells.join('')}</w:tr></w:tbl>`
  }
  const kernel = open(table([3000, 3000]) + body('between') + table([2000, 4000]) + body('end'))
  const { blocks } = kernel.document
  const place = { blockId: blocks[2]!.id, offset: 0 }
  // The id of the table alone chooses it as a whole.
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: [blocks[2]!.id] } as const
  const fragment = captureClipboardFragment(kernel.document, selection)!
  const cellOf = () => (kernel.document.blocks[0] as TableBlock).rows[0]!.cells[1]!
  run(kernel, { type: 'fragment.insert', at: { blockId: cellOf().blocks[0]!.id, offset: 0 }, fragment })
  // Between the edges of the cell, with columns one to two as before.
  expect(cellOf().blocks.find((block) => block.type === 'table')).toMatchObject({
    width: '139.2pt',
    columns: [{ width: '46.4pt' }, { width: '92.8pt' }],
    rows: [{ cells: [{ width: '46.4pt' }, { width: '92.8pt' }] }],
  })
  // The original keeps its widths: the fitting is done on the copy.
  expect((kernel.document.blocks[2] as TableBlock).columns).toEqual((blocks[2] as TableBlock).columns)
})

test('a table of a sheet is no wider than the text', () => {
  const cells = ['a', 'b'].map((id): TableCell => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const wide: TableBlock = {
    id: 'table',
    type: 'table',
    columns: [{ width: '200px' }, { width: '1000px' }],
    rows: [{ id: 'row', cells }],
  }
  const kernel = open(body('one'), 'two')
  const at = { blockId: ids(kernel)[0]!, offset: 3 }
  const blocks = [createParagraph('before'), wide, createParagraph('behind')]
  // Built by hand, as a sheet would give it: 1200 pixels in two columns, and no styles.
  run(kernel, { type: 'fragment.insert', at, fragment: { version: 1, part: 'table', blocks } })
  const { columns = [] } = kernel.document.blocks.find((block) => block.type === 'table')!
  const [narrow, rest] = columns.map(({ width }) => Number.parseFloat(String(width)))
  // Narrower as a whole, yet the second column is still five times the first, as 1000 is to 200.
  expect(narrow! + rest!).toBeLessThan(500)
  expect(rest! / narrow!).toBeCloseTo(5, 1)
})

// The length counts offsets, not letters: a note or an equation is one. In the emptied control 'b'
// and 'c' make two, and the control between them adds none.
test.each<[name: string, content: string, length: number, said: string, records: string]>([
  ['a footnote', `${text('b')}<w:r><w:footnoteReference w:id="2"/></w:r>`, 2, 'b^said so^', '1 0 0 0'],
  ['a comment', commented('bc'), 2, '(bc: Eve why?)', '0 1 0 0'],
  ['a control', text('b') + control(text('cd')), 3, 'b[cd: name]', '0 0 1 0'],
  [
    'an open question',
    control(text('Who?')).replace('<w:id ', '<w:showingPlcHdr/><w:id '),
    4,
    '[Who?: name]',
    '0 0 1 0',
  ],
  ['an emptied control', text('b') + control('') + text('c'), 2, 'b[: name]c', '0 0 1 0'],
  ['an equation', text('b') + fraction, 2, 'b=a/b=', '0 0 0 0'],
  ['a field', field('MERGEFIELD City', '«City»'), 6, '{MERGEFIELD City: «City»}', '0 0 0 0'],
  ['a bookmark', bookmark('bc'), 2, '<place: bc>', '0 0 0 0'],
  ['a tracked change', text('b') + inserted('cd'), 3, 'b+cd: Bob+', '0 0 0 1'],
])('%s goes along with its text, and a copy has its own', (_name, content, length, said, records) => {
  const kernel = open(`<w:p>${text('x')}${content}${text('y')}</w:p>`, 'end')
  const before = kernel.document
  const start = shown(kernel)
  // First makes sure that the content was read as meant, so that a later difference comes from
  // cutting or pasting.
  expect(start).toEqual([`x${said}y`, 'end', records])
  // Leaves 'x' and 'y' outside, which shows whether anything around the range is touched.
  const range = rangeIn(kernel, 0, 1, 1 + length)
  const fragment = captureClipboardFragment(before, range)!
  const cut = takeOutCommands(before, fragment, [{ type: 'text.delete', range }])

  run(kernel, cut)
  // The counts are zero for each kind: cutting the text takes its record along.
  expect(shown(kernel)).toEqual(['xy', 'end', '0 0 0 0'])
  paste(kernel, fragment, 0, 1)
  expect(shown(kernel)).toEqual(start)

  const moved = rangeIn(kernel, 0, 1, 1 + length)
  const again = captureClipboardFragment(kernel.document, moved)!
  // This time both happen in one run, as when text is dragged. The target is worked out before the
  // run begins, and its paragraph isn't the one that is cut.
  run(kernel, [
    ...takeOutCommands(kernel.document, again, [{ type: 'text.delete', range: moved }]),
    { type: 'fragment.insert', at: { blockId: ids(kernel)[1]!, offset: 3 }, fragment: again },
  ])
  expect(shown(kernel)).toEqual(['xy', `end${said}`, records])

  // The same fragment once more, while its content already stands in the second paragraph. So this
  // one has to be a copy.
  paste(kernel, again, 0, 0)
  const [copied, , both] = shown(kernel)
  const isNamed = said.startsWith('<')
  // The name of a bookmark can be there once in a document, so its letters come alone here.
  expect(copied).toBe(isNamed ? 'bcxy' : `${said}xy`)
  // Each of the strings holds at most a single 1, so this doubles the one kind that is there.
  // Bookmark, field and equation have no record and stay at zero.
  expect(both).toBe(records.replace('1', '2'))

  const whole = { ...again, ...looksOfBlocks(kernel.document, again.blocks) }
  // On the same page, and through the clipboard's texts.
  for (const foreign of [whole, parseClipboardFragment(serializeClipboardFragment(whole))!]) {
    // Opened with a plain word, so it has no notes or comments yet, and what is counted afterwards
    // has come with the fragment. The name of the bookmark is free here, so the bookmark comes
    // along too.
    const other = open('other')
    paste(other, foreign, 0, 0)
    expect(shown(other)).toEqual([`${said}other`, records])
    other.save()
  }
})

test('an open question that fills a table cell is copied into another one, or beside words, with its field', () => {
  // The added element says that the letters are a prompt, not an answer. The control stands around
  // the paragraph, not within it.
  const question = control(body('How many?')).replace('<w:id ', '<w:showingPlcHdr/><w:id ')
  const cells = [question, body(''), body('Days: ')].map((content) => `<w:tc>${content}</w:tc>`).join('')
  const kernel = open(`<w:tbl><w:tr>${cells}</w:tr></w:tbl>`, 'end')
  const paragraphs = () => paragraphsOf(kernel.document)
  const at = (index: number, offset: number) => ({ blockId: paragraphs()[index]!.id, offset })
  const fragment = captureClipboardFragment(kernel.document, { anchor: at(0, 0), focus: at(0, 9) })!
  // First into the empty cell, then behind the six characters of 'Days: '.
  for (const place of [at(1, 0), at(2, 6)]) run(kernel, { type: 'fragment.insert', at: place, fragment })
  // Brackets are shown for controls within a line. In the empty cell the copy is a control around
  // the paragraph, as the original is, but beside words it is one in the line. All three are
  // counted at the end.
  expect(shown(kernel)).toEqual(['How many?', 'How many?', 'Days: [How many?: name]', 'end', '0 0 3 0'])
  expect(
    paragraphs()
      .slice(0, 3)
      .map((paragraph) => controlsWithin(kernel.document, paragraph).length),
  ).toEqual([1, 1, 1])
})

test('an empty paragraph stays as it is when some words of another one come into it, and becomes like a whole one', () => {
  const centred = `<w:p><w:pPr><w:jc w:val="center"/></w:pPr>${text('Head line')}</w:p>`
  // 'Head' and 'line' are parts, and the whole is nine long. Reaching the end of the paragraph
  // isn't enough to bring its format along: 'line' does so and still comes without it.
  for (const [from, to, alignment] of [
    [0, 4, undefined],
    [5, 9, undefined],
    [0, 9, 'center'],
  ] as const) {
    const kernel = open(centred, '')
    paste(kernel, captureClipboardFragment(kernel.document, rangeIn(kernel, 0, from, to))!, 1, 0)
    expect(texts(kernel)[1]).toBe('Head line'.slice(from, to))
    expect(paragraphsOf(kernel.document)[1]!.format.alignment).toBe(alignment)
  }
})

test('text from right to left keeps its side in a document whose own text is justified', () => {
  // The paragraph itself says only that it runs from right to left. Its alignment comes from
  // elsewhere, so the style of the other document could change it.
  const withNormal = (properties: string) =>
    openDocument({
      body: `<w:p><w:pPr><w:bidi/></w:pPr>${text('يوم')}</w:p>${body('')}`,
      styles: `<w:style w:type="paragraph" w:styleId="Normal"><w:name w:val="Normal"/><w:pPr>${properties}</w:pPr></w:style>`,
    })
  const [there, here] = [withNormal(''), withNormal('<w:jc w:val="both"/>')]
  const copied = captureClipboardFragment(there.document, rangeIn(there, 0, 0, 3))!
  paste(here, { ...copied, ...looksOfBlocks(there.document, copied.blocks) }, 1, 0)
  // The side is written into the paragraph itself, or the justified style of this document would
  // decide.
  expect(paragraphsOf(here.document)[1]!.format).toMatchObject({ rightToLeft: true, alignment: 'right' })
})

test('a note of another document brings the styles of its mark and its text along', () => {
  const style = (type: string, id: string) =>
    `<w:style w:type="${type}" w:styleId="${id}"><w:name w:val="${id}"/><w:rPr><w:sz w:val="18"/></w:rPr></w:style>`
  const named = (id: string) => `<w:rPr><w:rStyle w:val="${id}"/></w:rPr>`
  // Three styles hang on one note: 'Mark' on its sign in the text, 'Small' on its paragraph and
  // 'Title' on a word in it. The last two are found only by looking into the note.
  const there = openDocument({
    body: `<w:p>${text('a')}<w:r>${named('Mark')}<w:footnoteReference w:id="2"/></w:r></w:p>`,
    styles: style('paragraph', 'Small') + style('character', 'Mark') + style('character', 'Title'),
    parts: [
      part(
        'footnotes',
        `<w:footnote w:id="2"><w:p><w:pPr><w:pStyle w:val="Small"/></w:pPr><w:r>${named('Title')}<w:t>Book</w:t></w:r></w:p></w:footnote>`,
      ),
    ],
  })
  const copied = captureClipboardFragment(there.document, rangeIn(there, 0, 0, 2))!
  const here = open('end')
  paste(here, { ...copied, ...looksOfBlocks(there.document, copied.blocks) }, 0, 0)
  // The document has styles of its own as well, so the list is asked to hold these three, not to
  // equal them.
  expect(here.document.styles.map(({ id }) => id)).toEqual(expect.arrayContaining(['Small', 'Mark', 'Title']))
  expect(here.document.footnotes[0]!.body![0]!.styleId).toBe('Small')
})

test('a section of another document that comes twice is numbered on as a whole, also where only its headings have a style', () => {
  const levels = ['%1', '%1.%2'].map(
    (label, level) =>
      `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="${label}"/></w:lvl>`,
  )
  const there = openDocument({
    body: body(
      `<w:p><w:pPr><w:pStyle w:val="Part"/></w:pPr>${text('Part')}</w:p>`,
      `<w:p><w:pPr><w:numPr><w:ilvl w:val="1"/><w:numId w:val="1"/></w:numPr></w:pPr>${text('item')}</w:p>`,
    ),
    styles:
      '<w:style w:type="paragraph" w:styleId="Part"><w:name w:val="Part"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>',
    numbering: `<w:abstractNum w:abstractNumId="0">${levels.join('')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
  })
  const [first, last] = ids(there)
  const range = { anchor: { blockId: first!, offset: 0 }, focus: { blockId: last!, offset: 4 } }
  const copied = captureClipboardFragment(there.document, range)!
  const fragment = { ...copied, ...looksOfBlocks(there.document, copied.blocks) }
  const here = openDocument(body('', ''))
  paste(here, fragment, 0, 0)
  // The last paragraph is looked up anew, since the first paste has added some.
  paste(here, fragment, ids(here).length - 1, 0)
  const markers = paragraphsOf(here.document).flatMap(({ numbering }) => numbering?.marker ?? [])
  // The second copy counts on as a whole: its heading is 2 and its item 2.1. Were the two put into
  // separate lists, the item wouldn't follow its heading.
  expect(markers).toEqual(['1', '1.1', '2', '2.1'])
})

test.each([
  ['none', ['1', '1.1', '2', '2.1']],
  ['one', []],
])('headings of another document are numbered as there, where this one has none yet: it has %s', (own, expected) => {
  const style = (level: number, numbers: string) =>
    `<w:style w:type="paragraph" w:styleId="Heading${level}"><w:name w:val="heading ${level}"/><w:pPr>${numbers}</w:pPr></w:style>`
  const styles = (numbers: string) => style(1, numbers) + style(2, numbers)
  const heading = (level: number) => `<w:p><w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr>${text('Head')}</w:p>`
  // Each level names the heading style that it belongs to, so the link between list and style runs
  // both ways.
  const levels = ['%1', '%1.%2'].map(
    (label, level) =>
      `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:pStyle w:val="Heading${level + 1}"/><w:lvlText w:val="${label}"/></w:lvl>`,
  )
  const there = openDocument({
    body: body(heading(1), heading(2)),
    styles: styles('<w:numPr><w:numId w:val="1"/></w:numPr>'),
    numbering: `<w:abstractNum w:abstractNumId="0">${levels.join('')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
  })
  const copied = captureClipboardFragment(there.document, {
    anchor: { blockId: ids(there)[0]!, offset: 0 },
    focus: { blockId: ids(there)[1]!, offset: 4 },
  })!
  const fragment = { ...copied, ...looksOfBlocks(there.document, copied.blocks) }
  // The styles have the same ids as in the other document but no numbers. In one case a heading
  // without a number already stands here, and the pasted ones are to look like it.
  const here = openDocument({ body: body(own === 'one' ? heading(2) : 'Words', '', ''), styles: styles('') })
  paste(here, fragment, 1, 0)
  paste(here, fragment, ids(here).length - 1, 0)
  const again = new WordKernel()
  again.open(here.save())
  // Both the kernel and the reopened file are asked, as the numbers depend on what is written to
  // the styles.
  for (const { document } of [here, again])
    expect(paragraphsOf(document).flatMap(({ numbering }) => numbering?.marker ?? [])).toEqual(expected)
})

test('text of another document looks as it does there, and words in the middle of a text like it', () => {
  // Both documents have a style with the same id and a different look, so a paste that went by the
  // id alone would take on the look of the target.
  const titled = (look: string) => {
    const style = (id: string, name: string, properties: string) =>
      `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/>${properties}</w:style>`
    return openDocument({
      body: `<w:p><w:pPr><w:pStyle w:val="Heading1"/><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${text('Title')}</w:p>${body('words', '')}`,
      styles: style('Normal', 'Normal', '') + style('Heading1', 'heading 1', look),
    })
  }
  const there = titled('<w:pPr><w:spacing w:before="400"/></w:pPr><w:rPr><w:sz w:val="48"/></w:rPr>')
  const blue = '<w:shd w:val="clear" w:color="auto" w:fill="4F81BD"/>'
  const line = '<w:pBdr><w:left w:val="single" w:sz="4" w:space="4" w:color="4F81BD"/></w:pBdr>'
  const here = titled(
    `<w:pPr><w:pageBreakBefore/>${line}${blue}<w:jc w:val="center"/></w:pPr><w:rPr><w:b/><w:color w:val="FF0000"/>${blue}</w:rPr>`,
  )
  const copied = captureClipboardFragment(there.document, rangeIn(there, 0, 0, 5))!
  const fragment = { ...copied, ...looksOfBlocks(there.document, copied.blocks) }
  // Works out the look through the styles, with the usual values where nothing is set. Two
  // paragraphs can thus be equal though one has its look from the style and the other from its own
  // format.
  const looks = ({ document }: WordKernel, index: number) => {
    const paragraph = paragraphsOf(document)[index]!
    const { paragraphFormat, textFormat } = resolveParagraphFormats(document.styles, paragraph)
    const { alignment = 'left', spaceBeforePt = 0, shading, pageBreakBefore = false } = paragraphFormat
    const letters = paragraph.children.flatMap((node) => {
      if (node.type !== 'text' || !node.text) return []
      const format = resolveRunTextFormat(document.styles, node.format, textFormat)
      const { fontSizePt, bold = false, color = 'auto' } = format
      return [[fontSizePt, bold, color, textGround(format)]]
    })
    return [paragraph.styleId, alignment, spaceBeforePt, shading, pageBreakBefore, ...letters]
  }
  paste(here, fragment, 2, 0)
  expect(looks(here, 2)).toEqual(looks(there, 0))
  // Spelled out as well, so that two equal but empty looks wouldn't pass: 400 twips are 20pt, and
  // 48 half points are 24pt. Centring, bold, red, shading and the page break of the style here are
  // all gone.
  expect(looks(here, 2)).toEqual(['Heading1', 'left', 20, undefined, false, [24, false, 'auto', undefined]])
  expect(paragraphsOf(here.document)[2]!.__paragraphMarkFormat).toMatchObject({ fontSizePt: 24 })
  // Lists that speak of automatic spacing, be it to have none, are closed up by other programs.
  expect(paragraphsOf(here.document)[2]!.format).not.toHaveProperty('autoSpaceBefore')
  const again = new WordKernel()
  const saved = here.save()
  again.open(saved)
  expect(looks(again, 2)).toEqual(looks(here, 2))
  // Other programs draw each line of the style that the paragraph doesn't speak of.
  expect(new TextDecoder().decode(readZip(saved).get('word/document.xml')!.bytes())).toContain('<w:left w:val="none"/>')
  const before = looks(here, 1)
  paste(here, fragment, 1, 2)
  // Offset 2 puts the title between 'wo' and 'rds'. The text has three pieces then, and all three
  // have the look that the one piece had before.
  expect([texts(here)[1], looks(here, 1)]).toEqual(['woTitlerds', [...before, before.at(-1), before.at(-1)]])
})

test.each([
  ['of its style', '<w:tblStyle w:val="Plan"/>', ''],
  ['that all tables have there', '', ' w:default="1"'],
])('a table of another document keeps the look %s, and matches this one where that is wanted', (_, named, usual) => {
  // The fill is set in 'Base', and 'Plan' only builds on it. So the base style has to come along,
  // or the pasted table would get the fill of the base style here. In the second case the table
  // names no style and gets 'Plan' as the default.
  const styled = (fill: string) =>
    openDocument({
      body: `<w:tbl><w:tblPr>${named}</w:tblPr><w:tr><w:tc>${body('cell')}</w:tc></w:tr></w:tbl>${body('end', '')}`,
      styles:
        `<w:style w:type="table" w:styleId="Base"><w:name w:val="Base"/><w:tcPr><w:shd w:val="clear" w:fill="${fill}"/></w:tcPr></w:style>` +
        `<w:style w:type="table"${usual} w:styleId="Plan"><w:name w:val="Plan"/><w:basedOn w:val="Base"/></w:style>`,
    })
  const fills = ({ document }: WordKernel) =>
    document.blocks.flatMap((block) =>
      block.type === 'table'
        ? [resolveTableStyle(document.tableStyles, block.styleId)?.cellCss?.['background-color']]
        : [],
    )
  const [there, here] = [styled('00FF00'), styled('FF0000')]
  const [table] = there.document.blocks
  const place = { blockId: table!.id, offset: 0 }
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: [table!.id] } as const
  const copied = captureClipboardFragment(there.document, selection)!
  const fragment = { ...copied, ...looksOfBlocks(there.document, copied.blocks) }
  // Both are taken from the documents before the paste, so the names stand for the resolved
  // colours, in whatever form they are written.
  const [[green], [red]] = [fills(there), fills(here)]
  paste(here, fragment, 2, 0)
  expect(fills(here)).toEqual([red, green])
  const { tableStyles } = here.document
  paste(here, fragment, ids(here).length - 1, 0)
  // An empty list of styles asks for the look of this document, so the table turns red.
  paste(here, { ...fragment, styles: [] }, ids(here).length - 1, 0)
  expect(fills(here)).toEqual([red, green, green, red])
  // The first paste brought the styles that were needed. Two more pastes have added none, so the
  // green style is found again and not made anew.
  expect(here.document.tableStyles).toEqual(tableStyles)
  const again = new WordKernel()
  again.open(here.save())
  // The same holds after saving and opening, when the styles come from the file.
  paste(again, fragment, ids(again).length - 1, 0)
  expect(fills(again)).toEqual([red, green, green, red, green])
})

test('a table comes into a document whose lines stand closer without empty ones around it', () => {
  const spaced = (after: string) =>
    openDocument({
      body: `<w:tbl><w:tr><w:tc>${body('cell')}</w:tc></w:tr></w:tbl>${body('end', '')}`,
      styles: `<w:style w:type="paragraph" w:styleId="Normal"><w:name w:val="Normal"/><w:pPr><w:spacing w:after="${after}"/></w:pPr></w:style>`,
    })
  const [there, here] = [spaced('160'), spaced('0')]
  const [table] = there.document.blocks
  const place = { blockId: table!.id, offset: 0 }
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: [table!.id] } as const
  const copied = captureClipboardFragment(there.document, selection)!
  paste(here, { ...copied, ...looksOfBlocks(there.document, copied.blocks) }, 2, 0)
  // The last, empty line is the document's own. The paste added no other, though the space after
  // paragraphs differs between the two documents.
  expect(texts(here)).toEqual(['cell', 'end', 'cell', ''])
})

test('an equation that is larger than its paragraph stays so where it is put in, also in the file', () => {
  // 36 half points are 18pt. Both letters of the fraction get it, while the text beside it has no
  // size of its own.
  const large = fraction.replaceAll('<m:t>', '<w:rPr><w:sz w:val="36"/></w:rPr><m:t>')
  const kernel = open(`<w:p>${text('b')}${large}</w:p>`, 'end')
  const copied = captureClipboardFragment(kernel.document, rangeIn(kernel, 0, 0, 2))!
  // Taken through the text form of the fragment, where the size of the equation could be lost.
  paste(kernel, parseClipboardFragment(serializeClipboardFragment(copied))!, 1, 0)
  const sizes = ({ document }: WordKernel) =>
    paragraphsOf(document).flatMap(({ children }) =>
      children.flatMap((node) => (node.type === 'math' ? node.fontSizePt : [])),
    )
  const again = new WordKernel()
  again.open(kernel.save())
  expect([sizes(kernel), sizes(again)]).toEqual([
    [18, 18],
    [18, 18],
  ])
})

test('a table pasted into the empty line that ends a page stands on that page', () => {
  const end = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>'
  const kernel = openDocument(body('One', end, 'Two'))
  const from = openDocument(body('<w:tbl><w:tr><w:tc><w:p><w:r><w:t>Cell</w:t></w:r></w:p></w:tc></w:tr></w:tbl>'))
  // Put together by hand: the table alone, without the paragraph behind it and without a word on
  // which part of a table it is.
  const fragment: ClipboardFragment = { version: 1, blocks: from.document.blocks.slice(0, 1), styles: [] }
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[1]!, offset: 0 }, fragment })
  // The third block is the line with the page break, which has to stay behind the table. In front
  // of it, it would push the table to the next page.
  expect(kernel.document.blocks.map(({ type }) => type)).toEqual(['paragraph', 'table', 'paragraph', 'paragraph'])
  expect(texts(kernel)).toEqual(['One', 'Cell', '', 'Two'])
})

test('tables pasted one after the other stay two, also where they come to the end of a line above one', () => {
  const table = '<w:tbl><w:tr><w:tc><w:p><w:r><w:t>Cell</w:t></w:r></w:p></w:tc></w:tr></w:tbl>'
  const kernel = openDocument(body('One', table, ''))
  const fragment: ClipboardFragment = { version: 1, blocks: kernel.document.blocks.slice(1, 2), styles: [] }
  // Offset 0 is the empty line right below the table, offset 3 the end of 'One' right above it.
  // Either way the new table would touch the old one.
  for (const offset of [0, 3]) {
    const at = { blockId: (offset ? kernel.document.blocks[0]! : kernel.document.blocks.at(-1)!).id, offset }
    run(kernel, { type: 'fragment.insert', at, fragment })
  }
  const types = kernel.document.blocks.map(({ type }) => type)
  // A paragraph stands between any two tables. Without it they would be neighbours, which word
  // processors show as one table.
  expect(types).toEqual(['paragraph', 'table', 'paragraph', 'table', 'paragraph', 'table', 'paragraph'])
})
