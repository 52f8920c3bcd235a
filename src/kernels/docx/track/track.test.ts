import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import {
  blockText,
  bookmarkOffsets,
  captureClipboardFragment,
  collectCommentAnchors,
  collectTextSpans,
  createParagraph,
  type DocxCommand,
  type DrawingNode,
  type EquationNode,
  moveDraggedText,
  type ParagraphBlock,
  paragraphsOf,
  selectionText,
  type TableBlock,
  walkInlineNodes,
  type WordPosition,
} from '@/word/model'
import { body, ids, openDocument, range, run, texts } from '../document.fixture'
import { NAMESPACES } from '../package/new-package'
import { WordKernel } from '../word-kernel'

const start = body('One two', 'three', 'four')
type Make = (kernel: WordKernel) => DocxCommand
const documentXml = (kernel: WordKernel) => new OpenXmlPackage(kernel.save()).load('word/document.xml') ?? ''
const at = (kernel: WordKernel, paragraph: number, offset: number) => ({ blockId: ids(kernel)[paragraph]!, offset })

const table = `<w:tbl><w:tblGrid><w:gridCol w:w="2000"/></w:tblGrid><w:tr><w:tc>${body('cell')}</w:tc></w:tr></w:tbl>`

const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const code = '<w:r><w:instrText xml:space="preserve"> REF _Ref1 \\r \\h </w:instrText></w:r>'
const reference = `<w:p><w:r><w:t xml:space="preserve">see </w:t></w:r>${mark('begin')}${code}${mark('separate')}<w:r><w:t>8.2</w:t></w:r>${mark('end')}<w:r><w:t>!</w:t></w:r></w:p>`

const newTable = { id: '', type: 'table' } as const
const cellOf = (text: string) => ({ id: '', type: 'tableCell' as const, blocks: [createParagraph('', text)] })

const objectIn = (kernel: WordKernel, paragraph: number) =>
  paragraphsOf(kernel.document)[paragraph]!.children.find(({ type }) => type !== 'text')!.id
const equation = '<w:p><w:r><w:t>Sum</w:t></w:r><m:oMath><m:r><m:t>x</m:t></m:r></m:oMath></w:p>'

const changes: [name: string, make: Make, accepted: string[], from?: string][] = [
  ['an insertion', (k) => ({ type: 'text.insert', at: at(k, 0, 3), text: '!' }), ['One! two', 'three', 'four']],
  [
    'new paragraphs',
    (k) => ({ type: 'text.insert', at: at(k, 1, 2), text: 'A\nB' }),
    ['One two', 'thA', 'Bree', 'four'],
  ],
  ['a deletion over paragraphs', (k) => ({ type: 'text.delete', range: range(k, 0, 3, 2, 2) }), ['Oneur']],
  ['a deleted paragraph', (k) => ({ type: 'paragraph.delete', blockIds: [ids(k)[1]!] }), ['One two', 'four']],
  [
    'other letters',
    (k) => ({ type: 'text.transformCase', range: range(k, 0, 0, 0, 3), transform: 'upper' }),
    ['ONE two', 'three', 'four'],
  ],
  [
    'a move',
    (k) => ({ type: 'document.blocks.move', blockIds: [ids(k)[2]!], afterBlockId: ids(k)[0]! }),
    ['One two', 'four', 'three'],
  ],
  [
    'another kind of reference',
    (k) => ({ type: 'reference.edit', fieldId: objectIn(k, 0), insertAs: 'text' }),
    ['see Rent', 'Rent'],
    `<w:p><w:r><w:t xml:space="preserve">see </w:t></w:r><w:fldSimple w:instr=" PAGEREF _Ref1 \\h "><w:r><w:t>8</w:t></w:r></w:fldSimple></w:p><w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr><w:bookmarkStart w:id="5" w:name="_Ref1"/><w:r><w:t>Rent</w:t></w:r><w:bookmarkEnd w:id="5"/></w:p>`,
  ],
  ['a deleted reference', (k) => ({ type: 'text.delete', range: range(k, 0, 1, 0, 7) }), ['s!'], reference],
  [
    'a format',
    (k) => ({ type: 'text.format', range: range(k, 0, 0, 0, 3), format: { bold: true } }),
    ['One two', 'three', 'four'],
  ],
  [
    'a link round words',
    (k) => ({ type: 'link.add', range: range(k, 0, 4, 1, 3), url: 'https://a.test' }),
    ['One two', 'three', 'four'],
  ],
  [
    'an address as a link',
    (k) => ({ type: 'link.add', range: range(k, 0, 3, 0, 3), url: 'a.test' }),
    ['Onea.test two', 'three', 'four'],
  ],
  ...(['link.edit', 'link.remove'] as const).map((type): [string, Make, string[], string] => [
    type === 'link.edit' ? 'the address of a link' : 'a removed link',
    (k) => ({ type, linkId: objectIn(k, 0), url: 'https://b.test' }),
    ['see our terms'],
    `<w:p><w:r><w:t xml:space="preserve">see </w:t></w:r><w:hyperlink w:anchor="terms"><w:r><w:t>our terms</w:t></w:r></w:hyperlink></w:p>`,
  ]),
  [
    'a moved equation',
    (k) => ({ type: 'math.move', mathId: objectIn(k, 0), at: at(k, 1, 2) }),
    ['Sum', 'ne\uFFFCxt'],
    equation + body('next'),
  ],
  [
    'a table amid a paragraph',
    (k) => ({ type: 'table.insert', at: at(k, 0, 3), rows: 1, columns: 1, values: [['cell']] }),
    ['One', 'cell', ' two', 'three', 'four'],
  ],
  [
    'a table that is written whole',
    (k) => ({
      type: 'table.setModel',
      at: at(k, 0, 3),
      model: { ...newTable, rows: [{ id: '', type: 'tableRow', cells: [cellOf('a'), cellOf('b')] }] },
    }),
    ['One', 'a', 'b', ' two', 'three', 'four'],
  ],
  [
    'a deletion from the beginning of a table into the text behind it',
    (k) => ({ type: 'text.delete', range: range(k, 0, 0, 1, 4) }),
    ['two'],
    table + body('One two'),
  ],
]

test.each<[way: string, make: (kernel: WordKernel) => readonly DocxCommand[], accepted: string[]]>([
  [
    'dragged',
    (k) => {
      const clause = range(k, 1, 0, 2, 0)
      return moveDraggedText(k.document, clause, captureClipboardFragment(k.document, clause)!, at(k, 0, 0))!
    },
    ['three: Clause: why?', 'One two', 'four'],
  ],
  [
    'moved',
    (k) => [{ type: 'document.blocks.move', blockIds: [ids(k)[1]!], afterBlockId: ids(k)[2]! }],
    ['One two', 'four', 'three: Clause: why?'],
  ],
  ['deleted', (k) => [{ type: 'paragraph.delete', blockIds: [ids(k)[1]!] }], ['One two', 'four']],
])('bookmarks and comments go where their paragraph goes, %s, as soon as that is accepted', (_way, make, accepted) => {
  const tracked = openDocument(start)
  run(tracked, [
    { type: 'bookmark.add', range: range(tracked, 1, 0, 1, 5), name: 'Clause' },
    { type: 'comment.add', range: range(tracked, 1, 0, 1, 3), text: 'why?' },
    { type: 'tracking.set', enabled: true },
  ])
  run(tracked, make(tracked))
  const decide = (type: 'revision.accept' | 'revision.reject') => {
    const kernel = new WordKernel()
    kernel.open(tracked.save())
    run(kernel, { type })
    return paragraphsOf(kernel.document).map((one) => {
      const comments = [...collectCommentAnchors([one]).keys()].map(
        (id) => kernel.document.comments.find((comment) => comment.id === id)?.text,
      )
      return [blockText(one), ...bookmarkOffsets(one).keys(), ...comments].join(': ')
    })
  }
  expect(decide('revision.accept')).toEqual(accepted)
  expect(decide('revision.reject')).toEqual(['One two', 'three: Clause: why?', 'four'])
})

test('a comment goes along with words that are moved out of their paragraph, and leaves nothing there', () => {
  const kernel = openDocument(start)
  run(kernel, [
    { type: 'comment.add', range: range(kernel, 0, 4, 0, 7), text: 'why?' },
    { type: 'tracking.set', enabled: true },
  ])
  const words = range(kernel, 0, 3, 0, 7)
  const fragment = captureClipboardFragment(kernel.document, words)!
  run(kernel, moveDraggedText(kernel.document, words, fragment, at(kernel, 1, 5))!)
  expect(kernel.document.comments).toHaveLength(2)
  run(kernel, { type: 'revision.accept' })
  const places = [...collectCommentAnchors(kernel.document.blocks).values()]
  expect(places.map((one) => selectionText(kernel.document, one.range))).toEqual(['two'])
  expect(kernel.document.comments).toHaveLength(1)
})

test.each(['revision.accept', 'revision.reject'] as const)(
  'what is said of a clause after it was moved stays with it: %s',
  (type) => {
    const kernel = openDocument(start)
    run(kernel, [
      { type: 'comment.add', range: range(kernel, 1, 0, 1, 3), text: 'why?' },
      { type: 'tracking.set', enabled: true },
    ])
    const clause = range(kernel, 1, 0, 2, 0)
    const fragment = captureClipboardFragment(kernel.document, clause)!
    run(kernel, moveDraggedText(kernel.document, clause, fragment, at(kernel, 0, 0))!)
    run(kernel, { type: 'comment.add', range: range(kernel, 0, 2, 0, 5), text: 'how?' })
    for (const { id } of kernel.document.comments.filter(({ text }) => text === 'why?')) {
      run(kernel, { type: 'comment.reply', commentId: id, text: `because ${id}` })
    }
    run(kernel, { type })
    const said = kernel.document.comments.map(({ text, replies = [] }) => `${text} ${replies.length}`)
    expect(said.toSorted()).toEqual(['how? 0', 'why? 2'])
    const anchors = collectCommentAnchors(kernel.document.blocks)
    const covered = [...anchors.values()].map((one) => selectionText(kernel.document, one.range))
    expect(covered.toSorted()).toEqual(['ree', 'thr'])
  },
)

test("a clause's bookmark goes with the clause, also where somebody else had struck a word of that before", () => {
  const kernel = openDocument(start)
  run(kernel, [
    { type: 'bookmark.add', range: range(kernel, 1, 0, 1, 5), name: 'Clause' },
    { type: 'tracking.set', enabled: true },
  ])
  run(kernel, { type: 'text.delete', range: range(kernel, 1, 1, 1, 3) }, { actor: 'Bob' })
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[1]!] })
  for (const author of ['Ann', 'Bob']) {
    const revisionIds = kernel.document.revisions.flatMap((one) => (one.author === author ? one.id : []))
    run(kernel, { type: 'revision.accept', revisionIds })
  }
  expect(paragraphsOf(kernel.document).map((one) => [blockText(one), bookmarkOffsets(one).size])).toEqual([
    ['One two', 0],
    ['four', 0],
  ])
})

test.each(changes)('%s is recorded, and accepted or rejected after saving', (_name, make, accepted, from = start) => {
  const tracked = openDocument(from)
  const before = texts(tracked)
  const links = (kernel: WordKernel) => documentXml(kernel).match(/<w:hyperlink[^>]*>/g)
  const linksBefore = links(tracked)
  run(tracked, make(tracked), { intents: [{ tracked: true }] })
  expect(tracked.document.revisions.length).toBeGreaterThan(0)
  const decide = (type: 'revision.accept' | 'revision.reject') => {
    const kernel = new WordKernel()
    kernel.open(tracked.save())
    run(kernel, { type })
    expect(kernel.document.revisions).toEqual([])
    const again = new WordKernel()
    again.open(kernel.save())
    expect(again.document.revisions).toEqual([])
    expect(texts(again)).toEqual(texts(kernel))
    return texts(kernel)
  }
  expect(decide('revision.accept')).toEqual(accepted)
  expect(decide('revision.reject')).toEqual(before)
  run(tracked, { type: 'revision.reject' })
  expect(links(tracked)).toEqual(linksBefore)
})

test.each<
  [name: string, decisions: readonly (readonly [type: 'accept' | 'reject', author?: string])[], left: string[]]
>([
  ['all accepted', [['accept']], ['Ontwo']],
  ['all rejected', [['reject']], ['One two']],
  ['only the insertion rejected', [['reject', 'Ann']], ['Ontwo']],
  ['only the deletion rejected', [['reject', 'Bob']], ['One', ' two']],
  ['the insertion accepted, the deletion rejected', [['accept', 'Ann'], ['reject']], ['One', ' two']],
])('a paragraph end that one person inserted and another struck: %s', (_, decisions, left) => {
  const edited = openDocument(body('One two'))
  run(edited, { type: 'paragraph.split', at: at(edited, 0, 3) }, { intents: [{ tracked: true }] })
  const over = range(edited, 0, 2, 1, 1)
  run(edited, { type: 'text.delete', range: over }, { actor: 'Bob', intents: [{ tracked: true }] })
  const saved = new WordKernel()
  saved.open(edited.save())
  for (const kernel of [edited, saved]) {
    for (const [type, author] of decisions) {
      const meant = kernel.document.revisions.filter((one) => author === undefined || one.author === author)
      run(kernel, { type: `revision.${type}`, revisionIds: meant.map(({ id }) => id) })
    }
    expect(texts(kernel)).toEqual(left)
  }
})

