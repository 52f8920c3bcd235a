/*
 * Checks that formats written by application commands reach the document and, in the tests that
 * reopen it, the saved file. Those tests write, take the bytes from preview, load them into a
 * second controller and compare. The format constants are both input and expected result, so their
 * values must have the form in which they are read back. toMatchObject lets the document carry
 * more fields than they name.
 */
import { expect, test } from 'vitest'
import { decodeBase64 } from '@/ooxml'
import type { WordDocument } from '@/word/model'
import { WordEditorController } from '../session'
import { at, openForAi, range } from './ai.fixture'

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const letters = {
  fontSlots: { ascii: 'Arial', eastAsia: 'SimSun' },
  underline: 'double',
  underlineColor: 'FF0000',
  baselineOffsetPt: 3,
  characterScalePercent: 150,
  kerningMinPt: 12,
  rightToLeft: true,
  effects: {
    fill: {
      gradient: {
        angle: 90,
        stops: [
          { positionPercent: 0, color: { theme: 'accent1', tint: 0.6 } },
          { positionPercent: 100, color: { value: '00FF00' } },
        ],
      },
    },
    outline: { widthPt: 0.75, color: { theme: 'accent2' } },
    glow: { radiusPt: 5, color: { value: '0000FF', opacity: 0.6 } },
    shadow: { blurPt: 4, distancePt: 3, angleDeg: 45, color: { value: '000000' } },
    reflection: { blurPt: 0.5, distancePt: 1, startOpacity: 0.5, endPercent: 55 },
  },
}
/**
 * The false values count as much as the true ones: a field that came back undefined would not
 * match false.
 */
const lines = {
  autoSpaceBefore: true,
  autoSpaceAfter: true,
  suppressLineNumbers: true,
  kinsoku: false,
  autoSpaceDE: false,
  autoSpaceDN: false,
}
const line = { style: 'double', widthPt: 1.5, color: '00FF00' }
/**
 * A side with this style has to be kept as such; one that is simply missing would not match it.
 */
const none = { style: 'none' }
/**
 * The four paddings differ, so sides that changed places would be noticed. Only three borders are
 * named, and further ones don't fail the match.
 */
const table = {
  styleOptions: {
    headerRow: false,
    totalRow: true,
    firstColumn: true,
    lastColumn: false,
    bandedRows: false,
    bandedColumns: true,
  },
  rowBandSize: 2,
  columnBandSize: 3,
  width: '50%',
  borders: { top: line, bottom: line, insideH: none },
  cellPaddingPt: { top: 1, right: 2, bottom: 3, left: 4 },
  position: { x: '10pt', ySpec: 'top', horizontalAnchor: 'page', verticalAnchor: 'margin', leftFromText: '9pt' },
}
const cell = { borders: { top: line, left: none }, hideMark: true }
/**
 * Two tracks for two columns; the last has no space, as no column follows it.
 */
const section = {
  columnCount: 2,
  columnTracks: [{ width: 100, space: 20 }, { width: 200 }],
  pageBorder: { preset: 'box', color: 'FF0000', sizePt: 1 },
  lineNumbers: { countBy: 5, start: 3, restart: 'newSection', distance: 24 },
  footnoteSettings: {
    position: 'beneathText',
    numberingFormat: 'upperRoman',
    numberingStart: 2,
    numberingRestart: 'eachPage',
  },
  endnoteSettings: { position: 'sectEnd', numberingFormat: 'decimal' },
  suppressEndnotes: true,
}
const picture = { crop: { top: 0.1, right: 0.2, bottom: 0.3, left: 0.4 }, wrap: 'square', wrapText: 'left' }
/**
 * Colors of a shape are written with '#' and must come back with it, unlike those of letters and
 * borders.
 */
const shape = {
  kind: 'shape',
  x: 10,
  y: 10,
  width: 100,
  height: 50,
  name: 'Box',
  hidden: true,
  locked: true,
  shapeType: 'roundRect',
  shapeAdjustments: [{ name: 'adj', value: 30_000 }],
  textMargins: { top: 1, right: 2, bottom: 3, left: 4 },
  textDirection: 'vertical270',
  textFit: 'shrink',
  fillGradient: {
    type: 'linear',
    angle: 45,
    stops: [
      { offset: 0, color: '#FF0000' },
      { offset: 1, color: '#0000FF' },
    ],
  },
  strokeOpacity: 0.5,
  strokeDash: 'lgDash',
  shadow: { angle: 45, distancePx: 4, blurPx: 6, color: '#000000', opacity: 0.35 },
  glow: { color: '#4472C4', radiusPx: 8, opacity: 0.5 },
}
const chart = {
  kind: 'column',
  series: [{ categories: ['x', 'y'], values: [1, 2] }],
  legend: { visible: true, position: 'right' },
  categoryAxis: { title: 'Places' },
  valueAxis: { title: 'Sums', min: 0, max: 10, majorUnit: 2, numberFormat: '0.0' },
  dataLabels: { showValue: true, showSeriesName: true },
}
/**
 * {{PAGE}} is a placeholder that becomes a PAGE field, and the field has to keep the bold of its
 * run.
 */
