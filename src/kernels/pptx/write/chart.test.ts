import { expect, test } from 'vitest'
import { readZip } from '@/ooxml'
import type { EditorAction } from '@/presentation/model'
import { Deck } from '../kernel.fixture'

test('a treemap from another presentation comes as the kind of part that it is, without what stays behind', () => {
  const names =
    'xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
  const data = '<cx:chartData><cx:externalData r:id="rId7" cx:autoUpdate="0"/><cx:data id="0"></cx:data></cx:chartData>'
  const series = '<cx:series layoutId="treemap"><cx:dataId val="0"/></cx:series>'
  const chartXml = `<cx:chartSpace ${names}>${data}<cx:chart><cx:plotArea><cx:plotAreaRegion>${series}</cx:plotAreaRegion></cx:plotArea></cx:chart></cx:chartSpace>`
  const deck = Deck.create()
  const element = { type: 'chart', id: 'a', x: 10, y: 20, width: 300, height: 200, chartXml }
  deck.run({ type: 'pasteElements', slideId: '256', elements: [element] } as unknown as EditorAction)
  const parts = readZip(deck.kernel.save())
  const read = (path: string) => new TextDecoder().decode(parts.get(path)?.bytes())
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
