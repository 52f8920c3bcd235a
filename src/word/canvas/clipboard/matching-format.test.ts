import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph } from '@/word/model'
import { matchingFragment } from './matching-format'

test('text that matches an indented place keeps the shape of its lists, its links and its emphasis', () => {
  const place = { ...createParagraph('place'), styleId: 'Body', format: { leftIndentPt: 90, alignment: 'right' } }
  const document = { ...createBlankDocument('Report'), blocks: [place] }
  const item = {
    ...createParagraph('item'),
    styleId: 'Foreign',
    format: { listType: 'bullet', listLevel: 1, leftIndentPt: 54, firstLineIndentPt: -18, alignment: 'center' },
    children: [
      { id: 'a', type: 'text', text: 'web', format: { characterStyleId: 'Hyperlink', fontSizePt: 20 } },
      { id: 'b', type: 'text', text: 'loud', format: { bold: true, characterStyleId: 'Shout' } },
      { id: 'c', type: 'text', text: 'button', format: { highlight: '111111', color: 'FFD166' } },
      { id: 'd', type: 'inlineGroup', children: [{ id: 'e', type: 'text', text: 'Your name', format: {} }] },
    ],
  } as const
  const contentControls = [{ id: '7', inlineNodeId: 'd', importedShowingPlaceholder: true }] as const
  const fragment = { version: 1, blocks: [item, createParagraph('last')], styles: [], contentControls } as const
  const { blocks } = matchingFragment(fragment, document, { blockId: 'place', offset: 0 })
  const { listType, listLevel, leftIndentPt, firstLineIndentPt } = item.format
  expect(blocks).toMatchObject([
    {
      styleId: 'Body',
      format: { listType, listLevel, leftIndentPt, firstLineIndentPt, alignment: 'right' },
      children: [
        { format: { characterStyleId: 'Hyperlink' } },
        { format: { bold: true } },
        { text: 'button' },
        // What a field asks for stays grey.
        { children: [{ format: { color: '808080' } }] },
      ],
    },
    { styleId: 'Body', format: place.format },
  ])
  expect(JSON.stringify(blocks)).not.toMatch(/Shout|fontSizePt|highlight/)
})
