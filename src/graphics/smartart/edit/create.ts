/*
 * Builds a new diagram from a layout id, a list of items and an appearance, and makes the built-in
 * colours and styles it is drawn with. Creation checks the layout, the definition ids and the
 * items before it makes any node, then puts the nodes in outline order and derives their
 * connections from one map of parents. Parsed definitions, and colours made without theme options,
 * stay in two maps of this module, so callers share those objects and must not change them in
 * place.
 */
import { parseXmlElement, type XmlElement } from '@/ooxml'
import { isEqual } from '@/schema'
import {
  DRAWINGML_SMARTART_COLOR_DEFINITIONS,
  DRAWINGML_SMARTART_DEFAULT_COLORS,
  DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE,
  DRAWINGML_SMARTART_QUICK_STYLES,
} from '../catalog/color-catalog'
import { drawingmlOfficeSmartArtColorsXml } from '../catalog/color-xml'
import {
  drawingmlDiagramLayoutFamilyId,
  type SmartArtLayoutCatalog,
  smartArtLayoutEntry,
} from '../catalog/layout-catalog'
import { drawingmlOfficeSmartArtQuickStyleXml } from '../catalog/quick-style-xml'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import { inferDrawingmlDiagramLayoutKind } from '../definition/layout-kind'
import type { DrawingmlDiagramNode } from '../model/diagram-data'
import { present } from '../model/diagram-xml'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import { parseDrawingmlDiagramColors } from '../style/color-definition'
import type { DrawingmlColorOptions } from '../style/color-element'
import { parseDrawingmlDiagramQuickStyle } from '../style/quick-style'
import { type DrawingmlSmartArt, outlineOrder, parentConnections, type ParentMap } from './smart-art'

export interface SmartArtItem {
  /**
   * Needed only when other items name this one as their parent; without it the node gets an id
   * from its position.
   */
  readonly id?: string
  readonly text: string
  /**
   * The id of another item in the same list, which may also stand further down. Null and undefined
   * both mean that there is no parent.
   */
  readonly parentId?: string | null
  readonly picture?: { readonly source?: string; readonly altText?: string }
}

export interface SmartArtRequest {
  /** The family of a layout, such as "process1". */
  readonly layout: string
  /**
   * Without items, or with an empty list, the diagram starts with a sample of its layout.
   */
  readonly items?: readonly SmartArtItem[]
  readonly appearance?: DrawingmlSmartArtAppearance
}

/** The definition of a layout that people can choose. */
export function catalogLayout({ uniqueId, name, categories }: SmartArtLayoutCatalog): DrawingmlLayoutDefinition {
  // The layout needs at least one category, and only its first one counts here.
  const { category } = categories[0]!
  const hint = inferDrawingmlDiagramLayoutKind([name, category]) ?? 'list'
  return { uniqueId, title: name, category, hint }
}

/** Fails for colours or a style that there aren't. */
export function assertDrawingmlSmartArtDefinitionIds(appearance: DrawingmlSmartArtAppearance = {}): void {
  const { colorDefinitionId: colors, quickStyleDefinitionId: style } = appearance
  // A missing id passes, because `drawingmlSmartArtOfficeAppearance` puts its default in that
  // place.
  if (colors && !DRAWINGML_SMARTART_COLOR_DEFINITIONS.some(({ id }) => id === colors)) {
    throw new Error(`Unknown SmartArt color definition: ${colors}`)
  }
  if (style && !DRAWINGML_SMARTART_QUICK_STYLES.some(({ id }) => id === style)) {
    throw new Error(`Unknown SmartArt quick style: ${style}`)
  }
}

/**
 * Colours and quick styles share this map under their bare ids, so no id may stand for one of each
 * kind.
 */
const elements = new Map<string, XmlElement>()

/** Built-in definitions are parsed once. */
function element(id: string, text: (id: string) => string | undefined): XmlElement {
  // `text` is called only for an id that isn't in the map yet, and has to return a definition for
  // it.
  const known = elements.get(id) ?? parseXmlElement(text(id)!)
  elements.set(id, known)
  return known
}

/**
 * The key is the id alone, so only colours made without options belong here; others would carry
 * one theme's colours into the next.
 */
const usualColors = new Map<string, DrawingmlSmartArtAppearance>()