test.each([
  ['at once', [[1, 7]]],
  [
    'letter by letter',
    [
      [6, 7],
      [5, 6],
      [4, 5],
    ],
  ],
])('a reference that is deleted %s goes with its code', (_way, ranges) => {
  const kernel = openDocument(reference)
  for (const [from, to] of ranges) {
    run(kernel, { type: 'text.delete', range: range(kernel, 0, from!, 0, to!) }, { intents: [{ tracked: true }] })
  }
  expect(documentXml(kernel).replace(/<w:del .*<\/w:del>/s, '')).not.toMatch(/fldChar|nstrText/)
  expect(kernel.document.revisions).toHaveLength(1)
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['see 8.2!'])
})

test.each([
  ['amid them', 4],
  ['behind them', 9],
])('words of one person stay whole when a line that another began %s is rejected', (_, offset) => {
  const kernel = openDocument(start)
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 3), text: ' and a' }, tracked)
  const before = texts(kernel)
  const later = { ...tracked, actor: 'Bob', timestamp: Date.UTC(2026, 0, 2, 4) }
  run(kernel, { type: 'text.insert', at: at(kernel, 0, offset), text: 'x\ny' }, later)
  const meant = kernel.document.revisions.filter(({ author }) => author === 'Bob')
  run(kernel, { type: 'revision.reject', revisionIds: meant.map(({ id }) => id) })
  expect(texts(kernel)).toEqual(before)
})

test('a paragraph that one person inserted keeps their look when what another made of it is rejected', () => {
  const kernel = openDocument(start)
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'paragraph.split', at: at(kernel, 1, 0) }, tracked)
  const blockIds = [ids(kernel)[1]!]
  run(kernel, { type: 'paragraph.format', blockIds, format: { alignment: 'center' } }, tracked)
  run(kernel, { type: 'paragraph.format', blockIds, format: { alignment: 'right' } }, { ...tracked, actor: 'Bob' })
  const changes = kernel.document.revisions
  expect(changes.map(({ type, author }) => [type, author])).toEqual([
    ['insert', 'Ann'],
    ['format', 'Bob'],
  ])
  run(kernel, { type: 'revision.reject', revisionIds: [changes[1]!.id] })
  expect(kernel.document.blocks[1]).toMatchObject({ format: { alignment: 'center' } })
})

test('a paragraph looks as before when its new look, a line below it and the loss of its text are rejected', () => {
  const kernel = openDocument(start)
  const tracked = { intents: [{ tracked: true }] }
  const blockIds = [ids(kernel)[0]!]
  run(kernel, { type: 'paragraph.format', blockIds, format: { alignment: 'right' } }, tracked)
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 7) }, tracked)
  run(kernel, { type: 'paragraph.delete', blockIds }, tracked)
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['One two', 'three', 'four'])
  expect(kernel.document.blocks[0]).not.toMatchObject({ format: { alignment: 'right' } })
})

test('a struck cell in which somebody has begun a line comes back when all is rejected', () => {
  const by = (name: string, author: string) => `<w:${name} w:id="1" w:author="${author}" w:date="2026-01-01T00:00:00Z"`
  const end = (mark: string) => `<w:pPr><w:rPr>${mark}/></w:rPr></w:pPr>`
  const struck = `<w:p>${end(by('del', 'Ann'))}${by('del', 'Ann')}><w:r><w:delText>cell</w:delText></w:r></w:del></w:p>`
  const cell = `<w:tc><w:tcPr>${by('cellDel', 'Ann')}/></w:tcPr>${struck}<w:p>${end(by('ins', 'Bob'))}</w:p></w:tc>`
  const row = `<w:tr>${cell}<w:tc>${body('next')}</w:tc></w:tr>`
  const kernel = openDocument(`<w:tbl><w:tblGrid><w:gridCol/><w:gridCol/></w:tblGrid>${row}</w:tbl><w:p/>`)
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['cell', 'next', ''])
})

test('a rejected caption leaves the paragraph above as it was', () => {
  const kernel = openDocument(start)
  const { blocks } = kernel.document
  run(kernel, { type: 'caption.insert', target: ids(kernel)[0]!, label: 'Figure' }, { intents: [{ tracked: true }] })
  expect(kernel.document.blocks[0]).toMatchObject({ format: { keepWithNext: true } })
  run(kernel, { type: 'revision.reject' })
  expect(kernel.document.blocks).toEqual(blocks)
})

test("one's own insertion just goes when it is deleted, somebody else's is marked", () => {
  const kernel = openDocument(body('ab'))
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 1), text: 'xzy' }, tracked)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 2, 0, 3) }, tracked)
  expect(kernel.document.revisions).toHaveLength(1)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 1, 0, 2) }, tracked)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 1, 0, 2) }, { ...tracked, actor: 'Bob' })
  expect(kernel.document.blocks[0]).toMatchObject({
    children: [
      { text: 'a' },
      {
        changeType: 'insert',
        author: 'Ann',
        children: [{ changeType: 'delete', author: 'Bob', children: [{ text: 'y' }] }],
      },
      { text: 'b' },
    ],
  })
})

test('what one person writes or strikes over some minutes is one change, also after saving', () => {
  const kernel = openDocument(body('One two three'))
  const when = (minute: number) => ({ timestamp: Date.UTC(2026, 0, 5, 10, minute), intents: [{ tracked: true }] })
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 13), text: ' and' }, when(10))
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 17), text: ' a half' }, when(12))
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 5, 0, 7) }, when(20))
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 3, 0, 5) }, when(21))
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) {
    expect(document.revisions.map(({ type }) => type).toSorted()).toEqual(['delete', 'insert'])
  }
})

test('words in the place of others follow them, also where they begin what somebody else has inserted', () => {
  const kernel = openDocument(body('ab'))
  const by = (actor: string) => ({ actor, intents: [{ tracked: true }] })
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 1), text: '150 guests' }, by('Ann'))
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 1, 0, 4) }, by('Bob'))
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 1), text: '17' }, by('Bob'))
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 3), text: '0' }, by('Bob'))
  const saved = documentXml(kernel).replace(/<w:rPr>.*?<\/w:rPr>/g, '')
  expect([...saved.matchAll(/<w:(t|delText)\b[^>]*>([^<]*)/g)].map(([, tag, text]) => `${tag} ${text}`)).toEqual([
    't a',
    'delText 150',
    't 170',
    't  guests',
    't b',
  ])
  run(kernel, { type: 'revision.accept' })
  expect(texts(kernel)).toEqual(['a170 guestsb'])
})

test.each([
  ['within the insertion', 5, 'two', 14, '2 three'],
  ['that goes on behind it', 9, 'three', 15, '2b'],
])("a comment on somebody else's insertion is about what takes the place of its first word, %s", (...one) => {
  const [, from, word, to, about] = one
  const written = openDocument(body('ab'))
  const by = (actor: string) => ({ actor, intents: [{ tracked: true }] })
  run(written, { type: 'text.insert', at: at(written, 0, 1), text: 'one two three' }, by('Ann'))
  run(written, { type: 'comment.add', range: range(written, 0, from, 0, to), text: 'Why?' })
  const kernel = saved(written)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, from, 0, from + word.length) }, by('Bob'))
  run(kernel, { type: 'text.insert', at: at(kernel, 0, from), text: '2' }, by('Bob'))
  run(kernel, { type: 'revision.accept' })
  const [place] = collectCommentAnchors(kernel.document.blocks).values()
  expect(selectionText(kernel.document, place!.range)).toBe(about)
})

test.each([
  ['accept', [' two', 'One', 'three', 'four']],
  ['reject', ['One two', 'three', 'four']],
] as const)('words that were cut off and then moved are one with the rest where they came from: %s', (way, left) => {
  const tracked = openDocument(start)
  run(tracked, { type: 'tracking.set', enabled: true })
  run(tracked, { type: 'paragraph.split', at: at(tracked, 0, 3) })
  const [cut, rest] = ids(tracked)
  run(tracked, { type: 'document.blocks.move', blockIds: [cut!], afterBlockId: rest! })
  const kernel = saved(tracked)
  run(kernel, { type: `revision.${way}` })
  expect(texts(kernel)).toEqual(left)
})

test('what was moved away is saved as ordinary text, which other programs read in a move', () => {
  const kernel = openDocument(body('One', 'Two'))
  const move: DocxCommand = { type: 'document.blocks.move', blockIds: [ids(kernel)[0]!], afterBlockId: ids(kernel)[1]! }
  run(kernel, move, { intents: [{ tracked: true }] })
  const saved = documentXml(kernel)
  expect(saved).toMatch(/<w:moveFrom .*?<w:t\b[^>]*>One<.*?<\/w:moveFrom>/)
  expect(saved).not.toContain('delText')
})

test('a clause moved by a program that names no move is one change here and one there', () => {
  const clause = (text: string, end: string) => {
    const by = 'w:author="Ann" w:date="2026-01-05T10:00:01Z"'
    return `<w:p><w:pPr><w:rPr><w:${end} w:id="2" ${by}/></w:rPr></w:pPr><w:${text} w:id="${text}" ${by}><w:r><w:t>moved</w:t></w:r></w:${text}></w:p>`
  }
  const kernel = openDocument(body('One', clause('moveFrom', 'moveFrom'), 'two', clause('moveTo', 'ins'), 'three'))
  const { revisions } = kernel.document
  expect(revisions.map(({ type }) => type)).toEqual(['delete', 'insert'])
  run(kernel, { type: 'revision.accept', revisionIds: [revisions[0]!.id] })
  expect(texts(kernel)).toEqual(['One', 'two', 'moved', 'three'])
  run(kernel, { type: 'revision.reject', revisionIds: [revisions[1]!.id] })
  expect(texts(kernel)).toEqual(['One', 'two', 'three'])
})

test('a row is decided together with the text that came or went with it, and with nothing else', () => {
  const [ann, bob] = ['Ann', 'Bob'].map((name) => `w:author="${name}" w:date="2026-01-05T10:00:00Z"`)
  const cell = (content: string) => `<w:tc><w:p>${content}</w:p></w:tc>`
  const row = (kind: string, text: string, by = ann) =>
    `<w:tr><w:trPr><w:${kind} w:id="1" ${ann}/></w:trPr>${cell(`<w:${kind} w:id="2" ${by}><w:r>${text}</w:r></w:${kind}>`)}</w:tr>`
  const rows = [
    row('del', '<w:delText>old</w:delText>'),
    row('ins', '<w:t>new</w:t>'),
    row('ins', '<w:t>more</w:t>', bob),
  ]
  const table = `<w:tbl><w:tblGrid><w:gridCol w:w="2000"/></w:tblGrid>${rows.join('')}</w:tbl>`
  const decide = (type: 'revision.accept' | 'revision.reject', index: number) => {
    const kernel = openDocument(`${table}<w:p/>`)
    const { rows: before } = kernel.document.blocks[0] as TableBlock
    run(kernel, { type, revisionIds: [before[index]!.revision!.id] })
    return [(kernel.document.blocks[0] as TableBlock).rows.length, kernel.document.revisions.length]
  }
  expect([0, 1, 2].map((index) => decide('revision.accept', index))).toEqual([
    [2, 3],
    [3, 3],
    [3, 3],
  ])
  expect([0, 1, 2].map((index) => decide('revision.reject', index))).toEqual([
    [3, 3],
    [2, 3],
    [2, 2],
  ])
})

test('a new row that is accepted goes on in new columns as the rows around it do', () => {
  const kernel = openDocument(table + body('x'))
  run(kernel, { type: 'tracking.set', enabled: true })
  const grid = () => kernel.document.blocks[0] as TableBlock
  const tableId = grid().id
  run(kernel, { type: 'table.column.insert', tableId, columnIndex: 0 })
  run(kernel, { type: 'table.row.insert', tableId, afterRowId: grid().rows[0]!.id })
  run(kernel, { type: 'revision.accept', revisionIds: [grid().rows[1]!.revision!.id] })
  run(kernel, { type: 'revision.reject' })
  expect(grid().rows.map(({ cells }) => cells.length)).toEqual([1, 1])
})

