/*
 * Rebuilds the text of [Content_Types].xml from what else the package tells. The beginning of the
 * main part gives the format, and typeOf turns the word of a relationship or a file name into a
 * content type for that format. Relationships are read first, names then fill the gaps in the main
 * part's folder, and the main part itself comes last. What still has no type of its own is covered
 * by the default for its ending.
 */
import { attributeText } from '../xml/characters'
import { CONTENT_TYPES_NAMESPACE_URI } from '../xml/namespaces'
import type { OpenXmlPackage } from './open-package'

const OFFICE = 'application/vnd.openxmlformats-officedocument.'

/** What the main part of each format begins with, its word in content types, and the main part's own type. */
const FORMATS: readonly (readonly [root: RegExp, format: string, main: string, withMacros: string])[] = [
  [/<(?:\w+:)?document\b/, 'wordprocessingml', 'document', 'application/vnd.ms-word.document'],
  [/<(?:\w+:)?workbook\b/, 'spreadsheetml', 'sheet', 'application/vnd.ms-excel.sheet'],
  [/<(?:\w+:)?presentation\b/, 'presentationml', 'presentation', 'application/vnd.ms-powerpoint.presentation'],
]

/** Parts whose type is named like their relationship, behind the format's word. */
const OF_FORMAT =
  /^(?:styles|settings|webSettings|fontTable|numbering|footnotes|endnotes|comments|commentsExtended|commentsIds|people|header|footer|worksheet|chartsheet|sharedStrings|table|calcChain|externalLink|pivotTable|pivotCacheDefinition|pivotCacheRecords|slide|slideLayout|slideMaster|notesSlide|notesMaster|handoutMaster|presProps|viewProps|tableStyles|commentAuthors|tags)$/
/**
 * Consulted only where no format was recognized. The word "comments" is in both lists, so the
 * format decides which type it gets.
 */
const OF_VISIO = /^(?:masters?|pages?|windows|comments|solutions?)$/

/** Of all other parts, by their relationship. */
const OTHERS: Readonly<Record<string, string>> = {
  theme: `${OFFICE}theme+xml`,
  themeOverride: `${OFFICE}themeOverride+xml`,
  drawing: `${OFFICE}drawing+xml`,
  chart: `${OFFICE}drawingml.chart+xml`,
  chartUserShapes: `${OFFICE}drawingml.chartshapes+xml`,
  diagramData: `${OFFICE}drawingml.diagramData+xml`,
  diagramLayout: `${OFFICE}drawingml.diagramLayout+xml`,
  diagramQuickStyle: `${OFFICE}drawingml.diagramStyle+xml`,
  diagramColors: `${OFFICE}drawingml.diagramColors+xml`,
  diagramDrawing: 'application/vnd.ms-office.drawingml.diagramDrawing+xml',
  chartStyle: 'application/vnd.ms-office.chartstyle+xml',
  chartColorStyle: 'application/vnd.ms-office.chartcolorstyle+xml',
  stylesWithEffects: 'application/vnd.ms-word.stylesWithEffects+xml',
  chartEx: 'application/vnd.ms-office.chartex+xml',
  ctrlProp: 'application/vnd.ms-excel.controlproperties+xml',
  glossaryDocument: `${OFFICE}wordprocessingml.document.glossary+xml`,
  oleObject: `${OFFICE}oleObject`,
  person: 'application/vnd.ms-excel.person+xml',
  sheetMetadata: `${OFFICE}spreadsheetml.sheetMetadata+xml`,
  slicer: 'application/vnd.ms-excel.slicer+xml',
  slicerCache: 'application/vnd.ms-excel.slicerCache+xml',
  threadedComment: 'application/vnd.ms-excel.threadedcomments+xml',
  vbaProject: 'application/vnd.ms-office.vbaProject',
  customXmlProps: `${OFFICE}customXmlProperties+xml`,
  'extended-properties': `${OFFICE}extended-properties+xml`,
  'custom-properties': `${OFFICE}custom-properties+xml`,
  'core-properties': 'application/vnd.openxmlformats-package.core-properties+xml',
}

/** By the ending of a part's name. */
const DEFAULTS: Readonly<Record<string, string>> = {
  rels: 'application/vnd.openxmlformats-package.relationships+xml',
  xml: 'application/xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  svg: 'image/svg+xml',
  emf: 'image/x-emf',
  wmf: 'image/x-wmf',
  vml: `${OFFICE}vmlDrawing`,
  xlsx: `${OFFICE}spreadsheetml.sheet`,
  docx: `${OFFICE}wordprocessingml.document`,
  pptx: `${OFFICE}presentationml.presentation`,
  odttf: `${OFFICE}obfuscatedFont`,
  fntdata: 'application/x-fontdata',
  mp4: 'video/mp4',
  mp3: 'audio/mpeg',
}