/** Previews ask for the colours of a usual theme again and again. */
export function builtInColors(id: string, options: DrawingmlColorOptions = {}): DrawingmlSmartArtAppearance {
  // This counts keys, not values: `{ schemeColors: undefined }` isn't usual and is parsed anew.
  const isUsual = Object.keys(options).length === 0
  const known = isUsual ? usualColors.get(id) : undefined
  const colors = known ?? parseDrawingmlDiagramColors(element(id, drawingmlOfficeSmartArtColorsXml), options)
  if (isUsual) usualColors.set(id, colors)
  return colors
}

/** The colours of the text come with those of the shapes. */
export function builtInQuickStyle(id: string, options: DrawingmlColorOptions = {}): DrawingmlSmartArtAppearance {
  // If these two stayed, they would show through in the combined appearance wherever the colour
  // definition sets neither.
  const {
    textColor: _color,
    transparency: _share,
    ...style
  } = parseDrawingmlDiagramQuickStyle(element(id, drawingmlOfficeSmartArtQuickStyleXml), options)
  return style
}

/**
 * The colours are spread last, so they win where both definitions set the same property.
 */
export const drawingmlSmartArtOfficeAppearance = (
  colors: string = DRAWINGML_SMARTART_DEFAULT_COLORS,
  quickStyle: string = DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE,
  options: DrawingmlColorOptions = {},
): DrawingmlSmartArtAppearance => ({ ...builtInQuickStyle(quickStyle, options), ...builtInColors(colors, options) })

/** The appearance in the colours of another theme, but for what isn't as its definitions made it with those `before`. */
export function rethemedSmartArtAppearance(
  appearance: DrawingmlSmartArtAppearance,
  before: DrawingmlColorOptions,
  now: DrawingmlColorOptions,
): DrawingmlSmartArtAppearance {
  const { colorDefinitionId: colors, quickStyleDefinitionId: style } = appearance
  // An undefined id counts as known, since the default definition stands in for it.
  const isKnown = (known: readonly { readonly id: string }[], wanted: string | undefined) =>
    wanted === undefined || known.some(({ id }) => id === wanted)
  // Without both definitions there are no old values to compare with, so the appearance is
  // returned as it is.
  if (!isKnown(DRAWINGML_SMARTART_COLOR_DEFINITIONS, colors) || !isKnown(DRAWINGML_SMARTART_QUICK_STYLES, style)) {
    return appearance
  }
  // Both are built from the same two ids, so they can differ only through the theme options.
  const [old, next] = [before, now].map((options): Readonly<Record<string, unknown>> => ({
    ...drawingmlSmartArtOfficeAppearance(colors, style, options),
  }))
  // A value that still equals what `before` gave is taken from the new theme, and one that differs
  // was set otherwise and stays. Only properties that the appearance already has are gone through,
  // so none are added.
  return Object.fromEntries(
    Object.entries(appearance).map(([name, value]) => [name, isEqual(value, old![name]) ? next![name] : value]),
  )
}

const EXPLICIT = ['variant', 'fillMode', 'effect', 'shadow'] as const
const DEFAULT_COLORS = ['4472C4', 'ED7D31', 'A5A5A5', 'FFC000', '5B9BD5', '70AD47']

function initialAppearance(
  given: DrawingmlSmartArtAppearance,
  options: DrawingmlColorOptions,
): DrawingmlSmartArtAppearance {
  // `request` is spread last below, where an undefined or null value would wipe out a default.
  const request = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined && value !== null))
  // One of these keys, or a colour list that isn't empty, is enough to leave the built-in
  // definitions aside. Even `shadow: false` counts, as it is neither undefined nor null.
  const isExplicit = given.colors?.length || EXPLICIT.some((key) => request[key] !== undefined)
  if (!isExplicit) {
    const { colorDefinitionId, quickStyleDefinitionId } = given
    const built = drawingmlSmartArtOfficeAppearance(colorDefinitionId, quickStyleDefinitionId, options)
    return { ...built, textAutoFit: true, ...request }
  }
  // These are only defaults: `{ shadow: true }` gives the effect "subtle", but an `effect` in the
  // request replaces that.
  return {
    variant: 'filled',
    fillMode: 'solid',
    effect: given.shadow ? 'subtle' : 'none',
    colors: DEFAULT_COLORS,
    textAutoFit: true,
    ...request,
  }
}

const ORDINALS = ['First', 'Second', 'Third']