test.each<[change: string, decision: 'accept' | 'reject', from: string, make: Make]>([
  [
    'deleted with text around it',
    'accept',
    body('One') + table + body('two'),
    (k) => ({ type: 'text.delete', range: range(k, 0, 2, 2, 1) }),
  ],
  [
    'put amid a paragraph',
    'reject',
    body('Onwo'),
    (k) => ({ type: 'table.insert', at: at(k, 0, 2), rows: 2, columns: 1 }),
  ],
])('a table that is %s leaves one paragraph, whatever is decided first: %sed', (_change, decision, from, make) => {
  for (const isReversed of [false, true]) {
    const kernel = openDocument(from)
    run(kernel, { type: 'tracking.set', enabled: true })
    run(kernel, make(kernel))
    const revisionIds = kernel.document.revisions.map(({ id }) => id)
    for (const id of isReversed ? revisionIds.toReversed() : revisionIds) {
      const isPending = kernel.document.revisions.some((one) => one.id === id)
      if (isPending) run(kernel, { type: `revision.${decision}`, revisionIds: [id] })
    }
    expect(texts(kernel)).toEqual(['Onwo'])
  }
})

test('returning to the format of before ends the change', () => {
  const kernel = openDocument(body('abc'))
  const { blocks } = kernel.document
  for (const bold of [true, null, true, false]) {
    run(
      kernel,
      { type: 'text.format', range: range(kernel, 0, 1, 0, 2), format: { bold } },
      { intents: [{ tracked: true }] },
    )
  }
  expect(kernel.document).toMatchObject({ blocks, revisions: [] })
})

test.each([
  ['its words', 0],
  ['nothing but its end', 3],
])('the number of a clause that gets another look by %s has that as part of the change', (_, from) => {
  const kernel = openDocument(body('abc', 'def'))
  const { blocks } = kernel.document
  const format = (bold: boolean) =>
    run(
      kernel,
      {
        type: 'text.format',
        range: from === 0 ? range(kernel, 0, 0, 0, 3) : range(kernel, 0, 3, 1, 0),
        format: { bold },
      },
      { intents: [{ tracked: true }] },
    )
  format(true)
  format(false)
  expect(kernel.document).toMatchObject({ blocks, revisions: [] })
  format(true)
  for (const one of [saved(kernel), kernel]) {
    expect(one.document.revisions).toHaveLength(1)
    run(one, { type: 'revision.reject' })
    expect(one.document.blocks[0]).not.toHaveProperty('__paragraphMarkFormat')
  }
})

test("the look of a clause of one's own that is new is no change of its own", () => {
  const kernel = openDocument(body('abc'))
  const tracked = (command: DocxCommand) => run(kernel, command, { intents: [{ tracked: true }] })
  const at = { blockId: kernel.document.blocks[0]!.id, offset: 0 }
  tracked({ type: 'text.insert', at, text: 'New\n' })
  const known = kernel.document.revisions
  tracked({ type: 'text.format', range: range(kernel, 0, 0, 0, 3), format: { bold: true } })
  expect(kernel.document.blocks[0]).toHaveProperty('__paragraphMarkFormat', { bold: true })
  expect(kernel.document.revisions).toHaveLength(known.length)
})

test('a clause that was cut in two before it was made bold has the look of its own number again once that is rejected', () => {
  const kernel = openDocument(body('abcdef'))
  const tracked = (command: DocxCommand) => run(kernel, command, { intents: [{ tracked: true }] })
  tracked({ type: 'text.insert', at: at(kernel, 0, 3), text: '\n' })
  tracked({ type: 'text.format', range: range(kernel, 0, 0, 1, 3), format: { bold: true } })
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['abcdef'])
  expect(kernel.document.blocks[0]).not.toHaveProperty('__paragraphMarkFormat')
})

test('a bold clause that was struck, and written below, has the look of its own number again once that is rejected', () => {
  const kernel = openDocument(body('One', 'two'))
  run(kernel, [
    { type: 'tracking.set', enabled: true },
    { type: 'text.format', range: range(kernel, 0, 0, 0, 3), format: { bold: true } },
  ])
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[0]!] })
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 0) })
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['One', 'two'])
  expect(kernel.document.blocks[0]).not.toHaveProperty('__paragraphMarkFormat')
})

test("another look of somebody else's new words is a change of its own", () => {
  const kernel = openDocument(body('ab'))
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 1), text: 'new' })
  const format = { bold: true }
  run(kernel, { type: 'text.format', range: range(kernel, 0, 1, 0, 2), format })
  run(kernel, { type: 'text.format', range: range(kernel, 0, 2, 0, 4), format }, { actor: 'Bob' })
  const again = new WordKernel()
  again.open(kernel.save())
  const { revisions } = again.document
  expect(revisions.map(({ type, author }) => [type, author])).toEqual([
    ['insert', 'Ann'],
    ['format', 'Bob'],
  ])
  run(again, { type: 'revision.reject', revisionIds: [revisions[1]!.id] })
  const runs = collectTextSpans(paragraphsOf(again.document)[0]!.children, 0, [], true)
  expect(runs.map((one) => [one.text, one.format?.bold ?? false])).toEqual([
    ['a', false],
    ['n', true],
    ['ew', false],
    ['b', false],
  ])
})

test('a new clause that is joined to the one before it can be saved', () => {
  const kernel = openDocument(body('One', 'two'))
  const type = (command: DocxCommand, second: number) =>
    run(kernel, command, { intents: [{ tracked: true }], timestamp: Date.UTC(2026, 0, 2, 3, 4, second) })
  type({ type: 'text.insert', at: at(kernel, 0, 3), text: '\n' }, 1)
  type({ type: 'text.insert', at: at(kernel, 1, 0), text: 'and more' }, 2)
  type({ type: 'text.delete', range: range(kernel, 0, 3, 1, 0) }, 3)
  expect(texts(kernel)).toEqual(['Oneand more', 'two'])
  expect(documentXml(kernel)).toContain('<w:ins ')
})

test('a paragraph that gets the look of a new one joined to it has its own again once that is rejected', () => {
  const kernel = openDocument(body('One'))
  const type = (command: DocxCommand) => run(kernel, command, { intents: [{ tracked: true }] })
  type({ type: 'text.insert', at: at(kernel, 0, 0), text: 'new\n' })
  type({ type: 'paragraph.format', blockIds: [ids(kernel)[0]!], format: { alignment: 'center' } })
  type({ type: 'text.delete', range: range(kernel, 0, 3, 1, 0) })
  const again = saved(kernel)
  expect(again.document.blocks).toMatchObject([{ format: { alignment: 'center' } }])
  run(again, { type: 'revision.reject' })
  expect(texts(again)).toEqual(['One'])
  expect((again.document.blocks[0] as ParagraphBlock).format.alignment).toBeUndefined()
})

test('a part that returns to the format of before is no change any more', () => {
  const kernel = openDocument(body('abc'))
  const format = (from: number, to: number, bold: boolean) =>
    run(
      kernel,
      { type: 'text.format', range: range(kernel, 0, from, 0, to), format: { bold } },
      { intents: [{ tracked: true }] },
    )
  format(0, 3, true)
  format(1, 2, false)
  const changed = (kernel.document.blocks[0] as ParagraphBlock).children.map(({ type }) => type)
  expect(changed).toEqual(['revision', 'text', 'revision'])
  // Two letters, and the end of the paragraph.
  expect(documentXml(kernel).match(/<w:rPrChange/g)).toHaveLength(3)
  expect(kernel.document.revisions).toHaveLength(1)
})

test('a paragraph that gets the format that it has is not changed', () => {
  const kernel = openDocument(body('abc'))
  const centre = { type: 'paragraph.format', blockIds: ids(kernel), format: { alignment: 'center' } } as const
  run(kernel, centre)
  run(kernel, centre, { intents: [{ tracked: true }] })
  expect(kernel.document.revisions).toEqual([])
})

test.each(['at once', 'step by step'])(
  'a clause that returns to its level %s is not changed, whatever number it has by then',
  (way) => {
    const kernel = openDocument(body('One', 'Two', 'Three'))
    const [one, , three] = ids(kernel)
    run(kernel, { type: 'paragraph.format', blockIds: ids(kernel), format: { listType: 'multilevel' } })
    const level = (action: 'demote' | 'promote') => ({ type: 'paragraph.list', blockIds: [three!], action }) as const
    run(kernel, { type: 'tracking.set', enabled: true })
    const steps = [level('demote'), { type: 'paragraph.insert', after: one!, text: 'New' } as const, level('promote')]
    for (const step of way === 'at once' ? [steps] : steps) run(kernel, step)
    expect(kernel.document.revisions.map(({ type }) => type)).toEqual(['insert'])
  },
)

test('the look of a new paragraph is no change beside its insertion', () => {
  const kernel = openDocument(body('One', 'Two'))
  const commands: DocxCommand[] = [
    { type: 'paragraph.insert', id: 'new', after: ids(kernel)[0]!, text: 'New' },
    { type: 'paragraph.format', blockIds: ['new'], format: { alignment: 'center' } },
  ]
  run(kernel, commands, { intents: [{ tracked: true }, { tracked: true }] })
  expect(kernel.document.revisions.map(({ type }) => type)).not.toContain('format')
  run(kernel, { type: 'revision.reject' })
  expect(kernel.document).toMatchObject({ blocks: [{ format: {} }, { format: {} }], revisions: [] })
  expect(texts(kernel)).toEqual(['One', 'Two'])
})

test('clauses written behind another one on other levels are no changes of format, and the old end keeps its look', () => {
  const kernel = openDocument(body('One', 'Two'))
  const tracked = { intents: [{ tracked: true }] }
  const write = (text: string) =>
    run(kernel, { type: 'text.insert', at: at(kernel, ids(kernel).length - 2, 0), text }, tracked)
  const centre = (alignment: 'center' | 'left', index: number) =>
    run(kernel, { type: 'paragraph.format', blockIds: [ids(kernel)[index]!], format: { alignment } }, tracked)
  const formats = () => kernel.document.revisions.filter(({ type }) => type === 'format').length
  run(kernel, { type: 'paragraph.format', blockIds: [ids(kernel)[0]!], format: { alignment: 'left' } })
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 3) }, tracked)
  centre('center', 1)
  write('Section')
  run(kernel, { type: 'paragraph.split', at: at(kernel, 1, 7) }, tracked)
  const looks = () =>
    (kernel.document.blocks as readonly ParagraphBlock[]).map(
      ({ propertyRevision: change }) => change?.previousFormat?.alignment,
    )
  expect(looks()).toEqual([undefined, undefined, 'left', undefined])
  centre('left', 2)
  expect(formats()).toBe(0)
  centre('center', 2)
  // Joined again, it has the old end itself.
  run(kernel, { type: 'text.delete', range: range(kernel, 1, 7, 2, 0) }, tracked)
  expect(looks()).toEqual([undefined, 'left', undefined])
})

test('changes to one word by several commands are one change', () => {
  const kernel = openDocument(body('colour'))
  const revisionProvenance = { source: 'proofing', continuousWordId: 'a' }
  const intent = { tracked: true, revisionProvenance }
  const commands: DocxCommand[] = [
    { type: 'text.delete', range: range(kernel, 0, 4, 0, 5) },
    { type: 'text.delete', range: range(kernel, 0, 0, 0, 1) },
  ]
  run(kernel, commands, { intents: [intent, intent] })
  expect(kernel.document.revisions).toHaveLength(1)
  run(kernel, { type: 'revision.accept', revisionIds: [kernel.document.revisions[0]!.id] })
  expect(texts(kernel)).toEqual(['olor'])
})

test('after saving, changes by one person in neighbouring cells are still decided singly', () => {
  const kernel = openDocument(body('one'))
  run(kernel, { type: 'table.insert', at: at(kernel, 0, 3), rows: 1, columns: 2 })
  const cells = (from: WordKernel) => (from.document.blocks[1] as TableBlock).rows[0]!.cells
  for (const [index, text] of ['a', 'b'].entries()) {
    const { id: blockId } = cells(kernel)[index]!.blocks[0]!
    run(kernel, { type: 'text.insert', at: { blockId, offset: 0 }, text }, { intents: [{ tracked: true }] })
  }
  const again = new WordKernel()
  again.open(kernel.save())
  run(again, { type: 'revision.reject', revisionIds: [again.document.revisions[0]!.id] })
  expect(cells(again).map(({ blocks }) => blockText(blocks[0]!))).toEqual(['', 'b'])
})

test('words that one person wrote, another struck in part and the first deletes again were never in the text', () => {
  const kernel = openDocument(body('Due in 30 days.'))
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 9), text: ' working' }, tracked)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 12, 0, 15) }, { ...tracked, actor: 'Bob' })
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 9, 0, 14) }, tracked)
  expect(kernel.document.revisions).toEqual([])
  run(kernel, { type: 'link.add', range: range(kernel, 0, 15, 0, 15), url: 'a.test' }, tracked)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 15, 0, 21) }, tracked)
  expect(paragraphsOf(kernel.document)[0]!.children).toMatchObject([{ type: 'text', text: 'Due in 30 days.' }])
})

test('a new link in which somebody has commented a word leaves none behind once it is rejected', () => {
  const kernel = openDocument(body('See '))
  run(kernel, { type: 'link.add', range: range(kernel, 0, 4, 0, 4), url: 'a.test' }, { intents: [{ tracked: true }] })
  run(kernel, { type: 'comment.add', range: range(kernel, 0, 6, 0, 10), text: 'Right?' })
  run(kernel, { type: 'revision.reject' })
  expect(paragraphsOf(kernel.document)[0]!.children.map(({ type }) => type)).not.toContain('hyperlink')
})

