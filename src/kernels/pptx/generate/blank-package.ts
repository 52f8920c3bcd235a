/*
 * Builds the bytes of a presentation package that has no slides yet. `blankPackage` makes the
 * theme from the deck's colours and fonts, writes presentation, master and layouts as markup
 * strings, puts their texts into the wanted language and hands the parts to `createPackage`.
 * Master and layouts share the same shape writer: the master gives places and text styles in full,
 * and a layout writes just what differs from it. The markup names relations by their position,
 * such as `rId1`, so the order of each `relations` list has to agree with it.
 */
import { createPackage, declaredPrefixes, type NewPackagePart, tag, writeTheme } from '@/ooxml'
import { DEFAULT_THEME_COLORS, type PptxDocument, type PptxTheme, THEME_COLOR_NAMES } from '@/presentation/model'
import { BUILT_IN_PLACES, LAYOUT_TYPES } from '../actions/built-in-layouts'
import { colorMapOf } from '../theme/theme'
import { emu } from '../write/markup'
import { emptyRoot } from '../write/slide'

const TYPES = 'application/vnd.openxmlformats-officedocument'
/**
 * Used both as the path of a part and as the target of relations, which have to be the same text.
 */
const MASTER = 'ppt/slideMasters/slideMaster1.xml'
const THEME = 'ppt/theme/theme1.xml'

/** The built-in layouts in the order of the menu. */
const LAYOUTS: readonly (readonly [name: string, title: string])[] = [
  ['title', 'Title Slide'],
  ['titleContent', 'Title and Content'],
  ['sectionHeader', 'Section Header'],
  ['twoContent', 'Two Content'],
  ['comparison', 'Comparison'],
  ['titleOnly', 'Title Only'],
  ['blank', 'Blank'],
]

/**
 * The fifth to the twelfth colour name stand for themselves in the colour map. They are spread
 * last, so they win over entries of the same name from `colorMapOf`.
 */
const OTHERS = THEME_COLOR_NAMES.slice(4, 12)
const colorMap = (theme: PptxTheme) =>
  tag('p:clrMap', { ...colorMapOf(theme), ...Object.fromEntries(OTHERS.map((name) => [name, name])) })
/**
 * `bg1` goes through the colour map, so the background follows the theme instead of being a fixed
 * colour.
 */
const BACKGROUND = '<p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>'

interface Size {
  readonly width: number
  readonly height: number
}

/**
 * Parts of the slide's width and height, from 0 to 1. On a slide of 960 by 540, `[0.07, 0.06,
 * 0.86, 0.16]` is a box at 67.2, 32.4 with a size of 825.6 by 86.4, which `transform` then turns
 * into EMU.
 */
type Share = readonly [x: number, y: number, width: number, height: number]

const transform = ({ width, height }: Size, [x, y, w, h]: Share) =>
  `<a:xfrm><a:off x="${emu(width * x)}" y="${emu(height * y)}"/><a:ext cx="${emu(width * w)}" cy="${emu(height * h)}"/></a:xfrm>`

/**
 * `place`, `frame`, `style` and `text` are finished markup, not plain values. Without `place` the
 * shape properties stay empty, and the shape takes its position from the placeholder it inherits
 * from.
 */
interface Placeholder {
  readonly name: string
  readonly type?: string
  readonly idx?: number
  readonly size?: string
  readonly place?: string
  readonly frame?: string
  readonly style?: string
  readonly text: string
}

/**
 * The number in the name is one below the id: the shape with id 2 is called "Title 1".
 */
const shapeXml = (
  { name, type, idx, size, place = '', frame = '<a:bodyPr/>', style = '<a:lstStyle/>', text }: Placeholder,
  id: number,
) =>
  `<p:sp><p:nvSpPr>${tag('p:cNvPr', { id, name: `${name} ${id - 1}` })}<p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr>` +
  `<p:nvPr>${tag('p:ph', { type, sz: size, idx })}</p:nvPr></p:nvSpPr><p:spPr>${place}</p:spPr>` +
  `<p:txBody>${frame}${style}${text}</p:txBody></p:sp>`

