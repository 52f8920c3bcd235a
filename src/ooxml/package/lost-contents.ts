import { attributeText, decodeXmlEntities } from '../xml/characters'
import { declaredPrefixes } from '../xml/namespaces'
import type { OpenXmlPackage } from './open-package'
import type { PackageEditor } from './package-editor'
import { relationshipPartPathForSourcePart } from './part-paths'

/** How a part lists what people see of a document: its slides, sheets or pages. */
interface Contents {
  /** What is listed, by the word of its content type and relationships. */
  readonly kind: string
  readonly relationship?: string
  /** The elements that lead there. */
  readonly link: string
  readonly list: string
  /** What stands before the list in its part. */
  readonly before?: string
  /** An entry without its prefix; `id` are the attributes that lead to what it lists. */
  entry(number: number, id: string, name: string): string
}

const CONTENTS: Readonly<Record<string, Contents>> = {
  presentation: {
    kind: 'slide',
    link: 'sldId',
    list: 'sldIdLst',
    before: 'sldMasterIdLst|notesMasterIdLst|handoutMasterIdLst',
    entry: (number, id) => `sldId id="${1_000_000 + number}"${id}/>`,
  },
  workbook: {
    kind: 'worksheet',
    link: 'sheet',
    list: 'sheets',
    before: 'fileVersion|fileSharing|workbookPr|workbookProtection|bookViews',
    entry: (number, id, name) => `sheet name="${attributeText(name)}" sheetId="${10_000 + number}"${id}/>`,
  },
  Pages: {
    kind: 'page',
    relationship: 'http://schemas.microsoft.com/visio/2010/relationships/page',
    link: 'Rel',
    list: 'Pages',
    entry: (number, id) =>
      `Page ID="${10_000 + number}" NameU="Page-${number}" Name="Page-${number}"><PageSheet></PageSheet><Rel${id}/></Page>`,
  },
}

/** The roots of such lists, by the content types of their parts. */
const ROOTS: readonly (readonly [type: RegExp, markup: string])[] = [
  [/(?:presentationml|ms-powerpoint)\..*main\+xml$/, `p:presentation${declaredPrefixes('a r p')}`],
  [
    /(?:spreadsheetml|ms-excel)\..*main\+xml$/,
    'workbook xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"',
  ],
  [/visio\.pages\+xml$/, 'Pages xmlns="http://schemas.microsoft.com/office/visio/2012/main"'],
]