function sampleItems({ sample: { shape, groups, children } }: SmartArtLayoutCatalog): SmartArtItem[] {
  if (shape === 'hub') {
    // A hub gets at least two ideas around it. Sample items have no ids, so "0" is the position of
    // the main idea in this list.
    const below = Array.from({ length: Math.max(2, children) }, () => ({ text: 'Supporting idea', parentId: '0' }))
    return [{ text: 'Main idea' }, ...below]
  }
  return Array.from({ length: groups }, (_, i): SmartArtItem[] => {
    // Each group takes one place for its head and one for each child. With two children the heads
    // stand at 0, 3 and 6, so the details of the second group name "3".
    const parentId = String(i * (children + 1))
    const details = Array.from({ length: children }, () => ({ text: 'Detail', parentId }))
    return [{ text: ORDINALS[i] ?? `Item ${i + 1}` }, ...details]
  }).flat()
}

/**
 * Ids are gathered in a first pass, because an item may come before its parent.
 */
function checkItems(items: readonly SmartArtItem[]): void {
  const byId = new Map<string, SmartArtItem>()
  for (const item of items) {
    if (item.id === undefined) continue
    if (byId.has(item.id)) throw new Error(`Duplicate SmartArt item id: ${item.id}`)
    byId.set(item.id, item)
  }
  for (const item of items) {
    // Walks up from each item to its top. Each step either adds a new id to `met` or throws, so
    // the walk ends even in a ring: with a below b and b below a, it starts at a, passes b and
    // fails on meeting a again.
    const met = new Set([item.id])
    for (let { parentId } = item; parentId !== undefined && parentId !== null;) {
      const parent = byId.get(parentId)
      if (!parent) throw new Error(`SmartArt item parent not found: ${parentId}`)
      if (met.has(parentId)) throw new Error(`SmartArt items form a cycle at: ${parentId}`)
      met.add(parentId)
      parentId = parent.parentId
    }
  }
}

/** A new diagram with the given items, or with a sample of its layout. */
export function createDrawingmlSmartArt(
  prefix: string,
  { layout, items = [], appearance = {} }: SmartArtRequest,
  options: DrawingmlColorOptions = {},
): DrawingmlSmartArt {
  const entry = smartArtLayoutEntry(layout)
  if (!entry) {
    throw new Error(
      `Unknown SmartArt layout: ${layout}. Use an Office layout id such as default, process1 or orgChart1.`,
    )
  }
  // These checks come before any node is made; the code below relies on each parent being there
  // and on there being no cycles.
  assertDrawingmlSmartArtDefinitionIds(appearance)
  checkItems(items)
  const isSample = items.length === 0
  const chosen = isSample ? sampleItems(entry) : items
  // Keeps the order of `chosen`, since parents are looked up by position below. A picture without
  // a source still makes a plain node, though its alternative text becomes the name.
  const made = chosen.map(({ id, text, picture }, i): DrawingmlDiagramNode & { readonly id: string } =>
    present({
      id: id ?? `${prefix}-node-${i + 1}`,
      type: picture?.source ? 'pic' : 'node',
      text,
      presentationName: picture?.altText ?? `Node ${i + 1}`,
      styleLabel: 'accent1',
      pictureSource: picture?.source,
    }),
  )
  // A flat list in a hub layout: the first item becomes the centre and the others go below it. A
  // single item with a parent turns this off.
  const isLoose =
    entry.sample.shape === 'hub' && chosen.every(({ parentId }) => parentId === undefined || parentId === null)
  const parents: ParentMap = new Map()
  for (const [i, { parentId }] of chosen.entries()) {
    // In a sample the parent is a position, so with the prefix "x" a "0" becomes "x-node-1"; given
    // items name the id itself.
    if (parentId !== undefined && parentId !== null)
      parents.set(made[i]!.id, isSample ? made[Number(parentId)]!.id : parentId)
    else if (isLoose && i > 0) parents.set(made[i]!.id, made[0]!.id)
  }
  const nodes = outlineOrder(made, parents)
  // `points` holds the texts in the same order as `nodes`, with an empty text where a node has
  // none.
  return {
    data: { points: nodes.map(({ text = '' }) => text), nodes, connections: parentConnections(prefix, nodes, parents) },
    layout: catalogLayout(entry),
    appearance: initialAppearance(appearance, options),
  }
}

/** The family of a diagram's layout, such as "process1". */
export const layoutIdOf = ({ uniqueId }: DrawingmlLayoutDefinition) =>
  drawingmlDiagramLayoutFamilyId(uniqueId).split('/').at(-1) || undefined
