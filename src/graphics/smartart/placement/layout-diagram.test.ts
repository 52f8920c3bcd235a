/*
 * Places sample diagrams and checks where their shapes, texts and lines end up, and how they look.
 * Samples mostly come from createDrawingmlSmartArt and go through layoutDrawingmlDiagram, or
 * through drawingmlSmartArtShapes where drawn text, pictures or fills matter. Some tests put a
 * definition of their own into the layout's source, and some add points of type 'pres' that stand
 * for changes people made to single shapes. Positions are compared after rounding or with a small
 * tolerance.
 */
import { expect, test } from 'vitest'
import { parseXmlElement } from '@/ooxml'
import { DRAWINGML_SMARTART_COLOR_DEFINITIONS, DRAWINGML_SMARTART_QUICK_STYLES } from '../catalog/color-catalog'
import { drawingmlOfficeSmartArtColorsXml } from '../catalog/color-xml'
import { DRAWINGML_SMARTART_CATALOG } from '../catalog/layout-catalog'
import { drawingmlOfficeSmartArtLayoutXml } from '../catalog/layout-xml'
import { drawingmlOfficeSmartArtQuickStyleXml } from '../catalog/quick-style-xml'
import { createDrawingmlSmartArt } from '../edit/create'
import { parseDrawingmlDiagramColors } from '../style/color-definition'
import { parseDrawingmlDiagramQuickStyle } from '../style/quick-style'
import { layoutDrawingmlDiagram, resolveDrawingmlDiagramLayoutKind } from './layout-diagram'
import { drawingmlSmartArtShapes } from './shapes'

const SIZE = { width: 480, height: 320 }

/**
 * With details, items at even places get one child each: items(3, true) yields the ids 0, 0a, 1, 2
 * and 2a.
 */
const items = (count: number, hasDetails: boolean) =>
  Array.from({ length: count }, (_, i) => [
    { id: `${i}`, text: `Item ${i + 1}` },
    ...(hasDetails && i % 2 === 0 ? [{ id: `${i}a`, parentId: `${i}`, text: 'A detail' }] : []),
  ]).flat()

test.each(DRAWINGML_SMARTART_CATALOG)('$familyId shows all texts inside its frame', ({ familyId }) => {
  // From an empty list up to twelve entries: eight items, four of which have a detail.
  const samples = [[], items(1, true), items(3, true), items(5, false), items(8, true)]
  for (const list of samples) {
    const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: familyId, items: list })
    const { nodes } = layoutDrawingmlDiagram(data, layout, SIZE.width, SIZE.height, appearance)
    // Placeholders without a text of the list are left out, otherwise the count below would not
    // match the data.
    const written = nodes.filter(({ node, isEmpty }) => node.id && !isEmpty)
    // Counted by id in a Set, so a node that is placed more than once does not hide one that is
    // lost.
    expect(new Set(written.map(({ node }) => node.id)).size).toBe(data.nodes?.length)
    for (const { shapes, fontSize = 0 } of written) {
      const { x, y, width, height, rotation = 0 } = shapes.find(({ role }) => role === 'text')!
      // A shape turned by 90 or 270 degrees keeps its centre but swaps its reach: a box of 100 by
      // 40 then extends 20 to each side and 50 up and down.
      const [dx, dy] = rotation % 180 === 90 ? [height / 2, width / 2] : [width / 2, height / 2]
      const [cx, cy] = [x + width / 2, y + height / 2]
      // The largest overhang over the four edges of the frame, negative when the text lies wholly
      // inside.
      const outside = Math.max(dx - cx, dy - cy, cx + dx - SIZE.width, cy + dy - SIZE.height)
      // Two per cent of the width, here 9.6, may stick out.
      expect(outside).toBeLessThan(Math.max(2, SIZE.width * 0.02))
      // A missing font size was read as 0 above, so it fails here as well.
      expect(fontSize).toBeGreaterThanOrEqual(5)
    }
  }
})

// Nine items are more than the layout has places for, so the remaining ones must turn up in the
// strip that the layout adds below.
test('nodes for which a layout has no place aren’t lost', () => {
  const items = Array.from({ length: 9 }, (_, i) => ({ text: `${i}` }))
  const { data, layout } = createDrawingmlSmartArt('x', { layout: 'gear1', items })
  const { nodes } = layoutDrawingmlDiagram(data, layout, 300, 200)
  expect(new Set(nodes.filter(({ isEmpty }) => !isEmpty).map(({ node }) => node.id)).size).toBe(9)
})

