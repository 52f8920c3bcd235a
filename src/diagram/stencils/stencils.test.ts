import { expect, test } from 'vitest'
import { BUILT_IN_STENCIL_PRESETS, loadStencilShapes, STENCIL_TILES, stencilShapesIn, stencilText } from './index'

test('every stencil gives shapes that can be drawn, connected and told apart', async () => {
  const stencils = await Promise.all(STENCIL_TILES.map(({ id }) => loadStencilShapes(id)))
  const shapes = stencils.flat()
  expect(shapes).toHaveLength(321)
  expect(new Set(shapes.map((shape) => `${shape.stencilId}/${shape.id}`)).size).toBe(shapes.length)
  expect(new Set(shapes.map((shape) => shape.sourceMasterGuid)).size).toBe(shapes.length)
  for (const { label, geometry, connectionPoints, shapeType, width, height } of shapes) {
    const isLine = /Separator/.test(shapeType)
    expect([label, connectionPoints?.length ?? 0]).toEqual([label, isLine ? 0 : 4])
    expect(Math.min(width, height)).toBeGreaterThanOrEqual(8)
    if (shapeType === 'roundedRectangle') continue
    for (const { d } of geometry!.paths) expect([label, d]).toEqual([label, expect.stringMatching(/^M [^a-z]+$/)])
  }
})

test.each([
  ['basic-flowchart', 14, { id: 'process', shapeType: 'flowChartProcess', defaultText: 'Process', width: 144 }],
  ['cross-functional', 4, { id: 'swimlane', shapeType: 'crossFunctionalSwimlane', width: 420, height: 105 }],
  ['basic-shapes', 58, { id: 'rectangle', shapeType: 'rect', defaultText: '', width: 144, height: 96 }],
])('%s is there from the start', (stencil, count, first) => {
  const presets = BUILT_IN_STENCIL_PRESETS.filter(({ stencilId }) => stencilId === stencil)
  expect(presets).toHaveLength(count)
  expect(presets[0]).toMatchObject(first)
})

test('parts have colours of their own, with their holes in them', async () => {
  const cycle = await loadStencilShapes('cyclediag_u')
  const ring = cycle.find(({ label }) => label === 'Cycle Ring')!
  expect(ring.geometry!.paths).toHaveLength(1)
  const wheel = cycle.find(({ label }) => label === '3-Slice Wheel')!
  expect(new Set(wheel.geometry!.paths.map(({ fill }) => fill)).size).toBe(3)
})

test('every name has a Chinese one', async () => {
  const stencils = await Promise.all(STENCIL_TILES.map(({ id }) => loadStencilShapes(id)))
  const labels = [...STENCIL_TILES, ...stencilShapesIn('zh-CN', stencils.flat())].map(({ label }) => label)
  const english = labels.map((label) => stencilText(label, 'zh-CN')).filter((label) => /^[\x20-\x7e]+$/.test(label))
  expect(new Set(english)).toEqual(new Set(['SWOT 1', 'SWOT 2', 'SWOT 3', 'SWOT 4']))
})
