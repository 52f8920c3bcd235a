import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type DocxCommand, type ParagraphBlock } from '@/word/model'
import { createTyping } from './typing'

const pageEnd = { id: 'break', type: 'break', breakType: 'page' } as const
const first: ParagraphBlock = {
  ...createParagraph('p1', 'One'),
  children: [...createParagraph('p1', 'One').children, pageEnd],
}
const blocks = [first, createParagraph('p2', 'Two')]

test.each([
  ['deleteBackward', 'p2', 0],
  ['deleteForward', 'p1', 3],
] as const)('%s between two pages joins them', (gesture, blockId, offset) => {
  const written: DocxCommand[] = []
  const caret = { anchor: { blockId, offset }, focus: { blockId, offset } }
  const typing = createTyping({
    props: { document: { ...createBlankDocument('Test'), blocks } },
    ranges: { paragraphContainer: (id: string) => ({ blocks, index: blocks.findIndex((one) => one.id === id) }) },
    editingRange: () => caret,
    write: (commands: readonly DocxCommand[]) => written.push(...commands),
  } as never)
  typing[gesture](caret)
  expect(written).toEqual([
    { type: 'break.delete', breakId: 'break' },
    { type: 'paragraph.merge', firstBlockId: 'p1', secondBlockId: 'p2' },
  ])
})