// Each letter is a node and each pair of letters a connection from the first to the second. The
// rows without pairs differ only in their number of nodes: 3, 5 and 7.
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
  // Splitting a row without pairs still yields one empty piece, which the check drops.
  const connections = links.split(' ').flatMap((link) => (link ? [{ sourceId: link[0]!, targetId: link[1]! }] : []))
  expect(resolveDrawingmlDiagramLayoutKind({ points: [], nodes, connections })).toBe(kind)
})

test('each colour scheme has colours, and no two styles are alike', () => {
  const read = (xml: string | undefined) => parseXmlElement(xml!)
  for (const { id } of DRAWINGML_SMARTART_COLOR_DEFINITIONS) {
    const found = parseDrawingmlDiagramColors(read(drawingmlOfficeSmartArtColorsXml(id)))
    // The length must be a number, so a scheme whose colours were not read fails with undefined.
    expect([found.colorDefinitionId, found.colors?.length]).toEqual([id, expect.any(Number)])
  }
  const styles = DRAWINGML_SMARTART_QUICK_STYLES.map(({ id }) => {
    // The id is taken out before comparing, as it would make any two styles differ even if they
    // look the same.
    const { quickStyleDefinitionId: _, ...style } = parseDrawingmlDiagramQuickStyle(
      read(drawingmlOfficeSmartArtQuickStyleXml(id)),
    )
    return JSON.stringify(style)
  })
  expect(new Set(styles).size).toBe(styles.length)
})

// The front camera by itself changes nothing, but the same camera with a rotation of its own does
// count as turned.
test.each([
  ['orthographicFront', {}, undefined],
  ['isometricOffAxis1Right', {}, 'turned'],
  ['orthographicFront', { rotation: { latitude: 350, longitude: 0, revolution: 0 } }, 'turned'],
])('the camera %s %o keeps a diagram in its frame', (camera, turn, expected) => {
  const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: 'cycle2' })
  const seen = { ...appearance, scene3d: { camera, ...turn } }
  const scene = layoutDrawingmlDiagram(data, layout, 300, 200, seen)
  // Any transform is reduced to one word, so the test asks whether there is one and not what it
  // holds.
  expect(scene.sceneTransform && 'turned').toBe(expected)
  for (const { x, y, width, height } of scene.nodes) {
    // The smallest distance to the four edges; half a unit outside is tolerated.
    expect(Math.min(x, y, 300 - x - width, 200 - y - height)).toBeGreaterThan(-0.5)
  }
})

test.each(DRAWINGML_SMARTART_CATALOG)('$familyId looks the same by its saved definition', ({ familyId }) => {
  const source = drawingmlOfficeSmartArtLayoutXml(familyId)!
  const names = [...source.matchAll(/<dgm:layoutNode name="([^"]*)"/g)].map(([, name]) => name)
  // Names of layout nodes may not repeat within a definition.
  expect(names).toEqual([...new Set(names)])
  for (const list of [[], items(1, true), items(4, true)]) {
    const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: familyId, items: list })
    // Shapes become sorted lines of text with rounded numbers, so neither their order nor tiny
    // differences matter. Heights are not part of the comparison.
    const placesBy = (definition: typeof layout) => {
      const { nodes, transitions } = layoutDrawingmlDiagram(data, definition, 480, 320, appearance)
      const shapes = [...nodes.flatMap((node) => node.shapes), ...transitions]
      return shapes.map(({ preset, x, y, width }) => `${preset} ${[x, y, width].map(Math.round).join(' ')}`).toSorted()
    }
    // Adding the XML as source makes the layout go by the saved definition; the other side goes by
    // the layout as it was created.
    expect(placesBy({ ...layout, source })).toEqual(placesBy(layout))
  }
})