test('a clause that is put into a line of the same list is no change of format, whatever number that had', () => {
  const kernel = openDocument(body('One', 'Two', ''))
  run(kernel, { type: 'paragraph.format', blockIds: ids(kernel), format: { listType: 'multilevel' } })
  const fragment = captureClipboardFragment(kernel.document, range(kernel, 0, 0, 1, 3))!
  run(kernel, { type: 'fragment.insert', at: at(kernel, 2, 0), fragment }, { intents: [{ tracked: true }] })
  expect(kernel.document.revisions.map(({ type }) => type)).toEqual(['insert'])
})

test.each([true, false])('a link that Enter cut in two is one again once the end is gone, tracked: %s', (isTracked) => {
  const link = '<w:hyperlink w:anchor="terms"><w:r><w:t>our terms</w:t></w:r></w:hyperlink>'
  const kernel = openDocument(body(`<w:p>${link}</w:p>`, 'Two'))
  const { children } = paragraphsOf(kernel.document)[0]!
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 3) }, { intents: [{ tracked: isTracked }] })
  const [firstBlockId, secondBlockId] = ids(kernel) as [string, string]
  run(kernel, isTracked ? { type: 'revision.reject' } : { type: 'paragraph.merge', firstBlockId, secondBlockId })
  expect(paragraphsOf(kernel.document)[0]).toMatchObject({
    children: [{ type: 'hyperlink', children: [{ text: 'our terms' }] }],
  })
  expect(paragraphsOf(kernel.document)[0]!.children).toHaveLength(children.length)
})

const firstTable = (kernel: WordKernel) =>
  kernel.document.blocks.find((one): one is TableBlock => one.type === 'table')!

test.each<[name: string, byAnn: Make, byBob: Make, accepted: string[]]>([
  [
    'a struck clause into which Bob writes',
    (k) => ({ type: 'paragraph.delete', blockIds: [ids(k)[0]!] }),
    (k) => ({ type: 'text.insert', at: at(k, 0, 0), text: 'New.' }),
    ['New.', 'Two.', '2 columns: a b', 'Three.', 'Four.'],
  ],
  [
    'a struck word in a last clause that Bob strikes whole',
    (k) => ({ type: 'text.delete', range: range(k, 5, 0, 5, 2) }),
    (k) => ({ type: 'paragraph.delete', blockIds: [ids(k)[5]!] }),
    ['One.', 'Two.', '2 columns: a b', 'Three.'],
  ],
  [
    'a new last clause that Bob cuts in two',
    (k) => ({ type: 'document.blocks.copy', blockIds: [ids(k)[0]!], afterBlockId: ids(k)[5]! }),
    (k) => ({ type: 'paragraph.split', at: at(k, 6, 2) }),
    ['One.', 'Two.', '2 columns: a b', 'Three.', 'Four.', 'On', 'e.'],
  ],
  [
    'a struck column of a table to which Bob adds a row',
    (k) => ({ type: 'table.column.delete', tableId: firstTable(k).id, columnIndexes: [1] }),
    (k) => ({ type: 'table.row.insert', tableId: firstTable(k).id, values: [['c', 'd']] }),
    ['One.', 'Two.', '1 columns: a, c', 'Three.', 'Four.'],
  ],
  [
    'a new table of which Bob strikes a column',
    (k) => ({ type: 'table.insert', at: at(k, 0, 4), rows: 1, columns: 3, values: [['x', 'y', 'z']] }),
    (k) => ({ type: 'table.column.delete', tableId: firstTable(k).id, columnIndexes: [1] }),
    ['One.', '2 columns: x z', 'Two.', '2 columns: a b', 'Three.', 'Four.'],
  ],
])('%s is decided one by one, in any order, as all at once', (_, byAnn, byBob, accepted) => {
  const grid = '<w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="2000"/></w:tblGrid>'
  const row = `<w:tr>${['a', 'b'].map((text) => `<w:tc>${body(text)}</w:tc>`).join('')}</w:tr>`
  const kernel = openDocument(body('One.', 'Two.', `<w:tbl>${grid}${row}</w:tbl>`, 'Three.', 'Four.'))
  const clauses = ({ document }: WordKernel) =>
    document.blocks.map((block) => {
      if (block.type !== 'table') return blockText(block)
      const rows = block.rows.map(({ cells }) => cells.map(({ blocks }) => blockText(blocks[0]!)).join(' '))
      return `${block.columns!.length} columns: ${rows.join(', ')}`
    })
  const before = clauses(kernel)
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, byAnn(kernel), tracked)
  run(kernel, byBob(kernel), { ...tracked, actor: 'Bob', timestamp: Date.UTC(2026, 0, 3) })
  const file = kernel.save()
  for (const [type, expected] of [
    ['revision.accept', accepted],
    ['revision.reject', before],
  ] as const) {
    for (const next of [undefined, 0, -1]) {
      const copy = new WordKernel()
      copy.open(file)
      if (next === undefined) run(copy, { type })
      while (copy.document.revisions.length > 0) {
        run(copy, { type, revisionIds: [copy.document.revisions.at(next!)!.id] })
      }
      expect(clauses(copy), `${type} ${next}`).toEqual(expected)
    }
  }
})

test('a clause whose words were all replaced goes on in the next one once its struck end is accepted', () => {
  const kernel = openDocument(body('Old.', 'Two.'))
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 0, 0, 4) }, tracked)
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 0), text: 'New. ' }, tracked)
  const later = { ...tracked, actor: 'Bob', timestamp: Date.UTC(2026, 0, 3) }
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 5, 1, 0) }, later)
  run(kernel, { type: 'revision.accept' })
  expect(texts(kernel)).toEqual(['New. Two.'])
})

test('a line begun in a struck column leaves its cell in the table, once all is rejected after saving', () => {
  const cells = ['a', 'b'].map((text) => `<w:tc>${body(text)}</w:tc>`).join('')
  const kernel = openDocument(`<w:tbl><w:tblGrid><w:gridCol/><w:gridCol/></w:tblGrid><w:tr>${cells}</w:tr></w:tbl>`)
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'table.column.delete', tableId: kernel.document.blocks[0]!.id, columnIndexes: [0] })
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 0) })
  const again = new WordKernel()
  again.open(kernel.save())
  run(again, { type: 'revision.reject' })
  expect(texts(again).slice(0, 2)).toEqual(['a', 'b'])
})

test('after saving, a look that several paragraphs got at once is still one change', () => {
  const kernel = openDocument(body('One', 'two', 'three'))
  const commands: DocxCommand[] = [
    { type: 'text.format', range: range(kernel, 0, 0, 2, 5), format: { bold: true } },
    { type: 'paragraph.format', blockIds: ids(kernel), format: { alignment: 'center' } },
  ]
  run(kernel, commands, { intents: [{ tracked: true }, { tracked: true }] })
  const again = saved(kernel)
  expect(again.document.revisions).toHaveLength(2)
  run(again, { type: 'revision.reject', revisionIds: [again.document.revisions[0]!.id] })
  run(again, { type: 'revision.reject', revisionIds: [again.document.revisions[0]!.id] })
  expect(again.document.blocks).toMatchObject(Array(3).fill({ format: {}, children: [{ format: {} }] }))
})

test.each([
  ['10:00:07Z', 2],
  ['10:00:00.777Z', 2],
  // Only the minute is known.
  ['10:00:00Z', 4],
])('looks that got new at %s are one change only beside each other, or above each other in a table', (time, count) => {
  const change = `<w:rPrChange w:id="1" w:author="Ann" w:date="2026-01-05T${time}"><w:rPr/></w:rPrChange>`
  const bold = (text: string) => `<w:r><w:rPr><w:b/>${change}</w:rPr><w:t>${text}</w:t></w:r>`
  const plain = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
  const cells = (...runs: string[]) => `<w:tr>${runs.map((run) => `<w:tc><w:p>${run}</w:p></w:tc>`).join('')}</w:tr>`
  const kernel = openDocument(
    `<w:p>${plain('Due in ')}${bold('30 days')}</w:p><w:p>${bold('or less')}${plain('.')}</w:p>
    <w:tbl>${cells(plain('Film'), bold('Fee'))}${cells(plain('Cliffs'), bold('100'))}</w:tbl><w:p/>`,
  )
  expect(kernel.document.revisions).toHaveLength(count)
})

test('after saving, a deleted text in which a word had got another look is still one change', () => {
  const kernel = openDocument(body('one two.'))
  const commands: DocxCommand[] = [
    { type: 'text.format', range: range(kernel, 0, 4, 0, 7), format: { bold: true } },
    { type: 'text.delete', range: range(kernel, 0, 0, 0, 8) },
  ]
  for (const command of commands) run(kernel, command, { intents: [{ tracked: true }] })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(again.document.revisions.map(({ type }) => type)).toEqual(['delete', 'format'])
})

test.each([
  ['accept', ['new', 'heading']],
  ['reject', ['heading']],
] as const)(
  'once a struck clause is gone, what somebody else wrote in it is a clause of its own to %s',
  (way, left) => {
    const kernel = openDocument(body('clause', 'heading'))
    const act = (actor: string, command: DocxCommand) => run(kernel, command, { actor, intents: [{ tracked: true }] })
    act('Ann', { type: 'text.insert', at: at(kernel, 0, 2), text: 'new' })
    act('Bob', { type: 'text.delete', range: range(kernel, 0, 0, 0, 2) })
    act('Bob', { type: 'text.delete', range: range(kernel, 0, 3, 1, 0) })
    const decided = ['accept', way].map((type, index) => {
      const meant = kernel.document.revisions.filter(({ author }) => author === ['Bob', 'Ann'][index])
      run(kernel, { type: `revision.${type}` as 'revision.accept', revisionIds: meant.map(({ id }) => id) })
      return texts(kernel)
    })
    expect(decided).toEqual([['new', 'heading'], left])
    expect(saved(kernel).document.revisions).toEqual([])
  },
)

test.each([
  ['behind the clause before', 1, 6],
  ['before the next heading', 2, 0],
])(
  'what somebody else wrote in a new clause stays by itself once that is rejected, begun %s',
  (_name, block, offset) => {
    const kernel = openDocument(body('Rent', 'clause', 'heading'))
    const act = (actor: string, command: DocxCommand) => run(kernel, command, { actor, intents: [{ tracked: true }] })
    const reject = (by: string) => {
      const revisionIds = kernel.document.revisions.flatMap(({ id, author }) => (author === by ? [id] : []))
      run(kernel, { type: 'revision.reject', revisionIds })
      return texts(kernel)
    }
    act('Ann', { type: 'paragraph.split', at: at(kernel, block, offset) })
    act('Ann', { type: 'text.insert', at: at(kernel, 2, 0), text: 'Insured.' })
    act('Bob', { type: 'text.insert', at: at(kernel, 2, 7), text: ' and clean' })
    expect(reject('Ann')).toEqual(['Rent', 'clause', ' and clean', 'heading'])
    expect(texts(saved(kernel))).toEqual(['Rent', 'clause', ' and clean', 'heading'])
    expect(reject('Bob')).toEqual(['Rent', 'clause', 'heading'])
    expect(kernel.document.revisions).toEqual([])
  },
)

test('a struck paragraph in which somebody else has written is one change with its end, and leaves the next one its looks', () => {
  const change = (type: string, author: string, text = '') =>
    `<w:${type} w:id="1" w:author="${author}" w:date="2026-01-05T10:00:07Z"${text ? `>${text}</w:${type}>` : '/>'}`
  const end = `<w:pPr><w:rPr>${change('del', 'Bob')}</w:rPr></w:pPr>`
  const struck = change('del', 'Bob', '<w:r><w:delText>one</w:delText></w:r>')
  const kernel = openDocument(
    `<w:p>${end}${struck}${change('ins', 'Ann', '<w:r><w:t>, two</w:t></w:r>')}</w:p>` +
      '<w:p><w:pPr><w:jc w:val="center"/></w:pPr><w:r><w:t>three</w:t></w:r></w:p>',
  )
  const { revisions } = kernel.document
  expect(revisions.map(({ author }) => author)).toEqual(['Bob', 'Ann'])
  run(kernel, { type: 'revision.accept', revisionIds: [revisions[0]!.id] })
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['three'])
  expect(kernel.document.blocks).toMatchObject([{ format: { alignment: 'center' } }])
})

