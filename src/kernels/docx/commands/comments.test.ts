/*
 * Runs comment commands on small documents built in memory and checks the thread data, the words a
 * comment is anchored to, and what is left after saving. Threads and places are kept apart: what a
 * comment says stands in the document's comment list, its place in anchor nodes among the blocks,
 * and a command has to keep the two in step. Where the file matters, the saved bytes are opened in
 * a fresh kernel, so nothing held in memory can stand in for them. The last cases take comments in
 * text boxes and notes, which are found by another lookup than those of the body.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import { collectCommentAnchors, collectSideComments, type DocxCommand, selectionText } from '@/word/model'
import { body, ids, openDocument, range, run, texts } from '../document.fixture'
import { NAMESPACES } from '../package/new-package'
import { WordKernel } from '../word-kernel'

/**
 * Reads the words from the anchor nodes and not from the range stored in the thread, so an anchor
 * that is lost or moved shows up here.
 */
const anchored = (kernel: WordKernel) =>
  [...collectCommentAnchors(kernel.document.blocks)].map(([, place]) => selectionText(kernel.document, place.range))

/**
 * The four numbers are first paragraph, offset, last paragraph, offset. The new id can be read
 * from the end of the list because `comment.add` appends its thread.
 */
const add = (kernel: WordKernel, ...at: [number, number, number, number]): string => {
  run(kernel, { type: 'comment.add', range: range(kernel, ...at), text: 'Why?' })
  return kernel.document.comments.at(-1)!.id
}

test('a comment stands at its text, is answered, resolved and goes without a trace', () => {
  const kernel = openDocument(body('One two', 'three', 'four'))
  const before = kernel.document.blocks
  // Offset 4 of 'One two' is the start of 'two', and offset 3 of 'three' lies behind 'thr'; the
  // paragraph border between them reads as a line break.
  const id = add(kernel, 0, 4, 1, 3)
  expect(anchored(kernel)).toEqual(['two\nthr'])
  // The edit comes after the reply and the resolving, so it also shows that new text leaves
  // answers and the resolved state alone.
  run(kernel, [
    { type: 'comment.reply', commentId: id, text: 'Because.' },
    { type: 'comment.resolve', commentId: id, resolved: true },
    { type: 'comment.edit', commentId: id, text: 'How?\nAnd when?' },
  ])
  expect(kernel.document.comments).toMatchObject([
    { author: 'Ann', text: 'How?\nAnd when?', resolved: true, modifiedBy: 'Ann', replies: [{ text: 'Because.' }] },
  ])
  run(kernel, { type: 'comment.delete', commentId: id })
  expect(kernel.document.comments).toEqual([])
  // Deep equality with the blocks from before the comment: the anchors must go, and text that was
  // cut in pieces at offsets 4 and 3 must read as one piece again.
  expect(kernel.document.blocks).toEqual(before)
})

test('a comment from the end of a paragraph into the next ones begins there in the file, too', () => {
  const kernel = openDocument(body('One', 'two', 'three'))
  // Offset 3 is the end of 'One', so no letter of that paragraph is covered and the commented text
  // begins with the paragraph border itself.
  add(kernel, 0, 3, 1, 2)
  add(kernel, 0, 3, 2, 0)
  const again = new WordKernel()
  again.open(kernel.save())
  expect(anchored(again)).toEqual(['\ntw', '\ntwo\n'])
  expect(anchored(again)).toEqual(anchored(kernel))
})

test.each([
  ['reject', ['One', 'two', 'three'], ['two']],
  ['accept', ['One', 'three'], []],
] as const)('a comment on a struck clause holds its words: %s', (decision, left, commented) => {
  const kernel = openDocument(body('One', 'two', 'three'))
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[1]!] })
  // With tracking on, the deleted paragraph stays as struck text. A range from offset 0 to 0
  // covers no visible word there, so the comment has to take hold of the struck ones.
  add(kernel, 1, 0, 1, 0)
  const again = new WordKernel()
  again.open(kernel.save())
  // Rejecting the deletion brings 'two' back with its comment; accepting it removes the paragraph,
  // and the comment's place goes with it.
  run(again, { type: `revision.${decision}`, revisionIds: again.document.revisions.map(({ id }) => id) })
  expect([texts(again), anchored(again)]).toEqual([left, commented])
})

