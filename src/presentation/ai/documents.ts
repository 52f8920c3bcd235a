/*
 * Builds a slide that holds one of each kind of content in a connected presentation, lists write
 * commands to try on it, and reads the deck back as comparable data. `examples` has to finish its
 * own writes before it returns, because the listed commands name elements, a comment, a section
 * and an animation by the ids of that slide. `describe` goes through all slides and then the
 * theme, layouts and comments, leaving names and ids out. `everyWrite` gets both functions along
 * with the plugin, the file extension and the commands that are excepted.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  type Application,
  everyWrite,
  type Example,
  OTHER_DOT,
  picturePath,
  withoutFields,
} from '../../../tools/documents/connected-application'
import { createPptxArtifactPlugin } from '../session'

/** A slide with one of everything, and an example of each change. */
async function examples({ read, write }: Application): Promise<readonly Example[]> {
  const { layouts } = await read({ type: 'layouts.get' })
  // A layout of type `title` is preferred, then the first one. With an empty list the `{}` leaves
  // both ids undefined: `ofLayouts` becomes empty and the slide below is created without a layout
  // id.
  const { id: layoutId, masterId } =
    layouts.find(({ type }: { readonly type?: string }) => type === 'title') ?? layouts[0] ?? {}
  // With a single layout this is undefined, and the `applyDeckLayout` example is dropped from the
  // list.
  const otherLayout = layouts.find(({ id }: { readonly id: string }) => id !== layoutId)?.id
  // Some damaged decks have none.
  const ofLayouts = layoutId
    ? [
        { type: 'duplicateSlideLayout', layoutId },
        { type: 'updateSlideLayout', layoutId, name: 'Own layout' },
        { type: 'duplicateSlideMaster', masterId },
        { type: 'updateSlideMaster', masterId, name: 'Own master' },
      ]
    : []
  const { slides } = await read({ type: 'document.get' })
  // Taken before the new slide is created, so it names a slide that the deck already had. The deck
  // must therefore come with at least one slide.
  const firstId: string = slides[0].slideId
  // The ids are chosen here instead of being read from answers, so that many elements can be
  // created in one write and still be named afterwards.
  const [slideId, title, shape, other, line, table, chart, art] = 'slide title shape other line table chart art'.split(
    ' ',
  )
  // The slide comes first and in a write of its own, as everything built by `at`, `on` and `all`
  // carries its id.
  await write({ type: 'createSlide', id: slideId, layoutId })
  // `fields` is spread last, so a field called `slideId` or `type` would win over the one set
  // here.
  const at = (type: string, fields: object = {}): AiCommandInput => ({ type, slideId, ...fields })
  // For example, `on(table, 'insertTableRows', { index: 1 })` becomes a command with `slideId:
  // 'slide'`, `elementId: 'table'` and `index: 1`.
  const on = (elementId: string | undefined, type: string, fields: object = {}) => at(type, { elementId, ...fields })
  // Without a third argument the command concerns the rectangle alone; examples that compare or
  // arrange elements must pass their own list.
  const all = (type: string, fields: object = {}, elementIds = [shape]) => at(type, { elementIds, ...fields })
  // The positions differ on purpose of the later examples: the three shapes have their tops at
  // 200, 220 and 230 and gaps of 80 and 20 between them. If they already stood in line,
  // `alignElements` or `distributeInGrid` could leave the slide as it was.
  await write(
    at('addTextBox', { id: title, text: 'The quay\nwas busy', x: 20, y: 20, width: 300, height: 60 }),
    at('addShape', { id: shape, shapeType: 'rect', text: 'One', x: 20, y: 200, width: 100, height: 60 }),
    at('addShape', { id: other, shapeType: 'ellipse', text: 'Two', x: 200, y: 220, width: 80, height: 50 }),
    at('addShape', { id: 'third', shapeType: 'rect', x: 300, y: 230, width: 80, height: 50 }),
    at('addLine', { id: line, x1: 10, y1: 10, x2: 90, y2: 90 }),
    at('addTable', {
      id: table,
      values: [
        ['Name', 'Age'],
        ['Ann', '30'],
        ['Bob', '40'],
      ],
    }),
    at('addChart', {
      id: chart,
      categories: ['a', 'b'],
      series: [{ name: 's', values: [1, 2] }],
      chartType: 'barChart',
    }),
    at('addSmartArt', {
      id: art,
      layout: 'process1',
      items: [
        { id: 'n1', text: 'One' },
        { id: 'n2', text: 'Two' },
      ],
    }),
    at('addSlideComment', { id: 'c1', text: 'Which?' }),
  )
  // Sent by itself, because `pictureCommands` declares the path commands as not batchable. The id
  // `picture` is what the crop and replace examples refer to.
  await write(at('picture.insertFromPath', { id: 'picture', path: picturePath() }))
  // No id is given for the animation, so it has to be read from the answer before the examples
  // that change or remove it can be put together.
  const { createdIds } = await write(all('addElementAnimation', { preset: 'fade' }))
  const animationId: string = createdIds[0]
  // The section examples below move, rename and delete this section, so it must exist before any
  // of them.
  await write({ type: 'createSection', id: 'section', name: 'Part', slideIds: [slideId] })
  // Row 0 holds the headings, so this is the cell with "Ann", and `range` below covers her whole
  // row, "Ann" and "30".
  const cell = { rowIndex: 1, columnIndex: 0 }
  const range = { startRow: 1, startColumn: 0, endRow: 1, endColumn: 1 }
  // Offsets count within one paragraph, and the line break in the title's text begins a second
  // one. Offset 3 is just behind "The", which is why inserting " old" there reads "The old quay".
  const words = [{ paragraphIndex: 0, startOffset: 0, endOffset: 3 }]
  // `content` is left out altogether when it isn't given, as `package.file.delete` declares no
  // such field. An empty text would be left out in the same way.
  const file = (verb: string, content?: string) => ({
    type: `package.file.${verb}`,
    path: 'customXml/harbour.xml',
    ...(content && { content }),
  })
  // An entry is one command, or an array where a change needs another one first: `fillPlaceholder`
  // needs the layout with a title, unmerging needs merged cells, and writing or deleting the file
  // needs it to be added. No entry names something that an earlier entry made, only what was set
  // up above or what its own array creates. Keep it so when adding examples, or they come to
  // depend on their order.
  return [
    { type: 'createSlide' },
    at('moveSlide', { index: 0 }),
    at('applySlideLayout', { layout: 'titleOnly' }),
    ...(otherLayout === undefined ? [] : [at('applyDeckLayout', { layoutId: otherLayout })]),
    at('setSlideFooter', { footerText: 'Harbour', showSlideNumber: true }),
    at('updateSlideBackground', { background: '#EEEEEE' }),
    at('updateSlideBackgroundFill', { fill: { type: 'solid', color: '#DDDDDD' } }),
    at('updateSlideMetadata', { name: 'Own name' }),
    at('updateSlideVisibility', { hidden: true }),
    at('updateSpeakerNotes', { text: 'Speak up' }),
    at('updateSlideTransition', { transition: { type: 'fade' } }),
    ...ofLayouts,
    { type: 'updateSlideSize', width: 800, height: 600 },
    { type: 'updateDocumentProperties', title: 'Harbour' },
    { type: 'updateSlideShow', settings: { loop: true } },
    { type: 'restyleDeck', fontFamily: 'Arial' },
    { type: 'updatePresentationView', view: { showComments: false } },
    [at('applySlideLayout', { layout: 'titleOnly' }), at('fillPlaceholder', { phType: 'title', text: 'Filled' })],
    { type: 'createSection', name: 'Two', slideIds: [slideId] },
    [
      { type: 'createSection', id: 'two', name: 'Two', slideIds: [firstId] },
      { type: 'moveSection', sectionId: 'section', index: 0 },
    ],
    { type: 'moveSectionSlides', sectionId: 'section', slideIds: [firstId] },
    { type: 'renameSection', sectionId: 'section', name: 'Chapter' },
    { type: 'deleteSection', sectionId: 'section' },
    at('addTextBox', { text: 'New' }),
    at('addShape', { shapeType: 'ellipse' }),
    at('addLine', { x1: 0, y1: 0, x2: 50, y2: 0 }),
    on(line, 'updateConnector', { end: { x: 0, y: 0, elementId: shape, side: 'left' } }),
    at('addTable', { values: [['a', 'b']] }),
    at('addChart', { categories: ['a'], series: [{ values: [1] }], chartType: 'lineChart' }),
    at('addSmartArt', { layout: 'cycle2', items: [{ text: 'a' }, { text: 'b' }] }),
    on(art, 'updateSmartArt', { operation: { type: 'node.update', nodeId: 'n1', text: 'Eins' } }),
    on(title, 'rewriteSlideText', { text: 'Another text' }),
    on(title, 'insertText', { paragraphIndex: 0, offset: 3, text: ' old' }),
    on(title, 'deleteText', { ranges: words }),
    { type: 'replaceText', query: 'quay', replacement: 'pier' },
    all('updateTextStyle', { bold: true, color: '#FF0000' }, [title]),
    on(title, 'updateTextRangeStyle', { ranges: words, italic: true }),
    all('updateParagraphStyle', { align: 'center', bullet: true }, [title]),
    all('updateTextBoxFormat', { verticalAlign: 'ctr', columns: 2 }, [title]),
    [
      all('updateElementStyle', { fill: '#123456' }),
      at('applyElementFormat', { sourceElementId: shape, targetElementIds: [other] }),
    ],
    all('updateElementStyle', { fill: '#00FF00', border: '#000000', borderWidth: 3 }),
    all('updateElementFill', { fill: { type: 'solid', color: '#0000FF' } }),
    all('updateElementEffects', { shadow: { color: '#000000', blur: 4, offsetX: 2, offsetY: 2 } }),
    all('updateElementLine', { line: { color: '#FF0000', width: 4, dash: 'dash' } }),
    all('updateShapeType', { shapeType: 'triangle' }),
    all('updateElementMetadata', { name: 'Box', description: 'A box' }),
    all('updateElementLocks', { locks: { noMove: true } }),
    all('updateElementVisibility', { hidden: true }),
    all('updateElementHyperlink', { hyperlink: 'https://example.org' }),
    on('picture', 'updateImageCrop', { crop: { left: 0.1, right: 0.1 } }),
    on(table, 'updateTableCell', { ...cell, text: 'Cid' }),
    on(table, 'pasteTableCells', { ...cell, values: [['x', 'y']] }),
    on(table, 'updateTableCellStyle', { range, fill: '#FFFF00', textStyle: { bold: true } }),
    on(table, 'resizeTable', { rows: 4, columns: 3 }),
    on(table, 'insertTableRows', { index: 1 }),
    on(table, 'insertTableColumns', { index: 1 }),
    on(table, 'deleteTableRows', { index: 1 }),
    on(table, 'deleteTableColumns', { index: 1 }),
    on(table, 'mergeTableCells', { range }),
    [on(table, 'mergeTableCells', { range }), on(table, 'unmergeTableCells', { range })],
    on(table, 'updateTableLayout', { colWidths: [200, 100] }),
    on(table, 'updateTableStyle', { firstRow: false, bandedRows: false }),
    on(chart, 'replaceChartData', { categories: ['x', 'y'], series: [{ name: 't', values: [5, 6] }] }),
    on(chart, 'updateChartFormat', { title: 'Ships', legendPosition: 'b' }),
    on(chart, 'updateChartSeriesFormat', { seriesIndex: 0, fill: '#FF0000' }),
    at('updateElementGeometry', { elements: [{ elementId: shape, x: 5, rotation: 30 }] }),
    all('nudgeSelection', { dx: 3, dy: 4 }),
    all('transformSelection', { scaleX: 2, scaleY: 2 }),
    all('rotateSelection', { delta: 15 }),
    all('matchElementSize', { mode: 'both', referenceElementId: other }, [shape, other]),
    all('alignElements', { mode: 'top' }, [shape, other]),
    all('distributeInGrid', { columns: 2 }, [shape, other, 'third']),
    all('stackElements', { direction: 'vertical' }, [shape, other]),
    on(shape, 'placeRelative', { relativeTo: other, edge: 'right' }),
    all('fitElementToArea', { area: 'safe' }, [shape, other]),
    at('applySlideMargins'),
    all('arrangeElements', { mode: 'bringToFront' }),
    on(shape, 'reorderElement', { index: 0 }),
    all('groupElements', { id: 'group' }, [shape, other]),
    [all('groupElements', {}, [shape, other]), all('ungroupElements', {}, [shape, other])],
    all('duplicateElements'),
    all('deleteSelection'),
    all('addElementAnimation', { preset: 'zoom' }, [other]),
    at('updateSlideAnimation', { animationId, patch: { durationMs: 900 } }),
    at('removeElementAnimations', { animationIds: [animationId] }),
    at('addSlideComment', { text: 'Why?' }),
    at('updateSlideComment', { commentId: 'c1', patch: { text: 'Who?' } }),
    at('removeSlideComment', { commentId: 'c1' }),
    at('picture.insertFromPath', { path: picturePath() }),
    on('picture', 'picture.replaceFromPath', { path: picturePath(OTHER_DOT) }),
    file('add', '<a/>'),
    [file('add', '<a/>'), file('write', '<b/>')],
    [file('add', '<a/>'), file('delete')],
  ]
}

