/*
 * Checks the way of a flowchart from text to picture: reading nodes, edges and groups, ranking and
 * sizing them, and drawing the SVG. Parser and layout are compared by their results, drawings
 * mostly by geometry, with rectangles and path points read back out of the SVG by regular
 * expressions. These lean on the order of attributes, such as `x` before `width`, and on the order
 * in which elements are written, so a change of markup can fail them although the picture stays
 * the same.
 */
import { describe, expect, it } from 'vitest'
import { flowchartNodeSize, layoutFlowchart, rankFlowchartNodes } from './layout'
import { parseFlowchart } from './parse'
import { isDiagramLanguage, renderFlowchartSvg } from './svg'

/**
 * Writes each edge as words, without the parts that are empty or normal: `A <--> B` becomes `A
 * arrow- arrow B`, where the hyphen marks the tail, and an edge without a head says `none`.
 */
const edgesOf = (source: string) =>
  parseFlowchart(`graph TD\n${source}`)?.edges.map(({ from, to, style, head, tail, label }) =>
    [from, tail ? `${tail}-` : '', style === 'normal' ? '' : style, head ?? 'none', to, label]
      .filter(Boolean)
      .join(' '),
  )

// Beyond the plain arrows, these cover `&` lists that multiply into several edges, labels with and
// without spaces around them, a semicolon inside quotes that must not end the statement, ids with
// dots and hyphens, and names of edges, which leave no trace in the result.
it.each([
  ['A-->B', ['A arrow B']],
  ['A --- B --> C', ['A none B', 'B arrow C']],
  ['A & B --> C', ['A arrow C', 'B arrow C']],
  ['A --> B & C --> D', ['A arrow B', 'A arrow C', 'B arrow D', 'C arrow D']],
  ['A -->|yes| B', ['A arrow B yes']],
  ['A -- yes no --> B', ['A arrow B yes no']],
  ['A--yes no-->B==b==>C-.c.->D', ['A arrow B yes no', 'B thick arrow C b', 'C dotted arrow D c']],
  ['A -. maybe .-> B', ['A dotted arrow B maybe']],
  ['A ==> B; B -.-> C', ['A thick arrow B', 'B dotted arrow C']],
  ['A <--> B', ['A arrow- arrow B']],
  ['A --x B --o C', ['A cross B', 'B circle C']],
  ['Ä1[one] -->|"a;b"| node.2("two") --> c-d', ['Ä1 arrow node.2 a;b', 'node.2 arrow c-d']],
  ['A e1@--> B@{ label: "b, c" } --> C\ne1@{ animate: true }', ['A arrow B', 'B arrow C']],
])('reads %s', (source, edges) => expect(edgesOf(source)).toEqual(edges))

it.each([
  ['A[x]', 'rect', 'x'],
  ['A(x)', 'round', 'x'],
  ['A([x])', 'stadium', 'x'],
  ['A[[x]]', 'subroutine', 'x'],
  ['A[(x)]', 'cylinder', 'x'],
  ['A((x))', 'circle', 'x'],
  ['A>x]', 'asymmetric', 'x'],
  ['A{x}', 'diamond', 'x'],
  ['A{{x}}', 'hexagon', 'x'],
  ['A[/x/]', 'parallelogram', 'x'],
  ['A[/x\\]', 'trapezoid', 'x'],
  ['A["x\n  y"] --> B', 'rect', 'x|y'],
  ['A["`**x** _y_ a_b_c\nz`"]', 'rect', 'x y a_b_c|z'],
  ['A@{ shape: cyl, label: "x" }', 'cylinder', 'x'],
  ['A@{ label: "x, {y}", shape: docs }', 'rect', 'x, {y}'],
  ['A["a (b) #quot;c#quot;<br/>d"]', 'rect', 'a (b) "c"|d'],
])('reads the shape of %s', (source, shape, label) => {
  // The first node is the one under test; `B` in one of the cases shows that reading goes on after
  // a label of two lines. Lines are joined with `|` to make the breaks visible.
  const [node] = parseFlowchart(`flowchart\n${source}`)!.nodes
  expect([node!.shape, node!.lines.join('|')]).toEqual([shape, label])
})

