/*
 * Adds and edits the objects that hold more than a plain shape: charts, SmartArt, pictures, and
 * sound or film. Chart edits run on chart markup, and the element is then rebuilt from the result.
 * SmartArt edits change the diagram data and then decide whether the stored shapes can be kept or
 * must be drawn again. Pictures and media only have their fields replaced. Failures of the chart
 * and diagram libraries are turned into a KernelFailure before the deck is written.
 */
import { accentsOf, ChartEdit, ChartRefusal, newChartMarkup } from '@/graphics/charts'
import { KernelFailure } from '@/kernels/frame'
import {
  applyDrawingmlSmartArtOperation,
  createDrawingmlSmartArt,
  type SmartArtOperation,
  type SmartArtRequest,
} from '@/graphics/smartart'
import { type PptxDiagramElement, type PptxElement, type PptxRect, themeColorDigits } from '@/presentation/model'
import { seenAccents, withChartMarkup, withSeenParts } from '../edit/chart-letters'
import type { DeckEdit } from '../edit/deck-edit'
import { coveringCrop } from '../edit/filled-places'
import { inTheme, withFields } from '../edit/themed'
import { groundAt } from '../edit/words-ground'
import { diagramColors } from '../read/diagram'
import { isAsDrawn, isWrittenAsDrawn, withNewTexts, withOldContent, withOldLooks } from '../smart-art/kept-shapes'
import { drawnDiagram, scopeOnGround } from '../smart-art/slide-diagram'
import { CHART_TEXT_SIZE } from '../write/chart'
import { type ActionTable, styleFields } from './action'
import { setAutoplay } from './animations'
import { newBase } from './insert'
import { withNodeLook } from './node-look'

/**
 * A KernelFailure passes through with its own code; anything else becomes an InvalidAction that
 * keeps the original as its cause.
 */
const refused = (cause: unknown) =>
  cause instanceof KernelFailure
    ? cause
    : new KernelFailure('InvalidAction', cause instanceof Error ? cause.message : String(cause), undefined, { cause })

function editChart(edit: DeckEdit, slideId: string, elementId: string, change: (chart: ChartEdit) => void): void {
  const element = edit.element(slideId, elementId)
  if (element.type !== 'chart' || !element.chart) {
    throw new KernelFailure('InvalidAction', `The element "${elementId}" is no chart that can be edited.`)
  }
  // The markup on the element comes first, as it holds earlier edits; then the stored part, if
  // parts can be loaded. When neither gives any, markup is made anew from the chart data.
  const source = element.chartXml ?? (element.chartPath && edit.loadPart?.(element.chartPath))
  // The change runs inside the attempt and the deck is updated only afterwards, so a refused
  // change leaves the element as it was.
  const markup = attemptChart(() => {
    const chart = new ChartEdit(source || newChartMarkup(element.chart!, CHART_TEXT_SIZE))
    change(chart)
    return chart.markup
  })
  edit.updateElement(slideId, element, withChartMarkup(element, markup, edit))
}

/**
 * Only refusals of the chart code are translated, with their own code. Other errors go on
 * unchanged and aren't disguised as a bad request.
 */
function attemptChart<Value>(run: () => Value): Value {
  try {
    return run()
  } catch (cause) {
    if (cause instanceof ChartRefusal) throw new KernelFailure(cause.code, cause.message, undefined, { cause })
    throw cause
  }
}

/**
 * Also narrows the type, so callers can rely on the diagram data being there.
 */
function diagramOf(edit: DeckEdit, slideId: string, elementId: string): PptxDiagramElement {
  const element = edit.element(slideId, elementId)
  if (element.type !== 'diagram' || !element.diagram) {
    throw new KernelFailure('InvalidAction', `The element "${elementId}" is no diagram that can be edited.`)
  }
  return element
}

/**
 * Media count as pictures for cropping, but replaceImage takes images only.
 */
const isPicture = (element: PptxElement) => element.type === 'image' || element.type === 'media'

