/*
 * Runs the assistant's commands against a real kernel and session, without a page, and checks both
 * the answers and the deck they leave. Each test gets a deck of its own from open: write sends
 * commands as one call at the session's present revision, read sends one command and unpacks its
 * value. Effects are then read back through the service, straight from the session, or from a
 * second session opened on the saved bytes when the file itself matters. Refusals show as rejected
 * promises, matched by a part of their message or by their code.
 */
import { expect, test } from 'vitest'
import type { AiManifest } from '@/core/ai'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/pptx'
import type { PptxTextElement } from '../model'
import { aiSourcesOf, applyEditorActions, PptxKernelSession } from '../session'
import { measureText } from '../session/text-layout'
import { inspectSlideLayout } from './inspection'
import { createPresentationAi } from './service'

interface Receipt {
  readonly revision: number
  readonly noop?: boolean
  readonly createdIds?: readonly string[]
  readonly affectedIds?: readonly string[]
}

/**
 * Makes an empty deck of 960 by 540 in one kernel, saves it, and opens the bytes in another, so
 * that the session starts from a file. One slide is then added past the assistant, hence slides[0]
 * and slideId exist from the start, also for a read-only deck.
 */
function open({ isReadOnly = false, resolveResource }: { isReadOnly?: boolean; resolveResource?: () => unknown } = {}) {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({
    op: 'openModel',
    document: { id: 'new', version: 1, slideSize: { width: 960, height: 540 }, slides: [] },
    generatedDocument: true,
  })
  const bytes = kernel.save()
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), bytes.slice(), 'deck')
  applyEditorActions(session, [{ type: 'createSlide' }])
  const ai = createPresentationAi(
    {
      getDocument: () => session.peekDocument(),
      getRevision: () => session.getRevision(),
      apply: (actions, options) => applyEditorActions(session, actions, options),
      ...aiSourcesOf(session),
    },
    {
      isReadOnly: () => isReadOnly,
      // The selection is always an element called a on the first slide, whether or not a test has
      // added one.
      getSelection: () => ({ slideId: session.peekDocument().slides[0]!.id, elementIds: ['a'] }),
      measure: (_deck, _slide, element) => measureText(element),
      ...(resolveResource && { resourceOptions: { resolveResource } }),
    },
  )
  const read = async <T>(type: string, fields: object = {}) =>
    ((await ai.executeCommands({ type, ...fields })) as { values: [T] }).values[0]
  // The revision is taken at the moment of the call, so writes must be awaited one after another.
  // Commands passed together form one call, which stands or falls as a whole and is one step to
  // undo.
  const write = (...commands: { type: string; [field: string]: unknown }[]) =>
    ai.executeCommands(commands, { baseRevision: session.getRevision() }) as Promise<Receipt>
  return { ai, session, read, write, slideId: session.peekDocument().slides[0]!.id }
}

test('charts, tables and diagrams take the empty places of their slide, unless they are told where to stand', async () => {
  const { session, write } = open()
  const layoutId = session.peekDocument().layouts!.find(({ type }) => type === 'twoObj')!.id
  // This chart is given no place, and its copy x and y of 0. The layout has two places for
  // content, which the first chart and the table should take.
  const chart = { type: 'addChart', slideId: 's', categories: ['a'], series: [{ values: [1] }] }
  await write(
    { type: 'createSlide', id: 's', layoutId },
    chart,
    { ...chart, x: 0, y: 0 },
    {
      type: 'addTable',
      slideId: 's',
      values: [['a'], ['b']],
    },
  )
  const { elements } = session.peekDocument().slides.at(-1)!
  // Places for title, date, footer and slide number are left aside, as nothing here is meant to
  // fill them. A content place that stayed empty would appear as a fourth entry, next to the three
  // that were asked for.
  const kinds = elements.flatMap(({ type, placeholder }) =>
    /title|dt|ftr|sldNum/i.test(placeholder?.type ?? '') ? [] : [type],
  )
  expect(kinds.toSorted()).toEqual(['chart', 'chart', 'table'])
})

