/*
 * Writes a presentation's facts as lines of plain text: counts first, then sections, shows,
 * properties, settings, view and attached parts. Missing values get a word such as none or
 * unspecified, so the headings are there for every presentation.
 */
import type { PptxDocument } from '../model'

/**
 * A blank line, the title and a line for each entry. Missing and empty lists both give "- none".
 */
const list = <T>(title: string, entries: readonly T[] = [], line: (entry: T, index: number) => string) => [
  '',
  `${title}:`,
  ...(entries.length > 0 ? entries.map((entry, index) => `- ${line(entry, index)}`) : ['- none']),
]

/**
 * Fields of the presentation settings with their labels, in the order in which they are printed. A
 * value of false is printed as such, and unspecified stands for null or undefined. The constant
 * type keeps the field names literal, so that a wrong one is a type error.
 */
const SETTINGS = [
  ['firstSlideNumber', 'First slide number'],
  ['rtl', 'Right to left'],
  ['embedTrueTypeFonts', 'Embed TrueType fonts'],
  ['saveSubsetFonts', 'Save subset fonts'],
  ['autoCompressPictures', 'Compress pictures automatically'],
  ['discardImageEditData', 'Discard image edit data'],
  ['defaultImageDpi', 'Default image DPI'],
  ['chartTrackingRefBased', 'Chart tracking by reference'],
] as const

/** Everything that a presentation says about itself, as plain text for hosts and logs. */
export function documentText(deck: PptxDocument): string {
  const { slides, slideSize, masters = [], layouts = [], notesMasters = [], handoutMasters = [], properties } = deck
  // The view among the properties wins, and the deck's own is used if there is none.
  const { core = {}, extended = {}, custom, presentation = {}, view = deck.view } = properties ?? {}
  const { width, height, type } = slideSize
  // Here the order is the other way round: the deck's own slide show comes before the one in the
  // settings.
  const slideShow = deck.slideShow ?? presentation.slideShow
  const identified = (name: string, id: string | undefined) => `${name}${id ? ` (${id})` : ''}`
  const slideIds = (ids: readonly string[]) => (ids.length > 0 ? `slide IDs ${ids.join(', ')}` : 'no slide IDs')
  return [
    `Slides: ${slides.length}`,
    `Slide size: ${width} x ${height}${type ? ` (${type})` : ''}`,
    `Masters: ${masters.length}; layouts: ${layouts.length}`,
    `Notes masters: ${notesMasters.length}; handout masters: ${handoutMasters.length}`,
    `Comment authors: ${Object.keys(deck.commentAuthors ?? {}).length}`,
    ...list('Sections', deck.sections, (one, i) => {
      // An empty name counts as missing, and numbers start at 1: the second section without a name
      // but with id x becomes "Section 2 (x)".
      return `${identified(one.name || `Section ${i + 1}`, one.id)}: ${slideIds(one.slideIds)}`
    }),
    ...list('Custom shows', deck.customShows, (one, i) => {
      const named = identified(one.name || `Custom show ${i + 1}`, one.id)
      // Relationship ids are shown just when a show lists no slide ids but has some of them. If
      // both are empty, the line says "no slide IDs".
      const isByRelation = one.slideIds.length === 0 && one.slideRelIds?.length
      return `${named}: ${isByRelation ? one.slideRelIds.join(', ') : slideIds(one.slideIds)}`
    }),
    '',
    'Document properties:',
    `- Title: ${core.title || 'none'}`,
    `- Creator: ${core.creator || 'none'}`,
    `- Application: ${extended.application || 'none'}`,
    `- Company: ${extended.company || 'none'}`,
    ...list(
      'Custom properties',
      custom,
      ({ name, value, type: kind }) => `${name}: ${value}${kind ? ` (${kind})` : ''}`,
    ),
    '',
    'Presentation settings:',
    ...SETTINGS.map(([field, label]) => `- ${label}: ${presentation[field] ?? 'unspecified'}`),
    `- Slide show: ${slideShow ? JSON.stringify(slideShow) : 'none'}`,
    `- Recent colors: ${presentation.recentColors?.join(', ') || 'none'}`,
    '',
    'View settings:',
    `- Last view: ${view?.lastView ?? 'none'}`,
    `- Show comments: ${view?.showComments ?? 'unspecified'}`,
    `- Grid spacing: ${view?.gridSpacing ? `${view.gridSpacing.x} x ${view.gridSpacing.y}` : 'none'}`,
    `- Slide guides: ${view?.guides?.length ?? 0}`,
    ...list('Embedded fonts', presentation.embeddedFonts, ({ typeface, charset }) => {
      // Compared with undefined because 0 is a value to show: it gives "charset=0".
      return `${typeface || 'Unnamed font'}${charset === undefined ? '' : ` charset=${charset}`}`
    }),
    ...list('Presentation tag parts', presentation.tagParts, ({ relId, target = 'unknown target', tags }) => {
      // Missing tags give "unparsed", while a part that was read but has no tags leaves the
      // parentheses empty.
      const written = tags && Object.entries(tags).map(([name, value]) => `${name}=${value}`)
      return `${relId}: ${target} (${written?.join(', ') ?? 'unparsed'})`
    }),
    ...list('Custom XML relationships', presentation.customXml, ({ relId, target = 'unknown target', targetMode }) => {
      return `${relId}: ${target}${targetMode ? ` [${targetMode}]` : ''}`
    }),
    `VBA project: ${presentation.vbaProject?.target ?? 'none'}`,
  ].join('\n')
}