test('answers are resolved by themselves, and keep that in the file', () => {
  const kernel = openDocument(body('One'))
  const commentId = add(kernel, 0, 0, 0, 3)
  run(kernel, { type: 'comment.reply', commentId, text: 'Because.' })
  const replyId = kernel.document.comments[0]!.replies![0]!.id
  // The id of an answer is accepted where a thread's id is; the thread itself must stay
  // unresolved.
  run(kernel, { type: 'comment.resolve', commentId: replyId, resolved: true })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) {
    expect(document.comments).toMatchObject([{ resolved: false, replies: [{ resolved: true }] }])
  }
})

test('a thread and an answer of a saved file leave no place in the text when they are deleted', () => {
  const kernel = openDocument(body('One two'))
  const commentId = add(kernel, 0, 0, 0, 3)
  run(kernel, { type: 'comment.reply', commentId, text: 'Because.' })
  const [again, other] = [new WordKernel(), new WordKernel()]
  // Two copies of the same file, because one loses just the answer and the other loses everything.
  for (const one of [again, other]) one.open(kernel.save())
  const [thread] = again.document.comments
  run(again, { type: 'comment.delete', commentId: thread!.replies![0]!.id })
  // In a saved file an answer has a place of its own beside that of its thread. After the answer
  // is deleted, the thread's id must be the one key left.
  expect([...collectCommentAnchors(again.document.blocks).keys()]).toEqual([thread!.id])
  run(other, { type: 'comment.deleteAll' })
  expect([anchored(other), other.document.comments]).toEqual([[], []])
})

// Blank, with a line break, one character above the limit of 256, half of a surrogate pair, and
// not a string at all. The cast below lets the number through the type check.
test.each([' ', 'a\nb', 'a'.repeat(257), '\ud800', 7])('%j is no id of another system', (externalId) => {
  const kernel = openDocument(body('One'))
  const command = { type: 'comment.add', range: range(kernel, 0, 0, 0, 3), text: 'Why?', externalId } as DocxCommand
  expect(() => run(kernel, command)).toThrow('printable')
})

test('a comment goes with its text, also when both come and go at once', () => {
  const kernel = openDocument(body('One', 'two'))
  // Both commands go in one run, so the comment has to be dropped although it was not there when
  // the run began.
  run(kernel, [
    { type: 'comment.add', range: range(kernel, 1, 0, 1, 3), text: 'Why?' },
    { type: 'paragraph.delete', blockIds: [kernel.document.blocks[1]!.id] },
  ])
  expect(kernel.document.comments).toEqual([])
})

test('a thread whose paragraph is deleted goes, and undo brings it back', () => {
  const kernel = openDocument(body('One', 'two'))
  add(kernel, 1, 0, 1, 3)
  run(kernel, { type: 'paragraph.delete', blockIds: [kernel.document.blocks[1]!.id] })
  expect(kernel.document.comments).toEqual([])
  // One step back restores the paragraph and the thread together, since the thread was dropped by
  // the same run that deleted its paragraph.
  kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
  expect(kernel.document.comments).toHaveLength(1)
})

