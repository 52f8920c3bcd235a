/*
 * Drives comments through a real editor: threads are added, answered, read as snapshots, and their
 * suggestions applied and taken back. The tests share one commented text, "The old word" between
 * two other paragraphs, and check both the document's text and what the thread says of it. Saving
 * and opening again is part of the path, since names and anchors have to survive it.
 */
import { expect, test } from 'vitest'
import { createWordEditorController } from '../index'
import { at, insert, openTexts, textsOf } from '../session.fixture'

/**
 * Covers "old" in "The old word": from offset 4 up to, not including, 7.
 */
const range = { anchor: at('p2', 4), focus: at('p2', 7) }

async function openCommented(operations: readonly Readonly<Record<string, unknown>>[] = []) {
  const editor = await openTexts(['Before', 'The old word', 'After'])
  const suggestion = { version: 1, operations, status: 'pending' } as const
  editor.execute({ type: 'comment.add', range, text: 'Why?', ...(operations.length > 0 && { suggestion }) })
  return { editor, commentId: editor.getDocument().comments[0]!.id }
}

test('a thread is read with its text and what stands around it', async () => {
  const { editor, commentId } = await openCommented()
  editor.execute({ type: 'comment.reply', commentId, text: 'Because.' })
  const replyId = editor.getDocument().comments[0]!.replies![0]!.id
  // Asked for by the reply's id, yet the whole thread comes back. The small length forces a cut on
  // both sides.
  const { anchor, messages } = editor.getCommentThreadSnapshot(replyId, { contextLength: 9 })
  expect(anchor).toMatchObject({ validity: 'valid', text: 'old', blockIds: ['p2'], inTable: false })
  expect(anchor.context).toEqual({
    before: 'fore\nThe ',
    after: ' word\nAft',
    truncatedBefore: true,
    truncatedAfter: true,
  })
  expect(messages.map(({ text, identity }) => [text, identity.reply, identity.wordId])).toEqual([
    ['Why?', false, undefined],
    ['Because.', true, undefined],
  ])
  await editor.save()
  expect(editor.getCommentIdentities().every(({ wordId }) => wordId !== undefined)).toBe(true)
  // All 12 letters go, the commented ones among them, but the paragraph stays, so the anchor is
  // "collapsed" and not "missing".
  editor.execute({ type: 'text.delete', range: { anchor: at('p2', 0), focus: at('p2', 12) } })
  expect(editor.getCommentThreadSnapshot(commentId).anchor).toMatchObject({ validity: 'collapsed', text: '' })
})

test('an applied suggestion and its status are undone together', async () => {
  const { editor, commentId } = await openCommented([{ type: 'text.replace', expectedText: 'old', replacement: 'new' }])
  const { comments } = editor
  const state = () => [textsOf(editor)[1], editor.getDocument().comments[0]?.suggestion?.status]
  comments.applySuggestion(commentId)
  expect(state()).toEqual(['The new word', 'applied'])
  expect(() => comments.applySuggestion(commentId)).toThrow('already applied')
  editor.execute(insert('p1', 0, 'x'))
  // Typing in another paragraph is a newer transaction, which has to be taken back before the
  // suggestion can be.
  expect(() => comments.undoSuggestion(commentId)).toThrow('Only the most recent document transaction')
  editor.undo()
  comments.undoSuggestion(commentId)
  expect(state()).toEqual(['The old word', 'pending'])
  // Offset 5 lies inside "old", which becomes "oxld" and no longer matches the suggestion's
  // expectedText.
  editor.execute(insert('p2', 5, 'x'))
  expect(() => comments.applySuggestion(commentId)).toThrow('The commented text changed')
})

test('text is replaced by what the thread says of it, also where a pending change joins its paragraphs', async () => {
  const editor = await openTexts(['One', 'two', 'three'])
  const range = { anchor: at('p1', 0), focus: at('p2', 3) }
  editor.execute({ type: 'comment.add', range, text: 'Why?' })
  editor.execute({ type: 'tracking.set', enabled: true })
  // With tracking on, the merge is still pending, yet the snapshot reads the two paragraphs
  // without a break between them. The replacement accepts exactly that text as expectedText.
  editor.execute({ type: 'paragraph.merge', firstBlockId: 'p1', secondBlockId: 'p2' } as never)
  const commentId = editor.getDocument().comments[0]!.id
  const { text: expectedText } = editor.getCommentThreadSnapshot(commentId).anchor
  expect(expectedText).toBe('Onetwo')
  const request = { commentId, expectedText, text: 'Both', reply: { text: 'Done.' } }
  const { snapshot, replyId } = editor.comments.replaceAnchoredContent(request)
  expect(snapshot.messages.map(({ text, identity }) => [text, identity.commentId])).toEqual([
    ['Why?', commentId],
    ['Done.', replyId],
  ])
  // Joined before comparing, so the test doesn't depend on how many paragraphs remain while the
  // merge is undecided.
  expect(textsOf(editor).join('')).toBe('Boththree')
})

test('a suggestion is applied in a document that was saved and opened again', async () => {
  const { editor } = await openCommented([{ type: 'text.replace', expectedText: 'old', replacement: 'new' }])
  const again = createWordEditorController()
  const { document } = await again.loadView(await editor.preview())
  again.comments.applySuggestion(document.comments[0]!.id)
  expect(textsOf(again)).toContain('The new word')
})
