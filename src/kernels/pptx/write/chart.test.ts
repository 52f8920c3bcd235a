/*
 * Follows extended charts through a paste and a whole save, then unzips the package and checks its
 * text. One test pastes a chart as an element, the other as part of a new slide; both give
 * `chartXml` without a `chartPath`.
 */
import { expect, test } from 'vitest'
import { readZip } from '@/ooxml'
import type { EditorAction } from '@/presentation/model'
import { Deck } from '../kernel.fixture'

const NAMES =
  'xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
/**
 * The id "rId7" belongs to the relationships of the presentation that the chart came from. It
 * would lead nowhere in the new part, so the test expects the reference to be gone.
 */
const DATA = '<cx:chartData><cx:externalData r:id="rId7" cx:autoUpdate="0"/><cx:data id="0"></cx:data></cx:chartData>'
const SERIES = '<cx:series layoutId="treemap"><cx:dataId val="0"/></cx:series>'
const chartXml = `<cx:chartSpace ${NAMES}>${DATA}<cx:chart><cx:plotArea><cx:plotAreaRegion>${SERIES}</cx:plotAreaRegion></cx:plotArea></cx:chart></cx:chartSpace>`

test('a treemap from another presentation comes as the kind of part that it is, without what stays behind', () => {
  const deck = Deck.create()
  const element = { type: 'chart', id: 'a', x: 10, y: 20, width: 300, height: 200, chartXml }
  deck.run({ type: 'pasteElements', slideId: '256', elements: [element] } as unknown as EditorAction)
  const parts = readZip(deck.kernel.save())
  const read = (path: string) => new TextDecoder().decode(parts.get(path)?.bytes())
  // Takes the first name in the folder, so the deck of the fixture mustn't bring a chart of its
  // own.
  const [path] = [...parts.keys()].filter((name) => name.startsWith('ppt/charts/'))
  expect(read('[Content_Types].xml')).toContain(
    `PartName="/${path}" ContentType="application/vnd.ms-office.chartex+xml"`,
  )
  expect(read(path!)).toContain('layoutId="treemap"')
  expect(read(path!)).not.toContain('externalData')
  // The slide names it as what it is, too.
  expect(read('ppt/slides/slide1.xml')).toMatch(/Requires="cx1"><p:graphicFrame>.*<cx:chart r:id="rId\d+"\/>/)
  expect(deck.saved().element('chart')).toMatchObject({ x: 10, width: 300, chart: { type: 'treemapChart' } })
})

test('a chart that stands where its layout has it says its place for other programs', () => {
  const deck = Deck.create()
  const place = { x: 10, y: 20, width: 300, height: 200, sourceTransform: { inherited: true } }
  const element = { type: 'chart', id: 'a', ...place, placeholder: { type: 'body', idx: 1 }, chartXml }
  deck.run({ type: 'pasteSlides', slides: [{ id: 'b', elements: [element] }] } as unknown as EditorAction)
  const slide = readZip(deck.kernel.save()).get('ppt/slides/slide3.xml')!
  // The size is written although the transform is marked as inherited. At 9525 units a pixel, 300
  // × 9525 = 2857500 and 200 × 9525 = 1905000.
  expect(new TextDecoder().decode(slide.bytes())).toContain('<a:ext cx="2857500" cy="1905000"/>')
})