test('a write that changes nothing leaves no step, and new slides look as their file will say', async () => {
  const { session, write, slideId } = open()
  await write({ type: 'updateSlideBackground', slideId, background: '#EEEEEE' })
  const revision = session.getRevision()
  expect(await write({ type: 'updateSlideBackground', slideId, background: '#EEEEEE' })).toMatchObject({ noop: true })
  // A write without effect may not move the revision either, or callers holding the old one would
  // run into a conflict.
  expect(session.getRevision()).toBe(revision)

  await write({ type: 'createSlide' })
  const [, added] = session.peekDocument().slides
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), session.saveBytes().bytes, 'deck')
  const { layoutId, inheritedBackground } = added!
  expect(layoutId).toBeDefined()
  expect(saved.peekDocument().slides[1]).toMatchObject({ layoutId, inheritedBackground })

  const title = session.peekDocument().layouts!.find(({ type }) => type === 'title')!
  // The second slide names no layout. Its choice has to follow from the title slide made just
  // before in the same call, which the deck didn't hold yet when the call began.
  await write({ type: 'createSlide', layoutId: title.id }, { type: 'createSlide' })
  const placeholders = session
    .peekDocument()
    .slides.at(-1)!
    .elements.map(({ placeholder }) => placeholder?.type)
  expect(placeholders, 'content follows a title').toEqual(['title', 'obj'])
})

test('a list with typed bullets fills a place that has bullets, each level with its own letters', async () => {
  const { session, write } = open()
  const layoutId = session.peekDocument().layouts!.find(({ type }) => type === 'obj')!.id
  await expect(write({ type: 'createSlide', layoutId: 'Title and Content' })).rejects.toThrow(`${layoutId} (Title and`)
  await write({ type: 'createSlide', id: 's', layoutId })
  const fill = (phType: string) =>
    write({ type: 'fillPlaceholder', slideId: 's', phType, text: '- Wind\n  - west\n- Rain' })
  await expect(fill('body')).rejects.toThrow('They have title, obj (idx 1)')
  await fill('obj')
  const filled = session
    .peekDocument()
    .slides.at(-1)!
    .elements.find(({ placeholder }) => placeholder?.type === 'obj')
  const { paragraphs } = filled as PptxTextElement
  // The typed dashes turn into bullets and the two spaces before west into level 1. The dashes
  // must be gone from the runs, or a mark would show twice.
  expect(paragraphs.map(({ level = 0, bullet, runs: [run] }) => [level, bullet, run!.text, run!.fontSize])).toEqual([
    [0, true, 'Wind', 20],
    [1, true, 'west', 18],
    [0, true, 'Rain', 20],
  ])
})

test('a presentation keeps a slide, whether slides are deleted or a section with all of them', async () => {
  const { session, write, slideId } = open()
  await write({ type: 'createSlide', id: 'second' })
  const { slides } = session.peekDocument()
  await write({ type: 'createSection', name: 'All', slideIds: slides.map(({ id }) => id) })
  const [section] = session.peekDocument().sections!
  const all = slides.map(({ id }) => ({ type: 'deleteSlide', slideId: id }))
  const refused = /at least one slide/
  await expect(write({ type: 'deleteSection', sectionId: section!.id, deleteSlides: true })).rejects.toThrow(refused)
  // Each deletion could pass alone; it is their sum that leaves no slide.
  await expect(write(...all)).rejects.toThrow(refused)
  // Neither refused call may leave a trace: had the last one removed this slide before it failed,
  // there would be nothing left here to delete.
  await write({ type: 'deleteSlide', slideId })
  expect(session.peekDocument().slides).toHaveLength(1)
})

// Both patches change fields of the slide itself and none of its elements. They reach the receipt
// because the digest of a slide covers what remains of its record once elements, comments and
// animations are taken out.
test.each([{ showMasterShapes: false }, { tags: { CLIENT: 'Tea' } }])(
  'a slide that gets %o is told as changed',
  async (patch) => {
    const { write, slideId } = open()
    expect(await write({ type: 'updateSlideMetadata', slideId, ...patch })).toMatchObject({
      noop: false,
      affectedIds: [slideId],
    })
  },
)

