import { expect, test } from 'vitest'
import { at, caret, insert, openTexts, textsOf } from '../session.fixture'

test('one undo takes back all that was typed in the place of what a field asks for', async () => {
  const editor = await openTexts(['Name: Ada'])
  editor.execute({ type: 'contentControl.insert', range: { anchor: at('p1', 6), focus: at('p1', 9) } })
  const { id } = editor.getDocument().contentControls[0]!
  const fill = { type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'B' }] } as const
  editor.transact([fill, caret('p1', 7)], { timestamp: 0 })
  editor.transact([insert('p1', 7, 'e')], { timestamp: 100 })
  editor.transact([insert('p1', 8, 'n')], { timestamp: 200 })
  expect(textsOf(editor)).toEqual(['Name: Ben'])
  editor.undo()
  expect(textsOf(editor)).toEqual(['Name: Ada'])
})
