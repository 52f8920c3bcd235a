/*
 * Carries out the actions that change the look of slide elements, along with their shape type,
 * connector ends, locks, visibility and links. An action picks its elements through the DeckEdit
 * and hands them a pure function that returns a changed copy, so the helpers above the table never
 * touch the deck themselves. Most field changes go through withFields, where null clears a field
 * and the theme is passed so that colours can refer to it. Fill and line each have one helper that
 * keeps their overlapping fields in agreement, and opacity is worked into colours instead of being
 * kept as a field of a shape. Checks that can refuse an action throw a KernelFailure.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  allowedElementLocks,
  canChangeShapeType,
  connectorPoints,
  gluedEnd,
  nearestSite,
  PLAYED_BY_CLICK,
  type PptxDocument,
  type PptxElement,
  type PptxFill,
  type PptxGradient,
  type PptxLine,
  type PptxLockName,
  type PptxOutlined,
  type PptxPaint,
  type PptxPictureEffects,
  type PptxSlide,
  type PptxTextElement,
  withEnds,
  STYLED_TABLE_PARTS,
} from '@/presentation/model'
import { cssOfChannels } from '@/graphics/colour'
import { cssGradient } from '../drawing/fill'
import type { DeckEdit } from '../edit/deck-edit'
import { updateWithConnectors } from '../edit/connectors'
import { withFields } from '../edit/themed'
import { keepReadable } from '../edit/readable'
import { channelsOf } from '../theme/color'
import { checkAction } from '../check-action'
import { type ActionTable, styleFields } from './action'
import { styledRun, withJump } from './text'

type Painted = PptxElement & PptxPaint

/**
 * Only texts and shapes have a fill here. Pictures and media can have a line but no fill, which is
 * why hasLine is the wider test and both are needed.
 */
const hasPaint = (element: PptxElement): element is Painted => element.type === 'text' || element.type === 'shape'
const hasLine = (element: PptxElement): element is PptxElement & PptxOutlined =>
  hasPaint(element) || element.type === 'image' || element.type === 'media'

/**
 * Undefined is deliberately not among these: it means that nothing was asked for, while null,
 * 'none' and 'transparent' ask for no paint.
 */
const isNothing = (color: unknown) => color === null || color === 'none' || color === 'transparent'

/** The element with another fill; the kinds of fill exclude one another. */
export function withFill<T extends PptxElement>(element: T, fill: PptxFill, deck: PptxDocument): T {
  // Each branch starts from this, so a former gradient, pattern or image can't survive beside the
  // new fill.
  const cleared = { fill: null, fillGradient: null, fillPattern: null, fillImage: null, fillImageCrop: null }
  if (fill.type === 'solid') return withFields(element, { ...cleared, fill: fill.color ?? null }, deck.theme)
  if (fill.type === 'image') return withFields(element, { ...cleared, fillImage: fill.image ?? null }, deck.theme)
  // Any other type, and a gradient without its data, ends with no fill at all.
  if (fill.type !== 'gradient' || !fill.gradient) return withFields(element, cleared, deck.theme)
  // The gradient is stored first and read back from the result, so the CSS text in fill is made
  // from the same colours that the element now holds.
  const next = withFields(element, { ...cleared, fillGradient: fill.gradient }, deck.theme) as T & PptxPaint
  return { ...next, fill: cssGradient(next.fillGradient!) }
}

/**
 * Null removes a field of the line, and a missing key leaves it alone. withLine asks whether the
 * key 'color' is present, so a caller must not pass that key with undefined.
 */
type LinePatch = { readonly [Field in keyof PptxLine]?: PptxLine[Field] | null }