/**
 * The text goes into the markup unescaped, so it mustn't contain `<` or `&`. Level 0 is the
 * default of a paragraph and isn't written.
 */
const line = (text: string, level = 0) =>
  `<a:p>${level ? `<a:pPr lvl="${level}"/>` : ''}<a:r><a:rPr lang="en-US"/><a:t>${text}</a:t></a:r></a:p>`
/**
 * `map` passes the index as `level`, so the order of the texts makes the levels: the first has
 * none, 'Second level' gets `lvl="1"`, 'Fifth level' `lvl="4"`.
 */
const LEVELS = ['Click to edit text', 'Second level', 'Third level', 'Fourth level', 'Fifth level'].map(line).join('')

/**
 * With a size these are the master's footers, with place, anchor and text style. With `undefined`
 * they are those of a layout, which leave all that out and inherit it from the master.
 */
const footers = (size: Size | undefined): Placeholder[] => {
  const place = (share: Share) =>
    size ? `${transform(size, share)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>` : ''
  const style = (align: string) =>
    size
      ? `<a:lstStyle><a:lvl1pPr algn="${align}"><a:defRPr sz="1200"><a:solidFill><a:schemeClr val="tx1"><a:tint val="75000"/></a:schemeClr></a:solidFill></a:defRPr></a:lvl1pPr></a:lstStyle>`
      : '<a:lstStyle/>'
  const frame = size ? '<a:bodyPr anchor="ctr"/>' : '<a:bodyPr/>'
  const end = '<a:endParaRPr lang="en-US"/>'
  // Some programs give date and footer the look of the first letter here, and one of their own where there is none.
  const blank = `<a:p><a:r><a:rPr lang="en-US"/><a:t> </a:t></a:r>${end}</a:p>`
  // The three boxes run from 0.07 to 0.29, 0.33 to 0.67 and 0.71 to 0.93 of the width, so they
  // don't overlap and the outer margins are equal. `withIdx` numbers them in this order.
  return [
    {
      name: 'Date Placeholder',
      type: 'dt',
      size: 'half',
      place: place([0.07, 0.92, 0.22, 0.06]),
      frame,
      style: style('l'),
      text: blank,
    },
    {
      name: 'Footer Placeholder',
      type: 'ftr',
      size: 'quarter',
      place: place([0.33, 0.92, 0.34, 0.06]),
      frame,
      style: style('ctr'),
      text: blank,
    },
    {
      name: 'Slide Number Placeholder',
      type: 'sldNum',
      size: 'quarter',
      place: place([0.71, 0.92, 0.22, 0.06]),
      frame,
      style: style('r'),
      text: `<a:p><a:fld id="{B6F15528-21DE-4FAA-801E-634DDDAF4B2B}" type="slidenum"><a:rPr lang="en-US"/><a:t>‹#›</a:t></a:fld>${end}</a:p>`,
    },
  ]
}

const withIdx = (placeholders: readonly Placeholder[], first: number) =>
  placeholders.map((one, index) => ({ ...one, idx: first + index }))

/**
 * Shape ids begin at 2 and follow the order of the list, so they are unique within one part as
 * long as its shapes are written in a single call.
 */
const shapesXml = (placeholders: readonly Placeholder[]) =>
  placeholders.map((one, index) => shapeXml(one, index + 2)).join('')