/**
 * Gives the state of the deck as plain data, in a fixed order, so that two results can be compared
 * place by place.
 */
async function describe({ read }: Application): Promise<unknown> {
  const { slideCount } = await read({ type: 'context.get' })
  const slides: unknown[] = []
  // Slides are addressed by their index from 0 and read one after the other, so the list follows
  // the order of the deck.
  for (let reference = 0; reference < slideCount; reference++) {
    // The pattern matches the key `name` only as a whole, but any key that ends in id, Id, ids or
    // Ids, such as `slideId` or `elementIds`. A new key with such an ending would drop out of the
    // comparison, too.
    slides.push(withoutFields(await read({ type: 'slide.get', reference }), /^name$|[iI]ds?$/))
  }
  // These parts belong to the deck and not to one slide, so changes of masters, the theme or
  // comments show here even where no slide's own data differs.
  const deck = [
    await read({ type: 'theme.get' }),
    await read({ type: 'layouts.get' }),
    await read({ type: 'comments.get' }),
  ]
  // Slides come first, followed by exactly three answers, so a slide that was added or deleted
  // shifts the last three places.
  return [...slides, ...deck.map((answer) => withoutFields(answer, /^name$|[iI]ds?$/))]
}

export const documents = everyWrite({
  extensions: ['pptx'],
  kernels: ['pptx-kernel'],
  plugin: createPptxArtifactPlugin,
  examples,
  describe,
  // The first two need a screen to measure, the third a film.
  except: ['applyDeckLayout', 'autoFitTextToBox', 'autoFitBoxToText', 'updateMediaPlayback', 'content.transfer.insert'],
})
