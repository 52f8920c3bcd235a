import { expect, test } from 'vitest'
import {
  collectTextSpans,
  contentControlText,
  type DocxCommand,
  type EquationNode,
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  type PictureNode,
  walkInlineNodes,
  type WordPosition,
} from '@/word/model'
import { body, ids, openDocument, run, texts } from '../document.fixture'
import type { WordKernel } from '../word-kernel'

/**
 * Looks only among the direct children of the first block, so a node nested in a revision or a
 * control isn't found.
 */
const first = <Node extends InlineNode>(kernel: WordKernel, type: Node['type']) =>
  (kernel.document.blocks[0] as ParagraphBlock).children.find((node) => node.type === type) as Node

test('a picture comes in its own size, at most as wide as the line, and keeps its width when it is replaced', () => {
  const kernel = openDocument(body('One'))
  // At 4000 by 1000 this is far wider than a line, so it must be scaled down with its ratio of 4
  // kept. The other picture is 10 by 20, so its height is twice its width.
  kernel.registerMedia('wide', { bytes: new Uint8Array(1), mimeType: 'image/png', size: { width: 4000, height: 1000 } })
  kernel.registerMedia('tall', { bytes: new Uint8Array(1), mimeType: 'image/png', size: { width: 10, height: 20 } })
  const at = { blockId: ids(kernel)[0]!, offset: 3 }
  run(kernel, { type: 'picture.insert', at, assetId: 'wide', format: { altText: 'A view' } })
  const picture = first<PictureNode>(kernel, 'inlinePicture')
  expect(picture.widthPx! / picture.heightPx!).toBeCloseTo(4, 1)
  expect(picture.widthPx).toBeLessThan(800)
  // Gives two points, (0, 0) and (21600, 21600), enough to see whether the outline survives the
  // replacement.
  const wrapPolygon = [0, 21_600].flatMap((x) => [{ x, y: x }])
  run(kernel, { type: 'picture.format', pictureId: picture.id, format: { wrap: 'tight', wrapPolygon } })
  run(kernel, { type: 'picture.replace', pictureId: picture.id, assetId: 'tall' })
  // The width of the old picture is kept and the height follows from the new ratio: 20 / 10 makes
  // it twice the width. The alt text stays too.
  expect(first(kernel, 'inlinePicture')).toMatchObject({
    assetId: 'tall',
    altText: 'A view',
    widthPx: picture.widthPx,
    heightPx: picture.widthPx! * 2,
  })
  // The outline of the old one would cut it.
  expect(first(kernel, 'inlinePicture')).not.toHaveProperty('wrapPolygon')
  run(kernel, { type: 'picture.delete', pictureId: picture.id })
  expect(texts(kernel)).toEqual(['One'])
  run(kernel, { type: 'paragraph.format', blockIds: [at.blockId], format: { leftIndentPt: 72 } })
  run(kernel, { type: 'picture.insert', at, assetId: 'wide' })
  // An indent of 72 pt is one inch, or 96 px, and the line gets narrower by that much. The picture
  // fills the line both times, so its width shrinks by the same amount.
  expect(first<PictureNode>(kernel, 'inlinePicture').widthPx).toBe(picture.widthPx! - 96)
})

// The second case moves the run into a paragraph inside the control, so the control holds a whole
// line instead of part of one. The picture then needs a line of its own.
test.each([
  ['in a line', (field: string) => `<w:p>${field}<w:r><w:t>.</w:t></w:r></w:p>`, ['Name\uFFFC.']],
  [
    'of its own line',
    (field: string) => field.replace(/<w:r>.*<\/w:r>/, '<w:p>$&</w:p>') + body('.'),
    ['Name', '\uFFFC', '.'],
  ],
])('a picture comes to stand beside a field for plain text %s', (_, place, expected) => {
  const field = '<w:sdt><w:sdtPr><w:text/></w:sdtPr><w:sdtContent><w:r><w:t>Name</w:t></w:r></w:sdtContent></w:sdt>'
  const kernel = openDocument(place(field))
  kernel.registerMedia('dot', { bytes: new Uint8Array(1), mimeType: 'image/png', size: { width: 10, height: 20 } })
  // Offset 2 lies in the middle of Name, yet the picture is expected behind the control, whose
  // text stays whole.
  run(kernel, { type: 'picture.insert', at: { blockId: ids(kernel)[0]!, offset: 2 }, assetId: 'dot' })
  const { document } = kernel
  expect([texts(kernel), contentControlText(document, document.contentControls[0]!)]).toEqual([expected, 'Name'])
  expect(document.contentControls[0]!.blockIds).toHaveLength(1)
})