describe('a flowchart', () => {
  // A header without nodes gives nothing, as does another kind of diagram. A directive over
  // several lines before the header is dropped, and an unknown direction falls back to `TB`.
  it.each([
    ['sequenceDiagram\nA->>B: x', undefined],
    ['flowchart', undefined],
    ['graph LR %% nothing', undefined],
    ['%%{init: {\n}}%%\nGRAPH LR; A-->B', 'LR'],
    ['flowchart sideways\nA', 'TB'],
  ])('%j', (source, direction) => expect(parseFlowchart(source)?.direction).toBe(direction))

  it('keeps nodes in their first group and lists what it leaves out', () => {
    // `A` is named again in `two` but stays in `one`. The edge from `one` starts at a group, so
    // that id must not turn up among the nodes.
    const chart = parseFlowchart(
      [
        'graph TB',
        'subgraph one [First part]',
        'A --> B',
        'end',
        'subgraph two',
        'A',
        'C',
        'end',
        'one --> C',
        'style A fill:#f00',
        'A ??? B',
      ].join('\n'),
    )!
    expect(chart.groups).toEqual([
      { id: 'one', title: 'First part', nodes: ['A', 'B'] },
      { id: 'two', title: 'two', nodes: ['C'] },
    ])
    expect(chart.nodes.map(({ id, group }) => `${id} ${group}`)).toEqual(['A one', 'B one', 'C two'])
    expect(chart.ignored).toEqual(['style A fill:#f00', 'A ??? B'])
    expect(chart.edges.at(-1)).toMatchObject({ from: 'one', to: 'C' })
  })
})

it('frames nodes that were named before their group', () => {
  // The group names `C` before `B`, yet its nodes come in the order in which the whole chart first
  // mentions them.
  expect(parseFlowchart('graph LR\nA-->B-->C\nsubgraph late\nC\nB\nend')!.groups).toEqual([
    { id: 'late', title: 'late', nodes: ['B', 'C'] },
  ])
})

it('writes labels beside the boxes, not over them', () => {
  const { svg } = renderFlowchartSvg('graph LR\nA-- below the freezing point -->B\nA-->C-->D')!
  // Left and right sides of the boxes A, B, C and D, then of the label. `to` is C, which shares
  // its rank with B, so the label has to end before it. From C to D there is no label, and the
  // plain gap of 56 stays below the limit of 60.
  const boxes = [...svg.matchAll(/<rect x="([^"]+)"[^>]* width="([^"]+)"/g)].map(([, x, width]) => [+x!, +x! + +width!])
  const [from, , to, next, label] = boxes
  expect(label![0]).toBeGreaterThan(from![1]!)
  expect(label![1]).toBeLessThan(to![0]!)
  // Where there is none, boxes stay close together.
  expect(next![0]! - to![1]!).toBeLessThan(60)
})

it.each([
  'A{x}-->|no|B\nA-->|yes, less than 2 cm|C\nA-->|deeper|D',
  'A-->|a rather long label|D\nB-->|another long label|D\nC-->|yes|D',
  'A{x}-->|in the very first case|B\nA-->|in all of the other cases|C',
])('writes labels beside each other, not over them: %j', (source) => {
  // In the first and third chart the labelled edges share their source, in the second their
  // target: the two cases that `ownEnd` tells apart.
  const { svg } = renderFlowchartSvg(`graph TD\n${source}`)!
  const labels = [...svg.matchAll(/<rect x="([^"]+)"[^>]* width="([^"]+)"[^>]*fill="#ffffff"/g)]
  const sides = labels.map(([, x, width]) => [Number(x), Number(x) + Number(width)]).toSorted(([a], [b]) => a! - b!)
  // `slice(1)` shifts the index by one, so `sides[index]` is the label to the left of the one
  // being checked.
  expect(sides.slice(1).every(([start], index) => start! > sides[index]![1]!)).toBe(true)
})

describe('the layout', () => {
  it('ranks by the longest way and copes with cycles', () => {
    const ranks = (source: string) => Object.fromEntries(rankFlowchartNodes(parseFlowchart(`graph\n${source}`)!))
    // The edge from B back to A closes a cycle and must not push A down. In the second chart, C
    // has rank 2 by way of B, although the direct edge alone would give it 1.
    expect(ranks('A-->B-->A')).toEqual({ A: 0, B: 1 })
    expect(ranks('A-->B-->C\nA-->C')).toEqual({ A: 0, B: 1, C: 2 })
  })

  it('goes down or to the right, without overlaps', () => {
    // The same checks run for both directions, with the axis of the flow and the one across it
    // swapped.
    for (const [direction, along, across] of [
      ['TB', 'y', 'x'],
      ['LR', 'x', 'y'],
    ] as const) {
      const { nodes, width, height } = layoutFlowchart(parseFlowchart(`graph ${direction}\nA-->B\nA-->C`)!)
      const [a, b, c] = nodes.map((node) => ({ ...node }))
      expect(b![along]).toBeGreaterThan(a![along])
      expect([b![along], b![across] < c![across]]).toEqual([c![along], true])
      for (const { x, y, width: w, height: h } of nodes)
        expect(x >= 0 && y >= 0 && x + w <= width && y + h <= height).toBe(true)
    }
  })

  it('sizes nodes by shape', () => {
    const size = (shape: 'rect' | 'circle' | 'diamond') => {
      const { width, height } = flowchartNodeSize({ id: 'A', lines: ['A'], shape }, 14, 36)
      return [width, height]
    }
    // One line of 14 pixels takes 20, so the rectangle is 20 + 24 = 44 high and has the least
    // width of 72. The circle takes the larger side for both. The diamond rounds up 72 × 1.35 =
    // 97.2 and 44 × 1.3 = 57.2.
    expect([size('rect'), size('circle'), size('diamond')]).toEqual([
      [72, 44],
      [72, 72],
      [98, 58],
    ])
  })
})