test('an assistant adds to a slide in one step, reads it back and mends what the inspection finds', async () => {
  const { session, read, write, slideId } = open()
  // The second command styles what the first one makes, yet a is told as created only, as the
  // receipt compares the deck before and after the whole call. The slide is affected because its
  // list of element ids has grown.
  const receipt = await write(
    { type: 'addTextBox', slideId, id: 'a', text: 'Pale', x: 100, y: 100, width: 200, height: 40 },
    { type: 'updateTextStyle', slideId, elementIds: ['a'], color: '#EEEEEE', fontSize: 9 },
  )
  expect(receipt).toMatchObject({ success: true, noop: false, createdIds: ['a'], affectedIds: [slideId] })
  expect(await read('slide.get', { reference: 0 })).toMatchObject({
    slideId,
    elements: expect.arrayContaining([expect.objectContaining({ id: 'a', textSummary: 'Pale', color: '#EEEEEE' })]),
  })
  expect(await read('findText', { query: 'pal' })).toMatchObject({ total: 1, matches: [{ slideId, elementId: 'a' }] })

  type Inspection = { issues: { kind: string; elementIds: string[]; suggestion?: { type: string } }[] }
  const inspect = async () => (await read<Inspection>('layout.inspectSlide', { reference: slideId })).issues
  const issues = (await inspect()).filter(({ elementIds }) => elementIds.includes('a'))
  expect(issues.map(({ kind }) => kind)).toEqual(['belowMinFontSize', 'lowContrast'])
  // A suggestion is a whole command, so it can be sent back as it is. Both go in one call, and so
  // make one step.
  await write(...issues.map(({ suggestion }) => suggestion!))
  expect((await inspect()).filter(({ elementIds }) => elementIds.includes('a'))).toEqual([])
  await write({ type: 'addTable', slideId, id: 'table', values: [['Head'], ['Cell']], y: 300 })
  expect(
    (await inspect()).filter(({ kind }) => kind === 'lowContrast'),
    'light texts on dark cells',
  ).toEqual([])
  // Three undos go back over the table, the mending and the first call. That the text box is gone
  // after the third proves that its adding and its styling were a single step.
  session.undo()

  session.undo()
  session.undo()
  expect(session.peekDocument().slides[0]!.elements.some(({ id }) => id === 'a')).toBe(false)
})

test('assistants read and find what diagrams, charts and notes say', async () => {
  const { read, write, slideId } = open()
  await write(
    { type: 'addSmartArt', slideId, id: 'steps', layout: 'process1', items: [{ text: 'Flood the pan' }] },
    { type: 'addChart', slideId, id: 'rain', title: 'Rain on the pan', categories: ['May'], series: [{ values: [9] }] },
    { type: 'updateSpeakerNotes', slideId, text: 'Show the pan.' },
  )
  const [slide] = (await read<{ slides: { texts: object[] }[] }>('document.get')).slides
  expect(slide!.texts).toEqual(
    expect.arrayContaining([
      { elementId: 'steps', text: ['Flood the pan'] },
      { elementId: 'rain', text: ['Rain on the pan'] },
    ]),
  )
  // These three matches must be all there are, and in this order, since toMatchObject wants arrays
  // to agree in length. part tells a hit in a chart's title from one in the notes.
  expect(await read('findText', { query: 'pan' })).toMatchObject({
    matches: [{ elementId: 'steps' }, { elementId: 'rain', part: 'chartTitle' }, { part: 'notes' }],
  })
})