test('a document’s own definition counts more than what its name stands for', () => {
  // The definition stacks its boxes from the top once there are three or more nodes, and puts them
  // side by side otherwise. That is unlike the layout 'cycle2' which the data is created with, so
  // the boxes show which of the two was followed.
  const source =
    '<dgm:layoutDef xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"><dgm:layoutNode name="a">' +
    '<dgm:choose><dgm:if axis="ch" ptType="node" func="cnt" op="gte" val="3"><dgm:alg type="lin"><dgm:param type="linDir" val="fromT"/></dgm:alg></dgm:if>' +
    '<dgm:else><dgm:alg type="lin"/></dgm:else></dgm:choose><dgm:shape/><dgm:constrLst>' +
    '<dgm:constr type="w" for="ch" forName="b" refType="w"/><dgm:constr type="h" for="ch" forName="b" refType="h"/></dgm:constrLst>' +
    '<dgm:forEach axis="ch" ptType="node"><dgm:layoutNode name="b"><dgm:alg type="tx"/><dgm:shape type="rect"/>' +
    '<dgm:presOf axis="desOrSelf" ptType="node"/></dgm:layoutNode></dgm:forEach></dgm:layoutNode></dgm:layoutDef>'
  const boxes = (count: number) => {
    const { data, layout } = createDrawingmlSmartArt('x', { layout: 'cycle2', items: items(count, false) })
    const { nodes } = layoutDrawingmlDiagram(data, { ...layout, source }, 300, 150)
    return nodes.map(({ x, y, width, height }) => [x, y, width, height].map(Math.round))
  }
  // Two nodes share the width: 300 / 2 = 150 each, at the full height of 150.
  expect(boxes(2)).toEqual([
    [0, 0, 150, 150],
    [150, 0, 150, 150],
  ])
  // Three nodes meet the condition and share the height: 150 / 3 = 50 each, at the full width.
  expect(boxes(3)).toEqual([
    [0, 0, 300, 50],
    [0, 50, 300, 50],
    [0, 100, 300, 50],
  ])
})

test('points of a list have one bullet each, and room for the lines that they take in the letters they are drawn in', () => {
  const texts = ['Ropes and hooks for every boat', 'Lamps', 'Oars,\nnew ones']
  const { data, layout, appearance } = createDrawingmlSmartArt('x', {
    layout: 'vList2',
    items: [{ id: 'a', text: 'Boats' }, ...texts.map((text) => ({ parentId: 'a', text }))],
  })
  // Every character is taken to be half as wide as the font size, so line breaks do not depend on
  // installed fonts.
  const measureText = (text: string, size: number) => text.length * size * 0.5
  // The same list is laid out with letters at full and at half size.
  const shown = [1, 0.5].map((drawnShare) => {
    const { shapes } = drawingmlSmartArtShapes(data, layout, appearance, 300, 300, { measureText, drawnShare })
    const points = shapes.filter(({ text }) => text?.startsWith('• '))
    // Heights are given as multiples of the second point, 'Lamps', which fits on one line.
    return [points.map(({ text }) => text), points.map(({ height }) => Math.round(height / points[1]!.height))]
  })
  const written = texts.map((text) => `• ${text}`)
  // The long first point needs two lines at full size and one at half size. The third has a line
  // break of its own and keeps two lines either way.
  expect(shown).toEqual([
    [written, [2, 1, 2]],
    [written, [1, 1, 2]],
  ])
})

// The same item with a picture is tried in a layout where it must not yield a picture and in one
// where it must.
test('a picture takes the place of no line', () => {
  const picture = { source: 'data:image/png;base64,' }
  const shown = ['LinedList', 'default'].map((family) => {
    const items = [{ text: 'Boats' }, { text: 'Ropes', picture }]
    const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: family, items })
    // Shapes that show a picture are told by their source.
    return drawingmlSmartArtShapes(data, layout, appearance, 400, 300).shapes.filter(({ source }) => source).length
  })
  expect(shown).toEqual([0, 1])
})

test('points stand below one another where a word is wider than their shape', () => {
  const { data, layout, appearance } = createDrawingmlSmartArt('x', {
    layout: 'SnapshotPictureList',
    items: ['Trips', 'Everything that we have ever written down', 'Short', 'Donaudampfschifffahrtsgesellschaften'].map(
      (text) => ({ text }),
    ),
  })
  // A fixed width per character, so that the long word is sure to be wider than its shape in a
  // frame of 200.
  const measureText = (text: string, size: number) => text.length * size * 0.5
  const { shapes } = drawingmlSmartArtShapes(data, layout, appearance, 200, 120, { measureText })
  // The first text, 'Trips', has no bullet, so the three names stand for the texts after it.
  const [long, short, last] = shapes.filter(({ text }) => text?.startsWith('• '))
  // About twice the height of the short point, which means at least two lines; 1.9 leaves room for
  // rounding.
  expect(long!.height / short!.height).toBeGreaterThan(1.9)
  // The short point may not start before the long one ends, or their letters would overlap.
  expect(short!.y).toBeGreaterThanOrEqual(long!.y + long!.height - 0.01)
  // A single word has no spaces to break at, yet it too must get the height of more than one line.
  expect(last!.height / short!.height).toBeGreaterThan(1.9)
})

