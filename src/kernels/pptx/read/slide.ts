/*
 * Reads whole slides, layouts, masters and notes into the presentation model. Each reader takes a
 * scope, has the shape tree under the part's root read into elements, and adds what the root says
 * about background, names and flags. Layouts and masters also list their placeholders, and layouts
 * the level styles that slides inherit behind the prompts. Slides and notes don't include the
 * shapes of their templates; those are copied separately, under ids of the slide.
 */
import type {
  PptxElement,
  PptxHeaderFooterFlags,
  PptxLayout,
  PptxLayoutPlaceholder,
  PptxMaster,
  PptxNotesSlide,
  PptxPlaceLevels,
  PptxSlide,
} from '@/presentation/model'
import { isInheritedProjection, paragraphText, withGluedSides } from '@/presentation/model'
import { shownParagraphStyle } from '../text/paragraph-style'
import { levelOf } from '../text/paragraphs'
import { shownStyle } from '../text/run-style'
import {
  childNamed,
  childOf,
  childrenNamed,
  defined,
  extensionOf,
  findIn,
  flagOf,
  isOn,
  type XmlElement,
} from '../xml/element'
import { readAnimations } from './animations'
import { readBackground } from './background'
import { ElementReader, type FoundElement } from './elements'
import { inheritedShapes, placeholderOf, placeholderRole } from './placeholders'
import { withPlayback } from './playback'
import type { Scope } from './scope'
import { shapeCascade } from './shape'
import { customXmlOf, mergedTags, tagPartsOf } from './tags'
import { readTransition } from './transition'

export const shapeTreeOf = (root: XmlElement): XmlElement | undefined => findIn(root, 'p:cSld', 'p:spTree')

function readHeaderFooter(root: XmlElement): PptxHeaderFooterFlags | undefined {
  const element = childOf(root, 'p:hf')
  if (!element) return undefined
  const { sldNum, hdr, ftr, dt } = element.attributes
  // Each flag is read on its own, and a part without the element gives no flags at all.
  return defined({ sldNum: flagOf(sldNum), hdr: flagOf(hdr), ftr: flagOf(ftr), dt: flagOf(dt) })
}

export function readShapes(root: XmlElement, scope: Scope, prefix: string, isTemplate = false): FoundElement[] {
  return new ElementReader(scope, prefix, isTemplate).readAll(shapeTreeOf(root)).found
}

/** Reads what a slide's own part says; layout and master are added by the caller. */
export function readSlidePart(scope: Scope, id: string): Partial<PptxSlide> & { readonly elements: PptxElement[] } {
  const { part, deck } = scope
  const { root } = part
  // The reader is kept here, unlike in readShapes, because the animations need its idOf to name
  // the elements they move.
  const reader = new ElementReader(scope, id)
  const found = reader.readAll(shapeTreeOf(root)).found
  const animations = readAnimations(root, scope, reader.idOf)
  const common = childOf(root, 'p:cSld')
  const data = childOf(common, 'p:custDataLst')
  const tagParts = tagPartsOf(deck.file, part, data)
  const elements = withGluedSides(found.map(({ element }) => element))
  // Hidden slides and hidden master shapes are recorded just where the attribute turns showing
  // off; a missing attribute leaves the field undefined. The flag for placeholder animations keeps
  // true as well as false. An empty name counts as none.
  return defined({
    name: common?.attributes.name || undefined,
    creationId: extensionOf(common, 'p14:creationId')?.attributes.val,
    hidden: flagOf(root.attributes.show) === false ? true : undefined,
    elements: withPlayback(elements, animations),
    ...readBackground(root, scope),
    showMasterShapes: flagOf(root.attributes.showMasterSp) === false ? false : undefined,
    showMasterPlaceholderAnimations: flagOf(root.attributes.showMasterPhAnim),
    headerFooter: readHeaderFooter(root),
    tags: mergedTags(tagParts),
    tagParts,
    customXml: customXmlOf(part, data),
    transition: readTransition(root, part),
    animations: animations.length > 0 ? animations : undefined,
  })
}

/** The file name by which shapes of layouts and masters are known. */
export const templateName = (path: string): string => path.slice(path.lastIndexOf('/') + 1).replace(/\.xml$/i, '')

export function readLayoutPart(scope: Scope): PptxLayout {
  const { part } = scope
  const { root, path } = part
  // The prefix is the file name without its ending: slideLayouts/slideLayout1.xml gives
  // slideLayout1. The found shapes are kept with their nodes, since the level styles are worked
  // out from the markup.
  const shapes = readShapes(root, scope, templateName(path), true)
  const elements = shapes.map(({ element }) => element)
  const levelStyles = shapes.flatMap((shape) => levelsBehindPrompts(shape, scope))
  return defined({
    id: path,
    path,
    name: childOf(root, 'p:cSld')?.attributes.name,
    type: root.attributes.type,
    showMasterShapes: flagOf(root.attributes.showMasterSp) === false ? false : undefined,
    ...readBackground(root, scope),
    placeholders: elements.flatMap(layoutPlaceholder),
    levelStyles: levelStyles.length > 0 ? levelStyles : undefined,
    elements,
    transition: readTransition(root, part),
  })
}

