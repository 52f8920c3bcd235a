/*
 * Gives a presentation whose slides lost their master or layouts plain ones built from fixed
 * markup, so that texts have a position again. replaceLostMaster acts only where there are slides
 * but no master, and the master it writes lists no layouts. replaceLostLayouts then ties one new
 * layout to the first master it finds and to the slides that lead to none, and enters it in that
 * master's list. The master has to come first, because the second function does nothing without
 * one.
 */
import { writeTheme } from '../theme'
import { declaredPrefixes } from '../xml/namespaces'
import type { PackageEditor } from './package-editor'

const OFFICE = 'application/vnd.openxmlformats-officedocument.'
const SLIDE_LAYOUT = `${OFFICE}presentationml.slideLayout+xml`
const SLIDE_MASTER = `${OFFICE}presentationml.slideMaster+xml`
/** Above those that programs give. */
const LIST_ID = 4_100_000_000

/**
 * The kind goes into the tag as raw attributes. An empty place leaves the shape without a
 * position, so that it takes the one of the master's placeholder, which the layout relies on. Ids
 * start at 2 because the group around the shapes has 1.
 */
const placeholder = (id: number, name: string, kind: string, place = '') =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr/><p:nvPr><p:ph ${kind}/></p:nvPr></p:nvSpPr><p:spPr>${place}</p:spPr>` +
  `<p:txBody><a:bodyPr/><a:lstStyle/><a:p><a:endParaRPr lang="en-US"/></a:p></p:txBody></p:sp>`
/** A title and a content, both as the master has them. */
const LAYOUT =
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<p:sldLayout${declaredPrefixes('a r p')} type="obj">` +
  `<p:cSld name="Title and Content"><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr>` +
  `<p:grpSpPr/>${placeholder(2, 'Title', 'type="title"')}${placeholder(3, 'Content', 'idx="1"')}</p:spTree></p:cSld>` +
  `<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sldLayout>`

/**
 * Lengths are in EMU, 914,400 to an inch. The master's shapes end at 838,200 + 10,515,600 =
 * 11,353,800, which leaves the left margin of 838,200 on the right of a slide 12,192,000 wide,
 * too. withSlideSize finds these places by this exact order of tags and attributes.
 */
const placeOf = (x: number, y: number, width: number, height: number) =>
  `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="${height}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>`
const ACCENTS = ['156082', 'E97132', '196B24', '0F9ED5', 'A02B93', '4EA72E']
const COLORS: Readonly<Record<string, string>> = {
  dk1: '000000',
  lt1: 'FFFFFF',
  dk2: '333333',
  lt2: 'E8E8E8',
  ...Object.fromEntries(ACCENTS.map((color, index) => [`accent${index + 1}`, color])),
  hlink: '0563C1',
  folHlink: '954F72',
}
/**
 * Backgrounds and texts are mapped to the light and dark slots, while accent1 to accent6, hlink
 * and folHlink stand for themselves: 4 + 8 = 12 attributes.
 */
const COLOR_MAP = ['bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2"']
  .concat(Object.keys(COLORS).flatMap((slot) => (/^[ahf]/.test(slot) ? [`${slot}="${slot}"`] : [])))
  .join(' ')
/**
 * Sizes are in hundredths of a point, so 4400 is 44 points. The color tx1 leads through the color
 * map to dk1, and +mn-lt is the minor font of the theme.
 */
const textStyle = (name: string, size: number) =>
  `<p:${name}><a:lvl1pPr><a:defRPr sz="${size}"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:latin typeface="+mn-lt"/></a:defRPr></a:lvl1pPr></p:${name}>`