function layoutXml(name: string, type: string, title: string, size: Size): string {
  let idx = 0
  const places = BUILT_IN_PLACES[name]!.map((place): Placeholder => {
    const isTitle = place.role === 'title'
    const alignment = place.isCentered ? ' algn="ctr"' : ''
    // A plain title has nothing of its own and takes position and style from the master. Centred
    // titles and the one of the section header differ, so they get their own box and size.
    const isPlain = isTitle && !place.isCentered && name !== 'sectionHeader'
    const bullets = place.isList ? '' : ' marL="0" indent="0"'
    // Lists keep the master's bulleted levels. Other text gets a first level without margin, and
    // `buNone` because the body style of the master has bullets; the title style has none already.
    // Sizes are in hundredths of a point: 24 is written as 2400.
    const properties =
      isPlain || place.isList
        ? ''
        : `<a:lvl1pPr${bullets}${alignment}>${isTitle ? '' : '<a:buNone/>'}<a:defRPr sz="${place.size * 100}"/></a:lvl1pPr>`
    // Titles are found by type and have no `idx`; the other places count from 1. A list has an
    // `idx` but no type, which stands for a placeholder of any content.
    return {
      name: isTitle
        ? 'Title'
        : place.role === 'subTitle'
          ? 'Subtitle'
          : place.isList
            ? 'Content Placeholder'
            : 'Text Placeholder',
      ...(isTitle ? { type: place.isCentered ? 'ctrTitle' : 'title' } : { idx: ++idx }),
      ...(place.role === 'subTitle' ? { type: 'subTitle' } : !isTitle && !place.isList ? { type: 'body' } : {}),
      ...(!isPlain && { place: transform(size, place.box) }),
      frame: place.isCentered && isTitle ? '<a:bodyPr anchor="b"/>' : '<a:bodyPr/>',
      style: `<a:lstStyle>${properties}</a:lstStyle>`,
      text: place.isList ? LEVELS : line(isTitle ? 'Click to edit title' : 'Click to edit text'),
    }
  })
  // Footers take 10, 11 and 12, which leaves 1 to 9 for the places of the layout itself.
  const shapes = shapesXml([...places, ...withIdx(footers(undefined), 10)])
  // The replacements look for the exact tags that `emptyRoot` writes. If those changed, nothing
  // would fail, but the layout would lose its name or its shapes. `tag` gives a closed element,
  // hence the step from `/>` to `>`.
  return emptyRoot('sldLayout', ` type="${type}" preserve="1"`, '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>')
    .replace('<p:cSld>', tag('p:cSld', { name: title }).replace('/>', '>'))
    .replace('</p:spTree>', `${shapes}</p:spTree>`)
}

/**
 * `font` is `mj` or `mn`. `+mj-lt` and its like refer to the major and minor fonts of the theme,
 * so text follows when the theme's fonts change.
 */
const runStyle = (size: number, font: string) =>
  `<a:defRPr sz="${size}" kern="1200"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill>` +
  `<a:latin typeface="+${font}-lt"/><a:ea typeface="+${font}-ea"/><a:cs typeface="+${font}-cs"/></a:defRPr>`

/** Nine levels of a style; bullets stand at the first five alike. */
const levels = (sizes: readonly number[], hasBullets: boolean) =>
  Array.from({ length: 9 }, (_, level) => {
    // In EMU, 914400 to the inch. With bullets the text begins at 228600, 685800, 1143000 and so
    // on, and the negative indent below hangs the bullet a quarter inch to its left.
    const margin = hasBullets ? 228_600 + level * 457_200 : level * 457_200
    const bullet = hasBullets ? '<a:buFont typeface="Arial"/><a:buChar char="•"/>' : ''
    // Ten points before a paragraph of the first level, five before deeper ones.
    const spacing = hasBullets
      ? `<a:lnSpc><a:spcPct val="90000"/></a:lnSpc><a:spcBef><a:spcPts val="${level ? 500 : 1000}"/></a:spcBef>`
      : ''
    // The last size holds for the levels that remain: with four sizes, levels five to nine get
    // 1400.
    const size = sizes[Math.min(level, sizes.length - 1)]!
    return `<a:lvl${level + 1}pPr marL="${margin}"${hasBullets ? ' indent="-228600"' : ''} algn="l" defTabSz="914400">${spacing}${bullet}${runStyle(size, 'mn')}</a:lvl${level + 1}pPr>`
  }).join('')

const TEXT_STYLES =
  `<p:txStyles><p:titleStyle><a:lvl1pPr algn="l" defTabSz="914400"><a:lnSpc><a:spcPct val="90000"/></a:lnSpc><a:buNone/>${runStyle(3600, 'mj')}</a:lvl1pPr></p:titleStyle>` +
  `<p:bodyStyle>${levels([2000, 1800, 1600, 1400], true)}</p:bodyStyle><p:otherStyle>${levels([1800], false)}</p:otherStyle></p:txStyles>`