test('words written amid a struck paragraph stay apart from the next one, whichever piece of it is accepted first', () => {
  const by = (author: string) => `w:id="1" w:author="${author}" w:date="2026-01-05T10:00:07Z"`
  const struck = (text: string) => `<w:del ${by('Bob')}><w:r><w:delText>${text}</w:delText></w:r></w:del>`
  const written = `<w:ins ${by('Ann')}><w:r><w:t>new</w:t></w:r></w:ins>`
  const clause = `<w:p><w:pPr><w:rPr><w:del ${by('Bob')}/></w:rPr></w:pPr>${struck('One')}${written}${struck('.')}</w:p>`
  const kernel = openDocument(clause + body('Heading'))
  const { revisions } = kernel.document
  expect(revisions).toHaveLength(3)
  for (const { id } of revisions.toReversed()) run(kernel, { type: 'revision.accept', revisionIds: [id] })
  expect(texts(kernel)).toEqual(['new', 'Heading'])
})

test('looks that were changed several times come back as they were, in lists and tables too', () => {
  const row = `<w:tr>${'<w:tc><w:p/></w:tc>'.repeat(2)}</w:tr>`
  const grid = '<w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="4000"/></w:tblGrid>'
  const kernel = openDocument(`${body('One two')}<w:tbl>${grid}${row}</w:tbl><w:p/>`)
  const blockIds = [ids(kernel)[0]!]
  run(kernel, { type: 'paragraph.format', blockIds, format: { listType: 'bullet' } })
  const looks = ({ document }: WordKernel) => {
    const [{ format, children }, { columns }] = document.blocks as unknown as [ParagraphBlock, TableBlock]
    const letters = collectTextSpans(children).flatMap((one) => Array.from(one.text, () => one.format))
    return { format, letters, columns }
  }
  const before = looks(kernel)
  const tableId = kernel.document.blocks[1]!.id
  for (const command of [
    { type: 'text.format', range: range(kernel, 0, 2, 0, 7), format: { bold: true } },
    { type: 'text.format', range: range(kernel, 0, 0, 0, 4), format: { italic: true } },
    { type: 'paragraph.format', blockIds, format: { lineSpacing: 2 } },
    { type: 'table.column.insert', tableId, columnIndex: 1 },
  ] satisfies DocxCommand[]) {
    run(kernel, command, { intents: [{ tracked: true }] })
  }
  const again = new WordKernel()
  again.open(kernel.save())
  expect(again.document.revisions.filter(({ table }) => table)).toHaveLength(1)
  for (const one of [kernel, again]) {
    run(one, { type: 'revision.reject' })
    expect(looks(one)).toEqual(before)
  }
})

test('exact line heights and borders are as they were once a change of the paragraph is rejected', () => {
  const border = '<w:pBdr><w:top w:val="double" w:sz="6" w:space="1" w:color="FF0000"/></w:pBdr>'
  const properties = `<w:pPr>${border}<w:spacing w:line="400" w:lineRule="exact"/></w:pPr>`
  const kernel = openDocument(`<w:p>${properties}<w:r><w:t>One</w:t></w:r></w:p>`)
  const looks = () => {
    const { format, lineHeightRule, __paragraphBorders } = kernel.document.blocks[0] as ParagraphBlock
    return { format, lineHeightRule, __paragraphBorders }
  }
  const before = looks()
  const format = { lineSpacing: 1.5, lineHeightRule: null, borderPreset: 'none' } as const
  run(kernel, { type: 'paragraph.format', blockIds: ids(kernel), format }, { intents: [{ tracked: true }] })
  expect(looks()).not.toEqual(before)
  kernel.open(kernel.save())
  run(kernel, { type: 'revision.reject' })
  expect(looks()).toEqual(before)
})

test.each([undefined, 3])('an outline level is as it was once its change is rejected, be it %s', (level) => {
  const properties = level === undefined ? '' : `<w:pPr><w:outlineLvl w:val="${level}"/></w:pPr>`
  const kernel = openDocument(`<w:p>${properties}<w:r><w:t>One</w:t></w:r></w:p>`)
  const format = { outlineLevel: 1 }
  run(kernel, { type: 'paragraph.format', blockIds: ids(kernel), format }, { intents: [{ tracked: true }] })
  for (const one of [saved(kernel), kernel]) {
    expect(one.document).toMatchObject({ blocks: [format], revisions: [{ type: 'format' }] })
    run(one, { type: 'revision.reject' })
    expect((one.document.blocks[0] as ParagraphBlock).outlineLevel).toBe(level)
  }
})

test.each([1, 2, 3])(
  'an empty paragraph has its own look again once what was pasted there is rejected: %s',
  (count) => {
    const kernel = openDocument(`${body('One')}<w:p/>${body('Two')}`)
    const { blocks } = kernel.document
    const pasted = Array.from({ length: count }, (_, index) => ({
      ...createParagraph(`pasted ${index}`, 'new'),
      format: { alignment: 'center' as const },
    }))
    const at = { blockId: ids(kernel)[1]!, offset: 0 }
    run(
      kernel,
      { type: 'fragment.insert', at, fragment: { version: 1, blocks: pasted } },
      { intents: [{ tracked: true }] },
    )
    for (const one of [saved(kernel), kernel]) {
      run(one, { type: 'revision.reject' })
      expect(one.document).toMatchObject({ blocks: blocks.map(() => ({})), revisions: [] })
      expect((one.document.blocks as readonly ParagraphBlock[]).map(({ format }) => format)).toEqual([{}, {}, {}])
    }
  },
)

test('what follows a deleted paragraph keeps its looks, whatever was anchored in what went', () => {
  const kernel = openDocument(body('gone', 'heading'))
  const [first, second] = ids(kernel) as [string, string]
  run(kernel, [
    { type: 'comment.add', range: range(kernel, 0, 0, 0, 4), text: 'Why?' },
    { type: 'paragraph.format', blockIds: [second], format: { alignment: 'center' } },
  ])
  run(kernel, { type: 'paragraph.delete', blockIds: [first] }, { intents: [{ tracked: true }] })
  run(kernel, { type: 'revision.accept' })
  expect(kernel.document.blocks).toMatchObject([{ id: second, format: { alignment: 'center' } }])
})

const saved = (kernel: WordKernel) => {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}
type Rewrite = (text: string) => DocxCommand
const outsideOfBody: [
  name: string,
  make: (kernel: WordKernel) => { rewrite: Rewrite; text: () => string | undefined },
][] = [
  [
    'a note',
    (kernel) => {
      run(kernel, { type: 'footnote.add', at: at(kernel, 0, 3), text: 'old note' })
      const footnoteId = kernel.document.footnotes[0]!.id
      return {
        rewrite: (text) => ({ type: 'footnote.edit', footnoteId, text }),
        text: () => kernel.document.footnotes[0]!.text,
      }
    },
  ],
  [
    'a header',
    (kernel) => {
      const sectionId = kernel.document.sections[0]!.id
      const rewrite: Rewrite = (text) => ({ type: 'headerFooter.set', sectionId, kind: 'header', text })
      run(kernel, rewrite('old note'))
      return { rewrite, text: () => kernel.document.sections[0]!.header!.text }
    },
  ],
]
test.each(outsideOfBody)('edits of %s are marked beside those of others, saved, and decided one by one', (_, make) => {
  for (const type of ['revision.accept', 'revision.reject'] as const) {
    const kernel = openDocument(start)
    const { rewrite, text } = make(kernel)
    const tracked = { intents: [{ tracked: true }] }
    run(kernel, rewrite('old long note'), { ...tracked, actor: 'Bob' })
    const { intents } = run(kernel, rewrite('my old long note\nmore'), tracked)
    expect(intents[0]!.tracked).toBe(true)
    run(kernel, rewrite('my old long text\nmore'), { intents: [{ tracked: false }] })
    const changes = ({ document }: WordKernel) =>
      document.revisions.map((one) => `${one.type} ${one.author} ${Boolean(one.note ?? one.headerFooter)}`)
    expect(changes(kernel)).toEqual(['insert Bob true', 'insert Ann true'])
    expect(changes(saved(kernel)).toSorted()).toContain('insert Bob true')
    run(kernel, { type, revisionIds: [kernel.document.revisions[1]!.id] })
    expect(text()).toBe(type === 'revision.accept' ? 'my old long text\nmore' : 'old long text')
    run(kernel, { type })
    expect([text(), kernel.document.revisions]).toEqual([
      type === 'revision.accept' ? 'my old long text\nmore' : 'old text',
      [],
    ])
    expect(saved(kernel).document.revisions).toEqual([])
  }
})

test.each(outsideOfBody)('in %s, paragraphs come and go with their ends', (_, make) => {
  const kernel = openDocument(start)
  const { rewrite, text } = make(kernel)
  const decided = (from: string, steps: readonly string[], type: 'revision.accept' | 'revision.reject') => {
    run(kernel, rewrite(from))
    for (const step of steps) run(kernel, rewrite(step), { intents: [{ tracked: true }] })
    const { length } = kernel.document.revisions
    const isSaved = length === 0 || saved(kernel).document.revisions.length > 0
    run(kernel, { type })
    return isSaved && [length, text()]
  }
  const [accept, reject] = ['revision.accept', 'revision.reject'] as const
  expect([
    decided('a', ['a\n'], reject),
    decided('a', ['a\n', 'a\nnew'], accept),
    decided('a', ['a\n', 'a\nnew'], reject),
    decided('a\nb', ['a\n\nb'], reject),
    decided('a\n\nb', ['a\nbc'], accept),
    decided('a\n\nb', ['a\nbc'], reject),
    decided('a\nb', ['a'], reject),
    decided('a', ['a\n', 'a'], accept),
  ]).toEqual([
    [1, 'a'],
    [1, 'a\nnew'],
    [1, 'a'],
    [1, 'a\nb'],
    [2, 'a\nbc'],
    [2, 'a\n\nb'],
    [1, 'a\nb'],
    [0, 'a'],
  ])
})

test('a new header is one change', () => {
  const kernel = openDocument(start)
  const sectionId = kernel.document.sections[0]!.id
  const header = { type: 'headerFooter.set', sectionId, kind: 'header', text: 'Draft' } as const
  run(kernel, header, { intents: [{ tracked: true }] })
  expect(kernel.document.revisions).toMatchObject([{ type: 'insert' }])
  expect(saved(kernel).document.revisions).toHaveLength(1)
})

test.each(outsideOfBody)('in %s, other words come and go whole', (_, make) => {
  const kernel = openDocument(start)
  const { rewrite } = make(kernel)
  const marked = (text: string) => {
    run(kernel, rewrite(text), { intents: [{ tracked: true }] })
    const { footnotes, sections } = kernel.document
    const lines = [
      ...(footnotes[0]?.body ?? []).map(({ runs }) => runs),
      ...(sections[0]!.header?.content ?? []).map(({ markup = [] }) => markup),
    ]
    const said = lines
      .flat()
      .flatMap((one) => (one.revision && 'text' in one ? `${one.revision.type} ${one.text}` : []))
    run(kernel, { type: 'revision.accept' })
    return said
  }
  const texts = ['old rope', 'old ropes', 'old pipes and sails', '船は古い pipes', '船は、古い pipes, too']
  expect(texts.map(marked)).toEqual([
    ['delete note', 'insert rope'],
    ['insert s'],
    ['delete ropes', 'insert pipes and sails'],
    // What stands between two changes stays.
    ['delete old', 'insert 船は古い', 'delete  and sails'],
    ['insert 、', 'insert , too'],
  ])
})

test('Latin letters behind Arabic ones are in their own size, also within one tracked insertion', () => {
  const kernel = openDocument({
    body: '<w:p><w:pPr><w:bidi/></w:pPr><w:r><w:rPr><w:rtl/></w:rPr><w:t>يوم</w:t></w:r></w:p>',
    styles:
      '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:rPr><w:sz w:val="22"/><w:szCs w:val="30"/></w:rPr></w:style>',
  })
  for (const [index, text] of [' ', 'م', ' ', 'A', 'B'].entries()) {
    run(kernel, { type: 'text.insert', at: at(kernel, 0, 3 + index), text }, { intents: [{ tracked: true }] })
  }
  const spans = collectTextSpans((kernel.document.blocks[0] as ParagraphBlock).children)
  expect(spans.map(({ text, format }) => [text, format.rightToLeft])).toEqual([
    ['يوم', true],
    [' م ', true],
    ['AB', undefined],
  ])
  expect(kernel.document.revisions).toHaveLength(1)
})

test('Arabic words that are struck or made bold are from right to left in the record, too', () => {
  const kernel = openDocument('<w:p><w:pPr><w:bidi/></w:pPr><w:r><w:t>يوم جديد هنا</w:t></w:r></w:p>')
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.format', range: range(kernel, 0, 0, 0, 3), format: { bold: true } }, tracked)
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 8, 0, 12) }, tracked)
  const xml = documentXml(kernel)
  expect(xml).toMatch(/<w:rPrChange [^>]*><w:rPr><w:rtl\/><\/w:rPr>/)
  expect(xml).toMatch(/<w:rPr><w:rtl\/><\/w:rPr><w:delText/)
})