test('equations are typed, edited, moved and named alike by everyone', () => {
  const [kernel, other] = [openDocument(body('One')), openDocument(body('One'))]
  const at = { blockId: ids(kernel)[0]!, offset: 3 }
  const insert = {
    type: 'math.insert',
    at,
    input: { kind: 'linear', syntax: 'latex', text: '\\begin{matrix}a&b\\\\c&d\\end{matrix}' },
  } as const
  const { intents } = run(kernel, insert)
  // Replays the command with the intents of the first run, so both kernels end up with equal
  // blocks, node ids included.
  run(other, insert, { intents })
  expect(other.document.blocks).toEqual(kernel.document.blocks)
  const { id, ast } = first<EquationNode>(kernel, 'math')
  const matrix = ast!.children.find(({ kind }) => kind === 'matrix')!
  run(kernel, {
    type: 'math.edit',
    mathId: id,
    operations: [
      { type: 'matrix.insertRow', matrixId: matrix.id, index: 1 },
      { type: 'matrix.deleteColumn', matrixId: matrix.id, index: 0 },
    ],
  })
  const changed = first<EquationNode>(kernel, 'math')
  expect(changed).toMatchObject({ dirty: true })
  // The matrix starts as 2 by 2. The new row makes it three rows and the deleted column leaves one
  // cell in each, hence [1, 1, 1].
  expect(changed.ast!.children[0]!.children.map((row) => row.children.length)).toEqual([1, 1, 1])
  run(kernel, { type: 'math.move', mathId: id, at: { ...at, offset: 0 } })
  expect(texts(kernel)).toEqual(['\uFFFCOne'])
})

test('objects lie over each other by when they left the line, wherever they stand in the text', () => {
  const kernel = openDocument(body('One', 'Two'))
  const [one, two] = ids(kernel) as [string, string]
  const insert = (blockId: string, id: string, wrap: 'square' | 'inline') =>
    run(kernel, { type: 'picture.insert', id, at: { blockId, offset: 0 }, assetId: 'a', format: { wrap } })
  const format = (pictureId: string, change: object) =>
    run(kernel, { type: 'picture.format', pictureId, format: change })
  // Lists the floating pictures from lowest to highest. Those in the line are left out, as they
  // take no part in the stacking.
  const order = () => {
    const found: PictureNode[] = []
    walkInlineNodes(kernel.document.blocks, (node) => void (node.type === 'inlinePicture' && found.push(node)))
    const placed = found.filter(({ wrap }) => wrap !== 'inline')
    return placed.toSorted((a, b) => a.__docxStackHeight! - b.__docxStackHeight!).map(({ id }) => id)
  }
  // The later paragraph gets its floating picture first, so text order and stacking order differ
  // and the test can tell them apart.
  insert(two, 'second', 'square')
  insert(one, 'first', 'inline')
  expect(order()).toEqual(['second'])
  format('first', { wrap: 'square' })
  expect(order()).toEqual(['second', 'first'])
  // A change of size alone must not restack. Clearing the height with null does: the picture gets
  // a new place above the others.
  format('second', { widthPx: 50 })
  expect(order()).toEqual(['second', 'first'])
  format('second', { __docxStackHeight: null })
  expect(order()).toEqual(['first', 'second'])
})

