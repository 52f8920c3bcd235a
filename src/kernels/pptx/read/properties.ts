/*
 * Gathers what belongs to the whole presentation rather than to a slide: document properties,
 * view, show settings, fonts, custom shows and sections. `readProperties` joins most of it,
 * loading the settings and view parts through `optionalPart`, so a missing or broken one only
 * leaves its members out. Custom shows must be read before it, because the slide show settings
 * look up the name of the chosen show. Sections are read by a separate call.
 */
import type { OpenXmlPackage } from '@/ooxml'
import type {
  PptxCustomShow,
  PptxEmbeddedFont,
  PptxPresentationSettings,
  PptxProperties,
  PptxSection,
  PptxSlideShow,
  PptxView,
} from '@/presentation/model'
import {
  childOf,
  childrenNamed,
  defined,
  descendant,
  extensionOf,
  findIn,
  flagOf,
  isOn,
  numberOf,
  parseElement,
  pixelsOf,
  type XmlElement,
} from '../xml/element'
import type { SourcePart } from './source-part'
import { customXmlOf, tagPartsOf } from './tags'

const localName = ({ name }: XmlElement) => name.slice(name.indexOf(':') + 1)

/** A part that may be missing or damaged without harm to the rest. */
function optionalPart(file: OpenXmlPackage, path: string | undefined): XmlElement | undefined {
  const source = path === undefined ? undefined : file.load(path)
  if (!source) return undefined
  try {
    // A parse error ends here; callers see the same undefined as for a missing part.
    return parseElement(source)
  } catch {
    return undefined
  }
}

/**
 * Only children without children of their own count, so nested lists such as `TitlesOfParts` are
 * left out. Of two children with one name, the last wins.
 */
const textsOf = (root: XmlElement | undefined): Record<string, string> =>
  Object.fromEntries(
    (root?.children ?? []).filter(({ children }) => children.length === 0).map((one) => [localName(one), one.text]),
  )

/**
 * Names that aren't listed here keep their own spelling in the result.
 */
const EXTENDED: Readonly<Record<string, string>> = {
  Application: 'application',
  AppVersion: 'appVersion',
  Company: 'company',
  Manager: 'manager',
  PresentationFormat: 'presentationFormat',
  Template: 'template',
  TotalTime: 'totalTime',
  Words: 'words',
  Paragraphs: 'paragraphs',
  Slides: 'slides',
  Notes: 'notes',
  HiddenSlides: 'hiddenSlides',
  MMClips: 'mediaClips',
  HyperlinkBase: 'hyperlinkBase',
}

function readDocumentProperties(file: OpenXmlPackage): Pick<PptxProperties, 'core' | 'extended' | 'custom'> {
  // The null source asks for parts related to the package itself, where document properties hang,
  // not to the presentation.
  const part = (kind: string) => optionalPart(file, file.relatedPart(null, kind))
  // The kind has two spellings, with a hyphen and in camel case, depending on the variant of the
  // format. The second is tried only if the first gives no readable part.
  const extended = Object.entries(textsOf(part('extended-properties') ?? part('extendedProperties'))).map(
    ([name, value]) => [EXTENDED[name] ?? name, value],
  )
  const custom = childrenNamed(part('custom-properties') ?? part('customProperties'), 'op:property').flatMap(
    (property) => {
      const [value] = property.children
      // The value sits in a typed child, so `<vt:lpwstr>` with a text gives that text and the type
      // 'lpwstr'. A property without a name or child is skipped.
      const { name } = property.attributes
      return name && value ? [{ name, value: value.text, type: localName(value) }] : []
    },
  )
  return defined({
    core: textsOf(part('core-properties')),
    extended: extended.length > 0 ? Object.fromEntries(extended) : undefined,
    custom: custom.length > 0 ? custom : undefined,
  })
}

/** Guides count eight to the point. */
export const GUIDE_UNITS = 6

export function readView(root: XmlElement | undefined): PptxView | undefined {
  if (!root) return undefined
  const grid = childOf(root, 'p:gridSpacing')?.attributes
  const view = findIn(root, 'p:slideViewPr', 'p:cSldViewPr')
  const newer = descendant(root, 'p15:sldGuideLst')
  // The newer list replaces the older one whenever it exists, even if empty; the two are never
  // joined. A position of 576 becomes 96 pixels: eight units to the point make six to the pixel,
  // at 96 pixels and 72 points to the inch.
  const guides = [...(newer?.children ?? childOf(view, 'p:guideLst')?.children ?? [])].map(
    ({ attributes: { orient, pos } }) => ({
      orientation: orient === 'horz' ? ('horz' as const) : ('vert' as const),
      position: (numberOf(pos) ?? 0) / GUIDE_UNITS,
    }),
  )
  return defined({
    lastView: root.attributes.lastView,
    showComments: flagOf(root.attributes.showComments),
    gridSpacing: grid && { x: pixelsOf(grid.cx) ?? 0, y: pixelsOf(grid.cy) ?? 0 },
    guides: guides.length > 0 ? guides : undefined,
  })
}

export function readSlideShow(
  properties: XmlElement | undefined,
  customShows: readonly PptxCustomShow[],
): PptxSlideShow | undefined {
  const show = childOf(properties, 'p:showPr')
  if (!show) return undefined
  const range = childOf(show, 'p:sldRg')?.attributes
  const custom = childOf(show, 'p:custShow')?.attributes.id
  // Without a custom show `custom` is undefined and matches none, since ids are strings.
  const named = customShows.find(({ id }) => id === custom)
  // A kiosk element wins over browse, and presenting is the default. A custom show wins over a
  // range, though the range's numbers are still reported. `useTimings` appears only when switched
  // off, so a missing value means that timings are used.
  return defined({
    mode: childOf(show, 'p:kiosk')
      ? ('kiosk' as const)
      : childOf(show, 'p:browse')
        ? ('browse' as const)
        : ('present' as const),
    loop: isOn(show.attributes.loop) || undefined,
    useTimings: flagOf(show.attributes.useTimings) === false ? false : undefined,
    showSlides: custom !== undefined ? ('customShow' as const) : range ? ('range' as const) : ('all' as const),
    rangeStart: numberOf(range?.st),
    rangeEnd: numberOf(range?.end),
    customShowId: custom,
    customShowName: named?.name,
  })
}