test('assistants read records, places and the files inside', async () => {
  const { read, write, slideId } = open({ resolveResource: () => ({ blob: new Blob(['GIF8']), fileName: 'a.gif' }) })
  await write({ type: 'addTextBox', slideId, id: 'a', text: 'One fine day', x: 1, y: 2 })
  await write({ type: 'picture.insertFromPath', slideId, id: 'b', path: 'opaque' })
  expect(await read('context.get', { include: ['selectedElements', 'history'] })).toMatchObject({
    manifestHash: expect.stringMatching(/^m2-/),
    selectedElements: [{ id: 'a' }],
    history: { canUndo: true, canRedo: false },
  })
  // One and the space take up offsets 0 to 3, so fine begins at 4, and the end offset 8 is the one
  // after its last letter.
  expect(await read('findText', { query: 'fine' })).toMatchObject({
    matches: [{ startOffset: 4, endOffset: 8, matchText: 'fine', location: { highlights: [{ text: 'fine' }] } }],
  })
  const { files } = await read<{ files: { path: string }[] }>('package.files.list')
  const path = files.find((file) => file.path.startsWith('ppt/slides/slide'))!.path
  expect(await read('package.file.read', { path })).toMatchObject({ content: expect.stringContaining('One fine day') })
  expect(await read('picture.export', { slideId, elementId: 'b' })).toMatchObject({
    resource: { bytes: 4, extension: 'gif' },
  })
  await expect(read('package.file.read', { path: 'ppt/nothing.xml' })).rejects.toMatchObject({
    code: 'InvalidArgument',
  })
})

test('files of the package are written with all edits kept, and the screen shows what they say', async () => {
  const { session, read, write, slideId } = open()
  await write({ type: 'addTextBox', slideId, id: 'a', text: 'Typed before', x: 1, y: 2 })
  await write({ type: 'createSlide', id: 'second' })
  const { slides } = session.peekDocument()
  const textsOf = () => JSON.stringify(session.peekDocument().slides.map(({ elements }) => elements))
  const { files } = await read<{ files: { path: string }[] }>('package.files.list')
  const path = files.find((file) => file.path.startsWith('ppt/slides/slide'))!.path
  const { content } = await read<{ content: string }>('package.file.read', { path })
  await write({ type: 'package.file.write', path, content: content.replace('Typed before', 'Written') })
  await write({ type: 'package.file.add', path: 'customXml/item9.xml', content: '<note>1</note>' })
  expect(textsOf()).toContain('Written')
  expect(session.peekDocument().slides).toHaveLength(2)
  await write({ type: 'updateSlideBackground', slideId, background: '#EEEEEE' })

  // A function, so that each use saves the deck as it is at that moment: with the edits above, and
  // without them after the undos.
  const saved = () => PptxKernelSession.open(OfficeKernelInstance.from(createKernel), session.saveBytes().bytes, 'deck')
  expect(saved().readResource({ path: 'customXml/item9.xml' })).toBeTruthy()
  expect(saved().peekDocument().slides[0]).toMatchObject({ background: '#EEEEEE' })
  expect(JSON.stringify(saved().peekDocument().slides)).toContain('Written')
  // Three calls have changed the deck since slides was kept: a file written, a file added and a
  // background set. Each is a step, so three undos must give back equal slides.
  for (let steps = 0; steps < 3; steps++) session.undo()
  expect(session.peekDocument().slides).toEqual(slides)
  expect(JSON.stringify(saved().peekDocument().slides)).toContain('Typed before')
  expect(saved().readResource({ path: 'customXml/item9.xml' })).toBeNull()

  // Three ways to break the package: XML whose prefix p is declared nowhere, a slide's file
  // deleted while something still refers to it, and a new file on a path that is taken.
  await expect(write({ type: 'package.file.write', path, content: '<p:sld/>' })).rejects.toThrow('no sound XML')
  await expect(write({ type: 'package.file.delete', path })).rejects.toThrow('refers to it')
  await expect(write({ type: 'package.file.add', path, content: '' })).rejects.toThrow('already has a file')
})