/** The element with changes in its line; the border fields say the same. */
export function withLine<T extends PptxElement>(element: T, patch: LinePatch, deck: PptxDocument): T {
  // The element may be of a kind without a line, in which case old is undefined and the defaults
  // below apply.
  const { line: old } = element as PptxOutlined
  // Without a colour there is no line, so the rest of the patch is dropped too: a width given
  // along with 'transparent' has no effect.
  if ('color' in patch && isNothing(patch.color)) {
    return withFields(element, { line: null, border: null, borderWidth: null }, deck.theme)
  }
  // Later spreads win: defaults, then the present line, then the patch. A patch of { width: 3 } on
  // an element without a line gives colour 'theme:tx1' and width 3.
  const line: Record<string, unknown> = { color: 'theme:tx1', width: 1, ...old, ...patch }
  // The colour in the old line is put back as its theme reference when the patch doesn't name one.
  // Otherwise a change of width alone would write the plain colour and cut the line off from the
  // theme.
  const colorRef = element.themeRefs?.['line.color']
  if (!('color' in patch) && colorRef) line.color = colorRef
  // A new plain colour replaces a gradient, which would otherwise remain beside it in the line.
  if ('color' in patch) {
    delete line.gradient
    delete line.wantedPaint
  }
  // The usual values are kept as absent fields. A dash of 'solid' on a dashed line thus removes
  // the dash, and null removes whichever field it is given for.
  for (const [name, value] of Object.entries(line)) {
    if (value === null || value === undefined || value === 'solid') delete line[name]
  }
  // An arrowhead of type 'none' is stored as no arrowhead, so its leftover size goes as well.
  for (const end of ['headEnd', 'tailEnd'])
    if ((line[end] as { type?: string } | undefined)?.type === 'none') delete line[end]
  // Written together from the same line, so that border and borderWidth can't drift away from it.
  const fields = { line, border: line.color, borderWidth: line.width }
  return withFields(element, fields, deck.theme)
}

const TEXT_FRAME = [
  'padding',
  'verticalAlign',
  'anchorCenter',
  'textDirection',
  'wrap',
  'autoFit',
  'columns',
  'columnGap',
] as const
/**
 * The order has no meaning, but the names do: withFormat leaves out those that start with 'fill'
 * when one side has no fill.
 */
const LOOK = [
  'fill',
  'fillGradient',
  'fillPattern',
  'fillImage',
  'line',
  'border',
  'borderWidth',
  'shadow',
  'innerShadow',
  'glow',
  'softEdge',
  'reflection',
  'opacity',
  'threeD',
] as const
const RUN_LOOK = [
  'fontSize',
  'fontFamily',
  'eastAsianFontFamily',
  'color',
  'bold',
  'italic',
  'underline',
  'underlineStyle',
  'strike',
  'capitalization',
  'characterSpacing',
  'highlight',
  'shadow',
  'outline',
  'fillGradient',
] as const
const PARAGRAPH_LOOK = ['align', 'lineSpacing', 'spaceBefore', 'spaceAfter'] as const

/** Fields of one record for another, with theme references in the place of what they stand for. */
function lookOf(source: object, names: readonly string[]): Record<string, unknown> {
  // References are keyed by dotted path, such as 'line.color' or 'fillGradient.stops.0.color',
  // which is the path that referring builds up on its way down.
  const refs = (source as { readonly themeRefs?: Record<string, string> }).themeRefs ?? {}
  const referring = (value: unknown, path: string): unknown => {
    // A reference wins over the value, at whatever depth it is found. With a reference at
    // 'line.color', a line of { color, width: 2 } is copied with the reference as its colour and 2
    // as its width.
    if (refs[path]) return refs[path]
    if (Array.isArray(value)) return value.map((one, index) => referring(one, `${path}.${index}`))
    // A field that the source lacks becomes null rather than being skipped, so the target loses
    // it. Copying from a shape without a shadow takes the shadow away.
    if (typeof value !== 'object' || value === null) return value ?? null
    return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, referring(one, `${path}.${name}`)]))
  }
  return Object.fromEntries(names.map((name) => [name, referring((source as Record<string, unknown>)[name], name)]))
}

/**
 * Tables exchange their style only with tables. For other pairs the target decides: one that can't
 * have a line comes back unchanged.
 */
function withFormat(target: PptxElement, source: PptxElement, deck: PptxDocument): PptxElement {
  if (source.type === 'table' && target.type === 'table') {
    return {
      ...target,
      ...withFields(target, lookOf(source, ['tableStyleId', ...STYLED_TABLE_PARTS]), deck.theme),
    }
  }
  if (!hasLine(target)) return target
  // If either side is a picture or media, the fill fields are left out. Otherwise their absence in
  // the source would be copied as null and empty the fill of a shape.
  const names = hasPaint(target) && hasPaint(source) ? LOOK : LOOK.filter((name) => !name.startsWith('fill'))
  const next = withFields(target, lookOf(source, names), deck.theme)
  return next.type === 'text' && source.type === 'text' ? withTextFormat(next, source, deck) : next
}