/** A title above a content, black on white. */
const MASTER =
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<p:sldMaster${declaredPrefixes('a r p')}><p:cSld>` +
  `<p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>` +
  `<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>` +
  placeholder(2, 'Title', 'type="title"', placeOf(838_200, 365_125, 10_515_600, 1_325_563)) +
  placeholder(3, 'Content', 'type="body" idx="1"', placeOf(838_200, 1_825_625, 10_515_600, 4_351_338)) +
  `</p:spTree></p:cSld><p:clrMap ${COLOR_MAP}/>` +
  `<p:txStyles>${textStyle('titleStyle', 4400)}${textStyle('bodyStyle', 2800)}${textStyle('otherStyle', 1800)}</p:txStyles></p:sldMaster>`

/** Without any master, the texts of slides have no place, so that nobody would see them. Tells whether one was missing. */
export function replaceLostMaster(editor: PackageEditor, deck: string): boolean {
  if (editor.paths(/(?:^|\/)slideMasters\/[^/]+\.xml$/i).length > 0) return false
  if (editor.paths(/(?:^|\/)slides\/[^/]+\.xml$/i).length === 0) return false
  // A fixed name will do here, as the check above found no part in such a folder. Themes can have
  // survived, so theirs needs a free path.
  const master = 'ppt/slideMasters/slideMaster1.xml'
  const theme = editor.freePath('ppt/theme/theme%.xml')
  const font = { latinTypeface: 'Calibri' }
  editor.add({ path: master, contentType: SLIDE_MASTER, content: MASTER })
  const content = writeTheme({ colors: COLORS }, { majorFont: font, minorFont: font })
  editor.add({ path: theme, contentType: `${OFFICE}theme+xml`, content })
  editor.relate(master, 'theme', theme)
  // Relationships to the lost master go first, which also frees the id that is used again below.
  for (const { kind, id } of editor.relationships(deck)) if (kind === 'slideMaster') editor.unrelate(deck, id)
  // The new master takes the id that the deck's list names first, so that this entry leads
  // somewhere again without a change to the deck's text.
  const named = /<p:sldMasterId\s[^>]*?r:id="([^"]+)"/.exec(editor.text(deck) ?? '')?.[1]
  editor.relate(deck, 'slideMaster', master, false, named)
  return true
}

/** Other programs show nothing of slides without a layout: those that lost theirs get one that has all from the master. */
export function replaceLostLayouts(editor: PackageEditor): void {
  const [master] = editor.paths(/(?:^|\/)slideMasters\/[^/]+\.xml$/i)
  const slides = editor
    .paths(/(?:^|\/)slides\/[^/]+\.xml$/i)
    .filter((slide) => editor.relatedPart(slide, 'slideLayout') === undefined)
  if (master === undefined || slides.length === 0) return
  // Before the new one, which may get the id of a lost one.
  const known = editor.relationshipsOf(master, 'slideLayout').map(([one]) => one)
  const path = editor.freePath('ppt/slideLayouts/slideLayout%.xml')
  editor.add({ path, contentType: SLIDE_LAYOUT, content: LAYOUT })
  editor.relate(path, 'slideMaster', master)
  // The master's list has to name the layout by the very id that this relationship got.
  const id = editor.relate(master, 'slideLayout', path)
  for (const slide of slides) editor.relate(slide, 'slideLayout', path)

  const text = editor.text(master) ?? ''
  const listed = Array.from(text.matchAll(/<p:sldLayoutId\s[^>]*?r:id="([^"]+)"[^>]*\/>/g))
  // Entries stay only if their id led to a layout before the new one came. If a dead entry names
  // rId3 and the new layout gets rId3, the dead one is dropped and the layout is listed once.
  const kept = listed.flatMap(([entry, one]) => (known.includes(one!) ? entry : []))
  const entry = `<p:sldLayoutId id="${LIST_ID}"${declaredPrefixes('r')} r:id="${id}"/>`
  const list = `<p:sldLayoutIdLst>${kept.join('')}${entry}</p:sldLayoutIdLst>`
  const bare = text.replace(/<p:sldLayoutIdLst\s*(?:\/>|>.*?<\/p:sldLayoutIdLst>)/s, '')
  // The schema wants the list right behind the color map, so the old list is cut out wherever it
  // was and the new one is put there.
  editor.write(
    master,
    bare.replace(/<p:clrMap\s[^>]*?(?:\/>|>.*?<\/p:clrMap>)/s, (map) => map + list),
  )
}
