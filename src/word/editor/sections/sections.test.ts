import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { type ParagraphBlock, paragraphsOf } from '@/word/model'
import { at, caret, openTexts } from '../../session/session.fixture'
import { useDocxSections } from './sections'

test('what is written after a page break stands behind it', async () => {
  const controller = await openTexts(['One'])
  controller.execute(caret('p1', 3))
  const { insertBreak } = useDocxSections({
    snapshot: shallowRef(controller.getSnapshot()),
    applyChanges: (commands: Parameters<typeof controller.transact>[0]) => controller.transact(commands),
  } as never)
  insertBreak('page')
  const { anchor } = controller.getSnapshot().selection!
  controller.execute({ type: 'text.insert', at: anchor, text: 'Two' })
  const shown = ({ children }: ParagraphBlock) => children.map((node) => (node.type === 'text' ? node.text : node.type))
  expect(paragraphsOf(controller.getSnapshot().document).map(shown)).toEqual([['One', 'break'], ['Two']])
  expect(anchor).not.toEqual(at('p1', 3))
  controller.undo()
  controller.undo()
  expect(paragraphsOf(controller.getSnapshot().document)).toHaveLength(1)
})
