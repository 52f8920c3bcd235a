/*
 * Checks how a copied piece of a document leaves for other programs and comes back. Small
 * hand-built blocks are wrapped as a fragment, turned into a payload for tables, images or
 * drawings, or into plain text, and compared with literal results. The drawing tests also run the
 * other way, from a payload to blocks, and some make the whole round trip. The last group sends
 * JSON through the parser: selections of a table must survive it unchanged, and malformed or
 * oversized input must give undefined instead of an exception. Tests share only constant builders
 * and fixtures, so their order doesn't matter.
 */
import { describe, expect, it, test } from 'vitest'
import { parseMathLinear } from '@/text/equations'
import type { ParagraphBlock, TableBlock, WordBlock } from '../records/block'
import { createBlankDocument } from '../looks/default-styles'
import type { DrawingNode, InlineNode } from '../records/inline'
import { blocksToHtml } from '../render'
import { createParagraph } from '../text/text'
import { captureClipboardFragment, type ClipboardFragment, fragmentPlainText } from './fragment'
import {
  fragmentAsOfficeDrawing,
  fragmentAsOfficeImages,
  fragmentAsOfficeTable,
  officeDrawingToFragment,
  type PortableDrawing,
} from './office-payload'
import { parseClipboardFragment } from './parse-fragment'
import { withWrittenNotes } from './written-notes'

/**
 * The least that a fragment needs: the version and its blocks. Tests for flags or records such as
 * `isCutBefore` and `footnotes` spread those on top.
 */
const fragment = (...blocks: WordBlock[]): ClipboardFragment => ({ version: 1, blocks })
/**
 * The ids of these builders are fixed, so two texts in one test share the id 'x'. Tests that look
 * things up by id have to set their own.
 */
const paragraph = (...children: InlineNode[]): WordBlock => ({ id: 'p', type: 'paragraph', format: {}, children })
const text = (content: string): InlineNode => ({ id: 'x', type: 'text', text: content, format: {} })
/**
 * Without `src` this is a picture whose bytes are unknown, which the image test needs as a case of
 * its own.
 */
const picture = (src?: string): InlineNode => ({ id: 'i', type: 'inlinePicture', src, widthPx: 10, heightPx: 5 })
/**
 * The id of the element comes from the width, so a drawing of 10 px holds 'e10'. That lets a test
 * see which drawing an element came from after several were merged.
 */
const drawing = (widthPx: number, heightPx: number): InlineNode => ({
  id: 'd',
  type: 'inlineDrawing',
  widthPx,
  heightPx,
  elements: [{ id: `e${widthPx}`, kind: 'shape', x: 0, y: 0, width: 1, height: 1 }],
})

