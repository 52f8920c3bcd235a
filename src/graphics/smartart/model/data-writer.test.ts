/*
 * Checks that diagram data can be written back into its XML and read again without harm to what
 * nobody changed. Most tests parse DATA, alter the nodes, pass them to
 * synchronizeDrawingmlDiagramData and parse what the part then writes. Synchronizing changes the
 * part in place, so each test builds its own EditablePart from the text. Paragraph and line break
 * handling is tried on single points through writeText.
 */
import { expect, test } from 'vitest'
import { declaredPrefixes, EditablePart } from '@/ooxml'
import { createDrawingmlSmartArt } from '../edit/create'
import { applyDrawingmlSmartArtOperation } from '../edit/operation'
import { newDiagramData } from '../edit/package-parts'
import { referToDrawing, synchronizeDrawingmlDiagramData } from './data-writer'
import { parseDrawingmlDiagramData } from './diagram-data'
import { writeText } from './point-writer'

/**
 * Point 2 splits its text over two runs and has a gradient without colours; point 9 only presents
 * point 2 and carries the direction.
 */
const DATA = `<dgm:dataModel xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"
  xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><dgm:ptLst>
  <dgm:pt modelId="1" type="doc"><dgm:prSet/></dgm:pt>
  <dgm:pt modelId="2"><dgm:prSet/><dgm:spPr><a:gradFill/><a:ln w="19050"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln></dgm:spPr>
    <dgm:t><a:bodyPr/><a:p><a:r><a:rPr sz="1200" b="1"/><a:t>On</a:t></a:r><a:r><a:t>e</a:t></a:r></a:p></dgm:t></dgm:pt>
  <dgm:pt modelId="3"><dgm:spPr><a:noFill/></dgm:spPr><dgm:t><a:p><a:r><a:t>Two</a:t></a:r></a:p><a:p><a:r><a:t>lines</a:t></a:r></a:p></dgm:t></dgm:pt>
  <dgm:pt modelId="9" type="pres"><dgm:prSet presAssocID="2" presName="node"><dgm:presLayoutVars><dgm:dir val="rev"/></dgm:presLayoutVars></dgm:prSet></dgm:pt>
  </dgm:ptLst><dgm:cxnLst><dgm:cxn modelId="4" srcId="1" destId="2" srcOrd="0"/><dgm:cxn modelId="5" srcId="1" destId="3" srcOrd="1"/>
  <dgm:cxn modelId="6" type="presOf" srcId="2" destId="9"/></dgm:cxnLst><dgm:bg><a:solidFill><a:schemeClr val="accent2"/></a:solidFill></dgm:bg><dgm:whole/>
  <dgm:extLst><a:ext uri="u"><x:dataModelExt xmlns:x="http://schemas.microsoft.com/office/drawing/2008/diagram" relId="rId8"/></a:ext></dgm:extLst></dgm:dataModel>`

/**
 * The option is required, though no node in DATA has a picture.
 */
const relatePicture = (source: string) => source

test('reads texts, formats and connections', () => {
  const data = parseDrawingmlDiagramData(new EditablePart(DATA).root, { schemeColors: { accent2: '123456' } })
  expect(data.backgroundColor).toBe('123456')
  expect(data.points).toEqual(['One', 'Two\nlines'])
  expect(data.direction).toBe('rev')
  // The document point is nodes[0], so content starts at 1. The size is 1200 / 75 = 16, and the
  // empty gradient yields no fillColor.
  expect(data.nodes?.[1]).toEqual({ id: '2', text: 'One', fontSize: 16, bold: true, lineColor: 'FF0000', lineWidth: 2 })
  expect(data.nodes?.[2]).toEqual({ id: '3', text: 'Two\nlines', fillColor: 'transparent' })
  // The presOf link counts too, as parsing keeps connections of every type.
  expect(data.connections).toHaveLength(3)
})

test('a new text keeps the look of the old one and everything else', () => {
  const part = new EditablePart(DATA)
  const data = parseDrawingmlDiagramData(part.root)
  const nodes = data.nodes!.map((node) =>
    node.id === '2' ? { ...node, text: 'New\nline', fillColor: '#00ff00' } : node,
  )
  // For a point that exists, a fill is written only if `formats` names it; the fillColor on the
  // node alone would change nothing.
  synchronizeDrawingmlDiagramData(
    part.root,
    { ...data, nodes },
    { relatePicture, formats: new Map([['2', { fillColor: '#00ff00' }]]) },
  )
  const xml = part.write()
  const again = new EditablePart(xml)
  const after = parseDrawingmlDiagramData(again.root)
  // Writing back what was just read must leave the XML identical, or each save would alter the
  // document.
  synchronizeDrawingmlDiagramData(again.root, after, { relatePicture })
  expect(again.write()).toBe(xml)
  expect(after.nodes?.[1]).toMatchObject({
    text: 'New\nline',
    fontSize: 16,
    bold: true,
    fillColor: '00FF00',
    lineWidth: 2,
  })
  expect(after.nodes?.slice(2)).toEqual(data.nodes?.slice(2))
  // The schema wants the fill before the outline within shape properties.
  expect(xml.indexOf('<a:solidFill><a:srgbClr val="00FF00"/>')).toBeLessThan(xml.indexOf('<a:ln '))
  // Compared from point 3 onwards, because the direction is also set on the document point, which
  // stands before it.
  expect(xml.slice(xml.indexOf('<dgm:pt modelId="3"'))).toBe(DATA.slice(DATA.indexOf('<dgm:pt modelId="3"')))
})

