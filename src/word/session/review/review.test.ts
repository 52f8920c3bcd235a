/*
 * Runs commands through real controllers under a review policy and checks which go through, which
 * are refused with PermissionDenied, and how the policy's ranges follow the text. The table covers
 * single commands against one range, and the tests after it cover comments loaded from a saved
 * package and the shifting of text ranges. The last test needs no editor: it asks
 * reviewAccessForRange directly about selections over neighbouring ranges.
 */
import { expect, test } from 'vitest'
import {
  createParagraph,
  type DocxCommand,
  type ReviewAccess,
  reviewAccessForRange,
  validateReviewPolicy,
} from '@/word/model'
import { createWordEditorController } from '../index'
import { at, insert, openTexts, textsOf } from '../session.fixture'

const whole = (id: string, access: ReviewAccess) => ({ id, access, blockIds: [id] })
/**
 * The start is part of the id, so two parts of one paragraph stay distinct, such as "p1 0" and "p1
 * 6".
 */
const part = (id: string, access: ReviewAccess, start: number, end: number) => ({
  id: `${id} ${start}`,
  access,
  blockIds: [id],
  textRange: { blockId: id, start, end },
})
/**
 * Offset 3 is the end of both "One" and "Two", so going from p1 to p2 also takes out the boundary
 * between them.
 */
const remove = (from: string, to = from): DocxCommand => ({
  type: 'text.delete',
  range: { anchor: at(from, 0), focus: at(to, 3) },
})

test.each<[string, object, DocxCommand, boolean]>([
  ['an edit', whole('p1', 'edit'), insert('p1', 0, 'x'), true],
  ['a suggestion', whole('p1', 'suggest'), insert('p1', 0, 'x'), true],
  ['elsewhere', whole('p1', 'edit'), insert('p2', 0, 'x'), false],
  ['splitting', whole('p1', 'edit'), { type: 'paragraph.split', at: at('p1', 1) }, true],
  ['joining with the next', whole('p1', 'edit'), remove('p1', 'p2'), false],
  ['inside a part', part('p1', 'edit', 0, 1), insert('p1', 1, 'x'), true],
  ['outside the part', part('p1', 'edit', 0, 1), insert('p1', 3, 'x'), false],
  ['a style for all', whole('p1', 'edit'), { type: 'document.title.set', title: 'x' }, false],
  [
    'a comment',
    whole('p1', 'comment'),
    { type: 'comment.add', range: { anchor: at('p1', 0), focus: at('p1', 1) }, text: 'x' },
    true,
  ],
  [
    'a comment beyond',
    whole('p1', 'comment'),
    { type: 'comment.add', range: { anchor: at('p1', 0), focus: at('p2', 1) }, text: 'x' },
    false,
  ],
])('under review: %s', async (_, range, command, isAllowed) => {
  const editor = await openTexts(['One', 'Two'])
  editor.setReviewPolicy({ ranges: [range] })
  const before = textsOf(editor)
  if (isAllowed) {
    // Text commands must come back tracked even where the access is "edit", while comment commands
    // must not.
    const { tracked } = editor.execute(command).intents[0]!
    expect(tracked).toBe(!command.type.startsWith('comment'))
    // Undoing lets the comparison at the end hold for allowed and refused commands alike.
    editor.undo()
  } else expect(() => editor.execute(command)).toThrow(expect.objectContaining({ code: 'PermissionDenied' }))
  expect(textsOf(editor)).toEqual(before)
})