const header = {
  runs: [{ text: 'Page ' }, { text: '{{PAGE}}', format: { bold: true } }],
  format: { alignment: 'right' },
}
/**
 * The first item reads 'III)': the start 3 in upper Roman numerals, put in the place of %1.
 */
const level = { level: 0, format: 'upperRoman', levelText: '%1)', start: 3, suffix: 'space', markerColor: 'FF0000' }

test('how applications make things look stands in the saved file', async () => {
  const { write, controller } = await openForAi(['One', 'Two', 'Three', 'Four', ''])
  const { id: assetId } = await controller.registerMediaAsset(new Blob([decodeBase64(PICTURE)], { type: 'image/png' }))
  const [{ id: sectionId }] = controller.getDocument().sections as [{ id: string }]
  // The table and the picture each have a paragraph of their own, while the two drawings share p5
  // and are told apart below by what they hold.
  await write(
    { type: 'text.format', range: range('p1', 0, 3), format: letters },
    { type: 'paragraph.format', blockIds: ['p1'], format: lines },
    { type: 'paragraph.list', blockIds: ['p2'], action: 'apply', definition: { kind: 'numbering', levels: [level] } },
    { type: 'table.insert', id: 't', rows: 2, columns: 2, at: at('p3', 0) },
    { type: 'picture.insert', at: at('p4', 0), assetId, format: picture },
    { type: 'drawing.insert', at: at('p5', 0), drawing: { wrap: 'square', elements: [shape] } },
    { type: 'drawing.insert', at: at('p5', 0), drawing: { wrap: 'square', widthPx: 300, heightPx: 200, chart } },
    { type: 'section.format', sectionId, format: section },
    { type: 'headerFooter.set', sectionId, kind: 'header', body: [header] },
  )
  // The cell has an id only once the table stands, hence a second write for the formats of table
  // and cell.
  const cellId = tableOf(controller.getDocument()).rows[0]!.cells[0]!.id
  await write(
    { type: 'table.format', tableId: 't', format: table },
    { type: 'table.cell.format', tableId: 't', cellIds: [cellId], format: cell },
  )
  // This controller has seen nothing but the saved bytes, so what it shows must have come through
  // the file.
  const reopened = new WordEditorController({})
  await reopened.loadView(new Uint8Array(await (await controller.preview()).arrayBuffer()))
  const document = reopened.getDocument()
  const [first, second] = document.blocks as any[]
  expect(first).toMatchObject({ format: lines, children: [{ format: letters }] })
  // The definition is reached through the list of the second paragraph, which also shows that the
  // paragraph still belongs to it.
  expect(document.numberingDefinitions.find(({ id }) => id === second.listId)!.levels[0]).toMatchObject(level)
  // toMatchObject wants arrays of equal length, so the empty objects also assert two rows, and two
  // cells in the first.
  expect(tableOf(document)).toMatchObject({ ...table, rows: [{ cells: [cell, {}] }, {}] })
  expect(document.sections[0]).toMatchObject(section)
  expect(document.sections[0]!.header!.content).toMatchObject([
    {
      alignment: 'right',
      runs: [{ text: 'Page ' }, { type: 'field', fieldType: 'PAGE', format: { bold: true } }],
    },
  ])
  const objects = document.blocks.flatMap((block: any) => block.children ?? []).filter(({ type }) => type !== 'text')
  expect(objects.find(({ type }) => type === 'inlinePicture')).toMatchObject(picture)
  // An elements list that is empty or missing is passed over, so the drawing with the chart isn't
  // taken for the one with the shape.
  expect(objects.find(({ elements }) => elements?.length)).toMatchObject({ elements: [shape] })
  expect(objects.find(({ advancedObject }) => advancedObject)).toMatchObject({ advancedObject: { data: chart } })
})