/** Main parts by the name that nearly all programs give them. */
const MAIN_PARTS = ['word/document.xml', 'xl/workbook.xml', 'ppt/presentation.xml', 'visio/document.xml'] as const

/** What a part is by its name, such as "header" for "word/header2.xml". */
function kindByName(path: string): string {
  // Takes the letters right before the number and the ending. Sheets are the exception, as their
  // files are called "sheet1.xml" but their relationships and types say "worksheet". A name that
  // doesn't fit gives an empty word, for which typeOf has no type.
  const word = /([a-z]+)\d*\.xml$/i.exec(path)?.[1] ?? ''
  return word === 'sheet' ? 'worksheet' : word
}

/**
 * The list of the parts' types, made anew for a package that has lost it: relationships tell what each part is, and names
 * where those are lost, too. Other programs don't open a package without it.
 */
export function lostTypes(file: OpenXmlPackage): string {
  // The usual names are tried only if the package can't tell its main part, and the entry's own
  // spelling of the name is what counts from here on.
  const main = file.mainPart ?? MAIN_PARTS.map((path) => file.get(path)?.name).find((path) => path !== undefined)
  const beginning = main === undefined ? '' : (file.load(main) ?? '').slice(0, 4096)
  // Without a match the format stays empty, and typeOf then answers with the types of Visio.
  const [, format = '', mainWord = '', withMacros = ''] = FORMATS.find(([root]) => root.test(beginning)) ?? []
  const hasMacros = main !== undefined && file.relatedPart(main, 'vbaProject') !== undefined
  // Gives undefined for a word it doesn't know, such as "image"; such a part gets no entry of its
  // own and falls back to its ending.
  const typeOf = (kind: string) => {
    // This word means the main part of a drawing whatever the format is, so callers must not pass
    // it for "word/document.xml".
    if (kind === 'document') return `application/vnd.ms-visio.drawing.${hasMacros ? 'macroEnabled.' : ''}main+xml`
    if (!format && OF_VISIO.test(kind)) return `application/vnd.ms-visio.${kind}+xml`
    if (!format) return OTHERS[kind]
    // A workbook without macros gets OFFICE + "spreadsheetml.sheet.main+xml", one with macros
    // "application/vnd.ms-excel.sheet.macroEnabled.main+xml".
    if (kind === 'officeDocument')
      return hasMacros ? `${withMacros}.macroEnabled.main+xml` : `${OFFICE}${format}.${mainWord}.main+xml`
    if (kind === 'printerSettings') return `${OFFICE}${format}.printerSettings`
    return OF_FORMAT.test(kind) ? `${OFFICE}${format}.${kind}+xml` : OTHERS[kind]
  }
  const types = new Map<string, string>()
  const endings = new Set(['rels', 'xml'])
  // The null stands for the package itself, whose relationships lead to the main part and the
  // properties. Folder entries, which end in a slash, have no relationships to load.
  for (const source of [null, ...file.entries.keys()]) {
    // Whatever follows the last dot, in lower case: "word/media/image1.PNG" gives "png". For a
    // folder this is empty and is filtered out below.
    if (source !== null) endings.add(/[^./]*$/.exec(source)![0].toLowerCase())
    for (const { kind, partPath } of source?.endsWith('/') ? [] : file.loadRelationships(source)) {
      const type = partPath === undefined ? undefined : typeOf(kind)
      if (type) types.set(partPath!, type)
    }
  }
  if (main !== undefined) {
    const folder = main.slice(0, main.lastIndexOf('/') + 1)
    for (const path of file.entries.keys()) {
      const kind = kindByName(path)
      // Skips "document", which typeOf would take for a drawing; the main part gets its type after
      // the loop.
      const type = kind === 'document' ? undefined : typeOf(kind)
      // A type from a relationship is never replaced by a guess from the name. Names count only
      // within the main part's folder, such as "word/", because the words belong to its format.
      if (type && !types.has(path) && path.startsWith(folder)) types.set(path, type)
    }
    // Both words give a type in their case, so the result is never undefined here.
    if (!types.has(main)) types.set(main, typeOf(format ? 'officeDocument' : 'document')!)
  }
  const defaults = [...endings].filter(Boolean).map((ending) => {
    // Each ending needs some default, or parts without an override would have no type at all.
    const type = DEFAULTS[ending] ?? 'application/octet-stream'
    return `<Default Extension="${attributeText(ending)}" ContentType="${type}"/>`
  })
  // An override wins over the default of its ending, so "word/styles.xml" isn't just
  // "application/xml". Part names begin with a slash here, while the paths in the map have none.
  const overrides = Array.from(
    types,
    ([path, type]) => `<Override PartName="/${attributeText(path)}" ContentType="${type}"/>`,
  )
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<Types xmlns="${CONTENT_TYPES_NAMESPACE_URI}">${defaults.join('')}${overrides.join('')}</Types>`
}
