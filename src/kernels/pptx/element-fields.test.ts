/*
 * Checks that a value written to a field of an element is still there after saving and opening
 * again. One deck with a text box, an image, a film, a table and a line is built when the module
 * loads, and its saved bytes are the starting point of each case. A case patches one element
 * through `updateElement`, saves, opens the result and looks the element up by its id. The
 * examples are keyed by `WrittenField`, so a field that becomes written has no valid entry until
 * an example is added.
 */
import { expect, test } from 'vitest'
import type { PptxChangeAnswer, PptxElement } from '@/presentation/model'
import type { WrittenField } from './element-fields'
import { Deck } from './kernel.fixture'

const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const FILM = 'data:video/mp4;base64,AAAAGGZ0eXBpc29t'

/** One of each kind, as it comes out of a file. */
function madeDeck(): Deck {
  const deck = Deck.create()
  // The deck begins with slides '256' and '257'. The second one is empty, so the first element of
  // a kind found there is one added below.
  const on = { slideId: '257', x: 10, y: 20 }
  const size = { width: 100, height: 60 }
  deck.run(
    { type: 'addTextBox', ...on, text: 'One' },
    { type: 'addImage', ...on, ...size, src: PNG },
    { type: 'addMedia', ...on, ...size, src: FILM, kind: 'video' },
    {
      type: 'addTable',
      ...on,
      values: [
        ['a', 'b'],
        ['c', 'd'],
      ],
    },
    { type: 'addLine', slideId: '257', x1: 0, y1: 0, x2: 90, y2: 90 },
  )
  // The id is given by the kernel when the table is added, so it has to be read back from slide
  // index 1, which is '257'.
  const { id: elementId } = deck.element('table', 1)
  // The examples set both fields to true, and a case fails if its value is there before the patch,
  // so both have to be off in the starting deck.
  deck.run({ type: 'updateTableStyle', slideId: '257', elementId, firstRow: false, bandedRows: false })
  return deck.saved()
}
const bytes = madeDeck().kernel.save()

type Kind = 'text' | 'connector' | 'image' | 'media' | 'table'
/**
 * A connector has the type 'shape' in the model, so the type alone wouldn't tell it from other
 * shapes.
 */
const kindOf = (element: PptxElement) => (element.type === 'shape' && element.connector ? 'connector' : element.type)

/**
 * `along` goes into the same patch, for fields that need another: a tooltip needs its link, a
 * column gap its columns. `comesBackAs` is for values that are read differently from how they are
 * given: `fillImage` takes a `src` and comes back with the `mediaPath` of the saved picture.
 * Without it, the value itself is expected.
 */
type Example = readonly [of: Kind, value: unknown, along?: Readonly<Record<string, unknown>>, comesBackAs?: unknown]
const cell = { text: [{ runs: [{ text: 'new' }] }] }
/**
 * The points lie in the 100 by 100 box that the `customGeometry` example declares as its own width
 * and height.
 */
const triangle = [
  { type: 'move', x: 0, y: 0 },
  { type: 'line', x: 100, y: 0 },
  { type: 'line', x: 0, y: 100 },
  { type: 'close' },
]
const stops = [
  { position: 0, color: '#112233' },
  { position: 100, color: '#445566' },
]
const shadow = { color: '#112233', blur: 3, offsetX: 4, offsetY: 0 }
const line = { color: '#112233', width: 3 }
const link = { hyperlink: 'https://example.com/' }
const hover = { hoverHyperlink: 'https://example.com/' }