/**
 * Title, body and footers lie below each other, at 0.06 to 0.22, 0.26 to 0.88 and 0.92 to 0.98 of
 * the height. The body has `idx` 1, so the footers go on from 2.
 */
function masterXml(size: Size, theme: PptxTheme): string {
  const geometry = '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>'
  const shapes = shapesXml([
    {
      name: 'Title Placeholder',
      type: 'title',
      place: transform(size, [0.07, 0.06, 0.86, 0.16]) + geometry,
      frame:
        '<a:bodyPr vert="horz" lIns="91440" tIns="45720" rIns="91440" bIns="45720" anchor="ctr"><a:normAutofit/></a:bodyPr>',
      text: line('Click to edit title'),
    },
    {
      name: 'Text Placeholder',
      type: 'body',
      idx: 1,
      place: transform(size, [0.07, 0.26, 0.86, 0.62]) + geometry,
      frame: '<a:bodyPr vert="horz" lIns="91440" tIns="45720" rIns="91440" bIns="45720"><a:normAutofit/></a:bodyPr>',
      text: LEVELS,
    },
    ...withIdx(footers(size), 2),
  ])
  // Masters and layouts share one range of ids. The master has 2147483648 in the presentation
  // part, so the layouts take the numbers after it. `rId1` onwards are right only while the
  // layouts come before the theme in the master's relations.
  const layouts = LAYOUTS.map((_, index) =>
    tag('p:sldLayoutId', { id: 2_147_483_649 + index, 'r:id': `rId${index + 1}` }),
  ).join('')
  // The schema fixes the order: colour map, list of layouts, then text styles, and the background
  // before the shape tree.
  return emptyRoot('sldMaster', '', `${colorMap(theme)}<p:sldLayoutIdLst>${layouts}</p:sldLayoutIdLst>${TEXT_STYLES}`)
    .replace('<p:cSld>', `<p:cSld>${BACKGROUND}`)
    .replace('</p:spTree>', `${shapes}</p:spTree>`)
}

export interface GeneratedProperties {
  /** Of the person who begins it, for the texts of layouts and the fonts; English unless given. */
  readonly language?: string
  readonly resourceIdentity?: string
  readonly creator?: string
  readonly created?: string
  readonly modified?: string
}

/**
 * The keys have to equal the English texts in the markup letter by letter. A layout title or
 * prompt without an entry stays in English.
 */
const CHINESE_TEXTS: Readonly<Record<string, string>> = {
  'Title Slide': '标题幻灯片',
  'Title and Content': '标题和内容',
  'Section Header': '节标题',
  'Two Content': '两栏内容',
  Comparison: '比较',
  'Title Only': '仅标题',
  Blank: '空白',
  'Click to edit title': '单击此处编辑标题',
  'Click to edit text': '单击此处编辑文本',
  'Second level': '第二级',
  'Third level': '第三级',
  'Fourth level': '第四级',
  'Fifth level': '第五级',
}

/** What people read of masters and layouts, in Chinese. */
const inChinese = (markup: string) =>
  markup
    .replaceAll(/(<p:cSld name="|<a:t>)([^"<]+)/g, (whole, start: string, text: string) =>
      text in CHINESE_TEXTS ? start + CHINESE_TEXTS[text]! : whole,
    )
    .replaceAll('lang="en-US"', 'lang="zh-CN" altLang="en-US"')