describe('tables', () => {
  // A cell over two rows leaves row `r2` with one cell of its own, which has to land in the second
  // column. Widths and heights mix units and leave one height out, so that conversion and fallback
  // are both seen: 72pt and 1in are 96 px each, and the row without a height is expected at 24.
  const table: TableBlock = {
    id: 't',
    type: 'table',
    columns: [{ width: '72pt' }, { width: '50%' }],
    rows: [
      {
        id: 'r1',
        height: '1in',
        cells: [
          {
            id: 'a',
            rowSpan: 2,
            shading: 'ff0000',
            verticalAlign: 'center',
            borders: { top: { style: 'dashSmallGap', widthPt: 1, color: '00ff00' } },
            blocks: [{ ...createParagraph('pa'), children: [{ ...text('A'), format: { bold: true } } as InlineNode] }],
          },
          { id: 'b', blocks: [createParagraph('pb', 'B')] },
        ],
      },
      { id: 'r2', cells: [{ id: 'c', blocks: [createParagraph('pc', 'C')] }] },
    ],
  }

  it('become a full grid', () => {
    // The paragraphs around the table hold nothing or only a space, as those that the capture puts
    // there. They must not count as text beside the table, which would give undefined.
    const payload = fragmentAsOfficeTable(fragment(createParagraph('before'), table, createParagraph('after', ' ')))!
    expect(payload).toMatchObject({ columnWidthsPx: [96, 80], rowHeightsPx: [96, 24] })
    // `covered` marks the place that a cell from above reaches into. The second row therefore
    // still has two entries, '^' and 'C', and columns can be counted by index.
    expect(payload.rows.map((row) => row.map((cell) => (cell.covered ? '^' : cell.text)))).toEqual([
      ['A', 'B'],
      ['^', 'C'],
    ])
    // The format of a cell is gathered from several levels: bold from the text inside it, fill and
    // borders from the cell itself. Names change on the way, 'center' to 'middle' and
    // 'dashSmallGap' to 'dashed', and colours get their '#'.
    expect(payload.rows[0]![0]).toMatchObject({
      rowSpan: 2,
      format: {
        bold: true,
        fill: '#ff0000',
        verticalAlign: 'middle',
        borders: { top: { style: 'dashed', widthPt: 1, color: '#00ff00' } },
      },
    })
  })

  it('write raised digits out, which cells of others can’t raise', () => {
    // The raised digit is a node of its own. Joined without regard to its format, the cell would
    // read '4 × 107', a different number.
    const raised: InlineNode = { id: 'r', type: 'text', text: '7', format: { superscript: true } }
    const cell = { id: 'a', blocks: [{ ...createParagraph('p'), children: [text('4 × 10'), raised] }] }
    const { rows } = fragmentAsOfficeTable(fragment({ ...table, rows: [{ id: 'r', cells: [cell] }] }))!
    expect(rows[0]![0]!.text).toBe('4 × 10⁷')
  })

  it('say that their columns run from the right', () => {
    const turned = fragmentAsOfficeTable(fragment({ ...table, style: { direction: 'rtl' } }))!
    // Comparing with the whole payload of the unturned table shows that the direction adds one
    // flag and nothing else: cells keep their order, and the receiver has to mirror them.
    expect(turned).toEqual({ ...fragmentAsOfficeTable(fragment(table)), isRightToLeft: true })
  })

  // The direction decides the side only where no alignment is given. An explicit 'center' wins
  // over it, and without both the side stays undefined, so the receiver's own rule for numbers
  // applies.
  it.each([
    [{ rightToLeft: true }, 'right'],
    [{ rightToLeft: true, alignment: 'center' }, 'center'],
    [{}, undefined],
  ] as const)('tell the side at which a number stands, formatted %j', (format, side) => {
    const cells = [{ id: 'c', blocks: [{ ...createParagraph('p', '12'), format }] }]
    const payload = fragmentAsOfficeTable(fragment({ id: 't', type: 'table', rows: [{ id: 'r', cells }] }))!
    expect(payload.rows[0]![0]!.format!.horizontalAlign).toBe(side)
  })

  it('tell the lines that their table draws', () => {
    // The line between columns belongs to the table, not to a cell. The first cell has a neighbour
    // on its right, so it shows there, with 0.5 pt as no width is given. The cell's own dashed top
    // stays, and sides that nobody draws are left out.
    const lined = { ...table, borders: { insideV: { style: 'single', color: '0000ff' } } }
    const [row] = fragmentAsOfficeTable(fragment(lined))!.rows
    expect(row![0]!.format!.seenBorders).toEqual({
      top: { style: 'dashed', widthPt: 1, color: '#00ff00' },
      right: { style: 'solid', widthPt: 0.5, color: '#0000ff' },
    })
  })

  it('tell the items of lists in their cells', () => {
    const item = { ...createParagraph('i', 'tea'), format: { listType: 'bullet' } } as const
    const rows = [{ id: 'r', cells: [{ id: 'c', blocks: [createParagraph('p', 'For'), item] }] }]
    expect(fragmentAsOfficeTable(fragment({ id: 't', type: 'table', rows }))!.rows[0]![0]).toMatchObject({
      text: 'For\n• tea',
      items: [{ line: 1, mark: '• ', level: 0, isNumbered: false }],
    })
  })

  it('say the numbers that their document counts, also where nothing else stands in a cell', () => {
    // The marker is stored with the paragraph and must be taken as it is. Counting anew would
    // start from 1 and lose '2.2.1' and '(b)'.
    const numbered = (id: string, words: string, marker: string): ParagraphBlock => ({
      ...createParagraph(id, words),
      format: { listType: 'decimal' },
      numbering: { id: 'n', level: 0, marker, format: 'decimal' },
    })
    const cells = [numbered('a', '', '2.2.1'), numbered('b', 'Sign', '(b)')].map((one) => ({
      id: one.id,
      blocks: [one],
    }))
    const [row] = fragmentAsOfficeTable(fragment({ id: 't', type: 'table', rows: [{ id: 'r', cells }] }))!.rows
    // A number without words is the content of its cell, so it comes as plain text without an
    // item. With words behind it, the same kind of paragraph gives an item.
    expect(row!.map(({ text, items }) => [text, items?.length])).toEqual([
      ['2.2.1', undefined],
      ['(b) Sign', 1],
    ])
  })

  it('give nothing beside text or another table', () => {
    expect(fragmentAsOfficeTable(fragment(table, createParagraph('p', 'text')))).toBeUndefined()
    expect(fragmentAsOfficeTable(fragment(table, table))).toBeUndefined()
  })
})

