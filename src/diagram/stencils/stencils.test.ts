/*
 * Checks the stencil data against fixed counts, ids, sizes, paths and names. Two of the tests load
 * the shapes of all STENCIL_TILES, others load single stencils by id, and one reads
 * BUILT_IN_STENCIL_PRESETS, which needs no loading. The tests share no state, so each can run
 * alone. Adding or removing a shape changes the exact counts expected here.
 */
import { expect, test } from 'vitest'
import { BUILT_IN_STENCIL_PRESETS, loadStencilShapes, STENCIL_TILES, stencilShapesIn, stencilText } from './index'

test('every stencil gives shapes that can be drawn, connected and told apart', async () => {
  const stencils = await Promise.all(STENCIL_TILES.map(({ id }) => loadStencilShapes(id)))
  const shapes = stencils.flat()
  expect(shapes).toHaveLength(1938)
  // An id needs to be unique only within its stencil, so the stencil's id is part of the key; the
  // master GUID has to be unique across all stencils.
  expect(new Set(shapes.map((shape) => `${shape.stencilId}/${shape.id}`)).size).toBe(shapes.length)
  expect(new Set(shapes.map((shape) => shape.sourceMasterGuid)).size).toBe(shapes.length)
  for (const { label, geometry, connectionPoints, shapeType, sourceMasterId, width, height } of shapes) {
    // The label stands on both sides of the comparison only so that a failure names the shape.
    expect([label, sourceMasterId]).toEqual([label, expect.any(Number)])
    const isLine = /Separator/.test(shapeType)
    expect([label, connectionPoints?.length ?? 0]).toEqual([label, isLine ? 0 : 4])
    expect(Math.min(width, height)).toBeGreaterThanOrEqual(8)
    if (shapeType === 'roundedRectangle') continue
    // A path starts with "M " and has no lowercase letter after it, which rules out relative
    // commands and numbers written with an exponent, such as 1e-7.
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

test('pictures are as large as what is drawn of them, and keep their numbers', async () => {
  const shapes = await loadStencilShapes('vehicles_new_u')
  const [helicopter, truck] = ['Helicopter', 'Truck'].map((name) => shapes.find(({ label }) => label === name)!)
  expect(helicopter).toMatchObject({ shapeType: 'visio:vehicles_new_u:160', fill: '#000000' })
  expect([truck!.width, truck!.height]).toEqual([79, 58])
})

test('lines end at the edge of a picture, not in a gap of it', async () => {
  const [icons, signs] = await Promise.all([loadStencilShapes('perime_u'), loadStencilShapes('signsandsymbols_new_u')])
  // Gives the x of points 3 and 1, the left and the right end of a line across the shape, as
  // fractions of its width.
  const across = (label: string) => {
    const { connectionPoints } = [...icons, ...signs].find((shape) => shape.label === label)!
    return [connectionPoints![3]!.x, connectionPoints![1]!.x]
  }
  expect(across('Secure server')).toEqual([0, 0.9])
  // A tip fits into what opens evenly.
  expect(across('Chevron right')).toEqual([0.618, 1])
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
  // A name still wholly in printable ASCII counts as untranslated. The sets must be equal, so
  // translating one of the six exceptions fails the test too.
  const english = labels.map((label) => stencilText(label, 'zh-CN')).filter((label) => /^[\x20-\x7e]+$/.test(label))
  expect(new Set(english)).toEqual(new Set(['SWOT 1', 'SWOT 2', 'SWOT 3', 'SWOT 4', 'DNA', 'USB']))
})