test('rows are as high as their shapes, which people may have scaled and given another outline', () => {
  // Makes the named child as wide and as high as its parent.
  const constraint = (name: string) =>
    ['w', 'h'].map((type) => `<dgm:constr type="${type}" for="ch" forName="${name}" refType="${type}"/>`).join('')
  // A column of rows with one box in each. Both follow the size of their parent, so a scaled box
  // can only show its effect if the rows take over its height.
  const source =
    '<dgm:layoutDef xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"><dgm:layoutNode name="all">' +
    `<dgm:alg type="lin"><dgm:param type="linDir" val="fromT"/></dgm:alg><dgm:constrLst>${constraint('row')}</dgm:constrLst>` +
    `<dgm:forEach axis="ch" ptType="node"><dgm:layoutNode name="row"><dgm:alg type="lin"/><dgm:constrLst>${constraint('box')}` +
    '</dgm:constrLst><dgm:layoutNode name="box"><dgm:alg type="tx"/><dgm:shape type="rect"/><dgm:presOf axis="self"/>' +
    '</dgm:layoutNode></dgm:layoutNode></dgm:forEach></dgm:layoutNode></dgm:layoutDef>'
  const { data, layout } = createDrawingmlSmartArt('x', { layout: 'vList2', items: items(3, false) })
  // One presentation point per node, tied to it by the association id, as if people had scaled the
  // boxes and changed their outline.
  const custom = data.nodes!.map(({ id }, i) => ({
    id: `shape ${i}`,
    type: 'pres',
    presentationName: 'box',
    ...(id && { presentationAssociationId: id }),
    customScaleY: [0.5, 1, 1.5][i]!,
    preset: 'hexagon',
  }))
  const shown = layoutDrawingmlDiagram({ ...data, nodes: [...data.nodes!, ...custom] }, { ...layout, source }, 90, 300)
  const shapes = shown.nodes.map(({ shapes: [shape] }) => [
    shape!.preset,
    Math.round(shape!.y),
    Math.round(shape!.height),
  ])
  // Three rows share 300, so each starts from 100. The scales 0.5, 1 and 1.5 make 50, 100 and 150,
  // and the rows follow without gaps at 0, 50 and 150.
  expect(shapes).toEqual([
    ['hexagon', 0, 50],
    ['hexagon', 50, 100],
    ['hexagon', 150, 150],
  ])
  // Rows that are as high as what stands in them.
  const own =
    '<dgm:constr type="h" for="ch" forName="row" val="INF"/><dgm:constr type="h" for="des" forName="box" refType="h" fact="0.2"/>'
  // The rows lose their fixed height, and the boxes take theirs from the whole: 0.2 of 300 is 60
  // before scaling.
  const content = source.replace(constraint('row'), own).replace(constraint('box'), '')
  const scene = layoutDrawingmlDiagram(
    { ...data, nodes: [...data.nodes!, ...custom] },
    { ...layout, source: content },
    90,
    300,
  )
  const sizes = scene.nodes.map(({ shapes: [shape] }) => [shape!.width, shape!.height].map(Math.round))
  // 60 times 0.5, 1 and 1.5 gives the heights 30, 60 and 90, while the width stays that of the
  // frame.
  expect(sizes).toEqual([
    [90, 30],
    [90, 60],
    [90, 90],
  ])
})

test('letters of a size that people have chosen stay, and their list has room for them', () => {
  const texts = ['', 'a', 'b', 'c'].map((end) => `A point of the list ${end}`)
  // The first text of each list is its heading with the id 1, 2 or 3; the others get ids such as
  // 11 and 12 and belong to it.
  const lists = ['1', '2', '3'].flatMap((id) =>
    texts.map((text, i) => ({ id: `${id}${i || ''}`, text, ...(i > 0 && { parentId: id }) })),
  )
  const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: 'list1', items: lists })
  // Ids of more than one character are the points below the headings, so nine nodes get a size of
  // their own.
  const nodes = data.nodes!.map((node) => (node.id!.length > 1 ? { ...node, fontSize: 24 } : node))
  const scene = layoutDrawingmlDiagram({ ...data, nodes }, layout, 800, 380, appearance)
  // Exactly nine entries of 24 are expected: a size that was shrunk to fit fails, and so does a
  // point that is missing or placed twice.
  expect(scene.nodes.flatMap(({ node, fontSize }) => (node.fontSize ? Math.round(fontSize!) : []))).toEqual(
    Array.from({ length: 9 }, () => 24),
  )
})