/** For each field that is written: an element that has it, a new value, and what it can't be without. */
const EXAMPLES: Readonly<Record<WrittenField, Example>> = {
  name: ['text', 'Oval'],
  title: ['text', 'An oval'],
  description: ['text', 'A round thing'],
  decorative: ['text', true],
  hidden: ['text', true],
  locks: ['text', { noMove: true }],
  hyperlink: ['text', link.hyperlink],
  hyperlinkAction: ['text', 'ppaction://hlinkshowjump?jump=nextslide'],
  hyperlinkTooltip: ['text', 'More', link],
  hoverHyperlink: ['text', hover.hoverHyperlink],
  hoverHyperlinkAction: ['text', 'ppaction://hlinkshowjump?jump=nextslide'],
  hoverHyperlinkTooltip: ['text', 'More', hover],
  placeholder: ['text', { type: 'body', idx: 7 }],

  x: ['text', 33],
  y: ['text', 33],
  width: ['text', 33],
  height: ['text', 33],
  rotation: ['text', 33],
  flipH: ['text', true],
  flipV: ['text', true],

  shapeType: ['text', 'roundRect'],
  shapeAdjustments: ['text', [{ name: 'adj', value: 20_000 }], { shapeType: 'roundRect' }],
  customGeometry: ['text', { width: 100, height: 100, commands: triangle }],
  fill: ['text', '#445566'],
  fillGradient: ['text', { type: 'linear', angle: 90, stops }],
  fillImage: ['text', { src: PNG }, {}, { mediaPath: 'ppt/media/image3.png' }],
  fillPattern: [
    'text',
    { preset: 'pct20', foreground: '#000000', background: '#FFFFFF', mean: '#808080' },
    { fill: '#808080' },
  ],
  useBackgroundFill: ['text', true],
  line: ['text', line],
  shadow: ['text', shadow],
  innerShadow: ['text', shadow],
  glow: ['text', { color: '#112233', radius: 5 }],
  softEdge: ['text', 5],
  reflection: ['text', { blur: 1, distance: 2, startOpacity: 0.5 }],
  threeD: ['text', { bevelTop: { width: 6, height: 6, type: 'circle' } }],
  connector: ['connector', { type: 'elbow', start: { x: 0, y: 0 }, end: { x: 90, y: 90 } }],

  padding: ['text', { left: 1, top: 2, right: 3, bottom: 4 }],
  verticalAlign: ['text', 'b'],
  anchorCenter: ['text', true],
  textDirection: ['text', 'vert'],
  wrap: ['text', 'none'],
  horizontalOverflow: ['text', 'clip'],
  verticalOverflow: ['text', 'clip'],
  autoFit: ['text', { type: 'normal', fontScale: 90 }],
  textRotation: ['text', 20],
  columns: ['text', 2],
  columnGap: ['text', 10, { columns: 2 }],
  rtlColumns: ['text', true],
  upright: ['text', true],
  fromWordArt: ['text', true],
  forceAntiAlias: ['text', true],
  spaceFirstLastParagraph: ['text', true],
  textWarp: ['text', { type: 'textPlain' }],
  paragraphs: ['text', [{ runs: [{ text: 'Two' }] }]],
  defaultRunStyle: ['text', { bold: true }],

  crop: ['image', { left: 0.1 }],
  fillRect: ['image', { left: 0.1 }],
  imageEffects: ['image', { grayscale: true }],
  showControls: ['media', false],
  trimStartMs: ['media', 500],
  trimEndMs: ['media', 500],
  loop: ['media', true],
  muted: ['media', true],
  volume: ['media', 0.25],

  rows: ['table', [{ height: 60, cells: [cell, cell] }]],
  colWidths: ['table', [70, 80]],
  tableStyleId: ['table', '{2D5ABB26-0587-4C30-8999-92F81FD0307C}'],
  firstRow: ['table', true],
  lastRow: ['table', true],
  firstColumn: ['table', true],
  lastColumn: ['table', true],
  bandedRows: ['table', true],
  bandedColumns: ['table', true],
  rightToLeft: ['table', true],
}

test.each(Object.entries(EXAMPLES))('%s is saved', (field, [kind, value, along, comesBackAs = value]) => {
  // Each case opens a deck of its own, so a patch can't leak into the next case.
  const deck = Deck.open(bytes)
  const slide = deck.model.slides[1]!
  const element = slide.elements.find((one) => kindOf(one) === kind)!
  // The tested field comes last, so it would win over the same key in `along`.
  const patch = { ...along, [field]: value }
  // The operation is applied as it stands, without `planActions`, so the case covers the writing
  // of the field and not the planning of an action.
  const operations = [{ type: 'updateElement', slideId: slide.id, elementId: element.id, patch }]
  deck.kernel.request<PptxChangeAnswer>({ op: 'apply', transaction: { id: 'one', operations } })
  const back = deck.saved().model.slides[1]!.elements.find(({ id }) => id === element.id)!
  // `element` was read before the patch. If it had the value already, the last check would pass
  // even when nothing was written.
  expect(element).not.toMatchObject({ [field]: value })
  // Only the named field is compared, and in objects only the keys the example gives. What else
  // the reader adds doesn't matter, but arrays must have the same length.
  expect(back).toMatchObject({ [field]: comesBackAs })
})