test.each<[place: string, isInserted: boolean, wrap: 'square' | 'inline', changes: string[]]>([
  ['beside untouched text, without a mark', false, 'square', []],
  ['in untouched text, where it is struck', false, 'inline', ['insert: \uFFFC', 'delete: \uFFFC']],
  ['in an insertion, which it stays', true, 'inline', ['insert: \uFFFC']],
])('with tracking on, a picture goes elsewhere that stood %s', (_, isInserted, wrap, changes) => {
  const kernel = openDocument(body('One', 'Two'))
  const [one, two] = ids(kernel) as [string, string]
  const track = () => run(kernel, { type: 'tracking.set', enabled: true })
  // Tracking has to be on before the picture comes in for it to count as an insertion. In the
  // other cases it's turned on only afterwards, so the picture belongs to the untouched text.
  if (isInserted) track()
  run(kernel, { type: 'picture.insert', id: 'p', at: { blockId: one, offset: 1 }, assetId: 'a', format: { wrap } })
  track()
  run(kernel, { type: 'drawing.move', drawingId: 'p', at: { blockId: two, offset: 0 } })
  expect(texts(kernel)).toEqual(['One', '\uFFFCTwo'])
  const found: string[] = []
  walkInlineNodes(kernel.document.blocks, (node) => {
    if (node.type === 'revision') found.push(`${node.changeType}: ${inlineText(node.children)}`)
  })
  // Sorted backwards, insert comes before delete, so the expected lists don't depend on where the
  // revisions stand in the text.
  expect(found.toSorted().toReversed()).toEqual(changes)
})

test.each([
  ['another text', 'Ann', undefined, { color: '5B9BD5', bold: true }],
  ['nothing', '', true, { color: '808080' }],
])('a control that asked for its text and got %s', (_, text, asks, format) => {
  // The control and its placeholder get different looks: blue and bold for the control, grey for
  // the placeholder. The format of the shown text then tells which of the two was used.
  const looks = (value: string, more = '') => `<w:rPr>${more}<w:color w:val="${value}"/></w:rPr>`
  const prompt =
    `<w:sdt><w:sdtPr>${looks('5B9BD5', '<w:b/>')}<w:showingPlcHdr/></w:sdtPr><w:sdtContent><w:r>${looks('808080')}` +
    '<w:t>Name?</w:t></w:r></w:sdtContent></w:sdt>'
  const kernel = openDocument(body(`<w:p>${prompt}</w:p>`, 'One'))
  const [blockId] = ids(kernel) as [string]
  const at = { blockId, offset: 5 }
  // With no text for the control, something is typed into the other paragraph instead. The
  // placeholder must survive an edit elsewhere.
  const next: DocxCommand[] = text
    ? [{ type: 'text.insert', at, text }]
    : [{ type: 'text.insert', at: { blockId: ids(kernel)[1]!, offset: 0 }, text: 'x' }]
  run(kernel, next)
  expect(kernel.document.contentControls[0]!.importedShowingPlaceholder).toBe(asks)
  const [shown] = collectTextSpans((kernel.document.blocks[0] as ParagraphBlock).children)
  expect(shown!.format).toEqual(format)
})

// Offset 5 is both the end of Name? and the place behind the control, so the first case says with
// isBehindControl which one is meant.
test.each<[string, (at: WordPosition) => DocxCommand[]]>([
  ['words', (at) => [{ type: 'text.insert', at: { ...at, isBehindControl: true }, text: 'x' }]],
  ['a check box', (at) => [{ type: 'checkBox.insert', at, kind: 'symbol' }]],
  ['a new line', (at) => [{ type: 'paragraph.split', at }]],
])('%s behind an open question do not look like it', (_, commands) => {
  const question = '<w:r><w:rPr><w:b/><w:color w:val="808080"/></w:rPr><w:t>Name?</w:t></w:r>'
  const prompt = `<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${question}</w:sdtContent></w:sdt>`
  const kernel = openDocument(body(`<w:p>${prompt}</w:p>`))
  run(kernel, commands({ blockId: ids(kernel)[0]!, offset: 5 }))
  const last = kernel.document.blocks.at(-1) as ParagraphBlock
  // The new line has no text to look at, so its paragraph mark is read; otherwise the last text
  // span counts. Bold is expected to carry on, while the grey of the placeholder is not.
  const { bold, color } = last.__paragraphMarkFormat ?? collectTextSpans(last.children).at(-1)!.format
  expect([bold, color]).toEqual([true, undefined])
})
