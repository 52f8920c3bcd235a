/** What ties parts to a package or to each other, as packages in the transitional dialect write it. */
export const RelationshipTypes = {
  OfficeDocument: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument',
  FontTable: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/fontTable',
  Image: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image',
  Numbering: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering',
  Styles: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/styles',
  StylesWithEffects: 'http://schemas.microsoft.com/office/2007/relationships/stylesWithEffects',
  Theme: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/theme',
  Settings: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/settings',
  WebSettings: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/webSettings',
  Hyperlink: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/hyperlink',
  Footnotes: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/footnotes',
  Endnotes: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/endnotes',
  Footer: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/footer',
  Header: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/header',
  ExtendedProperties: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/extended-properties',
  CoreProperties: 'http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties',
  CustomProperties: 'http://schemas.openxmlformats.org/package/2006/relationships/metadata/custom-properties',
  Comments: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/comments',
  CommentAuthors: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/commentAuthors',
  CommentsExtended: 'http://schemas.microsoft.com/office/2011/relationships/commentsExtended',
  AltChunk: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/aFChunk',
  Slide: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide',
  SlideLayout: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slideLayout',
  SlideMaster: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slideMaster',
  NotesSlide: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/notesSlide',
  NotesMaster: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/notesMaster',
  HandoutMaster: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/handoutMaster',
  PresentationProperties: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/presProps',
  ViewProperties: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/viewProps',
  VbaProject: 'http://schemas.microsoft.com/office/2006/relationships/vbaProject',
  CustomXml: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/customXml',
  Tags: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/tags',
  Control: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/control',
  ContentPart: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/contentPart',
  TableStyles: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/tableStyles',
  Chart: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/chart',
  ChartStyle: 'http://schemas.microsoft.com/office/2011/relationships/chartStyle',
  ChartColorStyle: 'http://schemas.microsoft.com/office/2011/relationships/chartColorStyle',
  ChartUserShapes: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/chartUserShapes',
  DiagramData: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/diagramData',
  DiagramLayout: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/diagramLayout',
  DiagramQuickStyle: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/diagramQuickStyle',
  DiagramColors: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/diagramColors',
  DiagramDrawing: 'http://schemas.microsoft.com/office/2007/relationships/diagramDrawing',
} as const

/** The namespace of attributes that name a relationship, such as `r:id`; types of office relationships begin with it. */
export const OFFICE_DOCUMENT_RELATIONSHIPS_NS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

/** The same in documents of the strict dialect. */
export const STRICT_RELATIONSHIPS_NS = 'http://purl.oclc.org/ooxml/officeDocument/relationships'

/**
 * The last word of a type, such as "worksheet": it says what is meant in both dialects of the standard and in the
 * extensions of it.
 */
export function relationshipKind(type: string): string {
  // With no slash, `lastIndexOf` gives -1, the slice starts at 0 and the whole string comes back;
  // a type that ends in a slash gives an empty string. The case is kept and the result is the word
  // in the address, not the key in `RelationshipTypes`: `AltChunk` gives "aFChunk",
  // `PresentationProperties` gives "presProps" and `ExtendedProperties` gives
  // "extended-properties". Compare with those spellings. Since all before the last slash is
  // dropped, types from different namespaces that share the last word can't be told apart by the
  // result.
  return type.slice(type.lastIndexOf('/') + 1)
}
