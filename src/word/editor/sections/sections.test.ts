import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { blockPlainText, type ParagraphBlock, paragraphsOf } from '@/word/model'
import { at, caret, openTexts } from '../../session/session.fixture'
import { sectionBreakAt, useDocxSections } from './sections'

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

test.each<[name: string, paragraph: string, offset: number, expected: string[]]>([
  ['before a paragraph at whose start the caret stands', 'p2', 0, ['One', '|', 'Two']],
  ['before the first one too', 'p1', 0, ['', '|', 'One', 'Two']],
  ['else behind it', 'p1', 2, ['One', '|', '', 'Two']],
])('a section break goes %s', async (_name, paragraph, offset, expected) => {
  const controller = await openTexts(['One', 'Two'])
  controller.transact(sectionBreakAt(controller.getSnapshot().document, at(paragraph, offset)))
  const { blocks } = controller.getSnapshot().document
  expect(blocks.map((block) => (block.type === 'sectionBreak' ? '|' : blockPlainText(block)))).toEqual(expected)
})