test('a heading that people made lower covers none of the points below it, whatever size their letters have', () => {
  const lists = ['1', '2'].flatMap((id) => [
    { id, text: 'Heading' },
    ...['a', 'b'].map((end) => ({ id: id + end, parentId: id, text: 'A point' })),
  ])
  const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: 'list1', items: lists })
  // All nodes get the same large letters, so the heading's text is much bigger than its lowered
  // shape.
  const written = data.nodes!.map((node) => ({ ...node, fontSize: 32 }))
  // Each heading's shape is scaled to 0.4 of its height through a presentation point named
  // 'parentText'.
  const custom = ['1', '2'].map((id) => {
    const presentationAssociationId = written.find((node) => node.id === id)?.id
    return { id: `${id}h`, type: 'pres', presentationName: 'parentText', presentationAssociationId, customScaleY: 0.4 }
  })
  const { nodes } = layoutDrawingmlDiagram({ ...data, nodes: [...written, ...custom] }, layout, 928, 496, appearance)
  const boxOf = (id: string, wanted: string) =>
    nodes.find(({ node }) => node.id === id)!.shapes.find(({ role }) => role === wanted)!
  for (const id of ['1', '2']) {
    const heading = boxOf(id, 'body')
    // The first point's text has to start at or below the lower edge of the heading's body, not of
    // its text.
    expect(boxOf(`${id}a`, 'text').y).toBeGreaterThanOrEqual(heading.y + heading.height)
  }
})

test('shapes and the lines between them are named as the points that present them, and turned as those say', () => {
  // A row of boxes, with a connector for the transition that follows a node. The connector has a
  // name of its own so that a presentation point can refer to it.
  const source =
    '<dgm:layoutDef xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"><dgm:layoutNode name="all">' +
    '<dgm:alg type="lin"/><dgm:constrLst><dgm:constr type="w" for="ch" forName="line" val="9"/></dgm:constrLst>' +
    '<dgm:forEach axis="ch" ptType="node"><dgm:layoutNode name="box"><dgm:alg type="tx"/><dgm:shape type="rect"/>' +
    '<dgm:presOf axis="self"/></dgm:layoutNode><dgm:forEach axis="followSib" ptType="sibTrans" cnt="1">' +
    '<dgm:layoutNode name="line"><dgm:alg type="conn"><dgm:param type="dim" val="1D"/></dgm:alg><dgm:shape type="conn"/>' +
    '<dgm:presOf axis="self"/></dgm:layoutNode></dgm:forEach></dgm:forEach></dgm:layoutNode></dgm:layoutDef>'
  // Builds a presentation point whose id tells what it presents, which makes the expected values
  // below readable.
  const presents = (presentationName: string, presentationAssociationId: string, customRotation = 0) => ({
    id: `${presentationName} of ${presentationAssociationId}`,
    type: 'pres',
    presentationName,
    presentationAssociationId,
    customRotation,
  })
  const nodes = [
    { id: 'one', text: 'One' },
    presents('box', 'one', 30),
    { id: 'two', text: 'Two' },
    presents('box', 'two'),
    { id: 'after one', type: 'sibTrans', connectionId: 'to one' },
    presents('line', 'after one'),
  ]
  // The transition point names the connection 'to one', and through that connection's target the
  // layout finds which line it belongs to.
  const connections = ['one', 'two'].map((targetId) => ({ id: `to ${targetId}`, sourceId: 'doc', targetId }))
  const scene = layoutDrawingmlDiagram({ points: [], nodes, connections }, { source }, 300, 100)
  // Two nodes have one line between them, and it carries the id of its presentation point rather
  // than that of the transition.
  expect(scene.connections.map(({ presentationId }) => presentationId)).toEqual(['line of after one'])
  const shapes = scene.nodes.map((node) => node.shapes.map((shape) => [shape.presentationId, shape.rotation ?? 0]))
  // Both shapes of a node must have the same name and rotation, otherwise a text would not turn
  // with its box.
  expect(shapes).toEqual([
    [
      ['box of one', 30],
      ['box of one', 30],
    ],
    [
      ['box of two', 0],
      ['box of two', 0],
    ],
  ])
})