test.each<[string, string[]]>([
  ['2', ['One 2', 'three']],
  ['2\n3', ['One 2', '3', 'three']],
])('replaces commented text by %j, and the comment stays there', (text, expected) => {
  const kernel = openDocument(body('One two', 'three'))
  const commentId = add(kernel, 0, 4, 0, 7)
  // The command names the text it expects to replace. With 'other' it must fail and change
  // nothing, otherwise the second call with 'two' would fail as well.
  const replace = (expectedText: string): DocxCommand => ({
    type: 'comment.replaceAnchoredContent',
    commentId,
    expectedText,
    text,
  })
  expect(() => run(kernel, replace('other'))).toThrow('The commented text has changed.')
  run(kernel, replace('two'))
  expect(texts(kernel)).toEqual(expected)
  expect(anchored(kernel)).toEqual([text])
})
test('a comment stays with the text that a suggestion puts in the place of its own', () => {
  const kernel = openDocument(body('One two'))
  const commentId = add(kernel, 0, 4, 0, 7)
  const command: DocxCommand = { type: 'comment.replaceAnchoredContent', commentId, expectedText: 'two', text: '2' }
  run(kernel, command, { intents: [{ tracked: true }] })
  // Picks the change types out of the serialised blocks in document order: the struck 'two' must
  // stand before the inserted '2'.
  const changes = JSON.stringify(kernel.document.blocks).match(/(?<="changeType":")\w+/g)
  expect(changes).toEqual(['delete', 'insert'])
  run(kernel, { type: 'revision.accept' })
  expect([texts(kernel), anchored(kernel)]).toEqual([['One 2'], ['2']])
})

// In 'One two three four' the comment covers 4 to 13, 'two three'. `isAtEnd` marks the cases where
// the typing happens at the end of what the comment still covers; there the command has to name
// the comment to stay inside it.
test.each<[where: string, from: number, to: number, isAtEnd: boolean, said: string, commented: string]>([
  ['all its words', 4, 13, true, 'One 2nd four', '2nd'],
  ['its first word', 4, 7, false, 'One 2nd three four', '2nd three'],
  ['its last word', 8, 13, true, 'One two 2nd four', 'two 2nd'],
])('a comment stays on what is typed over %s', (_, from, to, isAtEnd, said, commented) => {
  for (const tracked of [false, true]) {
    const kernel = openDocument(body('One two three four'))
    const commentId = add(kernel, 0, 4, 0, 13)
    const blockId = ids(kernel)[0]!
    const typed = (text: string, offset: number): DocxCommand => {
      return { type: 'text.insert', at: { blockId, offset }, text, ...(isAtEnd && { commentId }) }
    }
    const intents = { intents: [{ tracked }, { tracked }] }
    // The deletion and the first character come in one run, the rest in a second, as in typing.
    // The second offset is `from + 1` with tracking too, so struck words take up no offsets.
    run(kernel, [{ type: 'text.delete', range: range(kernel, 0, from, 0, to) }, typed('2', from)], intents)
    run(kernel, typed('nd', from + 1), { intents: [{ tracked }] })
    if (tracked) {
      // Still one deletion and one insertion: 'nd' must join the suggestion that '2' began.
      const changes = JSON.stringify(kernel.document.blocks).match(/(?<="changeType":")\w+/g)
      expect(changes).toEqual(['delete', 'insert'])
    }
    run(kernel, { type: 'revision.accept' })
    expect([texts(kernel), anchored(kernel)]).toEqual([[said], [commented]])
  }
})

/**
 * The same commented paragraph is put inside a text box and inside a footnote, with comment id 0
 * pointing into the comments part.
 */
const paragraph = `<w:p><w:commentRangeStart w:id="0"/><w:r><w:t>here</w:t></w:r><w:commentRangeEnd w:id="0"/><w:r><w:commentReference w:id="0"/></w:r></w:p>`
const box = `<w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="box"/><a:graphic><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/><wps:spPr/><wps:txbx><w:txbxContent>${paragraph}</w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing>`
const note = `<w:footnotes${NAMESPACES}><w:footnote w:id="2">${paragraph}</w:footnote></w:footnotes>`
const comments = `<w:comments${NAMESPACES}><w:comment w:id="0" w:author="Bob"><w:p><w:r><w:t>Why?</w:t></w:r></w:p></w:comment></w:comments>`

test.each([
  ['a text box', box, 'word/document.xml'],
  ['a note', '<w:footnoteReference w:id="2"/>', 'word/footnotes.xml'],
])('a comment about text in %s has a place, can be answered and is deleted whole', (_, content, path) => {
  const part = (kind: string, text: string) => {
    const type = `application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml`
    return { path: `word/${kind}.xml`, kind, type, text }
  }
  const kernel = openDocument({
    body: `<w:p><w:r><w:t>a</w:t></w:r><w:r>${content}</w:r></w:p>`,
    parts: [part('comments', comments), part('footnotes', note)],
  })
  const [blockId] = ids(kernel)
  const commentId = kernel.document.comments[0]!.id
  // A text box or a note reference counts as one character of its paragraph. It stands behind 'a',
  // so the comment's place in the body is 1 to 2.
  expect(collectSideComments(kernel.document).get(commentId)).toEqual({
    anchor: { blockId, offset: 1 },
    focus: { blockId, offset: 2 },
  })
  // Saves anew on each call and reads the raw XML of the part that holds the commented text.
  const written = () => new OpenXmlPackage(kernel.save()).load(path)!
  run(kernel, { type: 'comment.reply', commentId, text: 'Because.' })
  // One reference for the thread and one for the answer, both inside the box or note.
  expect(written().match(/<w:commentReference /g)).toHaveLength(2)
  run(kernel, { type: 'comment.delete', commentId })
  // The search for 'w:comment' also catches range starts, range ends and references, while the
  // commented word itself has to stay.
  expect([written().includes('here'), written().includes('w:comment')]).toEqual([true, false])
})
