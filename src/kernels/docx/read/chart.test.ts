/*
 * Opens a document whose one paragraph holds an inline chart and checks what becomes of the
 * chart's part. Sound data must arrive in the drawing node. Damaged data may cost only the data
 * and one warning, and the part must outlast an edit and a save.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import type { DrawingNode, ParagraphBlock } from '@/word/model'
import { openDocument, run } from '../document.fixture'
import type { WordKernel } from '../word-kernel'

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006'

/**
 * A pie with one series. Its values 3 and 4 stand in the number cache, and no workbook is supplied
 * for the formula to refer to.
 */
const chart =
  `<c:chartSpace xmlns:c="${CHART}" xmlns:a="${DRAWING}/main"><c:chart><c:plotArea><c:pieChart><c:ser><c:idx val="0"/>` +
  '<c:val><c:numRef><c:f>Sheet1!$B$2:$B$3</c:f><c:numCache><c:ptCount val="2"/><c:pt idx="0"><c:v>3</c:v></c:pt>' +
  '<c:pt idx="1"><c:v>4</c:v></c:pt></c:numCache></c:numRef></c:val></c:ser></c:pieChart></c:plotArea></c:chart></c:chartSpace>'

/**
 * The drawing names its chart by rId4, so the tests count on the fixture giving that id to the
 * single part passed here.
 */
function openChart(text: string): WordKernel {
  const type = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml'
  return openDocument({
    body:
      `<w:p><w:r><w:drawing><wp:inline xmlns:wp="${DRAWING}/wordprocessingDrawing"><wp:extent cx="952500" cy="952500"/>` +
      `<a:graphic xmlns:a="${DRAWING}/main"><a:graphicData uri="${CHART}"><c:chart xmlns:c="${CHART}" r:id="rId4"/>` +
      '</a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>',
    parts: [{ path: 'word/charts/chart1.xml', kind: 'chart', type, text }],
  })
}

const drawingOf = ({ document }: WordKernel) => (document.blocks[0] as ParagraphBlock).children[0] as DrawingNode

test('charts come with their data', () => {
  // The extent of 952500 EMU at 9525 to the pixel makes 100 pixels.
  expect(drawingOf(openChart(chart))).toMatchObject({
    widthPx: 100,
    advancedObject: { kind: 'chart', relationshipId: 'rId4', data: { kind: 'pie', series: [{ values: [3, 4] }] } },
  })
})

test('a damaged chart keeps nobody from opening and saving its document', () => {
  // The c:chart element is never closed, so this is not well-formed XML.
  const kernel = openChart('<c:chartSpace><c:chart></c:chartSpace>')
  expect(drawingOf(kernel).advancedObject).toEqual({ kind: 'chart', relationshipId: 'rId4' })
  expect(kernel.document.metadata.importWarnings).toHaveLength(1)
  run(kernel, { type: 'paragraph.insert', text: 'x' })
  const saved = new OpenXmlPackage(kernel.save())
  // The broken markup must come back as it was, neither repaired nor dropped.
  expect(saved.load('word/charts/chart1.xml')).toContain('<c:chart></c:chartSpace>')
})
