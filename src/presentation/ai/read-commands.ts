/*
 * Builds the list of commands that answer questions about a presentation, each with its schema and
 * a `run` function. A run asks the reader for the deck, resolves slides and elements through
 * shared lookups that refuse unknown ones with an error pointing at the faulty field, and shapes
 * the answer itself or passes the work to the summaries, inspection, measuring, search or capture
 * code. What the reader may lack, such as measuring or capture, makes the commands that depend on
 * it report themselves unavailable. Two commands do more than read: one moves the view and
 * selection, another creates a picture resource.
 */
import {
  type AiCommand,
  type AiCommandInput,
  aiError,
  type AiReadCall,
  aiReadCommand,
  type AiSchemaRecord,
  deliverAiOutputResource,
  editorFindLimit,
  editorFindOffset,
  editorFindSnippet,
} from '@/core/ai'
import type { PptxDeckSelection, PptxDocument, PptxSlide, PptxTextElement } from '../model'
import type { SlideCapture, SlideCaptureOptions } from '../render/capture'
import type { TextMeasurement, TextMeasurer } from '../session/measuring'
import { findText, type SearchOptions } from '../session/text-search'
import { FINDING_KINDS, inspectDeckLayout, type InspectionOptions, inspectSlideLayout } from './inspection'
import { defined, linesOf, slideGeometry, slideSummary } from './summaries'

/** What `context.get` answers. */
export interface PresentationAiContext {
  readonly version: 1
  readonly format: 'pptx'
  readonly editorKind: 'pptx'
  readonly access: 'read' | 'readWrite'
  readonly revision: number
  readonly documentId: string
  readonly documentName?: string
  readonly slideCount: number
  readonly slideSize: PptxDocument['slideSize']
  /**
   * Counted from zero; null means that no slide is active, and the commands that ask for the
   * active slide then answer null instead of failing.
   */
  readonly activeSlideIndex: number | null
  readonly activeSlideId?: string
  readonly selection?: PptxDeckSelection
}

type Call = AiReadCall<PresentationAiContext>

/** What the commands read from. */
export interface DeckReader {
  /**
   * A function and not a deck, because the commands are built once but have to ask for the deck
   * again at each run.
   */
  readonly getDeck: () => PptxDocument
  readonly getManifestHash: () => string
  /**
   * When this is undefined the measuring commands are unavailable, yet the layout inspections
   * still run and are handed the undefined measurer.
   */
  readonly measure: TextMeasurer | undefined
  readonly getHistory: (() => { readonly canUndo: boolean; readonly canRedo: boolean }) | undefined
  /** Brings elements into view and selects them. */
  readonly select: ((selection: { slideId: string; elementIds: readonly string[] }) => unknown) | undefined
  readonly capture: ((slideId: string, options: SlideCaptureOptions) => Promise<SlideCapture>) | undefined
}

const name: AiSchemaRecord = { type: 'string', minLength: 1 }
const names: AiSchemaRecord = { type: 'array', minItems: 1, uniqueItems: true, items: name }
const whole = (minimum: number, maximum?: number): AiSchemaRecord => ({
  type: 'integer',
  minimum,
  ...(maximum !== undefined && { maximum }),
})
const flag: AiSchemaRecord = { type: 'boolean' }
const anyNumber: AiSchemaRecord = { type: 'number' }
const above0: AiSchemaRecord = { type: 'number', exclusiveMinimum: 0 }
const atLeast = (minimum: number): AiSchemaRecord => ({ type: 'number', minimum })
/**
 * Makes an object schema that turns down fields it doesn't list, so a misspelt option is reported
 * instead of being silently ignored.
 */
const closed = (properties: Readonly<Record<string, AiSchemaRecord>>, required: readonly string[] = []) => ({
  type: 'object' as const,
  additionalProperties: false,
  properties,
  required,
})
/**
 * A slide named either by its index from zero or by its id. The index 2 is thus the third slide,
 * unlike link texts, where "slide 3" is.
 */
const reference: AiSchemaRecord = { anyOf: [whole(0), name] }
const sides = closed({ left: atLeast(0), top: atLeast(0), right: atLeast(0), bottom: atLeast(0) })
const inspection = closed({
  safeAreaMargin: { anyOf: [atLeast(0), sides] },
  minFontSize: atLeast(0),
  minContrastRatio: atLeast(0),
  alignmentTolerance: atLeast(0),
  spacingTolerance: atLeast(0),
  overlapAreaRatio: { type: 'number', minimum: 0, maximum: 1 },
  includeKinds: { type: 'array', minItems: 1, uniqueItems: true, items: { enum: FINDING_KINDS } },
})