test('a new clause is one change with the end that it brings, until somebody else writes there', () => {
  const kernel = openDocument(body('One.', 'Two.'))
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 4) }, tracked)
  run(kernel, { type: 'text.insert', at: at(kernel, 1, 0), text: 'New.' }, tracked)
  expect(kernel.document.revisions).toHaveLength(1)
  run(kernel, { type: 'revision.reject', revisionIds: [kernel.document.revisions[0]!.id] })
  expect(texts(kernel)).toEqual(['One.', 'Two.'])
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 4) }, tracked)
  run(kernel, { type: 'text.insert', at: at(kernel, 1, 0), text: 'New.' }, { ...tracked, actor: 'Bob' })
  expect(kernel.document.revisions).toHaveLength(2)
})

test.each<[decision: 'accept' | 'reject', isTracked: boolean, left: string[]]>([
  ['accept', true, ['One.', 'New.', 'Two.']],
  ['reject', true, ['One.', 'Old.', 'Two.']],
  ['accept', false, ['One.', 'New.', 'Two.']],
  ['reject', false, ['One.', 'Old.', 'New.', 'Two.']],
])('a new clause behind one that is struck stands by itself: %s, tracked: %s', (decision, isTracked, left) => {
  const kernel = openDocument(body('One.', 'Old.', 'Two.'))
  const tracked = { intents: [{ tracked: true }] }
  const more = isTracked ? tracked : {}
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[1]!] }, tracked)
  run(kernel, { type: 'paragraph.split', at: at(kernel, 1, 0) }, more)
  run(kernel, { type: 'text.insert', at: at(kernel, 2, 0), text: 'New.' }, more)
  const revisionIds = kernel.document.revisions.map(({ id }) => id)
  expect(revisionIds).toHaveLength(isTracked ? 2 : 1)
  run(kernel, { type: `revision.${decision}`, revisionIds })
  expect(texts(kernel)).toEqual(left)
})

test.each<[together: string, first: 'accept' | 'reject', left: string[]]>([
  ['the new one rejected, then the move accepted', 'reject', ['Old.', 'One.', 'Two.']],
  ['the new one accepted, then the move rejected', 'accept', ['One.', 'Old.', 'New.', 'Two.']],
])('a clause written below one that is moved away then leaves no empty line: %s', (_name, first, left) => {
  const kernel = openDocument(body('One.', 'Old.', 'Two.'))
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'paragraph.split', at: at(kernel, 1, 4) })
  run(kernel, { type: 'text.insert', at: at(kernel, 2, 0), text: 'New.' })
  const clause = range(kernel, 1, 0, 2, 0)
  run(
    kernel,
    moveDraggedText(kernel.document, clause, captureClipboardFragment(kernel.document, clause)!, at(kernel, 0, 0))!,
  )
  const added = (kernel.document.blocks[3] as ParagraphBlock).markRevision!
  run(kernel, { type: `revision.${first}`, revisionIds: [added.id] })
  run(kernel, { type: first === 'accept' ? 'revision.reject' : 'revision.accept' })
  expect(texts(kernel)).toEqual(left)
})

test.each<
  [name: string, from: string, make: (kernel: WordKernel) => DocxCommand, more: (kernel: WordKernel) => DocxCommand]
>([
  [
    'a row that is filled in',
    table + body('x'),
    (k) => ({
      type: 'table.row.insert',
      tableId: k.document.blocks[0]!.id,
      afterRowId: (k.document.blocks[0] as TableBlock).rows[0]!.id,
    }),
    (k) => ({ type: 'text.insert', at: at(k, 1, 0), text: 'New' }),
  ],
  [
    'a line on which a clause is put in',
    body('One', 'Two'),
    (k) => ({ type: 'paragraph.split', at: at(k, 0, 3) }),
    (k) => ({
      type: 'fragment.insert',
      at: at(k, 1, 0),
      fragment: captureClipboardFragment(k.document, range(k, 2, 0, 2, 3))!,
    }),
  ],
])('%s is one change', (_, from, make, more) => {
  const kernel = openDocument(from)
  const before = texts(kernel)
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, make(kernel))
  run(kernel, more(kernel))
  expect(kernel.document.revisions).toHaveLength(1)
  run(kernel, { type: 'revision.reject', revisionIds: [kernel.document.revisions[0]!.id] })
  expect(texts(kernel)).toEqual(before)
})

test('the set-up of a section is a change that can be taken back, and another program’s record of it stays as it is', () => {
  const setup = '<w:pgSz w:w="12240" w:h="15840" w:code="1"/><w:cols w:space="720"/>'
  const change = `<w:sectPrChange w:id="7" w:author="Bo" w:date="2026-01-02T03:04:00Z"><w:sectPr>${setup}</w:sectPr></w:sectPrChange>`
  const first = `<w:p><w:pPr><w:sectPr><w:pgSz w:w="15840" w:h="12240" w:orient="landscape"/>${change}</w:sectPr></w:pPr></w:p>`
  const kernel = openDocument(body(first, 'two'))
  const widths = (one: WordKernel) => one.document.sections.map(({ pageSize }) => pageSize!.width)
  const [, last] = kernel.document.sections
  const format = { pageSize: { width: 500, height: 700 }, marginLeft: 40 }
  run(kernel, { type: 'section.format', sectionId: last!.id, format }, { intents: [{ tracked: true }] })
  const saved = () => {
    const again = new WordKernel()
    again.open(kernel.save())
    return again
  }
  const markup = documentXml(kernel)
  expect(markup).toContain(change)
  expect(saved().document.revisions).toMatchObject([
    { author: 'Bo', type: 'format', section: expect.any(String) },
    { author: 'Ann', type: 'format', section: 'word-section-last' },
  ])
  const [accepted, rejected] = [saved(), saved()]
  run(accepted, { type: 'revision.accept' })
  run(rejected, { type: 'revision.reject' })
  expect(widths(accepted)).toEqual([1056, 500])
  expect(widths(rejected)).toEqual([816, last!.pageSize!.width])
  expect(rejected.document.sections[1]!.pageMargins).toEqual(last!.pageMargins)
  for (const one of [accepted, rejected]) {
    const again = new WordKernel()
    again.open(one.save())
    expect(again.document.revisions).toEqual([])
    expect(widths(again)).toEqual(widths(one))
  }
})

test('other looks of tables, rows and cells are changes that can be taken back', () => {
  const cell = (text: string, look = '') =>
    `<w:tc><w:tcPr>${look}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
  const green = '<w:shd w:val="clear" w:fill="00FF00"/>'
  const kernel = openDocument(
    `<w:tbl><w:tblPr><w:jc w:val="right"/></w:tblPr><w:tr>${cell('a')}${cell('b', green)}</w:tr></w:tbl><w:p/>`,
  )
  const tableOf = (one: WordKernel) => one.document.blocks[0] as TableBlock
  const { id: tableId, rows } = tableOf(kernel)
  const { id: rowId, cells } = rows[0]!
  const cellIds = cells.map(({ id }) => id)
  let minute = 0
  const format = (alignment: string, shading: string) =>
    run(
      kernel,
      [
        { type: 'table.format', tableId, format: { alignment, borders: {} } },
        { type: 'table.cell.format', tableId, cellIds, format: { borders: {}, shading: '' } },
        { type: 'table.cell.format', tableId, cellIds: cellIds.slice(1), format: { shading } },
      ],
      { intents: Array.from({ length: 3 }, () => ({ tracked: true })), timestamp: Date.UTC(2026, 0, 2, 3, minute++) },
    )
  const looks = (one: WordKernel) => {
    const { alignment, rows: all } = tableOf(one)
    return [alignment, all[0]!.height, all[0]!.cells[1]!.shading]
  }
  const before = looks(kernel)
  format('center', 'FF0000')
  run(kernel, { type: 'table.row.resize', tableId, rowId, heightPt: 40 }, { intents: [{ tracked: true }] })
  expect(kernel.document.revisions.map(({ type }) => type)).toEqual(['format', 'format'])
  for (const [type, expected] of [
    ['revision.accept', looks(kernel)],
    ['revision.reject', before],
  ] as const) {
    const again = new WordKernel()
    again.open(kernel.save())
    expect(again.document.revisions).toHaveLength(2)
    run(again, { type })
    expect([again.document.revisions, looks(again)]).toEqual([[], expected])
  }
  format('right', '00FF00')
  expect(kernel.document.revisions).toHaveLength(1)
})

const by = 'w:author="Bob" w:date="2020-01-01T00:00:00Z"'
const plain = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
const sign = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`
const control = (content: string) =>
  `<w:customXmlInsRangeStart w:id="1" ${by}/><w:sdt><w:sdtPr><w:tag w:val="t"/></w:sdtPr><w:sdtContent><w:customXmlInsRangeEnd w:id="1"/>${content}<w:customXmlInsRangeStart w:id="2" ${by}/></w:sdtContent></w:sdt><w:customXmlInsRangeEnd w:id="2"/>`

test.each([
  [
    'the code of a deleted field',
    `<w:del w:id="1" ${by}><w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:delInstrText>PAGE</w:delInstrText></w:r><w:r><w:fldChar w:fldCharType="separate"/></w:r><w:r><w:delText>3</w:delText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r></w:del>`,
    ['a', 'a<w:instrText>PAGE</w:instrText>3'],
  ],
  [
    'the code of a deleted field that shows no text',
    `<w:del w:id="1" ${by}><w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:delInstrText>XE "Oak"</w:delInstrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r></w:del>`,
    ['a', 'a<w:instrText xml:space="preserve">XE "Oak"</w:instrText>'],
  ],
  [
    'the look of a paragraph mark',
    `<w:pPr><w:rPr><w:b/><w:rPrChange w:id="1" ${by}><w:rPr><w:caps/></w:rPr></w:rPrChange></w:rPr></w:pPr>`,
    ['<w:b/>a', '<w:caps/>a'],
  ],
  [
    'the list that a paragraph came into',
    `<w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/><w:ins w:id="1" ${by}/></w:numPr></w:pPr>`,
    ['<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>a', 'a'],
  ],
  [
    'signs of an equation',
    `<m:oMath>${sign('x')}<w:del w:id="1" ${by}>${sign('+y')}</w:del><w:ins w:id="2" ${by}>${sign('-z')}</w:ins></m:oMath>`,
    ['ax-z', 'ax+y'],
  ],
  ['a content control', control(`<w:ins w:id="3" ${by}>${plain('s')}</w:ins>`), ['a<w:sdt>s</w:sdt>', 'a']],
])('%s, changed by another program, is settled with nothing left of the change', (_, markup, expected) => {
  const isProperty = markup.startsWith('<w:pPr>')
  const paragraph = `<w:p>${isProperty ? markup + plain('a') : plain('a') + markup}</w:p>`
  const settled = (['revision.accept', 'revision.reject'] as const).map((type) => {
    const kernel = openDocument(paragraph + body('end'))
    run(kernel, { type: 'text.insert', at: at(kernel, 1, 0), text: 'The ' })
    const again = new WordKernel()
    again.open(kernel.save())
    run(again, { type })
    const xml = documentXml(again)
    const [first = ''] = /<w:p\b.*?<\/w:p>/.exec(xml) ?? []
    const told =
      /<(?:w:(?:ins|del\w*|customXml\w+|\w+Change|instrText|numPr|ilvl|numId|b|caps)|\/w:(?:instrText|numPr)|\/?w:sdt)\b[^>]*>/
    return first.replaceAll(/<[^>]*>/g, (tag) => (told.test(tag) ? tag : ''))
  })
  expect(settled).toEqual(expected)
})

test.each<[name: string, make: (kernel: WordKernel) => DocxCommand | DocxCommand[], accepted: string]>([
  ['with the words round it', (k) => ({ type: 'text.delete', range: range(k, 0, 1, 0, 6) }), 'af'],
  [
    'with the words round it, for other words,',
    (k) => [
      { type: 'text.delete', range: range(k, 0, 1, 0, 6) },
      { type: 'text.insert', at: at(k, 0, 1), text: 'new' },
    ],
    'anewf',
  ],
  ['by itself', (k) => ({ type: 'contentControl.delete', id: k.document.contentControls[0]!.id }), 'abef'],
  ['only in its text', (k) => ({ type: 'text.delete', range: range(k, 0, 2, 0, 5) }), 'ab<w:sdt></w:sdt>ef'],
])('a field that was deleted %s while changes are tracked', (_, make, accepted) => {
  const field = `<w:sdt><w:sdtPr><w:text/></w:sdtPr><w:sdtContent>${plain('xyz')}</w:sdtContent></w:sdt>`
  const tracked = openDocument(`<w:p>${plain('ab')}${field}${plain('ef')}</w:p>`)
  for (const command of [make(tracked)].flat()) run(tracked, command, { intents: [{ tracked: true }] })
  const settled = (['revision.accept', 'revision.reject'] as const).map((type) => {
    const kernel = new WordKernel()
    kernel.open(tracked.save())
    run(kernel, { type })
    const [first = ''] = /<w:p\b.*?<\/w:p>/.exec(documentXml(kernel)) ?? []
    return first.replaceAll(/<[^>]*>/g, (tag) => (/w:sdt>|customXml/.test(tag) ? tag : ''))
  })
  expect(settled).toEqual([accepted, 'ab<w:sdt>xyz</w:sdt>ef'])
  // Other changes in the paragraph may wait.
  const revisionIds = tracked.document.revisions.map(({ id }) => id)
  run(tracked, { type: 'text.insert', at: at(tracked, 0, 0), text: 'Q' }, { intents: [{ tracked: true }] })
  run(tracked, { type: 'revision.accept', revisionIds })
  expect(tracked.document.revisions).toHaveLength(1)
  expect(tracked.document.contentControls).toHaveLength(accepted.includes('sdt') ? 1 : 0)
})

test('changes in text boxes are settled with the others, and go with their box', () => {
  const box = (content: string) =>
    `<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="box"/><a:graphic><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/><wps:spPr/><wps:txbx><w:txbxContent>${content}</w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`
  const changed = `<w:p>${plain('a')}<w:ins w:id="1" ${by}>${plain('b')}</w:ins></w:p>`
  const open = () => openDocument(box(changed) + body('end'))
  for (const [type, text] of [
    ['revision.accept', 'ab'],
    ['revision.reject', 'a'],
  ] as const) {
    const kernel = open()
    run(kernel, { type, revisionIds: [kernel.document.revisions[0]!.id] })
    const [content = ''] = /<w:txbxContent>.*<\/w:txbxContent>/.exec(documentXml(kernel)) ?? []
    expect([content.replaceAll(/<[^>]*>/g, ''), content.includes('w:ins')]).toEqual([text, false])
  }
  const kernel = open()
  // Boxes are edited apart, and come back with what was marked there.
  const [paragraph] = kernel.document.blocks as readonly ParagraphBlock[]
  const drawing = paragraph!.children.find((node): node is DrawingNode => node.type === 'inlineDrawing')!
  const [element] = drawing.elements
  const mark = { id: 'mark', type: 'delete', author: 'Ann', date: '2026-01-02T03:04:05Z' } as const
  const textBlocks = [{ ...(element!.textBlocks![0] as ParagraphBlock), markRevision: mark }]
  run(kernel, {
    type: 'drawing.element.update',
    drawingId: drawing.id,
    elementId: element!.id,
    changes: { textBlocks, text: 'ab' },
  })
  expect(saved(kernel).document.revisions.map(({ type, author }) => `${type} ${author}`)).toEqual([
    'insert Bob',
    'delete Ann',
  ])
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[0]!] })
  expect(kernel.document.revisions).toEqual([])
})

