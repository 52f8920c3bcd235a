import { expect, test } from 'vitest'
import { parseXmlString } from '@/ooxml'
import { DRAWINGML_SMARTART_COLOR_DEFINITIONS, DRAWINGML_SMARTART_QUICK_STYLES } from '../catalog/color-catalog'
import { drawingmlOfficeSmartArtColorsXml } from '../catalog/color-xml'
import { DRAWINGML_SMARTART_CATALOG } from '../catalog/layout-catalog'
import { drawingmlOfficeSmartArtQuickStyleXml } from '../catalog/quick-style-xml'
import { createDrawingmlSmartArt } from '../edit/create'
import { parseDrawingmlDiagramColors } from '../style/color-definition'
import { parseDrawingmlDiagramQuickStyle } from '../style/quick-style'
import { layoutDrawingmlDiagram, resolveDrawingmlDiagramLayoutKind } from './layout-diagram'
import { hasPlacement } from './placements'

const SIZE = { width: 480, height: 320 }

test.each(DRAWINGML_SMARTART_CATALOG)('$familyId shows every node inside its frame', ({ familyId }) => {
  const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: familyId })
  const { nodes } = layoutDrawingmlDiagram(data, layout, SIZE.width, SIZE.height, appearance)
  expect(hasPlacement(familyId)).toBe(true)
  expect(new Set(nodes.map(({ node }) => node.id)).size).toBe(data.nodes?.length)
  for (const { x, y, width, height, fontSize = 0 } of nodes) {
    expect(Math.min(x, y, SIZE.width - x - width, SIZE.height - y - height)).toBeGreaterThanOrEqual(-0.5)
    expect(Math.min(width, height)).toBeGreaterThan(5)
    expect(fontSize).toBeGreaterThanOrEqual(5)
  }
})

test('nodes for which a layout has no place aren’t lost', () => {
  const items = Array.from({ length: 9 }, (_, i) => ({ text: `${i}` }))
  const { data, layout } = createDrawingmlSmartArt('x', { layout: 'gear1', items })
  expect(layoutDrawingmlDiagram(data, layout, 300, 200).nodes).toHaveLength(9)
})

test.each([
  ['a', '', 'process'],
  ['abc', '', 'list'],
  ['abcde', '', 'matrix'],
  ['abcdefg', '', 'process'],
  ['abc', 'ab bc ca', 'cycle'],
  ['abcde', 'ab ac ad ae', 'radial'],
  ['abcd', 'ab cd', 'relationship'],
])('%s joined by "%s" is a %s', (ids, links, kind) => {
  const nodes = Array.from(ids, (id) => ({ id }))
  const connections = links.split(' ').flatMap((link) => (link ? [{ sourceId: link[0]!, targetId: link[1]! }] : []))
  expect(resolveDrawingmlDiagramLayoutKind({ points: [], nodes, connections })).toBe(kind)
})

test('each colour scheme has colours, and no two styles are alike', () => {
  const read = (xml: string | undefined) => parseXmlString(xml!).documentElement
  for (const { id } of DRAWINGML_SMARTART_COLOR_DEFINITIONS) {
    const found = parseDrawingmlDiagramColors(read(drawingmlOfficeSmartArtColorsXml(id)))
    expect([found.colorDefinitionId, found.colors?.length]).toEqual([id, expect.any(Number)])
  }
  const styles = DRAWINGML_SMARTART_QUICK_STYLES.map(({ id }) => {
    const { quickStyleDefinitionId: _, ...style } = parseDrawingmlDiagramQuickStyle(
      read(drawingmlOfficeSmartArtQuickStyleXml(id)),
    )
    return JSON.stringify(style)
  })
  expect(new Set(styles).size).toBe(styles.length)
})