test('programs without notes get them below the text', () => {
  const reference: InlineNode = { id: 'r', type: 'footnoteReference', footnoteId: 'n' }
  // The text of the note lies in the records of the fragment, not in its blocks.
  // `fragmentPlainText` reads only blocks, so `withWrittenNotes` has to run first and put the note
  // among them.
  const noted = { ...fragment(paragraph(text('a'), reference)), footnotes: [{ id: 'n', text: 'By hand.' }] }
  expect(fragmentPlainText(withWrittenNotes(noted))).toBe('a¹\n¹ By hand.')
})

test('a paragraph that is struck out whole leaves no empty line elsewhere', () => {
  const struck = {
    id: 'x',
    type: 'revision',
    revisionId: '1',
    changeType: 'delete',
    children: [text('b')],
  } as InlineNode
  // Both the words and the mark that ends the paragraph are deleted here. Dropping the words alone
  // would leave an empty line, 'a\n\nc', so the paragraph has to go before lines are joined. Plain
  // text and HTML are checked together, since each is made by its own path.
  const gone = { ...paragraph(struck), markRevision: { id: '2', type: 'delete' } } as WordBlock
  const copied = fragment(paragraph(text('a')), gone, paragraph(text('c')))
  expect([fragmentPlainText(copied), blocksToHtml(copied.blocks)]).toEqual(['a\nc', '<p>a</p><p>c</p>'])
})

test('programs without lists get the numbers and bullets of several paragraphs', () => {
  const line = (words: string, format: object = {}, more: object = {}) =>
    ({ ...createParagraph(words, words), format, ...more }) as WordBlock
  // There is no `listType` in the format of this line. `linesOf` then derives one from the
  // numbering, 'decimal' for anything but 'bullet', and the stored marker '(a)' is what gets
  // written.
  const clause = { numbering: { marker: '(a)', format: 'lowerLetter', level: 0 } }
  // At level 1 a mark could come with an indent. A marker that matches digit, point, digit, such
  // as '2.1', tells its depth by itself, so white space before it is trimmed.
  const inner = { numbering: { marker: '2.1', format: 'decimal', level: 1 } }
  const lines = [line('Rent', {}, clause), line('tea', { listType: 'bullet' }), line('End', {}, inner)]
  const copied = fragment(...lines)
  expect(fragmentPlainText(copied)).toBe('(a) Rent\n• tea\n2.1 End')
  // When the first paragraph was cut at its beginning, its number belongs to words that weren't
  // copied. Only index 0 loses its mark; the lines behind it keep theirs.
  expect(fragmentPlainText({ ...copied, isCutBefore: true })).toBe('Rent\n• tea\n2.1 End')
  // With fewer than two lines that hold words there is no list to show, so the mark is left out.
  expect(fragmentPlainText(fragment(lines[0]!))).toBe('Rent')
})