export function readMasterPart(scope: Scope): PptxMaster {
  const { part } = scope
  const { root, path } = part
  const elements = readShapes(root, scope, templateName(path), true).map(({ element }) => element)
  // A master with no name, or an empty one, goes by the name of its theme.
  return defined({
    id: path,
    path,
    name: childOf(root, 'p:cSld')?.attributes.name || scope.inheritance.theme.record.name,
    ...readBackground(root, scope),
    placeholders: elements.flatMap(layoutPlaceholder),
    elements,
    transition: readTransition(root, part),
  })
}

/**
 * Levels count from zero here, as in the markup, where lists have nine of them.
 */
const LEVELS = [0, 1, 2, 3, 4, 5, 6, 7, 8]

/** Slides inherit the list style of a layout's text, not what is set on its prompts themselves. */
function levelsBehindPrompts({ element, node }: FoundElement, scope: Scope): PptxPlaceLevels[] {
  const { placeholder } = element
  const paragraphs = childrenNamed(childNamed(node, 'txBody'), 'a:p')
  // Either attribute counts, even when it is zero, because it is the presence that is tested.
  const isIndented = (paragraph: XmlElement) => {
    const { marL, indent } = childOf(paragraph, 'a:pPr')?.attributes ?? {}
    return marL !== undefined || indent !== undefined
  }
  if (!placeholder) return []
  const role = placeholderRole(placeholder.type)
  // Roles other than body pass at once; a body passes if one of its prompts stands below the first
  // level.
  const showsLevels = role !== 'body' || paragraphs.some((paragraph) => levelOf(childOf(paragraph, 'a:pPr')) > 0)
  // So styles are given when a prompt sets its own indent, or when a body's prompts all stand on
  // the first level. A title with a plain prompt gives nothing, and neither does a body whose
  // second-level prompt has no indent of its own.
  if (showsLevels && !paragraphs.some(isIndented)) return []
  const inherited = inheritedShapes(scope.inheritance, placeholderOf(node))
  // The cascade is built from list styles and doesn't look at the paragraphs' own properties, so
  // the indents found above stay out of the result.
  const cascade = shapeCascade(node, inherited, role, scope)
  return [
    defined({
      phType: placeholder.type,
      idx: placeholder.idx,
      paragraphs: LEVELS.map((level) => shownParagraphStyle(cascade.level(level).paragraph)),
      runs: LEVELS.map((level) => shownStyle(cascade.level(level).run)),
    }),
  ]
}

/** What a layout or master says of the place that an element of it is. */
export function layoutPlaceholder(element: PptxElement): PptxLayoutPlaceholder[] {
  const { placeholder, name, x, y, width, height } = element
  // The result is a list of none or one, so that callers can flatMap over all elements.
  if (!placeholder) return []
  // Paragraphs are joined by line breaks. Shapes without text, and empty prompts, end up with no
  // prompt.
  const prompt = element.type === 'text' ? element.paragraphs.map(paragraphText).join('\n') : ''
  return [
    defined({
      phType: placeholder.type,
      idx: placeholder.idx,
      name,
      x,
      y,
      width,
      height,
      prompt: prompt || undefined,
      orient: placeholder.orient,
      size: placeholder.size,
    }),
  ]
}

/** Shapes of a layout or master as a slide shows them: everything but its placeholders. */
export function projected(elements: readonly PptxElement[], slideId: string): PptxElement[] {
  // Elements that are projections already are left out, so they aren't projected twice. The id of
  // the slide goes in front, as one layout serves many slides: element a becomes s1.a on slide s1
  // and s2.a on slide s2. The copies are shallow and share their inner objects with the template.
  return elements
    .filter((element) => !element.placeholder && !isInheritedProjection(element))
    .map((element) => ({
      ...element,
      id: `${slideId}.${element.id}`,
      sourceTransform: { inheritedProjection: true },
    }))
}

export function readNotesPart(scope: Scope, id: string): PptxNotesSlide {
  const { part } = scope
  const { root } = part
  // The prefix with notes in it keeps these ids apart from those of the slide itself. The master
  // is the last of the templates, as they are ordered from the nearest outwards; without templates
  // there is no path.
  return defined({
    path: part.path,
    name: childOf(root, 'p:cSld')?.attributes.name || undefined,
    masterPath: scope.inheritance.templates.at(-1)?.part.path,
    ...readBackground(root, scope),
    elements: readShapes(root, scope, `${id}.notes`).map(({ element }) => element),
    headerFooter: readHeaderFooter(root),
  })
}

/**
 * A missing attribute means that the shapes are shown.
 */
export const showsMasterShapes = (root: XmlElement): boolean =>
  root.attributes.showMasterSp === undefined || isOn(root.attributes.showMasterSp)