function withTextFormat(target: PptxTextElement, source: PptxTextElement, deck: PptxDocument): PptxTextElement {
  const [paragraph] = source.paragraphs
  // The first run speaks for the whole source. An empty paragraph falls back to its end style,
  // then to the default style of the element; with none of these, the run fields are all null and
  // clear what the target runs had.
  const run = paragraph?.runs[0] ?? paragraph?.endRunStyle ?? source.defaultRunStyle ?? {}
  const runFields = lookOf(run, RUN_LOOK)
  const framed = withFields(target, lookOf(source, TEXT_FRAME), deck.theme)
  // The words and the division into runs stay those of the target. Each run gets the same look,
  // and so does the end style where a paragraph has one. If the source has no paragraph, alignment
  // and spacing stay as they were.
  return {
    ...framed,
    paragraphs: framed.paragraphs.map((one) => ({
      ...(paragraph ? withFields(one, lookOf(paragraph, PARAGRAPH_LOOK), deck.theme) : one),
      runs: one.runs.map((each) => styledRun(each, runFields, deck)),
      ...(one.endRunStyle && { endRunStyle: styledRun(one.endRunStyle, runFields, deck) }),
    })),
  }
}

/**
 * Full opacity is stored as no field. Null comes back when no effect is left, so that the caller
 * clears the whole record instead of keeping an empty one.
 */
const fadedEffects = (effects: PptxPictureEffects | undefined, opacity: number) => {
  const next = withFields(effects ?? {}, { opacity: opacity < 1 ? opacity : null }, undefined)
  return Object.keys(next).length > 0 ? next : null
}

/**
 * Paths of theme references that opacity applies to: fill, border, line and the stops of both
 * gradients. References of shadows, glows and the like don't match and keep their own alpha.
 */
const SHOWN_COLOR = /^(?:fill|border|line\.color|(?:fillGradient|line\.gradient)\.stops\.\d+\.color)$/

/** As files keep it: among the effects of a picture, and in the colours of a shape. */
function withOpacity(element: PptxElement, opacity: number): PptxElement {
  // The opacity goes into the picture effects, and the field of that name is cleared so that it
  // can't count twice.
  if (element.type === 'image') {
    return withFields(element, { imageEffects: fadedEffects(element.imageEffects, opacity), opacity: null }, undefined)
  }
  // Media and other kinds without paint come back unchanged.
  if (!hasPaint(element)) return element
  // The alpha is replaced and not multiplied, so setting 0.5 twice still gives 0.5. No paint stays
  // no paint, since giving it an alpha would turn it into a visible colour.
  const faded = (css: string) => (isNothing(css) ? css : cssOfChannels({ rgb: channelsOf(css).rgb, alpha: opacity }))
  const through = (gradient: PptxGradient): PptxGradient => ({
    ...gradient,
    stops: gradient.stops.map((stop) => ({ ...stop, color: faded(stop.color) })),
  })
  // These fields are taken out because they are rebuilt below. The old opacity is dropped, as the
  // colours now carry it. What remains in rest, words and shadow included, is not faded.
  const { fill, fillGradient, fillImage, fillPattern, line, border, themeRefs, opacity: _, ...rest } = element
  const gradient = fillGradient && through(fillGradient)
  // A gradient needs its CSS text made again from the faded stops. Beside a pattern or an image
  // the fill colour stays as it is; the image is faded through its effects instead.
  const color = gradient ? cssGradient(gradient) : fill && !fillPattern && !fillImage ? faded(fill) : fill
  const effects = fillImage && fadedEffects(fillImage.effects, opacity)
  // The shape is built here without a theme to resolve against, so the references have to get the
  // same alpha as the colours or the two would disagree.
  const refs = Object.entries(themeRefs ?? {}).map(([path, ref]) => {
    if (!SHOWN_COLOR.test(path) || (path === 'fill' && fillPattern)) return [path, ref]
    // A former alpha is cut off first, so that repeated changes don't pile up suffixes. An opacity
    // of 0.125 then gives '+alpha12.5', and 1 leaves the bare reference.
    const solid = ref.replaceAll(/\+alpha[\d.]+/g, '')
    return [path, opacity < 1 ? `${solid}+alpha${Math.round(opacity * 1000) / 10}` : solid]
  })
  return {
    ...rest,
    ...(color !== undefined && { fill: color }),
    ...(gradient && { fillGradient: gradient }),
    ...(fillImage && { fillImage: withFields(fillImage, { effects }, undefined) }),
    ...(fillPattern && { fillPattern }),
    ...(line && {
      line: {
        ...line,
        ...(line.color && { color: faded(line.color) }),
        ...(line.gradient && { gradient: through(line.gradient) }),
      },
    }),
    ...(border !== undefined && { border: faded(border) }),
    ...(themeRefs && { themeRefs: Object.fromEntries(refs) }),
  } as PptxElement
}

