/*
 * Fills a document with samples of many features and builds commands that fit it, so that a caller
 * can try them on real content. The fixed samples go into two groups of steps, which are written
 * one command at a time; the answers and one read of the context then yield the ids that the
 * examples name. The paragraphs of TEXTS must already stand in the document and the style Heading1
 * must exist. At the end plainExamples is asked for further commands.
 */
import type { AiCommandInput } from '@/core/ai'
import { plainExamples } from '../../../tools/documents/connected-application'
import { at, range } from './ai.fixture'

/**
 * Shapes differ only in x and in their text. At a width of 40, shape(0) reaches from 0 to 40 and
 * shape(100) from 100 to 140, so the two don't overlap and aligning them has something to move.
 */
const shape = (x: number) => ({ kind: 'shape', x, y: 10, width: 40, height: 30, shapeType: 'rect', text: `S${x}` })
const place = { widthPx: 300, heightPx: 200, wrap: 'square' }
/**
 * The region lies inside the page: from 50 to 250 across a width of 600, and from 50 to 70 down a
 * height of 800.
 */
const scannedPage = {
  version: 1,
  source: { documentId: 'scan', page: 1, widthPx: 600, heightPx: 800 },
  regions: [
    { key: 'a', role: 'printedText', box: { x: 50, y: 50, width: 200, height: 20 }, confidence: 1, text: 'Read' },
  ],
}
/**
 * One paragraph that reads 'This one', with the second run bold. It serves as a body for cells,
 * notes and comments; the blocks of a page need the type 'paragraph' added, as the page.setModel
 * example does.
 */
const formatted = [{ runs: [{ text: 'This ' }, { text: 'one', format: { bold: true } }] }]
/**
 * A grid of two columns and three rows. The heading covers both columns; 'Name' covers the second
 * and third rows, so the last row lists a single cell, which falls in the second column. The
 * form.applyValues example goes by the clientKey 'form' and the semanticField 'name', so these
 * must change together with it.
 */
const form = {
  type: 'table',
  clientKey: 'form',
  rows: [
    { isHeader: true, cells: [{ text: 'Form', columnSpan: 2, shading: 'CCCCCC' }] },
    {
      cells: [
        { text: 'Name', rowSpan: 2 },
        { text: '…', semanticField: 'name' },
      ],
    },
    { cells: [{ body: formatted }] },
  ],
}
/**
 * Refers to the source by its id, so the upsert of 'doe' has to come before a citation with this
 * cluster.
 */
const house = { items: [{ sourceId: 'doe' }] }

/** What the paragraphs say that the examples speak of. */
export const TEXTS = ['Title', 'First words about rent.', 'Second [1] words.', 'Chapter', 'End.', '', '']

/**
 * Just the two calls that are needed here. The answers are any because their form depends on the
 * command.
 */
interface Application {
  read(command: AiCommandInput): Promise<any>
  write(...commands: readonly AiCommandInput[]): Promise<any>
}

/**
 * Adds one of everything to a document and gives an example of each change. `p` names the paragraphs with the texts
 * above, counted from 1.
 */
