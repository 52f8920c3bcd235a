/*
 * Checks how far a selection reaches when it is moved, copied, struck or cut, depending on whether
 * a click chose the paragraph as one thing and whether changes are tracked. Each test makes its
 * own object, since the noted id is state that lasts between calls; what is noted decides the
 * result as much as the selection does.
 */
import { expect, test } from 'vitest'
import {
  blockPlainText,
  createBlankDocument,
  createParagraph,
  type InlineNode,
  type TableBlock,
  type WordDocument,
} from '@/word/model'
import { createChosenParagraph } from './chosen-paragraph'

/**
 * Both texts have four letters, so offset 4 is the end of either paragraph.
 */
const document = { ...createBlankDocument('Steps'), blocks: ['a', 'b'].map((id) => createParagraph(id, 'step')) }
const selection = (blockId: string, from: number, to: number) => ({
  anchor: { blockId, offset: from },
  focus: { blockId, offset: to },
})

// The end moves to the start of the next paragraph only if the paragraph is noted, all its text is
// selected and another paragraph follows. Each of the last three rows lacks one of these.
test.each<[name: string, noted: string | undefined, chosen: [string, number, number], end: [string, number]]>([
  ['a paragraph that a triple click chose', 'a', ['a', 0, 4], ['b', 0]],
  ['the same text chosen by keys', undefined, ['a', 0, 4], ['a', 4]],
  ['a part of it', 'a', ['a', 0, 3], ['a', 3]],
  ['the last one', 'b', ['b', 0, 4], ['b', 4]],
])('%s', (_name, noted, chosen, [blockId, offset]) => {
  const paragraph = createChosenParagraph()
  paragraph.note(noted)
  expect(paragraph.withEnd(document, selection(...chosen)).focus).toEqual({ blockId, offset })
})

test('the last paragraph is copied with an end of its own', () => {
  const paragraph = createChosenParagraph()
  const copied = () => paragraph.fragment(document, selection('b', 0, 4))!.blocks.map(blockPlainText)
  expect(copied()).toEqual(['step'])
  // No paragraph follows 'b', so its range can't reach past its end. An empty paragraph is added
  // to the fragment instead.
  paragraph.note('b')
  expect(copied()).toEqual(['step', ''])
})

test('keys strike it with its end where changes are tracked, unless all of it is new', () => {
  const paragraph = createChosenParagraph()
  paragraph.note('a')
  const struck = (one: WordDocument) => paragraph.struck(one, selection('a', 0, 4)).focus
  const tracked = { ...document, trackChanges: true }
  const [step, next] = document.blocks
  // All the text is now an insertion. Striking it leaves nothing to be seen, so the selection
  // comes back as it was, although changes are tracked.
  const children: InlineNode[] = [
    { id: 'r', type: 'revision', revisionId: 'r', changeType: 'insert', children: step!.children },
  ]
  expect([struck(document), struck(tracked), struck({ ...tracked, blocks: [{ ...step!, children }, next!] })]).toEqual([
    { blockId: 'a', offset: 4 },
    { blockId: 'b', offset: 0 },
    { blockId: 'a', offset: 4 },
  ])
})

test('before a table it is struck and cut whole where changes are tracked', () => {
  const table: TableBlock = { id: 't', type: 'table', rows: [] }
  const tracked = { ...document, blocks: [document.blocks[0]!, table], trackChanges: true }
  const paragraph = createChosenParagraph()
  // A function, because the same calls are made before and after the paragraph is noted.
  const commands = () => [
    paragraph.struckAtTable(tracked, selection('a', 0, 4)),
    paragraph.removal(tracked, selection('a', 0, 4)),
  ]
  expect(commands()[0]).toBeUndefined()
  paragraph.note('a')
  // The caret goes to the start of the paragraph, which stays in place while its deletion is only
  // marked.
  const whole = [
    { type: 'paragraph.delete', blockIds: ['a'] },
    { type: 'selection.set', selection: selection('a', 0, 0) },
  ]
  expect(commands()).toEqual([whole, whole])
})

test('several paragraphs are struck and cut with their last end where changes are tracked', () => {
  const blocks = ['a', 'b', 'c'].map((id) => createParagraph(id, 'step'))
  // Selected backwards, so the last paragraph has to be found by the order of the document and not
  // by the focus.
  const range = { anchor: { blockId: 'b', offset: 4 }, focus: { blockId: 'a', offset: 0 } }
  const ends = (trackChanges: boolean) => {
    const one = { ...document, blocks, trackChanges }
    // Nothing is noted here: for several paragraphs, tracking alone decides about the last end.
    // The methods don't use `this`, so they can be taken out of the object.
    const { struck, removal } = createChosenParagraph()
    return [struck(one, range), ...removal(one, range).map((command) => 'range' in command && command.range)]
  }
  const whole = { anchor: { blockId: 'a', offset: 0 }, focus: { blockId: 'c', offset: 0 } }
  expect([ends(false), ends(true)]).toEqual([
    [range, range],
    [whole, whole],
  ])
})
