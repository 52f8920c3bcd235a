/*
 * Checks how text is fitted to its box and how tables are edited, with a real kernel under the
 * session. The tests open the fixture deck, change its first slide through applyEditorActions and
 * read the result from peekDocument. Those that fit text set a measurer first, because the kernel
 * gets its sizes from there. The expected scales therefore rest on the figures of measureText,
 * too, and may move when it changes.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/pptx'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { paragraphText, type PptxTableElement, type PptxTextElement } from '../model'
import { applyEditorActions, PptxKernelSession } from './session'
import { measureText } from './text-layout'

/**
 * Stands for a size that another program has found; our own measuring may come to a different one.
 */
const autoFit = { type: 'normal', fontScale: 85, lineSpacingReduction: 20 } as const

test.each([
  ['Boats', true],
  ['Ships and a great many boats that need more lines than there were before', false],
])('a text that was made smaller elsewhere keeps its size while it takes the same room: %s', (text, isKept) => {
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), Deck.create().kernel.save(), 'deck')
  session.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const { id: slideId } = session.peekDocument().slides[0]!
  const [elementId, box] = [`${slideId}.70`, { x: 0, y: 0, width: 200, height: 60 }]
  const shown = () => session.peekDocument().slides[0]!.elements.find(({ id }) => id === elementId)
  applyEditorActions(session, [
    { type: 'addTextBox', slideId, id: elementId, text: `Ships\nand\nharbours`, ...box },
    { type: 'updateTextBoxFormat', slideId, elementIds: [elementId], autoFit },
  ])
  expect(shown()).toMatchObject({ autoFit })
  // Both actions belong in one call, as the new text is compared with the deck from before the
  // call. 'Boats' leaves three lines as high as before, so the element is skipped and keeps its
  // 85. The longer text breaks into more lines, takes more room and is fitted anew.
  applyEditorActions(session, [
    { type: 'rewriteSlideText', slideId, elementId, text: `${text}\nand\nharbours` },
    { type: 'autoFitTextToBox', slideId, elementIds: [elementId] },
  ])
  const { fontScale, lineSpacingReduction } = (shown() as PptxTextElement).autoFit!
  // The first value tells whether 85 was kept, not which scale replaced it. The reduction of line
  // spacing is 20 in both cases.
  expect([fontScale === 85, lineSpacingReduction]).toEqual([isKept, 20])
})

// Text at the bottom grows upwards and would leave a slide at its top; text at the top grows
// downwards and would leave it below. Both have to shrink to 75. Text at the top of a box that
// begins above the slide stays at 100, since smaller letters wouldn't move its beginning.
test.each([
  ['b', 'above', 75],
  ['t', 'above', 100],
  ['t', 'below', 75],
] as const)('text at "%s" of a box that begins or ends %s the slide stays on it', (anchor, side, fontScale) => {
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), Deck.create().kernel.save(), 'deck')
  session.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const { slides, slideSize } = session.peekDocument()
  const { id: slideId } = slides[0]!
  const elementId = `${slideId}.70`
  // Either way 100 of the 160 pixels lie on the slide: from -60 to 100, or, on a slide 540 high,
  // from 440 to 600.
  const box = { x: 0, y: side === 'above' ? -60 : slideSize.height - 100, width: 300, height: 160 }
  applyEditorActions(session, [
    { type: 'addTextBox', slideId, id: elementId, text: 'Ships\nand\nharbours\nat sea', ...box },
    { type: 'updateTextBoxFormat', slideId, elementIds: [elementId], verticalAlign: anchor },
    { type: 'autoFitTextToBox', slideId, elementIds: [elementId] },
  ])
  const shown = session.peekDocument().slides[0]!.elements.find(({ id }) => id === elementId)
  expect(shown).toMatchObject({ autoFit: { fontScale } })
})