test('plain text has equations that people can read, and columns that stay below each other', () => {
  const ast = parseMathLinear({ text: 'r^2', syntax: 'latex' }).root
  // The fallback differs from the expected 'r²' on purpose: it shows that the line is written from
  // the tree.
  const area = { id: 'm', type: 'math', ast, textFallback: 'r^{2}' } as InlineNode
  const cell = (words: string, more: object = {}) => ({ id: words, blocks: [paragraph(text(words))], ...more })
  const rows = [[cell('17:30', { rowSpan: 2 }), cell('Band')], [cell('Bar')]].map((cells, id) => ({
    id: `${id}`,
    cells,
  }))
  const copied = fragment(paragraph(area), { id: 't', type: 'table', rows } as unknown as WordBlock)
  // 'Bar' is the only cell of its row but starts in column 1, because '17:30' reaches down into
  // column 0. `tableText` fills the row with an empty string up to that column, hence the tab in
  // front.
  expect(fragmentPlainText(copied)).toBe('r²\n17:30\tBand\n\tBar')
})

test('plain text names no lines that stand among words', () => {
  const line = { id: 'd', type: 'inlineDrawing', elements: [{ kind: 'connector' }] } as unknown as InlineNode
  expect(fragmentPlainText(fragment(paragraph(line, text('a'), line)))).toBe('a')
  // Silent drawings are first replaced by empty texts. Only when nothing but white space remains
  // is the text made again with them in place, so a line copied alone still pastes as something.
  expect(fragmentPlainText(fragment(paragraph(line)))).not.toBe('')
})

// It is all or nothing: white space between pictures is ignored, but a single word or one picture
// without a source gives undefined. Otherwise a paste as images would silently lose content.
test.each<[string, WordBlock[], number | undefined]>([
  ['pictures and white space', [paragraph(picture('data:1'), text(' '), picture('data:2'))], 2],
  ['a picture and text', [paragraph(picture('data:1'), text('a'))], undefined],
  ['a picture without bytes', [paragraph(picture('data:1'), picture())], undefined],
  ['no picture', [paragraph(text(' '))], undefined],
])('images of %s', (_, blocks, count) => {
  expect(fragmentAsOfficeImages(fragment(...blocks))?.images.length).toBe(count)
})

