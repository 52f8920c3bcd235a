import { expect, test } from 'vitest'
import { parseXmlString, serializeXmlString } from '@/ooxml'
import { createDrawingmlSmartArt } from '../edit/create'
import { applyDrawingmlSmartArtOperation } from '../edit/operation'
import { drawingmlSmartArtDataXml } from '../edit/package-parts'
import { removeDrawingmlDiagramDrawingCacheReference, synchronizeDrawingmlDiagramData } from './data-writer'
import { parseDrawingmlDiagramData } from './diagram-data'

const DATA = `<dgm:dataModel xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"
  xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><dgm:ptLst>
  <dgm:pt modelId="1" type="doc"><dgm:prSet/></dgm:pt>
  <dgm:pt modelId="2"><dgm:prSet/><dgm:spPr><a:gradFill/><a:ln w="19050"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln></dgm:spPr>
    <dgm:t><a:bodyPr/><a:p><a:r><a:rPr sz="1200" b="1"/><a:t>On</a:t></a:r><a:r><a:t>e</a:t></a:r></a:p></dgm:t></dgm:pt>
  <dgm:pt modelId="3"><dgm:spPr><a:noFill/></dgm:spPr><dgm:t><a:p><a:r><a:t>Two</a:t></a:r></a:p><a:p><a:r><a:t>lines</a:t></a:r></a:p></dgm:t></dgm:pt>
  <dgm:pt modelId="9" type="pres"><dgm:prSet presAssocID="2" presName="node"><dgm:presLayoutVars><dgm:dir val="rev"/></dgm:presLayoutVars></dgm:prSet></dgm:pt>
  </dgm:ptLst><dgm:cxnLst><dgm:cxn modelId="4" srcId="1" destId="2" srcOrd="0"/><dgm:cxn modelId="5" srcId="1" destId="3" srcOrd="1"/>
  <dgm:cxn modelId="6" type="presOf" srcId="2" destId="9"/></dgm:cxnLst><dgm:bg/><dgm:whole/>
  <dgm:extLst><a:ext uri="u"><x:dataModelExt xmlns:x="urn:x" relId="rId8"/></a:ext></dgm:extLst></dgm:dataModel>`

const root = () => parseXmlString(DATA).documentElement

test('reads texts, formats and connections', () => {
  const data = parseDrawingmlDiagramData(root())
  expect(data.points).toEqual(['One', 'Two\nlines'])
  expect(data.direction).toBe('rev')
  expect(data.nodes?.[1]).toEqual({ id: '2', text: 'One', fontSize: 16, bold: true, lineColor: 'FF0000', lineWidth: 2 })
  expect(data.nodes?.[2]).toEqual({ id: '3', text: 'Two\nlines', fillColor: 'transparent' })
  expect(data.connections).toHaveLength(3)
})

test('a new text keeps the look of the old one and everything else', () => {
  const element = root()
  const data = parseDrawingmlDiagramData(element)
  const nodes = data.nodes!.map((node) =>
    node.id === '2' ? { ...node, text: 'New\nline', fillColor: '#00ff00' } : node,
  )
  const isChanged = synchronizeDrawingmlDiagramData(element, { ...data, nodes }, { formattedNodeIds: ['2'] })
  const after = parseDrawingmlDiagramData(element)
  expect(isChanged).toBe(true)
  expect(after.nodes?.[1]).toMatchObject({
    text: 'New\nline',
    fontSize: 16,
    bold: true,
    fillColor: '00FF00',
    lineWidth: 2,
  })
  expect(after.nodes?.slice(2)).toEqual(data.nodes?.slice(2))
  const xml = serializeXmlString(element)
  expect(xml.indexOf('<a:solidFill><a:srgbClr val="00FF00"/>')).toBeLessThan(xml.indexOf('<a:ln '))
  expect(synchronizeDrawingmlDiagramData(element, after)).toBe(false)
})

test('another outline is written anew, without what no longer fits', () => {
  const element = root()
  const model = { data: parseDrawingmlDiagramData(element), layout: {}, appearance: {} }
  const { data } = applyDrawingmlSmartArtOperation('x', model, { type: 'node.demote', nodeId: '3' })
  synchronizeDrawingmlDiagramData(element, data, { removeMissing: true })
  const after = parseDrawingmlDiagramData(element)
  expect(after.nodes?.map(({ type = 'node' }) => type)).toEqual([
    'doc',
    'node',
    'node',
    'parTrans',
    'sibTrans',
    'parTrans',
    'sibTrans',
  ])
  expect(after.connections?.map(({ sourceId, targetId }) => `${sourceId}>${targetId}`)).toEqual(['1>2', '2>3'])
  expect(removeDrawingmlDiagramDrawingCacheReference(element)).toEqual(['rId8'])
  expect(serializeXmlString(element)).not.toContain('extLst')
})

test('a new diagram reads back as it was made', () => {
  const made = createDrawingmlSmartArt('x', { layout: 'hList1', appearance: { quickStyleDefinitionId: 'simple3' } })
  const data = parseDrawingmlDiagramData(parseXmlString(drawingmlSmartArtDataXml(made)).documentElement)
  expect(data.points).toEqual(made.data.points)
  expect(data.application).toMatchObject({ owned: true, layoutId: 'hList1', quickStyleDefinitionId: 'simple3' })
})