/** A list without entries, for a part of that type. */
function emptyList(type: string): string | undefined {
  const [, markup] = ROOTS.find(([types]) => types.test(type)) ?? []
  if (markup === undefined) return undefined
  const [name] = markup.split(' ', 1)
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<${markup}></${name}>`
}

/** A list that lost its first bytes begins anew, without entries. Tells whether the part is one. */
export function beginListAnew(editor: PackageEditor, path: string): boolean {
  const list = emptyList(editor.contentType(path))
  if (list !== undefined) editor.write(path, list)
  return list !== undefined
}

/** Where nearly all programs put slides and sheets, and the list of them. */
const USUAL_PLACES = [
  [/^ppt\/slides\/slide\d+\.xml$/i, 'ppt/presentation.xml', 'presentationml.presentation.main+xml'],
  [/^xl\/worksheets\/sheet\d+\.xml$/i, 'xl/workbook.xml', 'spreadsheetml.sheet.main+xml'],
] as const

/** An empty list for the slides or sheets of a package without a main part. `lost` are parts of which nothing can be read. */
export function missingList(file: OpenXmlPackage, lost: readonly string[]): { path: string; text: string } | undefined {
  const names = [...file.entries.keys()].filter((name) => !lost.includes(name))
  const [, path, type] = USUAL_PLACES.find(([place]) => names.some((name) => place.test(name))) ?? []
  const isMain = (name: string) =>
    name === file.mainPart || name.toLowerCase() === path || /[./]main\+xml$/.test(file.contentType(name))
  return path === undefined || names.some(isMain) ? undefined : { path, text: emptyList(type!)! }
}

/**
 * Ties a drawing to the list of its pages again, where only the way there is lost, or begins a new list, where there are
 * pages. Gives the list's path.
 */
export function findLostPages(editor: PackageEditor, main: string): string | undefined {
  if (!editor.contentType(main).includes('visio') || editor.relatedPart(main, 'pages') !== undefined) return undefined
  const [page] = editor.paths(/(?:^|\/)pages\/page\d+\.xml$/i)
  if (page === undefined) return undefined
  const path = page.replace(/[^/]*$/, 'pages.xml')
  const contentType = 'application/vnd.ms-visio.pages+xml'
  if (!editor.has(path)) editor.add({ path, contentType, content: emptyList(contentType)! })
  for (const [id, part] of editor.relationshipsOf(main)) if (part === path) editor.unrelate(main, id)
  editor.relate(main, 'http://schemas.microsoft.com/visio/2010/relationships/pages', path)
  return path
}

/**
 * Where the list of slides, sheets or pages was damaged, those that it doesn't name any more come after the others. They
 * are there, but nobody would see them, and saving would lose them.
 */
export function listLostContents(editor: PackageEditor, file: OpenXmlPackage, damaged: readonly string[]): void {
  const main = file.mainPart
  if (main === undefined) return
  for (const path of [main, editor.relatedPart(main, 'pages')]) {
    if (path === undefined || ![path, relationshipPartPathForSourcePart(path)].some((one) => damaged.includes(one)))
      continue
    const text = editor.text(path) ?? ''
    const [start, prefix = '', root] = /<([\w.-]+:)?(\w+)[^>]*>/.exec(text) ?? []
    const contents = CONTENTS[root ?? '']
    if (!contents) continue
    const { kind, link } = contents
    const named = Array.from(
      text.matchAll(new RegExp(`<${prefix}${link}\\s(?:[^>]*\\s)?[\\w.-]+:id\\s*=\\s*["']([^"']+)["']`, 'g')),
      ([, id]) => id!,
    )
    relateLost(editor, file, path, contents, named)

    const parts = byNumber(editor.relationshipsOf(path, kind), ([, part]) => part)
    const ids = parts.flatMap(([id]) => (named.includes(id) ? [] : [`${declaredPrefixes('r')} r:id="${id}"`]))
    const names = sheetNames(editor, parts.length)
    const numbers = parts.flatMap(([id], index) => (named.includes(id) ? [] : [index + 1]))
    // A page that broke off has lost its way only.
    const linked = text.replaceAll(/<Page\s.*?<\/Page>/gs, (page) => {
      if (root !== 'Pages' || /<Rel\s/.test(page) || ids.length === 0) return page
      numbers.shift()
      return page.replace('</Page>', `<Rel${ids.shift()}/></Page>`)
    })
    const entries = ids.map((id, index) => {
      const number = numbers[index]!
      const name = names[number - 1]
      const isFree = name !== undefined && !text.includes(` name="${attributeText(name)}"`)
      return `<${prefix}${contents.entry(number, id, isFree ? name : `Sheet${number}`)}`
    })
    const whole = entries.length > 0 ? withEntries(linked, entries.join(''), start!, prefix, contents) : linked
    const sized =
      root === 'Pages'
        ? withPageSizes(whole)
        : root === 'workbook'
          ? whole
          : withMasters(
              withSlideSize(whole, prefix, editor),
              start!,
              prefix,
              editor.relationshipsOf(path, 'slideMaster'),
            )
    if (sized !== text) editor.write(path, sized)
  }
}

/** Other programs show nothing of a page without a size. Letter paper is what they begin with. */
const withPageSizes = (text: string): string =>
  text.replaceAll(/<Page\s.*?<\/Page>/gs, (page) =>
    /\sN=["']PageWidth/.test(page)
      ? page
      : page.replace(
          /<PageSheet(?:\s[^>]*[^>/])?>/,
          (sheet) => `${sheet}<Cell N="PageWidth" V="8.5"/><Cell N="PageHeight" V="11"/>`,
        ),
  )

/** Usual sizes of slides, the smallest first. */
const SLIDE_SIZES = [
  [9_144_000, 5_143_500],
  [9_144_000, 6_858_000],
  [6_858_000, 9_144_000],
  [7_559_675, 10_691_813],
  [12_192_000, 6_858_000],
] as const

/** Other programs don't open a deck without the size of its slides: the first usual one that holds the texts of its layouts. */
function withSlideSize(text: string, prefix: string, editor: PackageEditor): string {
  let sized = text
  if (!text.includes(`<${prefix}sldSz`)) {
    let [right, bottom] = [0, 0]
    for (const path of editor.paths(/(?:^|\/)slide(?:Master|Layout)\d*\.xml$/i)) {
      const places = editor
        .text(path)!
        .matchAll(/<p:ph\b(?:(?!<\/p:sp>).)*?<a:off x="(\d+)" y="(\d+)"\/>\s*<a:ext cx="(\d+)" cy="(\d+)"/gs)
      for (const [, x, y, width, height] of places) {
        right = Math.max(right, Number(x) + Number(width))
        bottom = Math.max(bottom, Number(y) + Number(height))
      }
    }
    const [width, height] =
      SLIDE_SIZES.find(([cx, cy]) => right > 0 && right <= cx && bottom <= cy) ?? SLIDE_SIZES.at(-1)!
    sized = sized.replace(`</${prefix}sldIdLst>`, (end) => `${end}<${prefix}sldSz cx="${width}" cy="${height}"/>`)
  }
  if (text.includes(`<${prefix}notesSz`)) return sized
  return sized.replace(
    new RegExp(`<${prefix}sldSz\\b[^>]*>`),
    (size) => `${size}<${prefix}notesSz cx="6858000" cy="9144000"/>`,
  )
}

/** Other programs don't open a deck that names none of its masters. */
function withMasters(
  text: string,
  start: string,
  prefix: string,
  masters: readonly [id: string, part: string][],
): string {
  if (masters.length === 0 || text.includes(`<${prefix}sldMasterId `)) return text
  const entries = masters.map(
    ([id], index) => `<${prefix}sldMasterId id="${4_000_000_000 + index}"${declaredPrefixes('r')} r:id="${id}"/>`,
  )
  return text
    .replace(new RegExp(`<${prefix}sldMasterIdLst\\s*(?:/>|>\\s*</${prefix}sldMasterIdLst>)`), '')
    .replace(start, () => `${start}<${prefix}sldMasterIdLst>${entries.join('')}</${prefix}sldMasterIdLst>`)
}

const byNumber = <Item>(items: readonly Item[], path: (item: Item) => string): Item[] =>
  items.toSorted((one, other) => path(one).localeCompare(path(other), 'en', { numeric: true }))

/** Ties parts that no relationship leads to any more to the places that still name one. */
function relateLost(
  editor: PackageEditor,
  file: OpenXmlPackage,
  path: string,
  { kind, relationship = kind }: Contents,
  named: readonly string[],
): void {
  const known = editor.relationshipsOf(path)
  const waiting = named.filter((id) => !known.some(([one]) => one === id))
  const parts = editor
    .paths(/\.xml$/i)
    .filter((part) => file.contentType(part).endsWith(`.${kind}+xml`) && !known.some(([, one]) => one === part))
  for (const part of byNumber(parts, (one) => one)) editor.relate(path, relationship, part, false, waiting.shift())
}

/** The document's properties repeat the names of its sheets. */
function sheetNames(editor: PackageEditor, count: number): readonly string[] {
  const titles = /<TitlesOfParts>.*?<\/TitlesOfParts>/s.exec(editor.text('docProps/app.xml') ?? '')?.[0] ?? ''
  const names = Array.from(titles.matchAll(/<vt:lpstr>([^<]*)</g), ([, name]) => decodeXmlEntities(name!))
  return names.length < count ? [] : names
}

function withEntries(text: string, entries: string, start: string, prefix: string, { list, before }: Contents): string {
  const end = `</${prefix}${list}>`
  if (text.includes(end)) return text.replace(end, () => entries + end)
  const last = [...text.matchAll(new RegExp(`</?${prefix}(?:${before})\\b[^>]*>`, 'g'))].at(-1)
  const at = last ? last.index + last[0].length : text.indexOf(start) + start.length
  return `${text.slice(0, at)}<${prefix}${list}>${entries}${end}${text.slice(at)}`
}