describe('drawings', () => {
  it('share the largest canvas', () => {
    const payload = fragmentAsOfficeDrawing(fragment(paragraph(drawing(10, 40), drawing(30, 20))))
    // Width and height are maximised apart from each other: 30 comes from the second drawing, 40
    // from the first. Neither drawing has that size itself.
    expect(payload).toMatchObject({ canvasWidthPx: 30, canvasHeightPx: 40, elements: [{ id: 'e10' }, { id: 'e30' }] })
    expect(fragmentAsOfficeDrawing(fragment(paragraph(drawing(1, 1), picture('data:1'))))).toBeUndefined()
  })

  it('that make one picture keep their places, and lie over each other as before', () => {
    // The stack height runs against the order in the paragraph: 'a' comes first but lies higher, 7
    // against 3. Elements are painted in order, so 'b' has to come out first, and each is moved by
    // the place given for its drawing's id.
    const box = (id: string, height: number) => ({ ...drawing(10, 40), id, __docxStackHeight: height }) as InlineNode
    const places = new Map([
      ['a', { x: 100, y: 20 }],
      ['b', { x: 90, y: 300 }],
    ])
    const { elements } = fragmentAsOfficeDrawing(fragment(paragraph(box('a', 7), box('b', 3))), places)!
    expect(elements.map(({ x, y }) => [x, y])).toEqual([
      [90, 300],
      [100, 20],
    ])
  })

  it('go with the words of their boxes, without what only documents have', () => {
    const format = { bold: true, fontSizePt: 11 }
    const line = (id: string, text: string, more = {}) => ({
      id,
      type: 'paragraph',
      format: more,
      children: [{ id: `${id}t`, type: 'text', text, format: id === 'a' ? format : {} }],
    })
    const textBlocks = [line('a', 'Signs'), line('b', 'Fever', { listType: 'decimal' })]
    const shape = {
      id: 's',
      kind: 'shape',
      x: 0,
      y: 0,
      width: 50,
      height: 40,
      fill: '#000000',
      sourcePath: '0.1',
      textBlocks,
    }
    const box = { ...drawing(50, 40), elements: [shape] } as unknown as InlineNode
    const [element] = fragmentAsOfficeDrawing(fragment(paragraph(box)))!.elements
    // The format comes from the first text, and the second paragraph gets its number written out.
    // No colour is given, so white is expected on the black fill; the words would vanish if black
    // were assumed.
    expect(element).toMatchObject({
      text: 'Signs\n1. Fever',
      textFormat: { ...format, color: '#ffffff' },
      textAlignment: 'left',
    })
    expect(element).not.toHaveProperty('sourcePath')
    expect(element).not.toHaveProperty('textBlocks')
  })

  it('come from slides without the room around them, no wider than a text', () => {
    const shape = { kind: 'shape', y: 100, width: 600, height: 60, textFormat: { fontSizePt: 20 } } as const
    // Boxes a and b reach from x 20 to 1220, 1200 px wide, and are halved to fit 600. The turned
    // one has its centre at (29, 130), so it is seen from x 21 to 37 and y 101 to 159, inside the
    // others. Measured unturned it would start at x 0 and spoil both the trim and the scale.
    const elements = [
      { ...shape, id: 'a', x: 20 },
      { ...shape, id: 'b', x: 620 },
      // Turned upwards, as the names of lanes are.
      { ...shape, id: 'c', x: 0, y: 122, width: 58, height: 16, rotation: 270 },
    ]
    const slide = { source: 'pptx', canvasWidthPx: 1280, canvasHeightPx: 720 }
    const pasted = officeDrawingToFragment({ kind: 'office-drawing', version: 1, ...slide, elements })
    // The scale of one half also applies to the letters, 20 pt to 10. Box b lands at (620 − 20) /
    // 2 = 300.
    const drawn = [{ x: 0, y: 0, width: 300, textFormat: { fontSizePt: 10 } }, { x: 300 }, { zIndex: 2 }]
    expect(pasted.blocks[0]).toMatchObject({ children: [{ widthPx: 600, heightPx: 30, elements: drawn }] })
  })

  it('say what stands unsaid on other canvases', () => {
    const geometry = { width: 40, height: 20, paths: [{ d: 'M0 20L20 0L40 20Z' }] }
    const box = { x: 0, y: 0, width: 80, height: 40, shapeType: 'diamond' }
    const shape = { ...box, id: 'e', kind: 'shape', geometry, text: 'One\nTwo' } as const
    const { blocks } = officeDrawingToFragment({ kind: 'office-drawing', version: 1, elements: [shape] })
    // Path coordinates are multiplied by 100, as is the size of the geometry, so 20 becomes 2000
    // and the proportions stay.
    const commands = [['move', 0, 2000], ['line', 2000, 0], ['line', 4000, 2000], ['close']]
    // The payload says nothing of alignment or spacing, yet both must be written down, or the
    // defaults of a document would apply. Each line of the text becomes a paragraph.
    const centred = { format: { alignment: 'center', spaceAfterPt: 0 } }
    const drawn = {
      shapeType: 'rect',
      customGeometry: { width: 4000, height: 2000, paths: [{ commands }] },
      verticalAlignment: 'middle',
      textBlocks: [
        { ...centred, children: [{ text: 'One' }] },
        { ...centred, children: [{ text: 'Two' }] },
      ],
    }
    expect(blocks[0]).toMatchObject({ children: [{ elements: [drawn] }] })
  })

  it('carry diagrams there and back', () => {
    const payload: PortableDrawing = {
      kind: 'office-drawing',
      version: 1,
      elements: [{ id: 'e', kind: 'shape', x: 0, y: 0, width: 40, height: 100 }],
      diagrams: [
        {
          id: 'g',
          x: 0,
          y: 0,
          width: 300,
          height: 200,
          layout: 'hierarchy',
          nodes: [
            { id: 'a', text: 'A' },
            { id: 'b', text: 'B', parentId: 'a', picture: { source: 'data:1', altText: 'face' } },
          ],
        },
      ],
    }
    // The last argument goes into the ids: 36 written in base 36 is '10'. A fixed value makes the
    // ids predictable here.
    const pasted = officeDrawingToFragment(payload, undefined, 36)
    expect(pasted.blocks[0]).toMatchObject({
      id: 'portable-10-paragraph',
      children: [
        { widthPx: 80, heightPx: 100 },
        { id: 'portable-10-diagram-1', name: 'Pasted SmartArt' },
      ],
    })
    // At x 400 the shape stands to the right of the diagram, which ends at 300, so the order of
    // the two is the reverse of the one above.
    const moved = { ...payload, elements: [{ ...payload.elements[0]!, x: 400 }] }
    const inOrder = [{ name: 'Pasted SmartArt' }, { name: 'Pasted drawing' }]
    // Too wide for one line, they have paragraphs of their own.
    expect(officeDrawingToFragment(moved).blocks).toMatchObject(inOrder.map((one) => ({ children: [one] })))
    // The link from 'a' to 'b' was given only as a `parentId` and comes back as a connection too.
    // Keys listed as undefined count as absent for `toEqual`.
    expect(fragmentAsOfficeDrawing(pasted)!.diagrams).toEqual([
      {
        ...payload.diagrams![0],
        id: 'portable-10-diagram-1',
        name: 'Pasted SmartArt',
        connections: [{ sourceId: 'a', targetId: 'b' }],
        nodes: [{ id: 'a', text: 'A', parentId: undefined }, payload.diagrams![0]!.nodes[1]],
        appearance: undefined,
      },
    ])
  })

  it('keep the title of a slide above its diagram, and what is below it there', () => {
    const line = (id: string, y: number) => ({ id, kind: 'shape', x: 0, y, width: 900, height: 50 }) as const
    const box = { id: 'd', x: 0, y: 100, width: 900, height: 400 }
    const diagrams = [{ ...box, layout: 'process', nodes: [{ id: 'a', text: 'A' }] }] as const
    const elements = [line('title', 20), line('source', 520)]
    const payload = { kind: 'office-drawing', version: 1, source: 'pptx', elements, diagrams } as const
    const { blocks } = officeDrawingToFragment(payload) as { blocks: readonly ParagraphBlock[] }
    const drawings = blocks.map(({ children }) => children[0] as DrawingNode)
    // The pasted diagram has no elements to take an id from, so its name stands in for one.
    expect(drawings.map(({ name, elements: [first] }) => first?.id ?? name)).toEqual([
      'title',
      'Pasted SmartArt',
      'source',
    ])
    // The drawing is fitted from 900 px to 600, so a height of 50 becomes 33.3.
    expect(Math.round(drawings[0]!.heightPx!)).toBe(33)
  })

  it('keep a frame on the part of a diagram that it marks', () => {
    const shape = (id: string, x: number) => ({ id, kind: 'shape', x, y: 0, width: 50, height: 20 }) as const
    const box = { id: 'd', x: 100, y: 0, width: 200, height: 100 }
    const shapes = [shape('s', 0), shape('t', 100)]
    // `elementsBelow: 1` says that one element, the title, lies under the diagram; the frame lies
    // over it. The shapes are placed relative to the diagram's box, so 's' at 0 and 't' at 100
    // appear at 100 and 200.
    const diagrams = [{ ...box, elementsBelow: 1, layout: 'process', nodes: [{ id: 'a', text: 'A' }], shapes } as const]
    const paste = (frame: number) => {
      const elements = [shape('title', 0), shape('frame', frame)]
      const payload = { kind: 'office-drawing', version: 1, source: 'pptx', elements, diagrams } as const
      const [block] = officeDrawingToFragment(payload).blocks as [ParagraphBlock]
      return block.children.map((node) => (node as DrawingNode).elements.map(({ id, x }) => [id, x]))
    }
    const arranged = [
      [
        ['title', 0],
        ['d-1', 100],
        ['d-2', 200],
        ['frame', 210],
      ],
    ]
    // The frame from 210 to 260 overlaps 't', which covers 200 to 250. One drawing then has to
    // hold them all in painting order, and the diagram is taken apart into its shapes. At 150 the
    // frame fills the gap between 's' and 't' and only touches their edges.
    expect(paste(210)).toEqual(arranged)
    // Beside its parts the diagram stays one.
    expect(paste(150)).toHaveLength(2)
  })
})