export const objectActions: ActionTable = {
  addChart(edit, action) {
    const { slideId, title, categories, series, chartType: type = 'barChart' } = action
    const base = newBase(edit, slideId, action, [560, 340], 'Chart', ['obj', 'chart'])
    // The action has one list of categories, which is repeated in each series because the plan
    // keeps them there.
    const plan = {
      type,
      ...(title && { title }),
      legend: { position: 'b' },
      series: series.map(({ name, values, color, xValues, bubbleSizes }) => ({
        values,
        categories,
        ...(name !== undefined && { name }),
        ...(color !== undefined && { color: inTheme(color, edit.deck.theme) }),
        ...(xValues && { xValues }),
        ...(bubbleSizes && { bubbleSizes }),
      })),
    }
    const chartXml = attemptChart(() => newChartMarkup(plan, CHART_TEXT_SIZE))
    const chart = withChartMarkup({ ...base, type: 'chart' }, chartXml, edit)
    // The ground behind the new chart is looked up at the place of its base, before the chart is
    // on the slide.
    edit.run({
      type: 'addElement',
      slideId,
      element: withSeenParts(chart, groundAt(edit.deck, edit.slide(slideId), base), edit),
    })
  },

  replaceChartData(edit, action) {
    const element = edit.element(action.slideId, action.elementId)
    // The series as they were, to tell below which colours and categories are really new.
    const before = element.type === 'chart' ? (element.chart?.series ?? []) : []
    // A colour that a series has already may be one of the theme, which it shall go on to follow, also at another place.
    const accentAt = accentsOf((name) => themeColorDigits(edit.deck.theme, name))
    const followed = (color: string) => {
      // A colour that no series had is taken literally, even if it equals an accent. One that was
      // there and equals the third accent is found at place 2 and becomes 'accent3'.
      const place = before.some((one) => one.color === color) ? [0, 1, 2, 3, 4, 5].map(accentAt).indexOf(color) : -1
      return place < 0 ? color : `accent${place + 1}`
    }
    // A colour equal to the one already at the same index is left out, so the chart keeps whatever
    // it has there, a theme colour included.
    const series = action.series.map(({ color, ...one }, index) =>
      color === undefined || color === before[index]?.color ? one : { ...one, color: followed(color) },
    )
    // Fewer or more series are written anew, and would lose the categories that nobody meant to change.
    const categories = action.categories ?? (series.length === before.length ? undefined : before[0]?.categories)
    // Worked out from the element before its data changes.
    const isSeen =
      element.type === 'chart'
        ? seenAccents(element, groundAt(edit.deck, edit.slide(action.slideId), element), edit)
        : undefined
    editChart(edit, action.slideId, action.elementId, (chart) => {
      chart.replaceData({ ...action, ...(categories && { categories }), series }, isSeen)
      // An empty title removes the title, and a missing one leaves it alone.
      if (action.title !== undefined) chart.setTitle(action.title || null)
    })
  },

  updateChartFormat(edit, action) {
    editChart(edit, action.slideId, action.elementId, (chart) => chart.format(action))
  },

  updateChartSeriesFormat(edit, action) {
    // Colours are related to the theme first, so that a series can go on following it.
    editChart(edit, action.slideId, action.elementId, (chart) => chart.formatSeries(inTheme(action, edit.deck.theme)))
  },

  addSmartArt(edit, action) {
    const { slideId, layout, items, appearance } = action
    const base = newBase(edit, slideId, action, [640, 400], 'Diagram', ['obj', 'dgm'])
    const request: SmartArtRequest = { layout, ...(items && { items }), ...(appearance && { appearance }) }
    // The colours of the diagram depend on what lies behind it, so the ground is needed before the
    // diagram is made.
    const scope = scopeOnGround(edit.deck, groundAt(edit.deck, edit.slide(slideId), base))
    try {
      const {
        data,
        layout: definition,
        appearance: look,
      } = createDrawingmlSmartArt(base.id, request, diagramColors(scope))
      const element = { ...base, type: 'diagram' as const, diagram: data, diagramLayout: definition, appearance: look }
      // The drawn shapes are stored together with the data, and withNodeLook and the updates below
      // start from them.
      edit.run({
        type: 'addElement',
        slideId,
        element: { ...element, diagramDrawingElements: drawnDiagram(element, scope) },
      })
    } catch (cause) {
      throw refused(cause)
    }
  },

  updateSmartArt(edit, { slideId, elementId, operation }) {
    const element = diagramOf(edit, slideId, elementId)
    // The state before the operation. It is kept because the old data, and later the old layout,
    // are compared with the new.
    const art = { data: element.diagram!, layout: element.diagramLayout ?? {}, appearance: element.appearance ?? {} }
    const scope = scopeOnGround(edit.deck, groundAt(edit.deck, edit.slide(slideId), element))
    try {
      const colors = diagramColors(scope)
      const { data, layout, appearance, structureChanged } = applyDrawingmlSmartArtOperation(
        elementId,
        art,
        operation as SmartArtOperation,
        colors,
      )
      const { diagramDrawingElements: shapes = [] } = element
      const next = { ...element, diagram: data, diagramLayout: layout, appearance }
      const change = operation as SmartArtOperation
      // Tries to change the stored shapes in place. Undefined means that this isn't possible or
      // not wanted, and leads to redraw.
      const keptShapes = () => {
        if (change.type === 'node.update') {
          // Needs the old data and the new to tell which words in the shapes are to be exchanged.
          const kept = withNewTexts(shapes, art.data, data)
          // Letters of one level stay as large as one another where the diagram was laid out here.
          const isOurs = kept && isAsDrawn(shapes, drawnDiagram(element, scope))
          // If the stored shapes match what is drawn here, but the new words would now be written
          // differently, a fresh drawing is better than the kept one. Shapes that were not drawn
          // here are kept whenever the texts could be placed.
          return isOurs && !isWrittenAsDrawn(kept, drawnDiagram(next, scope)) ? undefined : kept
        }
        return change.type === 'node.format'
          ? withNodeLook(shapes, data, change.nodeId, change.format, edit.deck)
          : undefined
      }
      const redraw = () => {
        const drawn = drawnDiagram(next, scope)
        // A picture operation without a source brings no new content and counts as a change of
        // looks.
        const hasNewContent = change.type === 'node.update' || (change.type === 'node.picture' && change.source)
        const isPaintedAnew = !structureChanged && !hasNewContent
        // When only the looks or the layout changed, the new drawing wins and takes its content
        // from the old shapes.
        if (isPaintedAnew || layout !== art.layout) return withOldContent(drawn, shapes)
        // When the structure or content changed, it is the other way round: the new drawing takes
        // over old looks. The drawing of the former state is passed along for comparison with the
        // stored shapes.
        return withOldLooks(drawn, shapes, drawnDiagram(element, scope))
      }
      edit.updateElement(slideId, element, { ...next, diagramDrawingElements: keptShapes() ?? redraw() })
    } catch (cause) {
      throw refused(cause)
    }
  },

  replaceImage(edit, { slideId, elementId, relId, sourcePath, src, sourceMode = 'embed' }) {
    const element = edit.element(slideId, elementId)
    if (element.type !== 'image') throw new KernelFailure('InvalidAction', `The element "${elementId}" is no picture.`)
    // All references to the former picture go, including its vector and layer versions, which
    // would otherwise still point to the old image. Crop and fill rectangle go too, as they were
    // measured on that image. Only sourcePath stays when none is given.
    const fields = {
      relId: relId ?? null,
      sourcePath: sourcePath ?? element.sourcePath,
      src: src ?? null,
      sourceMode,
      mediaPath: null,
      linkTarget: null,
      crop: null,
      fillRect: null,
      svgRelId: null,
      svgSourceMode: null,
      svgPath: null,
      imageLayerRelId: null,
      imageLayerSourceMode: null,
      imageLayerPath: null,
      imageLayerRelType: null,
    }
    edit.updateElement(slideId, element, withFields(element, fields, undefined))
  },

  replacePictureMedia(edit, { slideId, elementId, mediaPath, src }) {
    edit.element(slideId, elementId)
    // At most one replacement is kept for a media path; a later one takes the place of the
    // earlier. It is recorded on the deck and not on the element.
    const others = (edit.deck.pictureMediaReplacements ?? []).filter((one) => one.mediaPath !== mediaPath)
    edit.updateDeck({ pictureMediaReplacements: [...others, { mediaPath, src }] })
  },

  updateImageCrop(edit, { slideId, elementId, crop, fillRect, mode, imageWidth, imageHeight }) {
    const element = edit.element(slideId, elementId)
    if (!isPicture(element)) throw new KernelFailure('InvalidAction', `The element "${elementId}" is no picture.`)
    edit.checkLocks([element], 'noCrop')
    // A rectangle with all sides zero cuts nothing off and is stored like a missing one.
    const isWhole = (rect: PptxRect | null | undefined) => !rect || Object.values(rect).every((side) => !side)
    // Without a mode the given crop is used, and leaving it out clears the present one. 'reset'
    // and 'stretch' ignore the given crop but still take fillRect.
    if (mode === undefined || mode === 'reset' || mode === 'stretch') {
      const next = mode === undefined ? crop : null
      const fields = { crop: isWhole(next) ? null : next, fillRect: isWhole(fillRect) ? null : fillRect }
      edit.updateElement(slideId, element, withFields(element, fields, undefined))
      return
    }
    // A size of zero is refused as well, since the scale below divides by it.
    if (!imageWidth || !imageHeight) {
      throw new KernelFailure('InvalidAction', 'Filling or fitting a frame needs the size of the picture.')
    }
    const { x, y, width, height } = element
    // Filling keeps the frame and cuts the picture; fitting, below, keeps the whole picture and
    // changes the frame.
    if (mode === 'fill') {
      const covering = coveringCrop(width, height, imageWidth, imageHeight)
      const fields = { crop: isWhole(covering) ? null : covering, fillRect: null }
      edit.updateElement(slideId, element, withFields(element, fields, undefined))
      return
    }
    // The smaller ratio lets the whole picture fit. A picture of 1000 by 500 in a frame of 400 by
    // 300 gets the scale 0.4, so the frame becomes 400 by 200.
    const scale = Math.min(width / imageWidth, height / imageHeight)
    const [w, h] = [imageWidth * scale, imageHeight * scale]
    // Half of the freed space goes to each side, so the centre stays. In that example y grows by
    // 50 and x doesn't change.
    const box = { x: x + (width - w) / 2, y: y + (height - h) / 2, width: w, height: h, crop: null, fillRect: null }
    edit.updateElement(slideId, element, withFields(element, box, undefined))
  },

  updateMediaPlayback(edit, action) {
    const element = edit.element(action.slideId, action.elementId)
    if (element.type !== 'media')
      throw new KernelFailure('InvalidAction', `The element "${element.id}" is no sound or film.`)
    // Autoplay is split off because setAutoplay handles it on the slide, apart from the fields of
    // the element.
    const { autoplay, ...wanted } = styleFields(action) as Record<string, unknown>
    const fields = Object.fromEntries(
      Object.entries(wanted).map(([name, value]) => {
        // Controls are there unless they are switched off.
        const isUsual = name === 'showControls' ? value === true : value === false || value === 0
        return [name, isUsual ? null : value]
      }),
    )
    // Silence isn't the usual loudness.
    if (action.volume === 0) fields.volume = 0
    edit.updateElement(action.slideId, element, withFields(element, fields, undefined))
    // Runs after the element is updated and goes by its id, as the element read at the start is
    // out of date by then. If autoplay isn't given, the present setting stays.
    if (typeof autoplay === 'boolean') setAutoplay(edit, action.slideId, element.id, autoplay)
  },
}