test.each(['header', 'footnote'] as const)(
  'paragraph ends and looks in a %s are settled with nothing left',
  (place) => {
    const lines = [
      `<w:p><w:pPr><w:jc w:val="center"/><w:rPr><w:ins w:id="1" ${by}/></w:rPr><w:pPrChange w:id="2" ${by}><w:pPr><w:jc w:val="right"/></w:pPr></w:pPrChange></w:pPr>${plain('One')}</w:p>`,
      `<w:p><w:r><w:rPr><w:b/><w:rPrChange w:id="3" ${by}><w:rPr><w:caps/></w:rPr></w:rPrChange></w:rPr><w:t>two</w:t></w:r></w:p>`,
    ].join('')
    const isHeader = place === 'header'
    const text = isHeader
      ? `<w:hdr${NAMESPACES}>${lines}</w:hdr>`
      : `<w:footnotes${NAMESPACES}><w:footnote w:id="2">${lines}</w:footnote></w:footnotes>`
    const path = `word/${place}s.xml`
    const open = () =>
      openDocument({
        body: isHeader ? body('Text') : `<w:p>${plain('Text')}<w:r><w:footnoteReference w:id="2"/></w:r></w:p>`,
        // Styles, numbering and settings come first.
        section: isHeader ? '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>' : '<w:sectPr/>',
        parts: [
          {
            path,
            kind: isHeader ? 'header' : 'footnotes',
            type: `application/vnd.openxmlformats-officedocument.wordprocessingml.${isHeader ? 'header' : 'footnotes'}+xml`,
            text,
          },
        ],
      })
    const settled = (['revision.accept', 'revision.reject'] as const).map((type) => {
      const kernel = open()
      expect(kernel.document.revisions).toHaveLength(3)
      run(kernel, { type })
      const xml = new OpenXmlPackage(kernel.save()).load(path) ?? ''
      return (xml.match(/<\/w:p>|<w:(?:jc|b|caps|ins|\w+Change)\b[^>]*>|(?<=<w:t>)\w+/g) ?? []).join('')
    })
    expect(settled).toEqual([
      '<w:jc w:val="center"/>One</w:p><w:b/>two</w:p>',
      '<w:jc w:val="right"/>One<w:caps/>two</w:p>',
    ])
  },
)

test("changes in a header's text box are settled like those beside it", () => {
  const inserted = `<w:ins w:id="1" ${by}>${plain('new')}</w:ins>`
  const box =
    '<w:r><w:drawing><wp:inline><wp:extent cx="2000000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
    '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:spPr/><wps:txbx>' +
    `<w:txbxContent><w:p>${plain('old ')}${inserted}</w:p></w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp>` +
    '</a:graphicData></a:graphic></wp:inline></w:drawing></w:r>'
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.header+xml'
  const kernel = openDocument({
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [{ path: 'word/header1.xml', kind: 'header', type, text: `<w:hdr${NAMESPACES}><w:p>${box}</w:p></w:hdr>` }],
  })
  run(kernel, { type: 'revision.reject' })
  const xml = new OpenXmlPackage(kernel.save()).load('word/header1.xml')
  expect(xml!.match(/(?<=<w:t[^>]*>)[^<]+|<w:ins/g)).toEqual(['old '])
})

test('deleting the first half of a paragraph that was cut while changes are tracked leaves it whole once that is rejected', () => {
  const kernel = openDocument(body('One two'))
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 3), text: '\n' }, tracked)
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[0]!] }, tracked)
  expect(texts(kernel)).toEqual([' two'])
  run(kernel, { type: 'revision.reject' })
  expect(texts(kernel)).toEqual(['One two'])
})

test.each<[name: string, remove: (kernel: WordKernel) => DocxCommand[], accepted: string[]]>([
  ['cut with its end', (k) => [{ type: 'text.delete', range: range(k, 1, 0, 2, 0) }], ['One', 'two', 'three']],
  [
    'emptied after its end was deleted',
    (k) => [
      { type: 'paragraph.merge', firstBlockId: ids(k)[1]!, secondBlockId: ids(k)[2]! },
      { type: 'text.delete', range: range(k, 1, 0, 1, 3) },
    ],
    ['One', 'two', 'three'],
  ],
  ['deleted whole', (k) => [{ type: 'paragraph.delete', blockIds: [ids(k)[1]!] }], ['One', 'two', 'three']],
  ['deleted with text behind it', (k) => [{ type: 'text.delete', range: range(k, 0, 3, 3, 1) }], ['Onehree']],
])('a new paragraph that is %s leaves no change of its own', (_name, remove, accepted) => {
  const kernel = openDocument(body('One', 'two', 'three'))
  const tracked = { intents: [{ tracked: true }, { tracked: true }] }
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 3), text: '\nnew' }, tracked)
  run(kernel, remove(kernel), tracked)
  if (accepted.length === 3) expect(kernel.document.revisions).toEqual([])
  const again = saved(kernel)
  run(again, { type: 'revision.reject' })
  expect(texts(again)).toEqual(['One', 'two', 'three'])
  run(kernel, { type: 'revision.accept' })
  expect(texts(kernel)).toEqual(accepted)
})

test.each<[name: string, struck: [number, number, number, number], accepted: string[]]>([
  ['a whole paragraph', [1, 0, 2, 0], ['One', 'new', 'three']],
  ['whole paragraphs', [0, 0, 2, 0], ['new', 'three']],
  ['a paragraph and the beginning of the next one', [0, 0, 1, 1], ['newwo', 'three']],
])('words written in the place of %s stand where they are seen once that is accepted', (_name, struck, accepted) => {
  const kernel = openDocument(body('One', 'two', 'three'))
  const tracked = { intents: [{ tracked: true }] }
  const place = at(kernel, struck[0], struck[1])
  run(kernel, { type: 'text.delete', range: range(kernel, ...struck) }, tracked)
  run(kernel, { type: 'text.insert', at: place, text: 'new' }, tracked)
  run(kernel, { type: 'revision.accept' })
  expect(texts(kernel)).toEqual(accepted)
})

test('a section ends with its last paragraph, as soon as the deletion of that is accepted', () => {
  const ending = (text: string, width: number) =>
    `<w:p><w:pPr><w:sectPr><w:pgSz w:w="${width}" w:h="9000"/></w:sectPr></w:pPr>${plain(text)}</w:p>`
  const open = () => openDocument(ending('One', 4000) + ending('two', 5000) + ending('three', 6000) + body('four'))
  const widths = ({ document }: WordKernel) => document.sections.map(({ pageSize }) => Math.round(pageSize!.width * 15))
  const texted = (kernel: WordKernel) => [texts(kernel), widths(kernel).slice(0, 3)]
  const decided = (['revision.accept', 'revision.reject'] as const).map((type) => {
    const kernel = open()
    run(kernel, { type: 'text.delete', range: range(kernel, 1, 1, 2, 2) }, { intents: [{ tracked: true }] })
    const again = saved(kernel)
    run(again, { type })
    return texted(saved(again))
  })
  expect(decided).toEqual([
    [
      ['One', 'tree', 'four'],
      [4000, 6000, widths(open())[3]],
    ],
    [
      ['One', 'two', 'three', 'four'],
      [4000, 5000, 6000],
    ],
  ])
})

test('each place of "replace all" is a change of its own', () => {
  const kernel = openDocument(body('A company and a company', 'the company'))
  const replace: DocxCommand = { type: 'text.replaceAll', query: 'company', replacement: 'firm' }
  run(kernel, replace, { intents: [{ tracked: true }] })
  const { revisions } = kernel.document
  expect(revisions.map(({ type }) => type).toSorted()).toEqual([...Array(3).fill('delete'), ...Array(3).fill('insert')])
  const ofSecond = revisions.filter(({ blockId }) => blockId === ids(kernel)[1]).map(({ id }) => id)
  run(kernel, { type: 'revision.reject', revisionIds: ofSecond })
  run(kernel, { type: 'revision.accept' })
  expect(texts(kernel)).toEqual(['A firm and a firm', 'the company'])
})

test('columns of other widths are one change, also in files that name its author at cells only', () => {
  const cell = (width: number) => `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/></w:tcPr><w:p/></w:tc>`
  const grid = '<w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="4000"/></w:tblGrid>'
  const kernel = openDocument(
    `<w:tbl><w:tblPr><w:tblW w:w="6000" w:type="dxa"/></w:tblPr>${grid}<w:tr>${cell(2000)}${cell(4000)}</w:tr></w:tbl><w:p/>`,
  )
  const { id: tableId } = kernel.document.blocks[0]!
  const widths = ({ document }: WordKernel) => {
    const { width, columns = [], rows } = document.blocks[0] as TableBlock
    return [width, ...[...columns, ...rows[0]!.cells].map((one) => one.width)].join(' ')
  }
  const before = widths(kernel)
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'table.column.resize', tableId, columnIndex: 0, widthPt: 150 })
  const xml = documentXml(kernel)
  expect(xml).toMatch(new RegExp(`<w:tblGridChange w:id="\\d+">${grid}</w:tblGridChange>`))
  for (const file of [xml, xml.replace(/<w:tblPrChange.*?<\/w:tblPrChange>/, '')]) {
    for (const [type, expected] of [
      ['revision.accept', '300pt 150pt 150pt 150pt 150pt'],
      ['revision.reject', before],
    ] as const) {
      const opened = openDocument(/<w:body>(.*)<\/w:body>/s.exec(file)![1]!)
      expect(opened.document.revisions).toHaveLength(1)
      run(opened, { type, revisionIds: [opened.document.revisions[0]!.id] })
      expect([widths(opened), documentXml(opened).match(/\w+Change/)]).toEqual([expected, null])
    }
  }
})

test.each([
  ['put round words', 'ins', 'instrText', 'revision.reject'],
  ['taken off words', 'del', 'delInstrText', 'revision.accept'],
] as const)('a link that another program has %s goes whole, by whichever of its marks', (_, element, code, type) => {
  const by = 'w:author="Ann" w:date="2026-01-02T03:04:05Z"'
  const change = (...marks: string[]) =>
    `<w:${element} w:id="1" ${by}>${marks.map((one) => `<w:r>${one}</w:r>`).join('')}</w:${element}>`
  const field = (kind: string) => `<w:fldChar w:fldCharType="${kind}"/>`
  const link = change(field('begin'), `<w:${code}>HYPERLINK "https://a.test"</w:${code}>`, field('separate'))
  const file = `<w:p>${link}<w:r><w:t>our terms</w:t></w:r>${change(field('end'))}</w:p>`
  for (const index of [0, 1, undefined]) {
    const kernel = openDocument(file)
    const { revisions } = kernel.document
    run(kernel, { type, ...(index !== undefined && { revisionIds: [revisions[index]!.id] }) })
    expect([texts(kernel), kernel.document.revisions]).toEqual([['our terms'], []])
    expect(documentXml(kernel)).not.toMatch(/fldChar|HYPERLINK/)
  }
})

