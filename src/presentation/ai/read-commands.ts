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
import type { PptxDocument, PptxSlide } from '../model'
import type { SlideCapture, SlideCaptureOptions } from '../render/capture'
import type { TextMeasurer } from '../session/measuring'
import { findText, type SearchOptions } from '../session/text-search'
import { FINDING_KINDS, inspectDeckLayout, type InspectionOptions, inspectSlideLayout } from './inspection'
import type { PresentationAiContext } from './service'
import { paragraphsOf, slideGeometry, slideSummary } from './summaries'

type Call = AiReadCall<PresentationAiContext>

/** What the commands read from. */
export interface DeckReader {
  readonly getDeck: () => PptxDocument
  readonly measure: TextMeasurer | undefined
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
const atLeast = (minimum: number): AiSchemaRecord => ({ type: 'number', minimum })
const closed = (properties: Readonly<Record<string, AiSchemaRecord>>, required: readonly string[] = []) => ({
  type: 'object' as const,
  additionalProperties: false,
  properties,
  required,
})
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

const refuse = (message: string, { commandIndex }: Call, field: string) =>
  aiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].${field}` })

/** The commands by which connected applications read a presentation. */
export function presentationReadCommands(reader: DeckReader): AiCommand<PresentationAiContext>[] {
  const { getDeck, measure, select, capture } = reader
  const read = aiReadCommand<PresentationAiContext>

  const indexOf = (command: AiCommandInput, call: Call, field = 'reference'): number => {
    const { slides } = getDeck()
    const { [field]: wanted } = command
    const index = typeof wanted === 'number' ? wanted : slides.findIndex(({ id }) => id === wanted)
    if (!slides[index]) throw refuse(`PPTX slide not found: ${String(wanted)}`, call, field)
    return index
  }
  const slideOf = (command: AiCommandInput, call: Call, field?: string) =>
    getDeck().slides[indexOf(command, call, field)]!
  const elementOf = (slide: PptxSlide, id: unknown, call: Call) => {
    const element = slide.elements.find((one) => one.id === id)
    if (!element) throw refuse(`PPTX element not found: ${slide.id}/${String(id)}`, call, 'elementId')
    return element
  }
  const checkElements = (slide: PptxSlide, ids: readonly string[], call: Call) => {
    const missing = ids.filter((id) => !slide.elements.some((element) => element.id === id))
    if (missing.length === 0) return
    throw refuse(`PPTX elements are not on slide ${slide.id}: ${missing.join(', ')}`, call, 'elementIds')
  }

  return [
    read('document.get', {
      title: 'Get outline',
      description: 'List all slides with their titles, sections and notes: the quickest way to read a deck.',
      optional: { from: whole(0), limit: whole(1, 500) },
      run({ from = 0, limit = 100 }) {
        const { id, slideSize, slides, sections } = getDeck()
        const next = (from as number) + (limit as number)
        const outline = slides.slice(from as number, next).map((slide, index) => {
          const texts = slide.elements.flatMap((element) => {
            const text = paragraphsOf(element).map(({ runs }) => runs.map((run) => run.text).join(''))
            return text.some(Boolean)
              ? [{ elementId: element.id, placeholderType: element.placeholder?.type, text }]
              : []
          })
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
      description: 'List what stands on a slide: kind, place, first words and colours of each element.',
      required: { reference },
      run: (command, call) => slideSummary(getDeck(), indexOf(command, call)),
    }),
    read('slide.geometry.get', {
      title: 'Get geometry of slide',
      description: 'Places and sizes of all elements from back to front, groups with their members.',
      required: { reference },
      run: (command, call) => slideGeometry(getDeck(), indexOf(command, call)),
    }),
    read('element.get', {
      title: 'Get element',
      description: 'Everything about one element: text with its formats, cells, series, effects.',
      required: { slideId: name, elementId: name },
      run: (command, call) => elementOf(slideOf(command, call, 'slideId'), command.elementId, call),
    }),
    read('selection.get', {
      title: 'Get selection',
      description: 'Which slide people see, and which elements are selected.',
      run: (_, { context }) => ({ activeSlideIndex: context.activeSlideIndex, selection: context.selection ?? null }),
    }),
    read('theme.get', {
      title: 'Get theme',
      description: 'Colours and fonts of the theme.',
      run: () => getDeck().theme ?? null,
    }),
    read('layouts.get', {
      title: 'Get layouts',
      description: 'Layouts that slides can take, with their placeholders.',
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
    read('comments.get', {
      title: 'Get comments',
      description: 'Comments of a slide, or of all slides.',
      optional: { reference },
      run(command, call) {
        const slides = command.reference === undefined ? getDeck().slides : [slideOf(command, call)]
        return {
          comments: slides.flatMap(({ id: slideId, comments = [] }) => comments.map((one) => ({ slideId, ...one }))),
        }
      },
    }),
    read('findText', {
      title: 'Find text',
      description: 'Find text in shapes and tables.',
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
      unavailable: () => (measure ? undefined : 'This Host cannot measure text.'),
      run(command, call) {
        const slide = slideOf(command, call, 'slideId')
        const element = elementOf(slide, command.elementId, call)
        if (element.type !== 'text') throw refuse(`PPTX element holds no text: ${element.id}`, call, 'elementId')
        return measure?.(getDeck(), slide, element) ?? null
      },
    }),
    read('view.reveal', {
      group: 'view',
      title: 'Show on screen',
      description: 'Bring a slide or elements into view, and select them.',
      required: { slideId: name },
      optional: { elementIds: names, select: flag },
      unavailable: () =>
        select ? undefined : 'PPTX view.reveal is unavailable because the Host did not provide viewer selection.',
      async run(command, call) {
        const slide = slideOf(command, call, 'slideId')
        const elementIds = (command.elementIds ?? []) as readonly string[]
        checkElements(slide, elementIds, call)
        const selected = command.select === false ? [] : elementIds
        await select!({ slideId: slide.id, elementIds: selected })
        return { revealed: true, selected: selected.length > 0, target: { slideId: slide.id, elementIds } }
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
          delivery = 'handle',
        } = command as SlideCaptureOptions & AiCommandInput
        if (elementIds) checkElements(slide, elementIds, call)
        const options = { scale, ...(clip && { clip }), ...(elementIds && { elementIds }), ...(padding && { padding }) }
        const { blob, width, height, bounds } = await capture!(slide.id, options)
        const made = await call.resources.create(blob, { extension: 'png', width, height })
        const resource = await deliverAiOutputResource(call.resources, made, delivery, call.context)
        return { slideId: slide.id, ...(elementIds && { elementIds }), bounds, scale, resource }
      },
    }),
  ]
}

function find(deck: PptxDocument, command: AiCommandInput) {
  const { query, slideIds, elementIds, paragraphText } = command as AiCommandInput & {
    readonly query: string
    readonly slideIds?: readonly string[]
    readonly elementIds?: readonly string[]
  }
  const hits = findText(deck, query, command as SearchOptions).filter(
    (hit) => (!slideIds || slideIds.includes(hit.slideId)) && (!elementIds || elementIds.includes(hit.elementId)),
  )
  const from = editorFindOffset(command.from)
  const next = from + editorFindLimit(command.limit)
  const matches = hits.slice(from, next).map(({ text, ...place }) => ({
    ...place,
    ...editorFindSnippet(text, place.start, place.end),
    ...(paragraphText === true && { paragraphText: text }),
  }))
  return { total: hits.length, matches, ...(next < hits.length && { truncated: true, nextFrom: next }) }
}
