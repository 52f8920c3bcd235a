/*
 * Feeds one unordered list with a locked answer, a settled thread and a circle to
 * toPdfCommentItems, and checks the order and the rights that come out.
 */
import { expect, it } from 'vitest'
import type { PdfComment } from '../editing/records'
import { toPdfCommentItems } from './comment-items'

const comment = (id: string, parentId?: string, facts: Partial<PdfComment> = {}): PdfComment => ({
  id,
  type: 'Text',
  pageNumber: 1,
  rect: { x: 0, y: 0, width: 0.1, height: 0.1 },
  contents: id,
  author: '',
  subject: '',
  date: '',
  done: false,
  editable: true,
  ...(parentId && { parentId }),
  ...facts,
})

it('puts answers behind what they answer, and protects what others have locked', () => {
  const items = toPdfCommentItems(
    [
      comment('answer', 'root'),
      comment('root', undefined, { done: true }),
      comment('locked', 'answer', { editable: false }),
      comment('a', 'b'),
      comment('b', 'a'),
    ],
    'Somebody',
    false,
  )
  // The locked comment blocks deletion of itself, of the answer above it and of the root. The
  // root's done state passes to its whole thread and ends replies. In the circle, the comment met
  // first loses its parent and serves as the root.
  expect(items.map(({ id, parentId, done, canDelete, canReply }) => [id, parentId, done, canDelete, canReply])).toEqual(
    [
      ['root', undefined, true, false, false],
      ['answer', 'root', true, false, false],
      ['locked', 'answer', true, false, false],
      ['a', undefined, false, true, true],
      ['b', 'a', false, true, true],
    ],
  )
  expect(items[0]!.authorName).toBe('Somebody')
})