test('what a call leaves open about a shape is seen as it is saved', async () => {
  const { write, controller } = await openForAi([''])
  const box = { x: 0, y: 0, width: 90, height: 50 }
  // No fill, line or vertical alignment is given, so what the comparison sees comes from defaults.
  const elements = [
    { ...box, kind: 'shape', text: 'Gate' },
    { ...box, kind: 'connector', height: 0 },
  ]
  await write({ type: 'drawing.insert', at: at('p1', 0), drawing: { elements } })
  const reopened = new WordEditorController({})
  await reopened.loadView(new Uint8Array(await (await controller.preview()).arrayBuffer()))
  // Children without elements, such as runs of text, fall away through the empty default.
  const looks = ({ blocks }: { readonly blocks: readonly unknown[] }) =>
    (blocks as any[])[0].children
      .flatMap(({ elements: all = [] }) => all)
      .map(({ fill, stroke, strokeWidth, verticalAlignment }: any) => [fill, stroke, strokeWidth, verticalAlignment])
  // The saved file is compared with the open document and not with fixed values, so defaults may
  // change as long as both agree.
  expect(looks(reopened.getDocument())).toEqual(looks(controller.getDocument()))
})

test('a box takes the letters and the alignment that an application gives it', async () => {
  const { write, controller } = await openForAi([''])
  const element = { id: 'gate', kind: 'shape', x: 0, y: 0, width: 90, height: 50, text: 'Gate' }
  await write({ type: 'drawing.insert', id: 'd', at: at('p1', 0), drawing: { elements: [element] } })
  const changes = { textFormat: { bold: true, fontSizePt: 16 }, textAlignment: 'right' }
  await write({ type: 'drawing.element.update', drawingId: 'd', elementId: 'gate', changes })
  const [{ children }] = controller.getDocument().blocks as any
  // The letters end up on the run and the alignment on its paragraph, both within the text of the
  // shape.
  expect(children[0].elements[0].textBlocks).toMatchObject([
    { format: { alignment: 'right' }, children: [{ text: 'Gate', format: changes.textFormat }] },
  ])
})

test('lines that are asked for take the place of all that a table has', async () => {
  const { write, controller } = await openForAi(['One'])
  await write({ type: 'table.insert', id: 't', rows: 1, columns: 1, at: at('p1', 0) })
  const cellId = tableOf(controller.getDocument()).rows[0]!.cells[0]!.id
  // Gives the cell a line of its own, so that the preset has to deal with the cell as well as the
  // table.
  await write({ type: 'table.cell.format', tableId: 't', cellIds: [cellId], format: { borders: { top: line } } })
  await write({ type: 'table.format', tableId: 't', format: { borderPreset: 'none' } })
  const { borders, borderPreset, rows } = tableOf(controller.getDocument())
  // The set folds the sides into one value. With no sides it would be empty and fail, so the lines
  // must be there as 'none' and not merely gone.
  expect(new Set(Object.values<any>(borders).map(({ style }) => style))).toEqual(new Set(['none']))
  // The preset is turned into borders instead of being kept as a field, and the cell loses the
  // borders that would override those of the table.
  expect([borderPreset, rows[0].cells[0].borders]).toEqual([undefined, undefined])
  // A new style brings lines of its own, which those of the table would hide.
  await write({ type: 'table.format', tableId: 't', format: { styleId: 'TableGrid' } })
  expect(tableOf(controller.getDocument())).toMatchObject({ styleId: 'TableGrid', borders: {} })
})

/**
 * Finds the first table of the body. It can stand below its first uses because the test bodies run
 * after the module has been evaluated.
 */
const tableOf = ({ blocks }: WordDocument): any => blocks.find(({ type }) => type === 'table')

test('items of lists in notes and headers stay items when applications write them anew', async () => {
  const { write, controller } = await openForAi(['One'])
  const [{ id: sectionId }] = controller.getDocument().sections as [{ id: string }]
  const listId = controller.getDocument().numberingDefinitions[0]!.id
  const item = { runs: [{ text: 'old' }], listId, listLevel: 0 }
  // The old items get their list here, directly through the controller, so that the commands below
  // have numbering to preserve.
  controller.execute({ type: 'footnote.add', at: at('p1', 3), body: [item] })
  controller.execute({ type: 'headerFooter.set', sectionId, kind: 'header', content: [item] })
  const { id: footnoteId } = controller.getDocument().footnotes[0]!
  // Two paragraphs take the place of one and name no list, so the second has to take over the
  // numbering as well.
  const body = [{ runs: [{ text: 'new' }] }, { runs: [{ text: 'more', format: { bold: true } }] }]
  await write(
    { type: 'footnote.edit', footnoteId, body },
    { type: 'headerFooter.set', sectionId, kind: 'header', body },
  )
  const { footnotes, sections } = controller.getDocument()
  for (const lines of [footnotes[0]!.body!, sections[0]!.header!.content!])
    expect(lines.map(({ numbering, runs }) => [numbering?.id, (runs[0] as { text: string }).text])).toEqual([
      [listId, 'new'],
      [listId, 'more'],
    ])
})