test('a line that never breaks shrinks to the width of its box as it gets longer', () => {
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), Deck.create().kernel.save(), 'deck')
  session.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const { id: slideId } = session.peekDocument().slides[0]!
  const elementId = `${slideId}.70`
  // Calls go on from one another, as they rewrite the same box. The new text comes first, so that
  // fitting measures it and not the old one.
  const scaleOf = (text: string) => {
    applyEditorActions(session, [
      { type: 'rewriteSlideText', slideId, elementId, text },
      { type: 'autoFitTextToBox', slideId, elementIds: [elementId] },
    ])
    const shown = session.peekDocument().slides[0]!.elements.find(({ id }) => id === elementId)
    return (shown as PptxTextElement).autoFit!.fontScale
  }
  // Without wrapping, a text is measured across as well; its height alone would still fit however
  // long the line is.
  applyEditorActions(session, [
    { type: 'addTextBox', slideId, id: elementId, text: 'Ships', x: 0, y: 0, width: 200, height: 60 },
    { type: 'updateTextBoxFormat', slideId, elementIds: [elementId], wrap: 'none', autoFit: { type: 'normal' } },
  ])
  // The scale across is rounded down to steps of 5: a box with room for 0.73 of the line gives
  // floor(14.6) * 5 = 70. The last call shows that a shorter text gets its full size back.
  expect([scaleOf('Ships'), scaleOf('Ships and boats at sea'), scaleOf('Boats')]).toEqual([100, 70, 100])
})

test('lines of a fixed height shrink with their letters, which stay legible', () => {
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), Deck.create().kernel.save(), 'deck')
  session.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const { id: slideId } = session.peekDocument().slides[0]!
  const elementId = `${slideId}.70`
  // Lines of a fixed height don't get lower with smaller letters by themselves, so the fit has to
  // shrink this height along with them.
  const lineSpacing = { value: 30, unit: 'pt' } as const
  applyEditorActions(session, [
    { type: 'addTextBox', slideId, id: elementId, text: 'Ships\nand\nharbours', x: 0, y: 0, width: 300, height: 110 },
    { type: 'updateParagraphStyle', slideId, elementIds: [elementId], lineSpacing },
    { type: 'autoFitTextToBox', slideId, elementIds: [elementId] },
  ])
  const shown = session.peekDocument().slides[0]!.elements.find(({ id }) => id === elementId)
  expect(shown).toMatchObject({ autoFit: { fontScale: 80, lineSpacingReduction: 20 } })
})

test('text is replaced in cells, too, and what is merged above and below a new row is merged in it', () => {
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), Deck.create().kernel.save(), 'deck')
  const { id: slideId } = session.peekDocument().slides[0]!
  const elementId = `${slideId}.70`
  // Both ends count, so columns 1 to 2 make a span of two.
  const range = { startRow: 0, endRow: 0, startColumn: 1, endColumn: 2 }
  const target = { slideId, elementId }
  applyEditorActions(session, [
    {
      type: 'addTable',
      slideId,
      id: elementId,
      values: [
        ['Date', '3 May\n4 May', ''],
        ['Place', 'Quay', ''],
        ['Note', '', ''],
      ],
    },
    { type: 'mergeTableCells', ...target, range },
    { type: 'mergeTableCells', ...target, range: { ...range, startRow: 1, endRow: 1 } },
    { type: 'replaceText', query: 'May', replacement: 'June' },
    { type: 'insertTableRows', ...target, index: 1 },
    { type: 'insertTableRows', ...target, index: 3 },
  ])
  const table = session.peekDocument().slides[0]!.elements.find(({ id }) => id === elementId) as PptxTableElement
  // The line break made two paragraphs of the cell, and the word is replaced in both.
  expect(table.rows[0]!.cells[1]!.text.map(paragraphText)).toEqual(['3 June', '4 June'])
  // The row put in at 1 lies between two merged rows and is merged like them. The one put in at 3
  // has a merged row above but the unmerged 'Note' below, so its cells stay single. A cell without
  // colSpan counts as 1.
  expect(table.rows.map(({ cells }) => cells[1]!.colSpan ?? 1)).toEqual([2, 2, 2, 1, 1])
})