test('texts are measured without a page, and spills are told with the write that made them', async () => {
  const { ai, read, session, slideId } = open()
  const long = 'word '.repeat(60).trim()
  const measured = (text: string) => read('layout.measureText', { text, width: 200, height: 40 })
  expect(await measured(long)).toMatchObject({ overflowsX: false, overflowsY: true, suggestedFontScale: 0.25 })
  const short = await measured('word')
  // The content size is that of the box less its insets, and not of the word: 200 - 180.8 leaves
  // 19.2 for left and right, 40 - 30.4 leaves 9.6 for top and bottom.
  expect(short).toMatchObject({ overflowsY: false, contentWidth: 180.8, contentHeight: 30.4 })
  expect(short).not.toHaveProperty('suggestedFontScale')
  const receipt = await ai.executeCommands(
    { type: 'addTextBox', slideId, id: 'a', text: long, x: 100, y: 100, width: 200, height: 40 },
    { baseRevision: session.getRevision(), diagnostics: { includeKinds: ['textOverflow'] } },
  )
  expect(receipt).toMatchObject({
    effects: [{ commandIndex: 0, type: 'addTextBox' }],
    diagnostics: [{ slideId, issues: [{ kind: 'textOverflow', elementIds: ['a'] }] }],
  })
})

test('the inspection suggests nothing that would be refused or of no use', async () => {
  const { session, read, write, slideId } = open()
  // On a slide of 960 by 540 this shape sticks out on two sides, with edges at 1100 and 600.
  // Moving it would make it fit, unless it is locked, as held is, or taller than the slide, as
  // high is with 2000.
  const beyond = { type: 'addShape', slideId, shapeType: 'rect', x: 900, y: 500, width: 200, height: 100 } as const
  await write({ ...beyond, id: 'free' }, { ...beyond, id: 'held' }, { ...beyond, id: 'high', height: 2000 })
  await write({ type: 'updateElementLocks', slideId, elementIds: ['held'], locks: { noMove: true } })
  const { issues } = await read<{ issues: { kind: string; elementIds: string[]; suggestion?: object }[] }>(
    'layout.inspectSlide',
    { reference: slideId, options: { includeKinds: ['outOfBounds'] } },
  )
  expect(issues.map(({ elementIds, suggestion }) => [elementIds[0], !!suggestion])).toEqual([
    ['free', true],
    ['held', false],
    ['high', false],
  ])
  const [slide] = session.peekDocument().slides
  // The same elements, still out of bounds, are no issue once their sourceTransform says
  // inheritedProjection. The deck is a copy made by hand, so the inspection is called directly and
  // the session stays as it was.
  const inherited = slide!.elements.map((one) => ({ ...one, sourceTransform: { inheritedProjection: true } }))
  const deck = { ...session.peekDocument(), slides: [{ ...slide!, elements: inherited }] }
  expect(inspectSlideLayout(deck, 0).issues).toEqual([])
})

test('the inspection leaves lines alone that go where their shapes go', async () => {
  const { read, write, slideId } = open()
  const box = { type: 'addShape', slideId, shapeType: 'rect', y: 200, width: 100, height: 60 } as const
  // The gaps are 100 each, from 200 to 300 and from 400 to 500. The line below runs through the
  // first gap at 230, halfway down the boxes, and must not count as a fourth shape.
  await write({ ...box, id: 'a', x: 100 }, { ...box, id: 'b', x: 300 }, { ...box, id: 'c', x: 500 })
  await write({
    type: 'addLine',
    slideId,
    x1: 200,
    y1: 230,
    x2: 300,
    y2: 230,
    startAnchor: { elementId: 'a', side: 'right' },
    endAnchor: { elementId: 'b', side: 'left' },
  })
  const inspect = () =>
    read('layout.inspectSlide', {
      reference: slideId,
      options: { includeKinds: ['misalignedEdge', 'unevenSpacing'] },
    })
  expect(await inspect()).toMatchObject({ issues: [] })
  // Moving b to 330 makes the gaps 130 and 70. The issue names the three boxes and not the line
  // anchored to two of them.
  await write({ type: 'updateElementGeometry', slideId, elements: [{ elementId: 'b', x: 330 }] })
  expect(await inspect()).toMatchObject({ issues: [{ kind: 'unevenSpacing', elementIds: ['a', 'b', 'c'] }] })
})