test('comments from files are protected like new ones', async () => {
  const made = await openTexts(['One', 'Two two'])
  for (const [blockId, from] of [
    ['p1', 0],
    ['p2', 0],
    ['p2', 4],
  ] as const) {
    // Each comment covers three characters: "One", then "Two" at 0 to 3 and "two" at 4 to 7 of the
    // second paragraph.
    const range = { anchor: at(blockId, from), focus: at(blockId, from + 3) }
    made.execute({ type: 'comment.add', range, text: 'x' })
  }
  const editor = createWordEditorController()
  await editor.loadView(await made.save())
  const { blocks, comments } = editor.getDocument()
  // The id is read from the loaded document, as the test doesn't rely on "p2" surviving the save.
  const id = blocks[1]!.id
  const textRange = { blockId: id, start: 4, end: 7 }
  editor.setReviewPolicy({
    ranges: [{ id: 'r', access: 'edit', blockIds: [id], textRange }],
    commentDeletion: 'allow',
  })
  // Each allowed command is undone, so the next one meets the comments as they were loaded. An
  // error with another code fails the test instead of counting as a refusal.
  const isAllowed = (command: DocxCommand) => {
    try {
      editor.execute(command)
    } catch (error) {
      expect(error).toMatchObject({ code: 'PermissionDenied' })
      return false
    }
    editor.undo()
    return true
  }
  const outcomes = comments.map(({ id: commentId }) => [
    isAllowed({ type: 'comment.reply', commentId, text: 'y' }),
    isAllowed({ type: 'comment.resolve', commentId, resolved: true }),
    isAllowed({ type: 'comment.edit', commentId, text: 'y' }),
    isAllowed({ type: 'comment.delete', commentId }),
  ])
  // Only the third comment lies within 4 to 7. Sharing the paragraph isn't enough for the second,
  // and all four actions follow the same rule.
  expect(outcomes).toEqual([false, false, true].map((allowed) => Array(4).fill(allowed)))
  const range = { anchor: at(id, 5), focus: at(id, 8) }
  // The insertion at 5 widens the range from 4–7 to 4–8, so the comment on 5–8 fits only if the
  // second command is judged by the moved range.
  editor.transact([insert(id, 5, '!'), { type: 'comment.add', range, text: 'x' }])
})

test('parts of paragraphs move with the text', async () => {
  const editor = await openTexts(['0123456789'])
  const ranges = [part('p1', 'edit', 0, 4), part('p1', 'edit', 6, 8)]
  editor.setReviewPolicy({ ranges })
  const places = () => editor.getReviewPolicy()!.ranges.map(({ textRange }) => [textRange!.start, textRange!.end])
  editor.execute(insert('p1', 1, 'abc'))
  // Three characters inserted at 1 lie inside the first part, so its end goes from 4 to 7. The
  // second part lies behind them and shifts whole, from 6–8 to 9–11.
  expect(places()).toEqual([
    [0, 7],
    [9, 11],
  ])
  editor.undo()
  expect(places()).toEqual([
    [0, 4],
    [6, 8],
  ])
  // Nothing is expected of the result: the test passes when switching tracking under the policy
  // doesn't throw.
  editor.execute({ type: 'tracking.set', enabled: !editor.getDocument().trackChanges })
})

test('what a selection may be used for', () => {
  const blocks = [createParagraph('a', '0123456789'), createParagraph('b', 'x')]
  const ranges = [part('a', 'comment', 0, 5), part('a', 'edit', 5, 9), { id: 'b', access: 'resolve', blockIds: ['b'] }]
  const policy = validateReviewPolicy({ ranges })
  const access = (from: number, to: number, block = 'a') => {
    const { edit, resolve, comment } = reviewAccessForRange(
      blocks,
      { anchor: at('a', from), focus: at(block, to) },
      policy,
    )
    return { edit, resolve, comment }
  }
  expect(access(6, 8)).toEqual({ edit: true, resolve: true, comment: true })
  // This selection spans the comment part and the edit part, so only what both permit is left.
  expect(access(2, 8)).toEqual({ edit: false, resolve: false, comment: true })
  // No range covers offsets 9 to 10, and one uncovered stretch takes away every kind of access.
  expect(access(2, 10)).toEqual({ edit: false, resolve: false, comment: false })
  expect(access(6, 1, 'b')).toEqual({ edit: false, resolve: false, comment: false })
  expect(() => validateReviewPolicy({ ranges: [{ id: 'z', access: 'edit', zoneId: '1234' }] })).toThrow(
    'must be a UUID: 1234',
  )
})