/**
 * Returns the error without throwing it, so callers must write `throw refuse(...)`. For the third
 * command and the field `slideId` the path reads `commands[2].slideId`.
 */
const refuse = (message: string, { commandIndex }: Call, field: string) =>
  aiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].${field}` })

/**
 * Each name here must also be a key of `records` in `context.get`, which calls the entry of that
 * name without checking that it exists.
 */
const INCLUDED = ['activeSlide', 'selection', 'selectedElements', 'history', 'theme'] as const

/** Where other views of the file find a slide and elements on it. */
export function locationOf(slide: PptxSlide, elementIds: readonly string[], text?: string, highlights = true) {
  // Ids used in the editor are swapped for those of the source file where an element has one; an
  // id that isn't on the slide passes through as it is.
  const ids = elementIds.map((id) => slide.elements.find((one) => one.id === id)?.sourceElementId ?? id)
  const slideId = slide.sourceId ?? slide.id
  // A single element goes into the locator itself. Several can't, so two ids give a locator with
  // the slide alone plus one highlight listing both, and no ids give just the slide.
  const locator = { slideId, ...(ids.length === 1 && { shapeId: ids[0]! }) }
  const isMany = highlights && ids.length > 1
  return {
    locator,
    ...(text !== undefined && { highlights: [{ locator, type: 'text' as const, text }] }),
    ...(isMany && { highlights: [{ locator, type: 'element' as const, ids }] }),
  }
}

/** How a text fits its box; one without a height has room for all. The scale is a share of the text's own size. */
function fitOf(found: TextMeasurement | undefined, hasHeight = true) {
  if (!found) return null
  const { requiredWidth, requiredHeight, suggestedHeight, overflowsY, suggestedFontScale } = found
  const { availableWidth: contentWidth, availableHeight: contentHeight } = found
  // Width has half a unit of slack, so a text needing 100.4 in a box of 100 fits and one needing
  // 100.6 overflows. A suggested scale of 80 is passed on as 0.8, and is left out unless the
  // height overflows.
  return {
    contentWidth,
    ...(hasHeight && { contentHeight }),
    requiredWidth,
    requiredHeight,
    overflowsX: requiredWidth > contentWidth + 0.5,
    overflowsY,
    suggestedHeight,
    ...(overflowsY && { suggestedFontScale: suggestedFontScale / 100 }),
  }
}

/** The commands by which connected applications read a presentation. */
export function presentationReadCommands(reader: DeckReader): AiCommand<PresentationAiContext>[] {
  const { getDeck, getHistory, measure, select, capture } = reader
  const read = aiReadCommand<PresentationAiContext>

  // `field` does two jobs: it picks the value to read from the command and names the place of the
  // error. Numbers are taken as indexes as they stand, other values are compared with slide ids.
  const indexOf = (
    command: AiCommandInput,
    call: Call,
    field = 'reference',
    missing = 'PPTX slide not found',
  ): number => {
    const { slides } = getDeck()
    const { [field]: wanted } = command
    const index = typeof wanted === 'number' ? wanted : slides.findIndex(({ id }) => id === wanted)
    // Catches both failures at once: an unknown id gives -1 and a number may lie past the end, and
    // neither has a slide.
    if (!slides[index]) throw refuse(`${missing}: ${String(wanted)}`, call, field)
    return index
  }
  // Leaving out `field` passes undefined on, which makes `indexOf` fall back to its default,
  // `reference`.
  const slideOf = (command: AiCommandInput, call: Call, field?: string) =>
    getDeck().slides[indexOf(command, call, field)]!
  const elementOf = (slide: PptxSlide, id: unknown, call: Call) => {
    const element = slide.elements.find((one) => one.id === id)
    if (!element) throw refuse(`PPTX element not found: ${slide.id}/${String(id)}`, call, 'elementId')
    return element
  }
  const checkElements = (slide: PptxSlide, ids: readonly string[], call: Call, missing = 'PPTX elements') => {
    // All the unknown ids are collected before refusing, so one error names every one of them. An
    // empty list passes.
    const others = ids.filter((id) => !slide.elements.some((element) => element.id === id))
    if (others.length === 0) return
    throw refuse(`${missing} are not on slide ${slide.id}: ${others.join(', ')}`, call, 'elementIds')
  }

  // Gives undefined both when no slide is active and when the index lies past the end of the deck.
  // Callers turn that into null, since JSON drops undefined fields.
  const activeSlide = ({ activeSlideIndex }: PresentationAiContext) =>
    activeSlideIndex === null ? undefined : getDeck().slides[activeSlideIndex]
  // Elements come in the order of the slide, not in the order they were selected. Selected ids
  // that are no longer on the slide drop out, and without a selection the list is empty.
  const selectedElements = ({ selection }: PresentationAiContext) => {
    const slide = getDeck().slides.find(({ id }) => id === selection?.slideId)
    return slide?.elements.filter(({ id }) => selection?.elementIds.includes(id)) ?? []
  }

  return [
    read('context.get', {
      title: 'Get context',
      description: 'Read what kind of document this is, its revision and what is selected. Start here.',
      optional: { include: { type: 'array', maxItems: 5, uniqueItems: true, items: { enum: INCLUDED } } },
      run({ include = [] }, { context }) {
        // Functions rather than values, so that a record is worked out just when `include` asks
        // for it.
        const records = {
          activeSlide: () => activeSlide(context) ?? null,
          selection: () => context.selection ?? null,
          selectedElements: () => selectedElements(context),
          history: () => getHistory?.() ?? { canUndo: false, canRedo: false },
          theme: () => getDeck().theme ?? null,
        }
        const included = (include as readonly (keyof typeof records)[]).map((one) => [one, records[one]()])
        // The included records are spread last and win over the context. Asking for `selection`
        // when there is none therefore gives an explicit null where the field would otherwise be
        // absent.
        return { ...context, manifestHash: reader.getManifestHash(), ...Object.fromEntries(included) }
      },
    }),
    read('document.get', {
      title: 'Get outline',
      description: 'List all slides with their titles, sections and notes: the quickest way to read a deck.',
      optional: { from: whole(0), limit: whole(1, 500) },
      run({ from = 0, limit = 100 }) {
        const { id, slideSize, slides, sections } = getDeck()
        // The index after the last slide of this page. With 250 slides, `from` 100 and `limit` 100
        // it is 200, which comes back as `nextFrom`; with exactly 200 slides the answer isn't
        // marked as truncated.
        const next = (from as number) + (limit as number)
        // `index` counts within the page, so `from` has to be added below to get the place in the
        // deck. A `from` past the end gives an empty page, not an error.
        const outline = slides.slice(from as number, next).map((slide, index) => {
          const texts = slide.elements.flatMap((element) => {
            const text = linesOf(element)
            // An element goes in if at least one of its lines has text, and then with all its
            // lines, blank ones included.
            return text.some(Boolean)
              ? [{ elementId: element.id, placeholderType: element.placeholder?.type, text }]
              : []
          })
          // Runs are joined without a gap because they are pieces of one paragraph; paragraphs are
          // parted by line breaks. Notes that come out empty are left out of the answer.
          const notes = slide.notes?.map(({ runs }) => runs.map((run) => run.text).join('')).join('\n')
          return {
            slideId: slide.id,
            slideIndex: (from as number) + index,
            ...(slide.name && { name: slide.name }),
            ...(slide.hidden && { hidden: true }),
            texts,
            ...(notes && { notes }),
          }
        })
        return {
          id,
          slideSize,
          slideCount: slides.length,
          slides: outline,
          ...(sections && { sections }),
          ...(next < slides.length && { truncated: true, nextFrom: next }),
        }
      },
    }),
    read('slide.get', {
      title: 'Get slide',
      description:
        'List what stands on a slide: kind, place, first words and colours of each element. What is inherited belongs to the layout and can’t be changed here.',
      required: { reference },
      run: (command, call) => slideSummary(getDeck(), indexOf(command, call)),
    }),
    read('slide.geometry.get', {
      title: 'Get geometry of slide',
      description: 'Places and sizes of all elements from back to front, groups with their members.',
      required: { reference },
      run: (command, call) => slideGeometry(getDeck(), indexOf(command, call)),
    }),
    read('slide.active.get', {
      title: 'Get slide on screen',
      description: 'Everything about the slide that people see.',
      run: (_, { context }) => activeSlide(context) ?? null,
    }),
    read('element.get', {
      title: 'Get element',
      description: 'Everything about one element: text with its formats, cells, series, effects.',
      required: { slideId: name, elementId: name },
      // Here the schema takes a slide's id but no index, unlike the commands that have a
      // `reference`.
      run: (command, call) => elementOf(slideOf(command, call, 'slideId'), command.elementId, call),
    }),
    read('selection.get', {
      title: 'Get selection',
      description: 'Which slide people see, and which elements are selected.',
      run: (_, { context }) => ({ activeSlideIndex: context.activeSlideIndex, selection: context.selection ?? null }),
    }),
    read('selection.elements.get', {
      title: 'Get selected elements',
      description: 'Everything about the selected elements.',
      run: (_, { context }) => ({ elements: selectedElements(context) }),
    }),
    read('history.get', {
      title: 'Get history',
      description: 'Whether steps can be undone or done again.',
      run: () => getHistory?.() ?? { canUndo: false, canRedo: false },
    }),
    read('snapshot.get', {
      title: 'Get everything',
      description: 'The whole presentation with all records. It is large: document.get is the way to begin.',
      run: () => getDeck(),
    }),
    read('theme.get', {
      title: 'Get theme',
      description: 'Colours and fonts of the theme.',
      run: () => getDeck().theme ?? null,
    }),
    read('layouts.get', {
      title: 'Get layouts',
      description: 'Layouts that slides can take, with their placeholders.',
      // `name` already stands for a schema record in this module, so a layout's own name goes by
      // `title` while it is unpacked. A deck without layouts gives an empty list.
      run: () => ({
        layouts: (getDeck().layouts ?? []).map(({ id, name: title, type, masterId, placeholders }) => ({
          id,
          name: title,
          type,
          masterId,
          placeholders,
        })),
      }),
    }),
    read('layout.get', {
      title: 'Get layout',
      description: 'Everything about one layout.',
      required: { layoutId: name },
      run({ layoutId }, call) {
        // A deck may have no layouts at all; every id is then refused like an unknown one.
        const layout = getDeck().layouts?.find(({ id }) => id === layoutId)
        if (!layout) throw refuse(`PPTX layout not found: ${String(layoutId)}`, call, 'layoutId')
        return layout
      },
    }),
    read('comments.get', {
      title: 'Get comments',
      description: 'Comments of a slide, or of all slides.',
      optional: { reference },
      run(command, call) {
        // Compared with undefined because 0 is a valid reference: a test for truth would answer a
        // request for the first slide with the comments of the whole deck.
        const slides = command.reference === undefined ? getDeck().slides : [slideOf(command, call)]
        return {
          comments: slides.flatMap(({ id: slideId, comments = [] }) => comments.map((one) => ({ slideId, ...one }))),
        }
      },
    }),
    read('comment.get', {
      title: 'Get comment',
      description: 'One comment of a slide.',
      required: { slideId: name, commentId: name },
      run(command, call) {
        // The slide is resolved first, so a wrong slide is reported at `slideId` and `commentId`
        // is blamed just when the slide exists.
        const slide = slideOf(command, call, 'slideId')
        const comment = slide.comments?.find(({ id }) => id === command.commentId)
        if (!comment)
          throw refuse(`PPTX comment not found: ${slide.id}/${String(command.commentId)}`, call, 'commentId')
        return { slideId: slide.id, ...comment }
      },
    }),
    read('findText', {
      title: 'Find text',
      description: 'Find text in shapes, tables, diagrams, titles of charts and notes.',
      required: { query: { type: 'string', minLength: 1, maxLength: 512 } },
      optional: {
        matchCase: flag,
        regex: flag,
        slideIds: names,
        elementIds: names,
        limit: whole(1, 200),
        from: whole(0),
        paragraphText: { ...flag, description: 'Whether matches come with their whole paragraph.' },
      },
      run: (command) => find(getDeck(), command),
    }),
    read('layout.inspectSlide', {
      group: 'layout',
      title: 'Inspect slide',
      description: 'Find what a designer would mend: overlaps, small or pale text, text that spills over, uneven rows.',
      required: { reference },
      optional: { options: inspection },
      // There is no `unavailable` here although `measure` may be undefined: the inspection takes
      // it as an optional help, while the measuring commands can't do without it.
      run: (command, call) =>
        inspectSlideLayout(getDeck(), indexOf(command, call), command.options as InspectionOptions, measure),
    }),
    read('layout.inspectDeck', {
      group: 'layout',
      title: 'Inspect deck',
      description: 'The same for all slides.',
      optional: { options: inspection },
      run: ({ options }) => inspectDeckLayout(getDeck(), options as InspectionOptions, measure),
    }),
    read('layout.measureElement', {
      group: 'layout',
      title: 'Measure text',
      description: 'How much room the text of an element takes in its box.',
      required: { slideId: name, elementId: name },
      // `run` relies on this check: its `measure!` has none of its own.
      unavailable: () => (measure ? undefined : 'This Host cannot measure text.'),
      run(command, call) {
        const slide = slideOf(command, call, 'slideId')
        const element = elementOf(slide, command.elementId, call)
        if (element.type !== 'text') throw refuse(`PPTX element holds no text: ${element.id}`, call, 'elementId')
        return fitOf(measure!(getDeck(), slide, element))
      },
    }),
    read('layout.measureText', {
      group: 'layout',
      title: 'Measure new text',
      description: 'How much room a text would take in a box, before it stands on a slide.',
      required: { width: above0 },
      optional: {
        height: above0,
        text: { type: 'string' },
        paragraphs: { type: 'array', minItems: 1, items: { $ref: '#/$defs/TextParagraph' } },
        fontFamily: name,
        fontSize: above0,
        bold: flag,
        italic: flag,
        padding: closed({ left: anyNumber, top: anyNumber, right: anyNumber, bottom: anyNumber }),
        columns: whole(1),
        columnGap: atLeast(0),
        autoFit: { $ref: '#/$defs/TextAutoFit' },
        defaultRunStyle: { $ref: '#/$defs/TextRunStyle' },
        wrap: { type: 'string' },
      },
      unavailable: () => (measure ? undefined : 'This Host cannot measure text.'),
      run(command, call) {
        // Without a height the box is made 1e6 high, so that ordinary text doesn't overflow it.
        // What remains in `body` are the settings of the box, such as padding, columns and wrap.
        const { width, height = 1e6, text, paragraphs, fontFamily, fontSize, bold, italic, ...body } = command
        const run = { text, fontFamily, fontSize, bold, italic }
        // Paragraphs win over `text`, and the font fields are then unused, as they apply just to
        // the single run built from `text`. An empty text still counts as given; only a missing
        // one is refused.
        const given = paragraphs ?? (text === undefined ? undefined : [{ runs: [defined(run)] }])
        if (!given) throw refuse('PPTX editor measureText requires either text or paragraphs', call, 'text')
        // `body` is spread first so that the fixed fields after it win, whatever else the command
        // carries. The element exists for this measurement alone and isn't added to the deck.
        const element = { ...body, type: 'text', id: 'measured', x: 0, y: 0, width, height, paragraphs: given }
        const found = measure!(getDeck(), { id: 'measured', elements: [] }, element as unknown as PptxTextElement)
        return fitOf(found, command.height !== undefined)
      },
    }),
    read('view.reveal', {
      group: 'view',
      title: 'Show on screen',
      description: 'Bring a slide or elements into view, and select them.',
      required: { slideId: name },
      optional: {
        elementIds: names,
        select: flag,
        highlight: { ...flag, description: 'Whether the answer marks several elements; true when left out.' },
      },
      unavailable: () =>
        select ? undefined : 'PPTX view.reveal is unavailable because the Host did not provide viewer selection.',
      async run(command, call) {
        // Slide and elements are both checked before the view is touched, so a refused command
        // leaves the screen as it was.
        const slide = getDeck().slides[indexOf(command, call, 'slideId', 'PPTX view target slide was not found')]!
        const elementIds = (command.elementIds ?? []) as readonly string[]
        checkElements(slide, elementIds, call, 'PPTX view target elements')
        // With `select` false the viewer is still called, with the slide and an empty list. The
        // elements stay listed in `target` and `location`, but they aren't selected.
        const selected = command.select === false ? [] : elementIds
        // Awaited because the host may answer with a promise; if that fails, the command fails too
        // and doesn't claim to have revealed anything.
        await select!({ slideId: slide.id, elementIds: selected })
        const target = { slideId: slide.id, elementIds }
        // `highlight` matters for two or more elements; a single one is already named by the
        // locator.
        const location = locationOf(slide, elementIds, undefined, command.highlight !== false)
        return { revealed: true, selected: selected.length > 0, target, location }
      },
    }),
    read('slide.render', {
      group: 'render',
      title: 'Render slide',
      description: 'Make a picture of a slide, of a part of it or of some elements, as people see them.',
      required: { reference },
      optional: {
        elementIds: names,
        clip: closed({ x: atLeast(0), y: atLeast(0), width: atLeast(1), height: atLeast(1) }, [
          'x',
          'y',
          'width',
          'height',
        ]),
        padding: { type: 'number', minimum: 0, maximum: 10_000, description: 'Pixels around the elements.' },
        scale: { type: 'number', minimum: 0.1, maximum: 8 },
        background: { type: 'string', minLength: 1, description: 'A colour that shows where the slide has none.' },
        delivery: { enum: ['handle', 'hostPath', 'clipboard'] },
      },
      unavailable: () => (capture ? undefined : 'PPTX visual capture is unavailable in this Host.'),
      async run(command, call) {
        const slide = slideOf(command, call)
        const {
          elementIds,
          clip,
          padding,
          scale = 1,
          background,
          delivery = 'handle',
        } = command as SlideCaptureOptions & AiCommandInput
        // Done before the capture, so an id from another slide is refused at `elementIds` and no
        // picture is made.
        if (elementIds) checkElements(slide, elementIds, call)
        // Options that weren't given are left out instead of being passed as undefined. A padding
        // of 0 is dropped as well, the same as giving none.
        const options = {
          scale,
          ...(clip && { clip }),
          ...(elementIds && { elementIds }),
          ...(padding && { padding }),
          ...(background && { background }),
        }
        const { blob, width, height, bounds, warnings } = await capture!(slide.id, options)
        // The picture must become a resource first, since delivery works on that resource and not
        // on the raw blob. The default way of delivery is `handle`.
        const made = await call.resources.create(blob, { extension: 'png', width, height })
        const resource = await deliverAiOutputResource(call.resources, made, delivery, call.context)
        // `scale` is the value used, so it reads 1 when the command gave none. Warnings appear
        // just when there are some.
        return {
          slideId: slide.id,
          ...(elementIds && { elementIds }),
          bounds,
          scale,
          ...(warnings.length && { warnings }),
          resource,
        }
      },
    }),
  ]
}

/**
 * Runs the search over the deck, narrows the hits to the wanted slides and elements, and cuts one
 * page out of them.
 */
function find(deck: PptxDocument, command: AiCommandInput) {
  const { query, slideIds, elementIds, paragraphText } = command as AiCommandInput & {
    readonly query: string
    readonly slideIds?: readonly string[]
    readonly elementIds?: readonly string[]
  }
  // Narrowing comes before paging, so `total` and the offsets count just the hits that pass. With
  // both lists given a hit must be in both, and any `elementIds` leave out hits in notes, which
  // have no element. `everywhere` is set last so that the command can't override it.
  const hits = findText(deck, query, { ...(command as SearchOptions), everywhere: true }).filter(
    (hit) => (!slideIds || slideIds.includes(hit.slideId)) && (!elementIds || elementIds.includes(hit.elementId)),
  )
  const from = editorFindOffset(command.from)
  // With 12 hits, an offset of 5 and a limit of 5, this page holds hits 5 to 9 and `nextFrom` is
  // 10. The page after that holds the last two and isn't marked as truncated.
  const next = from + editorFindLimit(command.limit)
  // Offsets count within the hit's own text and the end is exclusive: 4 and 9 cover five
  // characters. `text` is taken out of `place` so that the whole paragraph goes along just when
  // `paragraphText` is true.
  const matches = hits.slice(from, next).map(({ text, start, end, ...place }) => ({
    ...place,
    startOffset: start,
    endOffset: end,
    matchText: text.slice(start, end),
    location: locationOf(
      deck.slides.find(({ id }) => id === place.slideId)!,
      // Notes belong to no element.
      place.elementId ? [place.elementId] : [],
      text.slice(start, end),
    ),
    ...editorFindSnippet(text, start, end),
    ...(paragraphText === true && { paragraphText: text }),
  }))
  return { total: hits.length, matches, ...(next < hits.length && { truncated: true, nextFrom: next }) }
}