test('every command says what its fields mean, and hides what only the host may say', () => {
  const { ai } = open()
  const { commands } = ai.getCommandManifest()
  const types = commands.map(({ type }) => type)
  expect(types).toEqual(expect.arrayContaining(['addTextBox', 'document.get', 'layout.inspectDeck']))
  expect(types).not.toContain('addImage')
  const { commands: full } = ai.getCommandManifest({ types }) as AiManifest
  for (const { type, schema } of full) {
    // The names are looked for as quoted strings in the JSON, so a nested property is found as
    // well as one at the top. The type goes along as a message, to show which command failed.
    expect(JSON.stringify((schema as { properties?: object }).properties), type).not.toMatch(
      /"(?:actorId|authorName|node.picture|picture)"/,
    )
  }
})

test('comments of applications bear their name', async () => {
  const { ai, session, write, slideId } = open()
  const comment = { type: 'addSlideComment', slideId, text: 'Which?' }
  await write(comment)
  // The name travels in the options of the call, beside the commands: actorId as a field of a
  // command is refused, as the next test shows.
  const identity = { actorId: 'Proofreader', kind: 'application' as const }
  await ai.executeCommands(comment, { baseRevision: session.getRevision(), executionIdentity: identity })
  const names = session.peekDocument().slides[0]!.comments!.map(({ authorName }) => authorName)
  expect(names).toEqual(['AI Assistant', 'Proofreader'])
})

test('a refused write changes nothing and says why', async () => {
  const { ai, session, write, slideId } = open()
  const revision = session.getRevision()
  // The first command is sound and the second names an element that isn't there. The error points
  // to index 1, and the unchanged revision further down shows that the first wasn't kept either.
  const unsound = [
    { type: 'addTextBox', slideId, text: 'Lost' },
    { type: 'deleteSelection', slideId, elementIds: ['nobody'] },
  ]
  await expect(write(...unsound)).rejects.toMatchObject({ code: 'InvalidArgument', commandIndex: 1 })
  await expect(write({ type: 'addTextBox', slideId, actorId: 'me' })).rejects.toMatchObject({ code: 'InvalidArgument' })
  await expect(ai.executeCommands({ type: 'addTextBox', slideId }, { baseRevision: 99 })).rejects.toMatchObject({
    code: 'RevisionConflict',
  })
  expect(session.getRevision()).toBe(revision)

  const viewer = open({ isReadOnly: true })
  await expect(viewer.write({ type: 'addTextBox', slideId })).rejects.toMatchObject({ code: 'ReadOnly' })
})

test('a text for a cell that a merged one covers is refused, and the cell to write to is named', async () => {
  const { write, slideId } = open()
  const table = { slideId, elementId: 'table' }
  const range = { startRow: 0, startColumn: 1, endRow: 1, endColumn: 2 }
  await write({ type: 'addTable', slideId, id: 'table', values: [['a', 'b', 'c'], ['d']] })
  // The cells in rows 0 to 1 and columns 1 to 2 become one that begins at 0, 1. The place 1, 2 is
  // its far corner, so the search has to reach over both rows and columns.
  await write({ type: 'mergeTableCells', ...table, range })
  const covered = { type: 'updateTableCell', ...table, rowIndex: 1, columnIndex: 2, text: 'Lost' }
  await expect(write(covered)).rejects.toThrow('rowIndex 0, columnIndex 1')
  // The same text passes once an unmerge goes before it in the call. refuseCoveredCells doesn't
  // judge a cell whose table an earlier command of another type has touched.
  await write({ type: 'unmergeTableCells', ...table, range }, covered)
})