test.each<[change: string, make: (id: string, to: WordPosition) => DocxCommand]>([
  ['dragged', (drawingId, at) => ({ type: 'drawing.move', drawingId, at })],
  ['replaced', (pictureId) => ({ type: 'picture.replace', pictureId, assetId: 'a', altText: 'New' })],
])('a picture that is %s stays struck where it was, and has a number of its own in the file', (_, make) => {
  const picture =
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="952500" cy="952500"/><wp:docPr id="1" name="a" descr="Old"/><a:graphic>' +
    '<a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:blipFill/><pic:spPr/></pic:pic>' +
    '</a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>'
  const kernel = openDocument(picture + body('Two'))
  kernel.registerMedia('a', { bytes: Uint8Array.of(1), mimeType: 'image/png', size: { width: 4, height: 4 } })
  run(kernel, make(objectIn(kernel, 0), at(kernel, 1, 0)), { intents: [{ tracked: true }] })
  expect(kernel.document.revisions.map(({ type }) => type).toSorted()).toEqual(['delete', 'insert'])
  const numbers = Array.from(documentXml(kernel).matchAll(/<wp:docPr id="(\d+)"/g), ([, id]) => id)
  expect([numbers.length, new Set(numbers).size]).toEqual([2, 2])
  run(kernel, { type: 'revision.reject' })
  expect(documentXml(kernel).match(/descr="\w*"/g)).toEqual(['descr="Old"'])
})

test('a tracked merge of cells is kept, and made or dropped when it is decided', () => {
  const by = 'w:author="Ann" w:date="2026-01-02T03:04:00Z"'
  const row = (merge: string, text: string) =>
    `<w:tr><w:tc><w:tcPr><w:tcW w:w="2000" w:type="dxa"/><w:cellMerge w:id="9" ${by} w:vMerge="${merge}"/></w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc><w:tc><w:p/></w:tc></w:tr>`
  const file = `<w:tbl>${row('rest', 'One')}${row('cont', 'two')}${row('cont', '')}</w:tbl><w:p/>`
  const cells = ({ document }: WordKernel) =>
    (document.blocks[0] as TableBlock).rows.map((one) => one.cells.map(({ rowSpan = 1 }) => rowSpan).join())
  for (const [type, expected] of [
    ['revision.accept', ['3,1', '1', '1']],
    ['revision.reject', ['1,1', '1,1', '1,1']],
  ] as const) {
    const kernel = openDocument(file)
    expect(kernel.document.revisions).toHaveLength(1)
    run(kernel, { type: 'text.insert', at: at(kernel, 0, 0), text: 'A' }, { intents: [{ tracked: false }] })
    expect(documentXml(kernel).match(/<w:cellMerge [^>]*w:vMerge="(?:rest|cont)"/g)).toHaveLength(3)
    run(kernel, { type })
    expect(kernel.document.revisions).toEqual([])
    const again = new WordKernel()
    again.open(kernel.save())
    expect([cells(kernel), cells(again)]).toEqual([expected, expected])
    expect(texts(again).join(' ')).toContain('AOne')
    expect(texts(again).join(' ')).toContain('two')
    expect(documentXml(again)).not.toMatch(/cellMerge|tcPrChange/)
  }
})

test('a commented sentence that was pasted and deleted again leaves no change behind', () => {
  const kernel = openDocument(body('One clause', 'Another clause'))
  const [first, second] = ids(kernel)
  const at = (blockId: string | undefined, offset: number) => ({ blockId: blockId!, offset })
  run(kernel, { type: 'comment.add', range: range(kernel, 0, 0, 0, 3), text: 'Why?' })
  const copied = captureClipboardFragment(kernel.document, { anchor: at(first, 0), focus: at(first, 10) } as never)!
  const intents = [{ tracked: true }]
  run(kernel, { type: 'fragment.insert', at: at(second, 7), fragment: copied }, { intents })
  run(kernel, { type: 'text.delete', range: range(kernel, 1, 0, 1, 24) }, { intents })
  const saved = new WordKernel()
  saved.open(kernel.save())
  expect(saved.document.revisions).toMatchObject([{ type: 'delete' }])
  // Its empty place can be copied, too.
  const empty = { anchor: at(second, 0), focus: at(second, 0) }
  run(kernel, { type: 'comment.add', range: range(kernel, 0, 3, 0, 10), text: 'Why?' })
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 0, 0, 10) })
  const place = captureClipboardFragment(kernel.document, { anchor: at(first, 0), focus: empty.focus } as never)!
  run(kernel, { type: 'fragment.insert', at: at(second, 0), fragment: place }, { intents })
  expect(kernel.save().length).toBeGreaterThan(0)
})

test('what is written over commented words amid somebody else’s insertion is an insertion beside theirs', () => {
  const kernel = openDocument(
    '<w:p><w:ins w:id="5" w:author="Ruben"><w:r><w:t xml:space="preserve">a eighteen b</w:t></w:r></w:ins></w:p>',
  )
  const word = range(kernel, 0, 2, 0, 10)
  run(kernel, [
    { type: 'comment.add', range: word, text: 'long?' },
    { type: 'tracking.set', enabled: true },
    { type: 'text.delete', range: word },
  ])
  const commentId = kernel.document.comments[0]!.id
  run(kernel, { type: 'text.insert', at: word.anchor, text: 'fifteen', commentId })
  const insertions = documentXml(kernel).split(/<\/?w:ins\b/)
  const texts = insertions.map((part) => part.replaceAll(/^[^>]*>|<[^>]*>/g, '').trim())
  expect(texts).toEqual(['', 'a', '', 'eighteen', '', 'fifteen', '', 'b', ''])
})

test.each(['smartTag', 'customXml', 'dir', 'ruby'])(
  'a rejected word that stood alone in a "%s" stays away in the file',
  (wrap) => {
    const word = '<w:ins w:id="1" w:author="Bo" w:date="2024-01-02T03:04:05Z"><w:r><w:t>Kiel</w:t></w:r></w:ins>'
    const held =
      wrap === 'ruby'
        ? `<w:r><w:ruby><w:rubyPr/><w:rt><w:r><w:t>k</w:t></w:r></w:rt><w:rubyBase>${word}</w:rubyBase></w:ruby></w:r>`
        : `<w:${wrap} w:element="place">${word}</w:${wrap}>`
    const kernel = openDocument(body(`<w:p>${held}<w:r><w:t>harbour</w:t></w:r></w:p>`))
    run(kernel, { type: 'revision.reject' })
    const again = new WordKernel()
    again.open(kernel.save())
    expect(texts(again)).toEqual(['harbour'])
    expect(again.document.revisions).toEqual([])
  },
)

const SIDE =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
/** A document with one header and one footnote, both with the same lines. */
function openBeside(lines: string): WordKernel {
  const side = (kind: 'header' | 'footnotes', text: string) => ({
    path: `word/${kind}.xml`,
    kind,
    type: `application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml`,
    text,
  })
  return openDocument({
    body: '<w:p><w:r><w:t>One</w:t></w:r><w:r><w:footnoteReference w:id="2"/></w:r></w:p>',
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      side('header', `<w:hdr ${SIDE}>${lines}</w:hdr>`),
      side('footnotes', `<w:footnotes ${SIDE}><w:footnote w:id="2">${lines}</w:footnote></w:footnotes>`),
    ],
  })
}

const place = '<w:r><w:t>Kiel</w:t></w:r>'
test.each([
  ['a link', `<w:p><w:hyperlink w:anchor="x"><w:ins w:id="9" ${by}>${place}</w:ins></w:hyperlink></w:p>`],
  [
    'a table',
    `<w:tbl><w:tblGrid><w:gridCol w:w="900"/></w:tblGrid><w:tr><w:trPr><w:ins w:id="9" ${by}/></w:trPr><w:tc><w:p>${place}</w:p></w:tc></w:tr></w:tbl><w:p/>`,
  ],
])('a document can be saved after other words have taken the place of changes inside of %s', (_, changed) => {
  const lines = `<w:p><w:ins w:id="8" ${by}>${place}</w:ins></w:p>${changed}`
  const edits: ((kernel: WordKernel) => DocxCommand)[] = [
    (kernel) => ({ type: 'footnote.edit', footnoteId: kernel.document.footnotes[0]!.id, text: 'Quay' }),
    ({ document: { sections } }) => ({
      type: 'headerFooter.set',
      kind: 'header',
      sectionId: sections[0]!.id,
      content: [{ runs: [{ text: 'Quay' }] }],
    }),
    ...[0, 1, 2, 3].map((at) => (kernel: WordKernel): DocxCommand => ({
      type: 'revision.accept',
      revisionIds: [kernel.document.revisions[at]!.id],
    })),
  ]
  for (const edit of edits) {
    const kernel = openBeside(lines)
    run(kernel, edit(kernel))
    expect(() => kernel.save()).not.toThrow()
  }
})

test('a page number that somebody has added to a header is gone for good once that is rejected', () => {
  const number = `<w:p>${place}<w:ins w:id="9" ${by}><w:fldSimple w:instr=" PAGE "><w:r><w:t>1</w:t></w:r></w:fldSimple></w:ins></w:p>`
  const kernel = openBeside(number)
  run(kernel, { type: 'revision.reject' })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(again.document.sections[0]!.header!.text).toBe('Kiel')
})

test('a refused format comes back from the saved file as it was written there', () => {
  const looks =
    '<w:pPr><w:framePr w:w="4000" w:hRule="auto"/><w:kinsoku w:val="0"/><w:jc w:val="left"/><w:rPr><w:b/><w:snapToGrid w:val="0"/></w:rPr></w:pPr>'
  const letters = '<w:rPr><w:b/><w:snapToGrid w:val="0"/></w:rPr>'
  const kernel = openDocument(`<w:p>${looks}<w:r>${letters}<w:t>One two</w:t></w:r></w:p>${body('three')}`)
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'text.format', range: range(kernel, 0, 0, 1, 2), format: { italic: true } }, tracked)
  run(kernel, { type: 'paragraph.format', blockIds: [ids(kernel)[0]!], format: { alignment: 'center' } }, tracked)
  // Twice saved, the second time with a look that was read as a former one.
  const again = new WordKernel()
  again.open(kernel.save())
  run(again, { type: 'text.insert', at: at(again, 0, 7), text: '!' })
  again.open(again.save())
  run(again, { type: 'revision.reject', revisionIds: again.document.revisions.map(({ id }) => id) })
  const xml = documentXml(again)
  expect([xml.includes(looks), xml.includes(`<w:r>${letters}<w:t>One two`)]).toEqual([true, true])
})

test.each([
  ['a plain text', ''],
  ['somebody else’s new sentence', '<w:ins w:id="9" w:author="Bob" w:date="2026-01-05T10:00:00Z">'],
])('letters typed in an equation of %s are tracked beside the former equation', (_, start) => {
  const formula = '<m:oMath><m:r><m:t>a+b</m:t></m:r></m:oMath>'
  const text = `<w:r><w:t xml:space="preserve">Price: </w:t></w:r>${formula}<w:r><w:t xml:space="preserve"> net</w:t></w:r>`
  const kernel = openDocument(`<w:p>${start}${text}${start && '</w:ins>'}</w:p>`)
  run(kernel, { type: 'tracking.set', enabled: true })
  const nodes = (one: WordKernel) => {
    const found: EquationNode[] = []
    walkInlineNodes(one.document.blocks, (node) => void (node.type === 'math' && found.push(node)))
    return found
  }
  const equations = (one: WordKernel) => nodes(one).map(({ textFallback }) => textFallback)
  const mathId = nodes(kernel)[0]!.id
  for (const letters of ['a+bc', 'a+bcd']) {
    run(kernel, { type: 'math.replace', mathId, input: { kind: 'linear', text: letters } })
  }
  expect(equations(kernel)).toEqual(['a+b', 'a+bcd'])
  const former = nodes(kernel)[0]!.id
  const again = { type: 'math.replace', mathId: former, input: { kind: 'linear', text: 'x' } } as const
  expect(() => run(kernel, again)).toThrow('is deleted')
  const settled = (type: 'revision.accept' | 'revision.reject') => {
    const again = new WordKernel()
    again.open(kernel.save())
    const own = again.document.revisions.filter(({ author }) => author !== 'Bob').map(({ id }) => id)
    run(again, { type, revisionIds: own })
    return [...equations(again), texts(again)]
  }
  expect([settled('revision.accept'), settled('revision.reject')]).toEqual([
    ['a+bcd', ['Price: \uFFFC net']],
    ['a+b', ['Price: \uFFFC net']],
  ])
})
