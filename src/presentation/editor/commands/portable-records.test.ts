/*
 * Decks are built by running editor actions, saved and opened again as sessions, and the elements
 * of their second slide go through portableRecords. The tests then look at the records, at the
 * problem where something can't leave, and at the names of objects that became pictures. Two of
 * them also paste the records into another deck, save it and open the bytes, so that they check
 * what was written and not only what was in memory.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/pptx'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction, PptxImageElement } from '../../model'
import { applyEditorActions, PptxKernelSession } from '../../session'
import { portableRecords } from './portable-records'

const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * The fixture's second slide, which the tests read back as slides[1].
 */
const slideId = '257'

/** A file whose second slide got these things. */
function deckWith(...actions: EditorAction[]): PptxKernelSession {
  const deck = Deck.create()
  deck.run(...actions)
  // Opening the saved bytes makes the session read media from a written package, which is where
  // portableRecords has to find them.
  return PptxKernelSession.open(OfficeKernelInstance.from(createKernel), deck.kernel.save(), 'deck')
}
const chart = (name: string): EditorAction => ({
  type: 'addChart',
  slideId,
  categories: ['x'],
  series: [{ name, values: [1] }],
})

test('charts, films and their pictures come along whole, whatever the other presentation has under their names', () => {
  const source = deckWith(chart('Ships'), {
    type: 'addMedia',
    slideId,
    kind: 'video',
    src: 'data:video/mp4;base64,AAAA',
    posterSrc: PNG,
  })
  const { records, problem } = portableRecords(source.peekDocument().slides[1]!.elements, source)
  expect(problem).toBeUndefined()
  // The target has a chart of its own, so a pasted chart that still pointed to its old part could
  // show Trains twice.
  const target = deckWith(chart('Trains'))
  applyEditorActions(target, [{ type: 'pasteElements', slideId, elements: records }])
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), target.saveBytes().bytes, 'saved')
  const { elements } = saved.peekDocument().slides[1]!
  expect(elements.flatMap((one) => (one.type === 'chart' ? one.chart!.series[0]!.name : []))).toEqual([
    'Trains',
    'Ships',
  ])
  const film = elements.find((one) => one.type === 'media')!
  // Four base64 characters hold three bytes, so AAAA comes back with length 3. The picture is
  // longer than 60 bytes, which shows that film and poster weren't mixed up.
  expect(saved.readPart({ sourcePath: film.sourcePath!, relId: film.relId! })).toHaveLength(3)
  expect(saved.readPart({ sourcePath: film.sourcePath!, relId: film.posterRelId! })!.length).toBeGreaterThan(60)
})

test.each([
  ['a missing picture', { type: 'image', sourcePath: 'ppt/slides/slide1.xml', relId: 'rId99' }, 'missing-media-part'],
] as const)('%s says why it can’t leave', (_, element, code) => {
  // An image without src is looked up by sourcePath and relId, and the deck has nothing under
  // rId99.
  const { problem } = portableRecords([{ id: '1', name: 'Figures', ...element }], deckWith(chart('S')))
  expect(problem).toMatchObject({ code, name: 'PptxUnsupportedMediaError' })
})

test('an embedded object comes as its picture', () => {
  const source = deckWith({ type: 'addImage', slideId, src: PNG })
  const { relId: iconRelId, sourcePath, ...picture } = source.peekDocument().slides[1]!.elements[0] as PptxImageElement
  // The picture's relation becomes the icon's. The object's own rId9 is never read.
  const object = { ...picture, type: 'object', iconRelId, sourcePath, progId: 'Package', relId: 'rId9' } as const
  const { records, problem, pictured } = portableRecords([object], source)
  expect([problem, pictured]).toEqual([undefined, [picture.name]])
  expect(records).toMatchObject([{ type: 'image', src: PNG, width: picture.width }])
  // A field that is merely undefined would still count as a property here, so it has to be gone.
  expect(records[0]).not.toHaveProperty('progId')
})

test('a chart of the newer kinds brings the picture that programs show which don’t know it', () => {
  const chartXml =
    '<cx:chartSpace xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex"><cx:chartData/><cx:chart>' +
    '<cx:plotArea><cx:plotAreaRegion><cx:series layoutId="waterfall"/></cx:plotAreaRegion></cx:plotArea></cx:chart></cx:chartSpace>'
  const waterfall = { id: '1', type: 'chart', x: 10, y: 20, width: 400, height: 300, chartXml, posterSrc: PNG } as const
  const [source, target] = [deckWith({ type: 'pasteElements', slideId, elements: [waterfall] }), deckWith()]
  const { records } = portableRecords(source.peekDocument().slides[1]!.elements, source)
  expect(records).toMatchObject([{ type: 'chart', posterSrc: PNG }])
  applyEditorActions(target, [{ type: 'pasteElements', slideId, elements: records }])
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), target.saveBytes().bytes, 'saved')
  // Sending the saved slide through once more turns its poster back into a data URL that can be
  // compared with PNG.
  const [found] = portableRecords(saved.peekDocument().slides[1]!.elements, saved).records
  expect(found).toMatchObject({ type: 'chart', x: 10, posterSrc: PNG })
})