test('stretches that overlap are deleted once, and one that ends before it begins is refused', async () => {
  const { write, read, slideId } = open()
  const box = { slideId, elementId: 'box' }
  await write({ type: 'addTextBox', slideId, id: 'box', text: '0123456789' })
  const cut = (...ranges: readonly (readonly [number, number])[]) =>
    write({
      type: 'deleteText',
      ...box,
      ranges: ranges.map(([startOffset, endOffset]) => ({ paragraphIndex: 0, startOffset, endOffset })),
    })
  await expect(cut([6, 2])).rejects.toThrow('from 6 to 2')
  // Offsets all refer to the text before the call, with the end left out. 1 to 4 and 3 to 5
  // together take 1234, 7 to 9 and 8 to 9 take 78, and 0569 remains; cut one after another, they
  // would hit other letters.
  await cut([1, 4], [3, 5], [7, 9], [8, 9])
  expect(JSON.stringify(await read('element.get', box))).toContain('"text":"0569"')
})

test('a chart keeps its categories when it gets fewer series', async () => {
  const { write, read, slideId } = open()
  const chart = { slideId, elementId: 'chart' }
  const series = [{ values: [1, 2] }, { values: [3, 4] }]
  await write({ type: 'addChart', slideId, id: 'chart', categories: ['Thu', 'Fri'], series })
  // The new series names no categories, so those of the chart before have to be carried over.
  await write({ type: 'replaceChartData', ...chart, series: [{ values: [5, 6] }] })
  expect(await read('element.get', chart)).toMatchObject({
    chart: { series: [{ values: [5, 6], categories: ['Thu', 'Fri'] }] },
  })
})

test('links lead to pages and slides as callers name them, also in the file', async () => {
  const { write, read, session, slideId } = open()
  await write({ type: 'createSlide' }, { type: 'addTextBox', slideId, id: 'box', text: 'Here' })
  const link = (hyperlink: string) => write({ type: 'updateElementHyperlink', slideId, elementIds: ['box'], hyperlink })
  await link('www.example.com')
  expect(await read('element.get', { slideId, elementId: 'box' })).toMatchObject({
    hyperlink: 'https://www.example.com',
  })
  await link('Slide 2')
  const second = session.peekDocument().slides[1]!
  const { hyperlink } = await read<{ hyperlink: string }>('element.get', { slideId, elementId: 'box' })
  // The target may be told as the slide's id or as its path, and the test takes either.
  expect([second.id, second.path]).toContain(hyperlink)
  await expect(link('Appendix')).rejects.toThrow('A link can’t lead to "Appendix"')
})

test.each([
  [{ type: 'deleteTableRows', elementId: 'table', index: 0, count: 2 }, 'deleteSelection removes it whole'],
  [{ type: 'replaceText', query: 'a', replacement: 'b', slideIds: ['9'] }, 'There is no slide "9"'],
  [{ type: 'addSlideComment', text: ' ' }, 'A comment needs words'],
])('%j isn’t answered with success', async ({ type, ...fields }, message) => {
  const { write, slideId } = open()
  await write({ type: 'addTable', slideId, id: 'table', values: [['a'], ['b']] })
  // replaceText names its slides in slideIds and is sent without slideId; the other two say which
  // slide they mean.
  const place = type === 'replaceText' ? {} : { slideId }
  await expect(write({ type, ...place, ...fields })).rejects.toThrow(message)
})