/**
 * Chosen elements that can't have a line are passed over silently, so a mixed selection doesn't
 * fail.
 */
function changePainted(
  edit: DeckEdit,
  slideId: string,
  ids: readonly string[],
  change: (one: PptxElement) => PptxElement,
) {
  edit.updateElements(slideId, ids, (element) => (hasLine(element) ? change(element) : element))
}

/** White words would be lost in a shape without its fill. */
function keepWordsSeen(edit: DeckEdit, before: PptxSlide, ids: readonly string[]): void {
  const chosen = new Set(ids)
  keepReadable(edit, before, { isMeant: ({ id, type }) => type === 'text' && chosen.has(id) })
}

export const lookActions: ActionTable = {
  updateElementStyle(edit, action) {
    const { fill, border, borderWidth, lineDash, lineHeadEnd, lineTailEnd, opacity, keepLegible } = action
    // Taken before the update, since keepWordsSeen needs the slide as it was.
    const before = edit.slide(action.slideId)
    // Keys are added only for what the action names. A colour key holding undefined would make
    // withLine drop a gradient and the colour itself.
    const line: Record<string, unknown> = {
      ...(border !== undefined && { color: border }),
      ...(borderWidth !== undefined && { width: borderWidth }),
      ...(lineDash !== undefined && { dash: lineDash }),
    }
    // Arrowheads keep their sizes.
    const endsOf = ({ line: old }: PptxOutlined) => ({
      ...(lineHeadEnd !== undefined && { headEnd: lineHeadEnd && { ...old?.headEnd, type: lineHeadEnd } }),
      ...(lineTailEnd !== undefined && { tailEnd: lineTailEnd && { ...old?.tailEnd, type: lineTailEnd } }),
    })
    edit.updateElements(action.slideId, action.elementIds, (element) => {
      let next = element
      if (fill !== undefined && hasPaint(next)) {
        next = withFill(next, isNothing(fill) ? { type: 'none' } : { type: 'solid', color: fill! }, edit.deck)
      }
      if (hasLine(next)) {
        const patch = { ...line, ...endsOf(next) }
        // An empty patch must not reach withLine, whose defaults would give an element without a
        // line a new one of width 1.
        if (Object.keys(patch).length > 0) next = withLine(next, patch, edit.deck)
      }
      // Opacity comes last so that it also covers a fill or line colour set just above. Null means
      // fully opaque.
      if (opacity !== undefined) next = withOpacity(next, opacity ?? 1)
      return next
    })
    if (keepLegible) keepWordsSeen(edit, before, action.elementIds)
  },

  updateElementFill(edit, { slideId, elementIds, fill, keepLegible }) {
    const before = edit.slide(slideId)
    edit.updateElements(slideId, elementIds, (element) =>
      hasPaint(element) ? withFill(element, fill, edit.deck) : element,
    )
    if (keepLegible) keepWordsSeen(edit, before, elementIds)
  },

  updateElementLine(edit, { slideId, elementIds, line }) {
    changePainted(edit, slideId, elementIds, (element) => withLine(element, line, edit.deck))
  },

  updateElementEffects(edit, action) {
    const fields: Record<string, unknown> = { ...styleFields(action) }
    // A soft edge of no size is stored as no soft edge.
    if (fields.softEdge === 0) fields.softEdge = null
    changePainted(edit, action.slideId, action.elementIds, (element) => withFields(element, fields, edit.deck.theme))
  },

  updateShapeType(edit, action) {
    checkAction(action)
    const { slideId, elementIds, shapeType } = action
    const elements = edit.elements(slideId, elementIds)
    // Locks and the test below cover all elements before anything is changed, so one unsuitable
    // element stops the action for the whole selection.
    edit.checkLocks(elements, 'noChangeShapeType')
    const fixed = elements.find((element) => !canChangeShapeType(element))
    if (fixed) {
      throw new KernelFailure(
        'InvalidAction',
        `The shape of "${fixed.name ?? fixed.id}" can't be changed: it has no outline to choose.`,
      )
    }
    // A rectangle is what an element without a shape type is, hence null for 'rect'. Adjustments
    // and a custom outline belong to the former shape and would not fit the new one.
    const fields = { shapeType: shapeType === 'rect' ? null : shapeType, shapeAdjustments: null, customGeometry: null }
    const changed = elements.map((element) => [element, withFields(element, fields, edit.deck.theme)] as const)
    // The map pairs each old element with its new form and hands them over together, so that
    // connectors are dealt with in the same step.
    updateWithConnectors(edit, slideId, new Map(changed))
  },

  updateConnector(edit, { slideId, elementId, start, end, connectorType }) {
    const element = edit.element(slideId, elementId)
    // A plain line without connector data is accepted too and becomes a connector through this
    // action.
    if (element.type !== 'shape' || (!element.connector && element.shapeType !== 'line')) {
      throw new KernelFailure('InvalidAction', `The element "${elementId}" is no connector.`)
    }
    const [from, to] = connectorPoints(element)
    // For such a plain line, its two present points serve as free ends of a straight connector.
    const present = element.connector ?? { type: 'straight' as const, start: from, end: to }
    const endOf = (given: typeof start, old: (typeof present)['start']) => {
      // An end that isn't given stays as it is, glued or free, so one end can be moved alone.
      if (!given) return old
      if (given.elementId === undefined) return { x: given.x, y: given.y }
      const target = edit.element(slideId, given.elementId)
      // The fallback 'top' only keeps the lookup valid; without a side its result isn't used.
      const side = { top: 0, right: 1, bottom: 2, left: 3 }[given.side ?? 'top']
      // An explicit index wins, then the side, then the site nearest to the given point. A side of
      // 'bottom' without an index gives 2.
      return gluedEnd(target, given.connectionIndex ?? (given.side ? side : nearestSite(target, given)))
    }
    const type = connectorType ?? present.type
    const around = edit.slide(slideId).elements
    const next = withEnds(element, endOf(start, present.start), endOf(end, present.end), type, around)
    edit.updateElement(slideId, element, next)
  },

  applyElementFormat(edit, { slideId, sourceElementId, sourceElement, targetElementIds }) {
    // A source handed over whole wins over an id, so the format can come from an element that
    // isn't on this slide.
    const source = sourceElement ?? (sourceElementId === undefined ? undefined : edit.element(slideId, sourceElementId))
    if (!source) {
      throw new KernelFailure('InvalidAction', 'Copying a format needs the element that it is taken from.')
    }
    edit.updateElements(slideId, targetElementIds, (element) => withFormat(element, source, edit.deck))
  },

  updateElementMetadata(edit, action) {
    const fields: Record<string, unknown> = { ...styleFields(action) }
    // Empty texts and false are stored as absent fields.
    for (const [name, value] of Object.entries(fields)) if (!value) fields[name] = null
    edit.updateElements(action.slideId, action.elementIds, (element) => withFields(element, fields, edit.deck.theme))
  },

  updateElementLocks(edit, { slideId, elementIds, locks }) {
    edit.updateElements(slideId, elementIds, (element) => {
      // Null lifts all locks at once and needs no check of names.
      if (locks === null) return withFields(element, { locks: null }, edit.deck.theme)
      const allowed = allowedElementLocks(element)
      const unknown = Object.keys(locks).find((name) => !allowed.includes(name as PptxLockName))
      if (unknown) {
        throw new KernelFailure('InvalidAction', `"${element.name ?? element.id}" can't have the lock "${unknown}".`)
      }
      // Given locks are laid over the present ones, and those set to false are dropped. An element
      // with only noCrop that gets { noCrop: false } has none left, so the whole field is cleared.
      const next = Object.fromEntries(Object.entries({ ...element.locks, ...locks }).filter(([, isSet]) => isSet))
      return withFields(element, { locks: Object.keys(next).length > 0 ? next : null }, edit.deck.theme)
    })
  },

  updateElementVisibility(edit, { slideId, elementIds, hidden }) {
    edit.updateElements(slideId, elementIds, (element) =>
      withFields(element, { hidden: hidden || null }, edit.deck.theme),
    )
  },

  updateElementHyperlink(edit, action) {
    checkAction(action)
    const fields: Record<string, unknown> = withJump(styleFields(action))
    // An empty text is the request to remove that part of the link; parts that the action doesn't
    // name stay.
    for (const [name, value] of Object.entries(fields)) if (value === '') fields[name] = null
    // Without a target there is nothing that a tooltip could tell about.
    if (fields.hyperlink === null && !fields.hyperlinkAction) {
      Object.assign(fields, { hyperlinkAction: null, hyperlinkTooltip: null })
    }
    edit.updateElements(action.slideId, action.elementIds, (element) => {
      const next = withFields(element, fields, edit.deck.theme)
      // Without a link, films and sounds play when they are clicked.
      const isPlayed = next.type === 'media' && next.hyperlink === undefined && next.hyperlinkAction === undefined
      return isPlayed ? { ...next, hyperlinkAction: PLAYED_BY_CLICK } : next
    })
  },
}