describe('charts and diagrams of documents', () => {
  // Element 'e' is what the object looks like in the document. It must be missing from the
  // payload, or the receiver would show the object twice.
  const copyOf = (advancedObject: object) =>
    fragmentAsOfficeDrawing({
      version: 1,
      blocks: [
        {
          id: 'p',
          type: 'paragraph',
          format: {},
          children: [
            {
              id: 'd',
              type: 'inlineDrawing',
              elements: [{ id: 'e', kind: 'shape', x: 0, y: 0, width: 9, height: 9 }],
              advancedObject,
            } as DrawingNode,
          ],
        },
      ],
    })!

  it('go to other editors once, without what they look like here', () => {
    const data = { nodes: [{ id: 'a', text: 'A' }], connections: [] }
    // Only the last segment of the layout's id is passed on.
    const diagram = copyOf({ kind: 'smartArt', data, layout: { uniqueId: 'urn:x/layout/cycle2', hint: 'cycle' } })
    expect([diagram.elements, diagram.diagrams]).toMatchObject([[], [{ layoutId: 'cycle2', nodes: [{ text: 'A' }] }]])

    const drawing = { type: 'barChart', series: [{ name: 'North', values: [3], categories: ['Q1'] }] }
    const chart = copyOf({ kind: 'chart', data: { drawing } })
    expect([chart.elements, chart.charts]).toMatchObject([[], [{ markup: expect.stringContaining('North') }]])
    const advancedObject = { kind: 'chart', markup: chart.charts![0]!.markup }
    expect(officeDrawingToFragment(chart).blocks[0]).toMatchObject({
      children: [{ type: 'inlineDrawing', advancedObject }],
    })
    // 400 × 200 in a width of 300 is scaled by 0.75, so the height follows to 150.
    const wide = { ...chart, charts: [{ ...chart.charts![0]!, width: 400, height: 200 }] }
    const fitted = { widthPx: 300, heightPx: 150 }
    expect(officeDrawingToFragment(wide, 300).blocks[0]).toMatchObject({ children: [fitted] })
  })
})