export async function examplesOf(
  { read, write }: Application,
  p: (number: number) => string,
  assetId: string,
): Promise<{ readonly examples: readonly AiCommandInput[]; readonly made: readonly string[] }> {
  const source = { id: 'doe', type: 'book', title: 'Houses', author: [{ family: 'Doe' }] }
  // The second group builds on the first: the table 'tab' must exist before it is filled and
  // captioned, the source before it is cited, and the first paragraph gets its heading style
  // before a reference names it as a heading. Offsets count in the text as the earlier steps left
  // it; the comment's 6 to 11 covers 'words'. Text inserted between the two tracking.set commands
  // becomes a tracked change, and tracking is off again for the examples.
  const steps: readonly (readonly AiCommandInput[])[] = [
    [
      { type: 'paragraph.format', blockIds: [p(1), p(4)], format: { styleId: 'Heading1' } },
      { type: 'text.format', range: range(p(1), 0, 3), format: { bold: true } },
      { type: 'table.insert', id: 'tab', at: at(p(3), 0), rows: 3, columns: 2 },
      { type: 'comment.add', range: range(p(2), 6, 11), text: 'Which?' },
      { type: 'bookmark.add', range: range(p(2), 0, 5), name: 'first' },
      { type: 'footnote.add', at: at(p(2), 5), text: 'A note' },
      { type: 'endnote.add', at: at(p(3), 6), text: 'Another' },
      { type: 'math.insert', at: at(p(5), 3), input: { kind: 'linear', text: 'x^2+1' } },
      { type: 'citation.source.upsert', source },
      { type: 'drawing.insert', id: 'drawing', at: at(p(6), 0), drawing: { elements: [shape(0), shape(100)] } },
      { type: 'picture.insert', id: 'picture', at: at(p(4), 0), assetId },
    ],
    [
      {
        type: 'drawing.insert',
        id: 'chart',
        at: at(p(7), 0),
        drawing: { ...place, chart: { kind: 'column', series: [{ categories: ['x', 'y'], values: [1, 2] }] } },
      },
      {
        type: 'drawing.insert',
        id: 'smart',
        at: at(p(5), 0),
        drawing: { ...place, smartArt: { layout: 'process1', items: [{ text: 'One' }, { text: 'Two' }] } },
      },
      {
        type: 'table.fill',
        tableId: 'tab',
        values: [
          ['Name', 'Age'],
          ['Ann', '30'],
          ['Bob', '40'],
        ],
      },
      { type: 'toc.insert', afterBlockId: p(1) },
      { type: 'contentControl.insert', blockIds: [p(3)], title: 'Control', tag: 'cc' },
      { type: 'link.add', range: range(p(2), 12, 17), url: 'https://a.test' },
      { type: 'caption.insert', target: 'tab', label: 'Table', text: 'People' },
      { type: 'citation.insert', at: at(p(2), 9), cluster: house },
      { type: 'reference.insert', at: at(p(5), 4), targetType: 'heading', targetId: p(1), insertAs: 'text' },
      { type: 'checkBox.insert', at: at(p(5), 0), kind: 'contentControl', title: 'Tick' },
      { type: 'index.insert', afterBlockId: p(5), title: 'Index' },
      { type: 'table.setModel', model: form },
      { type: 'tracking.set', enabled: true },
      { type: 'text.insert', at: at(p(4), 1), text: 'new ' },
      { type: 'tracking.set', enabled: false },
    ],
  ]
  const answers: any[] = []
  // Awaited one by one: later commands name things that exist only after earlier ones, and writing
  // them together would give one answer instead of one for each command.
  for (const step of steps) for (const command of step) answers.push(await write(command))
  // Flattened in the order in which the loop above runs, so an index in made is also an index in
  // answers.
  const made = steps.flat().map(({ type }) => type)
  // Takes the first step of a type and the last id that it created. With several steps of one
  // type, as for drawing.insert, it would reach just the first, so those drawings get ids of their
  // own. A type that no step has gives index -1 and throws.
  const created = (type: string): string => answers[made.indexOf(type)].createdIds.at(-1)
  const include = [
    'drawings',
    'tables',
    'comments',
    'contentControls',
    'references',
    'equations',
    'citations',
    'layout',
    'styles',
  ]
  // Read after the steps and before the examples are built, so the ids are those of the filled
  // document.
  const context = await read({ type: 'context.get', include })
  const { drawings, tables, contentControls, references, equations, layout, styles } = context
  // Finds an item by the id that a step gave it. A missing one comes back as undefined, and
  // reading its fields then throws at once instead of giving examples with undefined ids.
  const named = (items: readonly any[], id: string) => items.find((one) => one.id === id)
  const { elements } = named(drawings.items, 'drawing')
  // The grid goes by row, then by column: grid[1][0] is the cell with 'Ann' and grid[1][1] the one
  // with '30'.
  const { rowIds, cells: grid } = named(tables.items, 'tab')
  // Goes by the titles that the steps set, 'Control' and 'Tick'. The check box is found here too,
  // since it was inserted as a content control.
  const control = (title: string): string => contentControls.items.find((one: any) => one.title === title).id
  // The document may have held a list of the same kind before the steps ran; findLast then takes
  // the later entry.
  const list = (kind: string): string => references.generatedLists.findLast((one: any) => one.kind === kind).id
  // Kept whole because math.edit needs the id of a node inside the tree besides that of the
  // equation.
  const equation = named(equations.items, created('math.insert'))
  // The SmartArt node is the second one, 'Two', so that moving it up and demoting it have a node
  // before it to work with. The row is the one with 'Ann', between two others. Lookups below end
  // in !, so the compiler won't notice a key that is missing here.
  const id: Readonly<Record<string, string>> = {
    element: elements[0].id,
    other: elements[1].id,
    node: named(drawings.items, 'smart').smartArt.nodes[1].id,
    row: rowIds[1],
    cell: grid[1][0].id,
    neighbour: grid[1][1].id,
    math: equation.id,
    term: equation.ast.children[0].id,
    link: created('link.add'),
    reference: created('reference.insert'),
    contents: list('tableOfContents'),
    index: list('index'),
    footnote: created('footnote.add'),
    endnote: created('endnote.add'),
    citation: created('citation.insert'),
    section: layout.sections[0].id,
    style: styles.items.find(({ type }: any) => type === 'paragraph').id,
    control: control('Control'),
    box: control('Tick'),
    comment: created('comment.add'),
  }
  const [table, drawing, smart] = [{ tableId: 'tab' }, { drawingId: 'drawing' }, { drawingId: 'smart' }]
  const node = { ...smart, nodeId: id['node']! }
  // Aligning, grouping and duplicating take both shapes; the examples for a single element use the
  // first.
  const elementIds = [id['element']!, id['other']!]
  // The letters 'Fir' of 'First words about rent.' The steps insert into this paragraph from
  // offset 5 on, so the range still holds the same letters.
  const words = range(p(2), 0, 3)
  // Neighbours in one row, so that together they form a rectangle that can be merged.
  const cells = [id['cell']!, id['neighbour']!]
  // Each example counts on the document as the steps left it, not on the examples before it: one
  // renames the bookmark 'first' and the next deletes it under its old name. Values fit a table of
  // three rows and two columns, so a new row brings two values and a new column three lists of
  // one. The merge from row 0, column 0 to row 1, column 1 takes in four cells.
  const examples: readonly AiCommandInput[] = [
    { type: 'paragraph.setText', blockId: p(1), text: 'Heading' },
    { type: 'text.insertRich', at: at(p(3), 2), paragraphs: [{ runs: [{ text: 'x' }] }, { runs: [{ text: 'y' }] }] },
    { type: 'text.format', range: words, format: { italic: true, color: 'FF0000' } },
    { type: 'text.clearFormatting', range: range(p(1), 0, 5) },
    { type: 'text.transformCase', range: words, transform: 'upper' },
    { type: 'text.replaceAll', query: ' rent.', replacement: ' houses.' },
    { type: 'break.insert', at: at(p(2), 3), breakType: 'page' },
    { type: 'range.deleteBetween', startBlockId: p(4), endBlockId: p(5) },
    { type: 'paragraph.insert', after: p(4), text: 'New' },
    { type: 'paragraph.merge', firstBlockId: p(4), secondBlockId: p(5) },
    { type: 'paragraph.format', blockIds: [p(3), p(4)], format: { listType: 'bullet', spaceAfterPt: 3 } },
    { type: 'document.blocks.move', blockIds: [p(4)], afterBlockId: p(6) },
    { type: 'document.blocks.copy', blockIds: [p(4), 'tab'], afterBlockId: p(6) },
    { type: 'horizontalLine.insert', afterBlockId: p(4) },
    { type: 'style.set', style: { id: 'Own', name: 'Own', basedOn: 'Normal', textFormat: { bold: true } } },
    { type: 'style.roles.bind', bindings: [{ role: 'body', styleId: id['style']! }] },
    { type: 'table.row.insert', ...table, afterRowId: id['row']!, values: [['Cid', '50']] },
    { type: 'table.row.delete', ...table, rowIds: [id['row']!] },
    { type: 'table.row.resize', ...table, rowId: id['row']!, heightPt: 40 },
    { type: 'table.column.insert', ...table, afterColumn: 0, values: [['City'], ['Rome'], ['Oslo']] },
    { type: 'table.column.delete', ...table, columnIndexes: [1] },
    { type: 'table.column.resize', ...table, columnIndex: 1, widthPt: 100 },
    { type: 'table.cells.merge', ...table, cellIds: cells },
    { type: 'table.cells.merge', ...table, from: { row: 0, column: 0 }, to: { row: 1, column: 1 } },
    { type: 'table.cell.split', ...table, cellId: cells[0], columns: 2 },
    { type: 'table.format', ...table, format: { alignment: 'center', borderPreset: 'outside', repeatHeaderRow: true } },
    { type: 'table.cell.format', ...table, cellIds: cells, format: { shading: 'CCCCCC', verticalAlign: 'center' } },
    { type: 'table.setModel', target: 'tab', model: form },
    { type: 'table.setModel', at: at(p(3), 0), model: form },
    { type: 'form.applyValues', tableKey: 'form', values: { name: 'Ann' } },
    {
      type: 'page.setModel',
      clientKey: 'cover',
      model: { blocks: formatted.map((one) => ({ type: 'paragraph', ...one })) },
    },
    {
      type: 'template.instantiate',
      clientKey: 'letter',
      model: { blocks: [{ type: 'paragraph', runs: [{ text: 'Dear {{name}}' }] }, form] },
      bindings: { name: 'Ann' },
    },
    { type: 'picture.replace', pictureId: 'picture', assetId, altText: 'A dot' },
    {
      type: 'picture.format',
      pictureId: 'picture',
      format: { widthPx: 100, heightPx: 50, wrap: 'square', rotation: 90 },
    },
    { type: 'math.replace', mathId: id['math']!, input: { kind: 'linear', text: 'a/b' } },
    { type: 'math.edit', mathId: id['math']!, operations: [{ type: 'delete', nodeId: id['term']! }] },
    { type: 'math.setDisplay', mathId: id['math']!, display: true },
    { type: 'math.move', mathId: id['math']!, at: at(p(2), 3) },
    { type: 'drawing.format', ...drawing, format: { widthPx: 350, altText: 'Shapes' } },
    {
      type: 'drawing.element.add',
      ...drawing,
      element: {
        kind: 'connector',
        x: 0,
        y: 0,
        width: 50,
        height: 0,
        fromElementId: elementIds[0],
        endArrow: 'triangle',
      },
    },
    { type: 'drawing.element.update', ...drawing, elementId: elementIds[0], changes: { text: 'New', fill: 'FF0000' } },
    { type: 'drawing.element.delete', ...drawing, elementId: elementIds[0] },
    {
      type: 'drawing.applyPatch',
      ...drawing,
      upsert: [{ ...shape(200), clientKey: 'own' }],
    },
    { type: 'drawing.canvas.fit', ...drawing, padding: 5 },
    { type: 'page.normalizeOrientation', ...drawing, rotation: 90 },
    { type: 'drawing.elements.align', ...drawing, elementIds, mode: 'left' },
    { type: 'drawing.elements.arrange', ...drawing, elementIds: [elementIds[0]], mode: 'bringToFront' },
    { type: 'drawing.elements.group', ...drawing, elementIds },
    { type: 'drawing.elements.duplicate', ...drawing, elementIds },
    { type: 'drawing.move', ...drawing, at: at(p(4), 0) },
    { type: 'drawing.chart.update', drawingId: 'chart', patch: { title: 'New', series: [{ values: [3, 4] }] } },
    { type: 'drawing.smartArt.node.update', ...node, text: 'Zwei' },
    { type: 'drawing.smartArt.node.format', ...node, format: { fillColor: '00FF00', bold: true } },
    { type: 'drawing.smartArt.format', ...smart, appearance: { colorDefinitionId: 'colorful1' } },
    { type: 'drawing.smartArt.node.add', ...smart, text: 'Three' },
    { type: 'drawing.smartArt.node.delete', ...node },
    { type: 'drawing.smartArt.node.move', ...node, direction: 'up' },
    { type: 'drawing.smartArt.node.demote', ...node },
    { type: 'drawing.smartArt.layout.change', ...smart, layout: 'cycle2' },
    { type: 'link.edit', linkId: id['link']!, url: 'https://b.test' },
    { type: 'link.text.set', linkId: id['link']!, text: 'there' },
    { type: 'bookmark.rename', name: 'first', newName: 'second' },
    { type: 'bookmark.delete', name: 'first' },
    { type: 'reference.edit', fieldId: id['reference']!, insertAs: 'pageNumber' },
    { type: 'field.insert', at: at(p(3), 0), field: 'indexEntry', indexMain: 'pear' },
    { type: 'field.updateAll', includeGeneratedLists: true },
    { type: 'toc.options', listId: id['contents']!, maxLevel: 1, title: 'Contents' },
    { type: 'toc.update', listId: id['contents']!, mode: 'entire' },
    { type: 'toc.delete', listId: id['contents']! },
    { type: 'index.options', listId: id['index']!, title: 'Words', columns: 2, headingFormat: '-A-' },
    { type: 'authorities.insert', afterBlockId: p(4), category: 1 },
    { type: 'field.insert', at: at(p(3), 0), field: 'authorityEntry', longCitation: 'A v. B', category: 1 },
    { type: 'footnote.add', at: at(p(2), 2), text: 'Marked', customMark: '*' },
    { type: 'index.update', listId: id['index']! },
    { type: 'index.delete', listId: id['index']! },
    { type: 'footnote.edit', footnoteId: id['footnote']!, text: 'Changed' },
    { type: 'endnote.edit', endnoteId: id['endnote']!, body: formatted },
    { type: 'note.convert', noteId: id['footnote']!, to: 'endnote' },
    { type: 'citation.style.set', styleId: 'ieee', locale: 'en-GB' },
    { type: 'citation.edit', fieldId: id['citation']!, cluster: { items: [{ sourceId: 'doe', locator: '5' }] } },
    { type: 'citation.delete', fieldId: id['citation']! },
    { type: 'citation.link', map: [{ number: 1, sourceId: 'doe' }] },
    { type: 'bibliography.insert', at: at(p(4), 0), title: 'Works' },
    { type: 'section.insert', afterBlockId: p(4), sectionType: 'nextPage' },
    {
      type: 'section.format',
      sectionId: id['section']!,
      format: { marginTop: 50, columnCount: 2, watermark: 'DRAFT' },
    },
    { type: 'headerFooter.set', sectionId: id['section']!, kind: 'header', text: 'Page {{PAGE}}' },
    { type: 'headerFooter.configure', sectionId: id['section']!, kind: 'footer', pageNumberStart: 7 },
    { type: 'note.separator.set', kind: 'footnote', part: 'separator', content: { line: false } },
    { type: 'scan.applyReconstruction', clientKey: 'scan', draft: scannedPage },
    { type: 'document.title.set', title: 'Houses' },
    { type: 'document.language.set', language: 'cy-GB' },
    { type: 'document.property.set', name: 'Client', value: 'Ann', category: 'custom', valueType: 'string' },
    { type: 'customXml.write', namespace: 'urn:a', localName: 'r', xml: '<r xmlns="urn:a"><b/></r>' },
    { type: 'contentControl.update', id: id['control']!, title: 'New' },
    { type: 'contentControl.data.set', id: id['control']!, values: [{ kind: 'text', text: 'Filled' }] },
    { type: 'checkBox.update', target: { kind: 'contentControl', id: id['box']! }, checked: true },
    { type: 'comment.reply', commentId: id['comment']!, body: formatted },
    { type: 'comment.edit', commentId: id['comment']!, text: 'Who?' },
    { type: 'comment.resolve', commentId: id['comment']!, resolved: true },
  ]
  // Types that need no plain example: those with an example above, those that the steps ran and
  // those listed in OTHERS.
  const known = [...examples.map(({ type }) => type), ...made, ...OTHERS.split(' ')]
  // One sample value for each field name, whatever the command. Where a name could mean several
  // things one is chosen: fieldId is the cross-reference and not the citation, and id is the
  // content control.
  const plain = await plainExamples(read, known, {
    at: at(p(4), 3),
    range: words,
    blockIds: [p(4), p(5), p(6)],
    tableId: 'tab',
    pictureId: 'picture',
    drawingId: 'drawing',
    mathId: id['math'],
    linkId: id['link'],
    fieldId: id['reference'],
    footnoteId: id['footnote'],
    endnoteId: id['endnote'],
    commentId: id['comment'],
    id: id['control'],
  })
  // The types of the steps go back as well, since some of them, such as math.insert, have run but
  // have no entry in the list above.
  return { examples: [...examples, ...plain], made }
}

/** Tried elsewhere, or with nothing to do in this document. */
export const OTHERS =
  'section.text.set paragraph.list style.delete table.bind table.view.set break.delete drawing.elements.ungroup drawing.smartArt.node.promote template.profile.set template.fill template.stripInstructions caption.normalize reference.link reference.updateAll field.update authorities.update table.repair table.reconcileGrid citation.source.delete citation.updateAll bibliography.update section.delete headerFooter.text.replace document.property.delete comment.replaceAnchoredContent history.undo history.redo'