const fontFile = (part: SourcePart, element: XmlElement | undefined) => {
  const relId = element?.attributes['r:id']
  if (relId === undefined) return undefined
  const relationship = part.relationships.get(relId)
  // An id without a relationship counts as a missing part, as does an internal one without a path.
  // An external target is never reported as missing.
  return defined({
    relId,
    target: relationship?.partPath ?? relationship?.target,
    targetMode: relationship?.isExternal ? 'External' : undefined,
    partMissing: relationship?.partPath === undefined && !relationship?.isExternal ? true : undefined,
  })
}

function readEmbeddedFonts(part: SourcePart): readonly PptxEmbeddedFont[] | undefined {
  const fonts = childrenNamed(childOf(part.root, 'p:embeddedFontLst'), 'p:embeddedFont').map((font) => {
    const { typeface = '', charset } = childOf(font, 'p:font')?.attributes ?? {}
    // A font without a `p:font` child stays in the list with an empty typeface, so its files are
    // still reported.
    return defined({
      typeface,
      charset: numberOf(charset),
      regular: fontFile(part, childOf(font, 'p:regular')),
      bold: fontFile(part, childOf(font, 'p:bold')),
      italic: fontFile(part, childOf(font, 'p:italic')),
      boldItalic: fontFile(part, childOf(font, 'p:boldItalic')),
    })
  })
  return fonts.length > 0 ? fonts : undefined
}

export function readCustomShows(part: SourcePart, slideOf: (relId: string) => string | undefined): PptxCustomShow[] {
  return childrenNamed(childOf(part.root, 'p:custShowLst'), 'p:custShow').map((show) => {
    const slideRelIds = childrenNamed(childOf(show, 'p:sldLst'), 'p:sld').map(({ attributes }) => attributes['r:id']!)
    // Slides that `slideOf` doesn't know drop out of `slideIds` but stay in `slideRelIds`. With
    // three entries and one unknown, the lists have two and three members, so they must not be
    // paired by index.
    return {
      id: show.attributes.id ?? '',
      name: show.attributes.name ?? '',
      slideIds: slideRelIds.flatMap((relId) => slideOf(relId) ?? []),
      slideRelIds,
    }
  })
}

/**
 * A file without the section extension gives an empty array, not undefined. Slide ids are passed
 * on as written, without checking that such slides exist.
 */
export function readSections(root: XmlElement): PptxSection[] {
  return childrenNamed(extensionOf(root, 'p14:sectionLst'), 'p14:section').map((section) => ({
    id: section.attributes.id ?? '',
    name: section.attributes.name ?? '',
    slideIds: childrenNamed(childOf(section, 'p14:sldIdLst'), 'p14:sldId').map(({ attributes }) => attributes.id ?? ''),
  }))
}

export function readProperties(
  file: OpenXmlPackage,
  part: SourcePart,
  customShows: readonly PptxCustomShow[],
): PptxProperties {
  const { attributes } = part.root
  const settings = optionalPart(file, file.relatedPart(part.path, 'presProps'))
  const view = readView(optionalPart(file, file.relatedPart(part.path, 'viewProps')))
  // Only plain RGB colours are kept, with 'ff8000' becoming '#FF8000'; theme colours in the list
  // are skipped.
  const recent = (childOf(settings, 'p:clrMru')?.children ?? []).flatMap(({ name, attributes: { val } }) =>
    name === 'a:srgbClr' && val ? [`#${val.toUpperCase()}`] : [],
  )
  const macros = file.loadRelationships(part.path).find(({ kind }) => kind === 'vbaProject')
  // For `rtl` and the two font flags, off is the same as not said, so false is dropped.
  // `autoCompressPictures` and the extension flags keep an explicit false. `vbaProject` is there
  // whenever the relationship exists, with `partMissing` set if it leads to no part.
  const presentation: PptxPresentationSettings = defined({
    firstSlideNumber: numberOf(attributes.firstSlideNum),
    rtl: flagOf(attributes.rtl) || undefined,
    embedTrueTypeFonts: flagOf(attributes.embedTrueTypeFonts) || undefined,
    saveSubsetFonts: flagOf(attributes.saveSubsetFonts) || undefined,
    autoCompressPictures: flagOf(attributes.autoCompressPictures),
    discardImageEditData: flagOf(extensionOf(settings, 'p14:discardImageEditData')?.attributes.val),
    defaultImageDpi: numberOf(extensionOf(settings, 'p14:defaultImageDpi')?.attributes.val),
    chartTrackingRefBased: flagOf(extensionOf(settings, 'p15:chartTrackingRefBased')?.attributes.val),
    recentColors: recent.length > 0 ? recent : undefined,
    slideShow: readSlideShow(settings, customShows),
    tagParts: tagPartsOf(file, part, childOf(part.root, 'p:custDataLst')),
    customXml: customXmlOf(part, childOf(part.root, 'p:custDataLst')),
    embeddedFonts: readEmbeddedFonts(part),
    vbaProject: macros && defined({ target: macros.partPath, partMissing: macros.partPath ? undefined : true }),
  })
  return defined({ ...readDocumentProperties(file), view, presentation })
}
