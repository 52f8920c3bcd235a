/*
 * Checks how copied content takes on the look of the place it is pasted into, and what it keeps of
 * its own. Each test builds a one-paragraph document as the destination, runs a fragment through
 * matchingFragment and compares the resulting formats. Lists, lines with tabs, shaded cells and
 * other cells each follow a rule of their own.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, paragraphsOf } from '@/word/model'
import { matchingFragment } from './matching-format'

test('text that matches an indented place keeps the shape of its lists, its links and its emphasis', () => {
  // The indent of 90 must reach the plain paragraph but not the list item, whose own 54 and -18
  // hold its words behind the marker. The alignment reaches both.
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
  // Marks the group as still showing its prompt, which is what turns the text inside it grey.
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
  // toMatchObject lets extra properties pass, so what must be gone is looked for in the serialised
  // blocks.
  expect(JSON.stringify(blocks)).not.toMatch(/Shout|fontSizePt|highlight/)
})

test('lines with tabs keep their stops, so that blanks to fill in stay as long as they were', () => {
  // The space after is there to be dropped: only the tab stops may outlast the paragraph format of
  // the destination.
  const format = { tabStops: [{ positionPt: 225, alignment: 'left' }], spaceAfterPt: 3 } as const
  const blank = { id: 'blank', type: 'tab', format: { underline: 'single' } } as const
  const lines = [
    { ...createParagraph('line'), format, children: [blank] },
    { ...createParagraph('text', 'Name'), format },
  ]
  const document = { ...createBlankDocument('Report'), blocks: [createParagraph('place')] }
  const { blocks } = matchingFragment({ version: 1, blocks: lines }, document, { blockId: 'place', offset: 0 })
  // The second line has the same stops but no tab in its text, so it ends up with the empty format
  // of the place.
  expect(paragraphsOf({ blocks }).map((one) => one.format)).toEqual([{ tabStops: format.tabStops }, {}])
})

test('letters of cells that bring their colour along can be read on it', () => {
  const format = { color: '111111', fontSizePt: 9 }
  const text = { id: 'a', type: 'text', text: 'Here', format } as const
  const document = { ...createBlankDocument('Report'), blocks: [{ ...createParagraph('place'), children: [text] }] }
  const words = { id: 'b', type: 'text', text: 'Harbour', format: { color: 'FFFFFF', fontSizePt: 20 } } as const
  // The shading decides whether a cell's letters keep their colour; a table style would do so too,
  // and this table has none.
  const cellOf = (id: string, shading?: string) =>
    ({ id, type: 'tableCell', blocks: [{ ...createParagraph(`${id}-text`), children: [words] }], shading }) as const
  const row = { id: 'row', type: 'tableRow', cells: [cellOf('head', '2E75B6'), cellOf('plain')] } as const
  const fragment = { version: 1, blocks: [{ id: 'table', type: 'table', rows: [row] }] } as const
  // Offset 4 is the end of "Here", so the format of that word is the one to match.
  const { blocks } = matchingFragment(fragment as never, document, { blockId: 'place', offset: 4 })
  // Both cells take the size of 9, but only the shaded one keeps its white letters. The plain one
  // gets 111111 from the place.
  expect(paragraphsOf({ blocks }).map(({ children }) => children[0])).toMatchObject([
    { format: { color: 'FFFFFF', fontSizePt: 9 } },
    { format },
  ])
})

test('figures stay on the right of their columns, and cells take no indent of the text around the table', () => {
  const place = { ...createParagraph('place'), format: { leftIndentPt: 90, spaceAfterPt: 8 } }
  const document = { ...createBlankDocument('Report'), blocks: [place] }
  const format = { alignment: 'right', spaceAfterPt: 0 }
  const cell = {
    id: 'c',
    type: 'tableCell',
    blocks: [{ ...createParagraph('9'), format: { ...format, shading: 'FF0000' } }],
  }
  const fragment = {
    version: 1,
    blocks: [{ id: 't', type: 'table', rows: [{ id: 'r', type: 'tableRow', cells: [cell] }] }],
  }
  const { blocks } = matchingFragment(fragment as never, document, { blockId: 'place', offset: 0 })
  // A space of 0 counts as set and is kept, rather than replaced by the 8 around the table. The
  // paragraph's shading is dropped, and toEqual would also reveal a stray indent of 90.
  expect(paragraphsOf({ blocks })[0]!.format).toEqual(format)
})