describe('fragments from outside', () => {
  const { root: ast } = parseMathLinear({ text: 'x' })
  // The markup and the fallback contradict the tree on purpose. Neither may survive: both have to
  // be made again from `ast`.
  const equation = { id: 'm', type: 'math', ast, mathMl: '<script/>', textFallback: 'no' }
  const parse = (blocks: unknown) => parseClipboardFragment(JSON.stringify({ version: 1, blocks }))
  const inParagraph = (...children: unknown[]) => parse([{ id: 'p', type: 'paragraph', children }])

  it('get what shows their equations from the trees', () => {
    // The equation sits inside a link, so the parser has to walk down into children and not just
    // over the nodes of the paragraph.
    const parsed = inParagraph({ id: 'l', type: 'hyperlink', children: [equation] })!
    expect(parsed).toMatchObject({
      blocks: [
        { children: [{ children: [{ textFallback: 'x', dirty: true, mathMl: expect.stringMatching(/^<math/) }] }] },
      ],
    })
  })

  it('of any selection in a table are read back as they were', () => {
    const cell = (id: string, more = {}) => ({ id, blocks: [createParagraph(`p-${id}`, id)], ...more })
    const table: TableBlock = {
      id: 't',
      type: 'table',
      columns: [{ width: 1 }, { width: 2 }, { width: 3 }],
      rows: [
        { id: 'r1', cells: [cell('a', { rowSpan: 2 }), cell('b', { columnSpan: 2 })] },
        { id: 'r2', cells: [cell('c'), cell('d')] },
        { id: 'r3', gridBefore: 1, cells: [cell('e', { columnSpan: 2 })] },
      ],
    }
    // The merged cells and the row that starts one column late make the grid differ from the plain
    // indexes of the cells, which is where choosing columns or rows could go wrong.
    const document = { ...createBlankDocument('Table'), blocks: [table] }
    const at = { blockId: 't', offset: 0 }
    const ids = ['a', 'b', 'c', 'd', 'e', 'r1', 'r3']
    // Each bit of `choice` stands for one id, so 128 selections are tried, from none to seven ids.
    // For example 30 takes b, c, d and e, which are whole columns; 15 takes a to d, cells that
    // make up whole rows; 96 takes r1 and r3 and gives 'rows'.
    for (let choice = 0; choice < 1 << ids.length; choice++) {
      const objectIds = ids.filter((_, bit) => (choice >> bit) & 1)
      const copied = captureClipboardFragment(document, { kind: 'table', anchor: at, focus: at, objectIds })
      expect(parseClipboardFragment(JSON.stringify(copied))).toEqual(copied)
    }
  })

  // Input is built inside functions, so the big cases are made only when their test runs, and an
  // exception fails that test alone. The equation used here is accepted above; it is the added
  // `ooxml` that has it refused, also within `previousChildren`.
  test.each<[string, () => unknown]>([
    ['no JSON', () => parseClipboardFragment('{')],
    ['another version', () => parseClipboardFragment('{"version":2,"blocks":[]}')],
    ['an unknown block', () => parse([{ id: 'a', type: 'script' }])],
    ['a block without an id', () => parse([{ type: 'opaque' }])],
    ['an unknown node', () => inParagraph({ id: 'a', type: 'html' })],
    ['a text that is none', () => inParagraph({ id: 'a', type: 'text', text: 1 })],
    ['an equation with source markup', () => inParagraph({ ...equation, ooxml: '<m:oMath/>' })],
    [
      'bad content of an earlier state',
      () => inParagraph({ id: 'r', type: 'revision', children: [], previousChildren: [{ ...equation, ooxml: 'x' }] }),
    ],
    ['many blocks', () => parse(Array(10_001).fill({ id: 'a', type: 'opaque' }))],
    ['many nodes', () => inParagraph(...Array(100_000).fill({ id: 'a', type: 'tab' }))],
    [
      'an abyss',
      () => {
        // The chain is built from the innermost node outwards, 5000 levels deep. The parser has to
        // answer with undefined here too, not with a stack overflow.
        let node: object = { id: 'a', type: 'tab' }
        for (let i = 0; i < 5000; i++) node = { id: 'a', type: 'bookmark', children: [node] }
        return inParagraph(node)
      },
    ],
  ])('are refused with %s', (_, parsed) => {
    expect(parsed()).toBeUndefined()
  })
})
