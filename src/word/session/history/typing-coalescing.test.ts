/*
 * Types over "Ada" in a field and expects a single undo to bring it back. The first letter arrives
 * as a replacement with a caret behind it, so that caret, not an inserted text, tells where typing
 * goes on. Explicit timestamps keep the steps within the 750 ms that joining allows.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph } from '@/word/model'
import { at, caret, insert, openTexts, textsOf } from '../session.fixture'

test('one undo takes back all that was typed in the place of what a field asks for', async () => {
  const editor = await openTexts(['Name: Ada'])
  editor.execute({ type: 'contentControl.insert', range: { anchor: at('p1', 6), focus: at('p1', 9) } })
  const { id } = editor.getDocument().contentControls[0]!
  const fill = { type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'B' }] } as const
  // "B" fills offset 6, so the caret at 7 is where "e" must go in to join. This step has no
  // text.insert, so it can't join the insertion of the control before it, and undo leaves the
  // control's step alone.
  editor.transact([fill, caret('p1', 7)], { timestamp: 0 })
  editor.transact([insert('p1', 7, 'e')], { timestamp: 100 })
  editor.transact([insert('p1', 8, 'n')], { timestamp: 200 })
  expect(textsOf(editor)).toEqual(['Name: Ben'])
  editor.undo()
  expect(textsOf(editor)).toEqual(['Name: Ada'])
})

test('one undo takes back what was typed over the text of an older form', async () => {
  const field = { id: 'f', type: 'field', fieldType: 'FORMTEXT', instruction: 'FORMTEXT', formField: {} } as const
  const { children, ...paragraph } = createParagraph('p1', 'Ada')
  const document = {
    ...createBlankDocument('Form'),
    blocks: [{ ...paragraph, children: [{ ...field, children }] }],
    documentProtection: { mode: 'forms', enforcement: true },
  } as const
  const editor = await openTexts([], { document })
  const gone = { type: 'text.delete', range: { anchor: at('p1', 0), focus: at('p1', 3) } } as const
  // "Ada" becomes "AdaB", then "B" once 0 to 3 are gone, which leaves the caret at 1. The deletion
  // after the insertion rules out reading the end from the inserted text: that would give 4, and
  // "en" at 1 wouldn't join.
  editor.transact([insert('p1', 3, 'B'), gone, caret('p1', 1)], { timestamp: 0 })
  editor.transact([insert('p1', 1, 'en')], { timestamp: 100 })
  expect(textsOf(editor)).toEqual(['Ben'])
  editor.undo()
  expect(textsOf(editor)).toEqual(['Ada'])
})
