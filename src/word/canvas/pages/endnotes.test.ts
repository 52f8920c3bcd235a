/*
 * Paginates small documents built here, hands the body pages to the endnote placer and checks the
 * pages that come back. The paginator has to run first, since the placer adds notes to pages it is
 * given. One document overflows with notes, the other has a note mark inside a tracked deletion.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type EndnoteReferenceNode, type WordDocument } from '@/word/model'
import { WordPaginator } from '@/word/layout'
import { createEndnotePlacer } from './endnotes'

const note = (id: string, lines: number) => ({
  id,
  text: Array.from({ length: lines }, (_, line) => `${id} ${line}`).join('\n'),
})

function documentWith(notes: readonly { readonly id: string; readonly text: string }[]): WordDocument {
  const paragraph = createParagraph('p', 'Text')
  const references = notes.map(({ id }): EndnoteReferenceNode => ({
    id: `mark-${id}`,
    type: 'endnoteReference',
    endnoteId: id,
  }))
  return {
    ...createBlankDocument(''),
    blocks: [{ ...paragraph, children: [...paragraph.children, ...references] }],
    endnotes: notes,
    settings: {
      endnoteSeparators: { continuationNotice: { paragraphs: [{ runs: [{ text: 'More overleaf' }], format: {} }] } },
    },
  }
}

test('endnotes go on over pages, with what tells so at their ends', () => {
  const document = documentWith([note('a', 3), note('b', 150)])
  const place = createEndnotePlacer()
  const body = new WordPaginator().paginate(document)
  // Held in one object for both calls: the placer compares options by identity, so a fresh literal
  // would have the notes laid out again.
  const options = {}
  const pages = place(body, document, options)
  expect(pages.length).toBeGreaterThan(2)
  expect(pages.map(({ index }) => index)).toEqual([...pages.keys()])
  expect(pages.flatMap(({ endnotes = [] }) => endnotes).filter(({ first }) => first)).toHaveLength(2)
  const shownLines = pages.flatMap(({ endnotes = [] }) => endnotes).length
  // 3 + 150 lines, each a piece of its own; one lost or repeated at a page break would change the
  // sum.
  expect(shownLines).toBe(153)
  const separators = pages.map(({ endnoteSeparator }) => endnoteSeparator!.map(({ id }) => id).join())
  const isContinued = (id: string) => id.includes('continuationSeparator')
  expect(separators.map(isContinued)).toEqual(pages.map((_, index) => index > 0))
  expect(pages.map(({ endnoteNotice }) => endnoteNotice?.length)).toEqual(
    pages.map((_, index) => (index < pages.length - 1 ? 1 : undefined)),
  )
  // What stays the same isn't drawn again.
  const again = place([...body], document, options)
  // The copied array misses the placer's check for the whole document, so equality here rests on
  // what it keeps for each page.
  expect(again.every((page, index) => page === pages[index])).toBe(true)
})

test('endnotes whose mark is deleted go with it, where the change is seen in the text only', () => {
  const document = documentWith([note('a', 1), note('b', 1)])
  const [paragraph] = document.blocks
  if (paragraph?.type !== 'paragraph') throw new Error('no paragraph')
  const by = { type: 'revision', revisionId: 'r', changeType: 'delete' } as const
  const children = paragraph.children.map((node) =>
    node.id === 'mark-a' ? { ...by, id: 'r', children: [node] } : node,
  )
  // The revision must be listed too: with an empty list the placer takes no mark as unseen, and
  // note a would stay in the final view.
  const changed = {
    ...document,
    blocks: [{ ...paragraph, children }],
    revisions: [{ id: 'r', type: 'delete' as const, status: 'pending' as const }],
  }
  const notesIn = (revisions: 'final' | 'markup') =>
    createEndnotePlacer()(new WordPaginator().paginate(changed, { revisions }), changed, { revisions })
      .flatMap(({ endnotes = [] }) => endnotes)
      .map(({ noteId }) => noteId)
  expect([notesIn('final'), notesIn('markup')]).toEqual([['b'], ['a', 'b']])
})