/** A presentation without slides: one theme, one master and the built-in layouts, in the deck's size and colours. */
export function blankPackage(
  { slideSize, theme }: PptxDocument,
  properties: GeneratedProperties = {},
): Uint8Array<ArrayBuffer> {
  // The theme part wants bare upper-case digits: `#1f4e79` becomes `1F4E79`. A slot that the
  // deck's theme lacks takes the default colour.
  const colors = Object.fromEntries(
    THEME_COLOR_NAMES.slice(0, 12).map((slot) => [
      slot,
      (theme?.colors[slot] ?? DEFAULT_THEME_COLORS[slot]!).replace('#', '').toUpperCase(),
    ]),
  )
  const { language = '' } = properties
  const isChinese = language.startsWith('zh')
  // Arial stands in where the deck names no Latin font. The East Asian font is named for Chinese
  // only.
  const font = (latin: string | undefined) => ({
    latinTypeface: latin ?? 'Arial',
    ...(isChinese && { eaTypeface: '等线' }),
  })
  const themeXml = writeTheme(
    { name: theme?.name ?? 'Plain', colors },
    { majorFont: font(theme?.majorFont?.latin), minorFont: font(theme?.minorFont?.latin) },
  )
  // The defaults are fixed instead of taken from the clock, so the same deck gives the same
  // package. Without `modified`, the time of creation counts for both.
  const { creator = 'pptx editor', created = '2000-01-01T00:00:00Z', modified = created } = properties
  // Drops fractions of a second: `10:20:30.456Z` becomes `10:20:30Z`.
  const time = (value: string) => value.replace(/\.\d+Z$/, 'Z')
  // 'pres' gives `presProps.xml` with the root `p:presentationPr`, 'view' gives `viewProps.xml`
  // with `p:viewPr`.
  const emptyProperties = (name: string): NewPackagePart => ({
    path: `ppt/${name}Props.xml`,
    type: `${TYPES}.presentationml.${name}Props+xml`,
    text: `<p:${name === 'pres' ? 'presentation' : name}Pr${declaredPrefixes('a r p')}/>`,
  })
  const layoutPath = (index: number) => `ppt/slideLayouts/slideLayout${index + 1}.xml`
  // In the presentation part the master has to stay the first relation, since `p:sldMasterId`
  // refers to `rId1`.
  const parts: NewPackagePart[] = [
    {
      path: 'ppt/presentation.xml',
      type: `${TYPES}.presentationml.presentation.main+xml`,
      text:
        `<p:presentation${declaredPrefixes('a r p')}>` +
        '<p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst>' +
        `${tag('p:sldSz', { cx: emu(slideSize.width), cy: emu(slideSize.height), type: slideSize.type })}<p:notesSz cx="6858000" cy="9144000"/>` +
        `<p:defaultTextStyle>${levels([1800], false)}</p:defaultTextStyle></p:presentation>`,
      relations: [
        ['slideMaster', MASTER],
        ['theme', THEME],
        ['presProps', 'ppt/presProps.xml'],
        ['viewProps', 'ppt/viewProps.xml'],
        ['tableStyles', 'ppt/tableStyles.xml'],
      ],
    },
    {
      path: MASTER,
      type: `${TYPES}.presentationml.slideMaster+xml`,
      text: masterXml(slideSize, { colors: { ...theme?.colors, ...colors } }),
      relations: [...LAYOUTS.map((_, index) => ['slideLayout', layoutPath(index)] as const), ['theme', THEME]],
    },
    ...LAYOUTS.map(([name, title], index): NewPackagePart => ({
      path: layoutPath(index),
      type: `${TYPES}.presentationml.slideLayout+xml`,
      text: layoutXml(name, LAYOUT_TYPES[name]!, title, slideSize),
      relations: [['slideMaster', MASTER]],
    })),
    { path: THEME, type: `${TYPES}.theme+xml`, text: themeXml },
    emptyProperties('pres'),
    emptyProperties('view'),
    {
      path: 'ppt/tableStyles.xml',
      type: `${TYPES}.presentationml.tableStyles+xml`,
      text: `<a:tblStyleLst${declaredPrefixes('a')} def="{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}"/>`,
    },
  ]
  // Dates are told, and words checked, as where the language is written.
  const inRegion = (markup: string) => markup.replaceAll('lang="en-US"', `lang="${language}"`)
  // The texts exist in English and Chinese only. 'en-GB' therefore replaces the language mark,
  // while 'de-DE' or a bare 'en' leaves `en-US`, which is true of the texts.
  const translate = isChinese ? inChinese : /^en-[A-Z]{2}$/.test(language) ? inRegion : (markup: string) => markup
  const read = parts.map((part) => (typeof part.text === 'string' ? { ...part, text: translate(part.text) } : part))
  return createPackage(read, {
    properties: { 'dc:creator': creator, 'dcterms:created': time(created), 'dcterms:modified': time(modified) },
    extended: '<Slides>0</Slides>',
    modified: new Date(modified),
  })
}