// Several rows lack required fields such as slideId, and still get the message about the one thing
// they test. So the order of checks matters: fields that only the host may set are refused before
// missing ones are looked for. The expected texts are parts of messages, which may go on after
// them.
test.each([
  [{ type: 4 }, 'has an unknown or missing type'],
  [{ type: 'slide.gett' }, 'Unsupported PPTX editor command type: slide.gett. Did you mean slide.get'],
  [{ type: 'addTextBox', timestamp: 1 }, 'may not set timestamp: attribution'],
  [{ type: 'updateSlideComment', patch: { index: 1 } }, 'may not set patch.index: comment attribution'],
  [{ type: 'addSmartArt', items: [{ picture: {} }] }, 'may not carry SmartArt picture bytes'],
  [{ type: 'updateSmartArt', operation: { type: 'node.picture' } }, 'may not carry a SmartArt picture source'],
  [{ type: 'package.file.read', encoding: 'utf8' }, 'Use package.file.export for binary parts'],
  [{ type: 'createSlide', foo: 1 }, 'Editor action at index 0 has an unknown field foo. Allowed: id, index'],
  [{ type: 'addTextBox' }, 'Editor action at index 0 is missing required field slideId. Required: slideId'],
  [{ type: 'updateSlideBackground', slideId: '256', background: 'theme:sky' }, 'background: Unknown theme color scheme name: sky. Expected one of dk1'], // prettier-ignore
  [{ type: 'content.transfer.capture' }, 'content.transfer.capture is not available in this session.'],
  [{ type: 'document.save' }, 'Ask the user to save in the host editor.'],
  [{ type: 'manifest.get', types: [] }, 'types must be a non-empty array of command names'],
  [{ type: 'manifest.get', types: ['a', 'b'] }, 'Unknown PPTX manifest command types: a, b.'],
])('%j is refused in words that say what to do', async (command, message) => {
  const { ai, session } = open()
  const call = ai.executeCommands(command as { type: string }, { baseRevision: session.getRevision() })
  await expect(call).rejects.toThrow(message)
})

test.each([
  [{ type: 'updateTextStyle', characterSpacing: 1e9 }, 'characterSpacing must be at most 4000'],
  [{ type: 'updateTextStyle', language: 'Klingon, please' }, 'language must be a language such as "en-GB"'],
  [{ type: 'updateParagraphStyle', autoNumber: 'roman' }, 'autoNumber must be one of "alphaLcParenBoth"'],
  [
    { type: 'updateParagraphStyle', lineSpacing: { unit: 'pt', value: 9999 } },
    'lineSpacing.value must be at most 1584',
  ],
  [{ type: 'updateTextBoxFormat', textWarp: { type: 'round' } }, 'textWarp.type must be one of "textNoShape"'],
  [{ type: 'updateElementEffects', glow: { color: 'red', radius: 1e12 } }, 'glow.radius must be at most 225000'],
])('%j says what the format has room for', async (command, message) => {
  const { write, slideId } = open()
  // No element a has been added, yet the message is about the value. Limits of the format are thus
  // checked before the ids are looked up.
  await expect(write({ slideId, elementIds: ['a'], ...command })).rejects.toThrow(message)
})

test('a transition only takes what its effect has', async () => {
  const { write, slideId, session } = open()
  const come = (transition: object) => write({ type: 'updateSlideTransition', slideId, transition })
  // What is allowed depends on the effect: push goes to one of four sides, so in is refused, and
  // it has no throughBlack at all. wheel takes its spokes through effectAttributes, as text.
  await expect(come({ type: 'push', direction: 'in' })).rejects.toThrow(
    'The direction of the transition push must be one of l, r, u, d, not in.',
  )
  await expect(come({ type: 'push', throughBlack: true })).rejects.toThrow('The transition push has no throughBlack.')
  await come({ type: 'wheel', effectAttributes: { spokes: '3' } })
  expect(session.peekDocument().slides[0]!.transition).toMatchObject({ type: 'wheel' })
})

test('the host reads pictures from its own paths', async () => {
  const type = 'picture.insertFromPath'
  // Three bytes are no readable picture and the blob names no type, which leaves the file name,
  // its ending in capitals, to tell what it is.
  const { session, write, slideId } = open({
    resolveResource: () => ({ blob: new Blob([new Uint8Array([1, 2, 3])]), fileName: 'harbour.PNG' }),
  })
  await write({ type, slideId, path: 'opaque', x: 10, y: 10, width: 40, height: 30 })
  expect(session.peekDocument().slides[0]!.elements.at(-1)).toMatchObject({ type: 'image', width: 40, x: 10 })
  const without = open()
  await expect(without.write({ type, slideId, path: 'opaque' })).rejects.toMatchObject({ code: 'NotSupported' })
})