it('draws one safe image', () => {
  const { svg, title, widthPx } = renderFlowchartSvg('graph LR\nA["<script>&"] ==>|x| B -.-> C --> D')!
  // The title holds the label as written, for it is plain text, and names three nodes before the
  // dots. In the SVG the same label must not open an element.
  expect(title).toBe('Flowchart: <script>& → B → C …')
  expect(svg).toMatch(new RegExp(`^<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${widthPx} `))
  expect(svg).not.toContain('<script')
  expect([svg.includes('stroke-width="3"'), svg.includes('stroke-dasharray="5 4"')]).toEqual([true, true])
  expect(renderFlowchartSvg('pie\n"a": 1')).toBeUndefined()
  // A hidden edge still takes its place in the layout: the width stays the same and just one path
  // is gone.
  const [drawn, hidden] = ['---', '~~~'].map((edge) => renderFlowchartSvg(`graph LR\nA ${edge} B`)!)
  expect([hidden!.widthPx, hidden!.svg.split('<path').length]).toEqual([
    drawn!.widthPx,
    drawn!.svg.split('<path').length - 1,
  ])
  expect(['mermaid', ' Mermaid {x}', 'js'].map(isDiagramLanguage)).toEqual([true, true, false])
})

it.each(['TB', 'LR'])(
  'an edge goes around the nodes in its way, and beside the one that comes towards it (%s)',
  (direction) => {
    const { svg, widthPx, heightPx } = renderFlowchartSvg(`graph ${direction}\nA-->B-->C\nC-->|back|A\nB-->A\nA-->C`)!
    const number = (text: string, name: string) => Number(new RegExp(` ${name}="([^"]+)"`).exec(text)![1])
    // Boxes of nodes have a stroke and those behind labels have none, which is why three are found
    // although there is a label.
    const nodes = [...svg.matchAll(/<rect [^>]*stroke=[^>]*>/g)].map(([rect]) =>
      ['x', 'y', 'width', 'height'].map((name) => number(rect, name)),
    )
    const lanes = new Set<number>()
    const paths = [...svg.matchAll(/<path d="(M[^"]+)" fill="none"/g)].map(([, path]) =>
      [...path!.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x, y]) => [Number(x), Number(y)] as const),
    )
    expect([nodes.length, paths.length]).toEqual([3, 5])
    for (const path of paths) {
      for (const [x, y] of path) {
        expect(x <= widthPx && y <= heightPx).toBe(true)
        // The comparisons are strict, so a path may touch the border of a node, where edges begin
        // and end.
        expect(
          nodes.some(([left, top, width, height]) => x > left! && x < left! + width! && y > top! && y < top! + height!),
        ).toBe(false)
      }
      // A path of two points is straight and has no lane. For the others the farthest position
      // across the flow counts, which is `x` for `TB` and `y` for `LR`; three different ones show
      // that they don't run on top of each other.
      if (path.length > 2) lanes.add(Math.max(...path.map((point) => point[direction === 'TB' ? 0 : 1])))
    }
    expect(lanes.size).toBe(3)
  },
)

it.each([
  'A-->B-->C{x}\nC-->D\nC-->E\nD-->B',
  // From between two others, it leaves below them.
  'A-->B{x}\nB-->C\nB-->D\nB-->E\nD-->A',
])('an edge that leads back stays clear of the others, at the side where nothing stands: %j', (source) => {
  const { svg } = renderFlowchartSvg(`graph TD\n${source}`)!
  // In both charts the edge that leads back is written last, so the last path is taken as its own.
  const back = [...svg.matchAll(/<path d="(M[^"]+)" fill="none"/g)].at(-1)![1]!
  const xs = [...back.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x]) => Number(x))
  const [left, , width] = /viewBox="([^"]+)/.exec(svg)![1]!.split(' ').map(Number) as [number, number, number]
  const nodes = [...svg.matchAll(/<rect x="([^"]+)"[^>]* width="([^"]+)"[^>]*stroke=/g)].map(([, x, w]) => [
    Number(x),
    Number(x) + Number(w),
  ])
  // Outside means left of every node or right of every node, not merely in a gap between two of
  // them.
  const isOutside = (x: number) => nodes.every(([start]) => x < start!) || nodes.every(([, end]) => x > end!)
  expect(xs.some(isOutside)).toBe(true)
  expect(xs.every((x) => x > left && x < left + width)).toBe(true)
})