test.each(['dir', 'nothing'])('an organisation chart whose layout asks for "%s" is mirrored', (asked) => {
  const list = [{ id: 'top', text: 'Top' }, ...['a', 'b', 'c'].map((id) => ({ id, parentId: 'top', text: id }))]
  const { data, layout } = createDrawingmlSmartArt('x', { layout: 'orgChart1', items: list })
  // Replacing 'dir' by a word that asks for no direction leaves a definition that places both
  // directions alike, so the mirroring has to happen after placement. With 'dir' the text stays as
  // it is.
  const source = drawingmlOfficeSmartArtLayoutXml('orgChart1')!.replaceAll('arg="dir"', `arg="${asked}"`)
  const names = (direction: string) => {
    const { nodes } = layoutDrawingmlDiagram({ ...data, direction }, { ...layout, source }, 600, 400)
    const below = nodes.filter(({ node }) => node.text !== 'Top')
    // Names from left to right, without the node at the top.
    return below.toSorted((a, b) => a.x - b.x).map(({ node }) => node.text)
  }
  expect(names('rev')).toEqual(names('norm').toReversed())
})

// Tried for four ways of hanging members below their superior, as these lead the lines along
// different sides of the boxes.
test.each(['std', 'hang', 'l', 'r'] as const)(
  'lines of an organisation chart with branches "%s" cross nobody',
  (branch) => {
    const below = ['a', 'b'].flatMap((parentId) =>
      [1, 2, 3].map((i) => ({ id: parentId + i, parentId, text: 'Member' })),
    )
    const list = [
      { id: 'top', text: 'Top' },
      ...['help', 'a', 'b'].map((id) => ({ id, parentId: 'top', text: id })),
      ...below,
    ]
    const { data, layout } = createDrawingmlSmartArt('x', { layout: 'orgChart1', items: list })
    // The assistant and the branch styles are set on the finished nodes, after the sample has been
    // created.
    const nodes = data.nodes!.map((node) => ({
      ...node,
      ...(node.id === 'help' && { type: 'asst' }),
      ...(/^[ab]$/.test(node.id!) && { hierarchyBranch: branch }),
    }))
    const scene = layoutDrawingmlDiagram({ ...data, nodes }, layout, 600, 400)
    // Three lines from the top to 'help', 'a' and 'b', and three more from each of 'a' and 'b'
    // make nine.
    expect(scene.connections).toHaveLength(9)
    for (const { points } of scene.connections) {
      for (const [i, to] of points.slice(1).entries()) {
        // The ends of a segment are sorted, since lines may run to the left or upwards.
        const [left, right] = [points[i]!.x, to.x].toSorted((a, b) => a - b) as [number, number]
        const [top, bottom] = [points[i]!.y, to.y].toSorted((a, b) => a - b) as [number, number]
        // A box counts as crossed when the segment reaches more than 1 into it, so lines may touch
        // the edges of the boxes that they join.
        const crossed = scene.nodes.filter(
          ({ x, y, width, height }) => right > x + 1 && left < x + width - 1 && bottom > y + 1 && top < y + height - 1,
        )
        expect(crossed).toEqual([])
      }
    }
  },
)

// The same base colour gives a pale fill with black text or a full one with white text, depending
// on the variant. The last row checks that bevel and material reach the shapes.
test.each([
  [{ variant: 'subtle' }, { fill: 'CCDCE4', textColor: '000000' }],
  [{ variant: 'filled' }, { fill: '156082', textColor: 'FFFFFF' }],
  [
    { bevel: { preset: 'circle', widthPx: 8, heightPx: 4 }, shape3d: { material: 'metal' } },
    { fill: '156082', bevel: { preset: 'circle', widthPx: 8, heightPx: 4 }, material: 'metal' },
  ],
] as const)('shapes are filled and raised as %j says', (look, expected) => {
  const { data, layout, appearance } = createDrawingmlSmartArt('x', { layout: 'default', items: [{ text: 'A' }] })
  // Fills and text colours of the style are cleared, so that the expected colours can come from
  // the one colour in the list and the variant.
  const plain = {
    ...appearance,
    styleFills: undefined,
    styleTextFills: undefined,
    textColor: undefined,
    colors: ['156082'],
  }
  const { shapes } = drawingmlSmartArtShapes(data, layout, { ...plain, ...look }, SIZE.width, SIZE.height)
  // The shapes are merged into one object first, because fill and text colour may sit on different
  // shapes of the node.
  expect(Object.assign({}, ...shapes)).toMatchObject(expected)
})