test('a shape keeps its letters while it is empty, and gets others then', () => {
  const part = new EditablePart(DATA)
  // Every call works on the same part, so each starts from what the one before left behind.
  const write = (text: string, format?: object) => {
    const data = parseDrawingmlDiagramData(part.root)
    const nodes = data.nodes!.map((node) => (node.id === '2' ? { ...node, text } : node))
    const formats = new Map(format ? [['2', format]] : [])
    synchronizeDrawingmlDiagramData(part.root, { ...data, nodes }, { relatePicture, formats })
    return parseDrawingmlDiagramData(new EditablePart(part.write()).root).nodes!.find(({ id }) => id === '2')
  }
  // No letters are left to carry the look, so it must survive in properties that readPoint still
  // finds: a:rPr, or else a:endParaRPr.
  expect(write('')).toMatchObject({ fontSize: 16, bold: true })
  expect(write('', { fontFamily: 'Georgia' })).toMatchObject({ fontFamily: 'Georgia', fontSize: 16 })
  expect(write('Three')).toMatchObject({ text: 'Three', fontFamily: 'Georgia', fontSize: 16, bold: true })
})

// "*" is a bold word, "|" a line break, "/" begins a paragraph.
test.each([
  ['Adopt the *Annex*|*Note:* ask', 'Use the Annex\nNote: ask', 'Use the *Annex*|*Note:* ask'],
  ['Adopt the *Annex*|*Note:* ask', 'Adopt the Annex\nSoon\nNote: ask', 'Adopt the *Annex*|Soon|*Note:* ask'],
  ['Adopt|the *Annex*|soon', 'the Annex\nsoon', 'the *Annex*|soon'],
  ['Plan/Adopt|the *Annex*', 'Plan\nTake\nthe Annex', 'Plan/Take|the *Annex*'],
  ['Plan/Adopt *it*', 'Plan\nWait\nAdopt it', 'Plan/Wait/Adopt *it*'],
])('%s becomes %j with all else as it was', (before, text, after) => {
  // Splitting at "*" puts bold words at odd indexes. "*Note:* ask" gives "", "Note:" and " ask",
  // and the empty piece yields no run.
  const run = (words: string, index: number) => words && `<a:r><a:rPr b="${index % 2}"/><a:t>${words}</a:t></a:r>`
  const line = (marked: string) => marked.split('*').map(run).join('')
  // The level and the end properties are there so that their loss in a rewritten paragraph would
  // show.
  const paragraph = (marked: string) =>
    `<a:p><a:pPr lvl="1"/>${marked.split('|').map(line).join('<a:br><a:rPr b="0"/></a:br>')}<a:endParaRPr lang="de"/></a:p>`
  const point = (marked: string) =>
    `<dgm:pt${declaredPrefixes('dgm a')}><dgm:t><a:bodyPr/>${marked.split('/').map(paragraph).join('')}</dgm:t></dgm:pt>`
  const part = new EditablePart(point(before))
  // A newline in the text may stand for a break or a new paragraph: "Plan\nTake\nthe Annex" keeps
  // the paragraph after "Plan" and the break after "Take".
  writeText(part.root, text)
  expect(part.write()).toBe(point(after))
})

test('another outline is written anew, without what no longer fits', () => {
  const part = new EditablePart(DATA)
  const model = { data: parseDrawingmlDiagramData(part.root), layout: {}, appearance: {} }
  const { data } = applyDrawingmlSmartArtOperation('x', model, { type: 'node.demote', nodeId: '3' })
  // With removeMissing the structure is rewritten, so the presentation point 9 and its presOf link
  // go.
  synchronizeDrawingmlDiagramData(part.root, data, { relatePicture, removeMissing: true })
  referToDrawing(part.root, 'rId9')
  const xml = part.write()
  const after = parseDrawingmlDiagramData(new EditablePart(xml).root)
  // Each of the two remaining connections brings a parTrans and a sibTrans point.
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
  // The old reference to rId8 has to be replaced, not joined by a second one.
  expect(xml.match(/relId="\w+"/g)).toEqual(['relId="rId9"'])
})

test('a new diagram reads back as it was made', () => {
  const made = createDrawingmlSmartArt('x', { layout: 'hList1', appearance: { quickStyleDefinitionId: 'simple3' } })
  const data = parseDrawingmlDiagramData(newDiagramData(made, relatePicture).root)
  expect(data.points).toEqual(made.data.points)
  // These values come back only through the application's own extension, which is stored for owned
  // diagrams.
  expect(data.application).toMatchObject({ owned: true, layoutId: 'hList1', quickStyleDefinitionId: 'simple3' })
})
