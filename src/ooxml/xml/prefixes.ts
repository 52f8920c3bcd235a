/** The prefixes that office documents use by custom, in the order in which missing ones are declared. */
export const OOXML_PREFIX_NAMESPACES: Readonly<Record<string, string>> = {
  a: 'http://schemas.openxmlformats.org/drawingml/2006/main',
  a14: 'http://schemas.microsoft.com/office/drawing/2010/main',
  a15: 'http://schemas.microsoft.com/office/drawing/2012/main',
  a16: 'http://schemas.microsoft.com/office/drawing/2014/main',
  asvg: 'http://schemas.microsoft.com/office/drawing/2016/SVG/main',
  c: 'http://schemas.openxmlformats.org/drawingml/2006/chart',
  c15: 'http://schemas.microsoft.com/office/drawing/2012/chart',
  c16: 'http://schemas.microsoft.com/office/drawing/2014/chart',
  cp: 'http://schemas.openxmlformats.org/package/2006/metadata/core-properties',
  cs: 'http://schemas.microsoft.com/office/drawing/2012/chartStyle',
  cx: 'http://schemas.microsoft.com/office/drawing/2014/chartex',
  dc: 'http://purl.org/dc/elements/1.1/',
  dcterms: 'http://purl.org/dc/terms/',
  dgm: 'http://schemas.openxmlformats.org/drawingml/2006/diagram',
  m: 'http://schemas.openxmlformats.org/officeDocument/2006/math',
  mc: 'http://schemas.openxmlformats.org/markup-compatibility/2006',
  o: 'urn:schemas-microsoft-com:office:office',
  p: 'http://schemas.openxmlformats.org/presentationml/2006/main',
  p14: 'http://schemas.microsoft.com/office/powerpoint/2010/main',
  p15: 'http://schemas.microsoft.com/office/powerpoint/2012/main',
  pic: 'http://schemas.openxmlformats.org/drawingml/2006/picture',
  r: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships',
  v: 'urn:schemas-microsoft-com:vml',
  vt: 'http://schemas.openxmlformats.org/officeDocument/2006/docPropsVTypes',
  w: 'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  w14: 'http://schemas.microsoft.com/office/word/2010/wordml',
  w15: 'http://schemas.microsoft.com/office/word/2012/wordml',
  w16: 'http://schemas.microsoft.com/office/word/2018/wordml',
  wp: 'http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing',
  wp14: 'http://schemas.microsoft.com/office/word/2010/wordprocessingDrawing',
  wpc: 'http://schemas.microsoft.com/office/word/2010/wordprocessingCanvas',
  wpg: 'http://schemas.microsoft.com/office/word/2010/wordprocessingGroup',
  wps: 'http://schemas.microsoft.com/office/word/2010/wordprocessingShape',
  x: 'http://schemas.openxmlformats.org/spreadsheetml/2006/main',
  x14: 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main',
  x15: 'http://schemas.microsoft.com/office/spreadsheetml/2010/11/main',
  xdr: 'http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing',
}

/**
 * Declares the customary prefixes that a text uses but whose root element doesn't declare; some writers leave them
 * out. The text stays the same when none is missing.
 */
export function repairMissingNamespaceDeclarations(text: string): string {
  // A name must follow the `<` directly, so `<?xml` and `<!--` don't match. The lookahead makes
  // sure that the name is matched to its end.
  const root = /<((?:[A-Za-z_][\w.-]*:)?[A-Za-z_][\w.-]*)(?=[\s>/])/.exec(text)
  // Without an element there is nowhere to put a declaration.
  if (!root) return text
  // The place for new declarations, right behind the root's name: 4 for a text that begins with
  // `<w:p>`.
  const nameEnd = root.index + root[0].length
  const close = text.indexOf('>', nameEnd)
  // When no `>` follows, only the name is looked at, and nothing counts as declared.
  const rootTag = text.slice(root.index, close < 0 ? nameEnd : close)
  // Takes prefixes of elements and of attributes: `<w:p r:id="1"/>` gives w and r. Words in a text
  // such as " a:b" count as well, which at worst adds a declaration that nothing uses. `xmlns`
  // itself gets in too, but the table below doesn't have it.
  const used = new Set(Array.from(text.matchAll(/(?:<\/?|\s)([A-Za-z_][\w.-]*):[A-Za-z_]/g), (match) => match[1]!))
  // Whatever namespace the root gives a prefix, it isn't declared again: the same attribute twice
  // would make the tag malformed. A prefix that is declared only further down counts as missing;
  // its inner declaration still holds there.
  const declared = new Set(Array.from(rootTag.matchAll(/\sxmlns:([\w.-]+)\s*=/g), (match) => match[1]!))
  // Goes through the table and not through the used prefixes, so the order is fixed and unknown
  // prefixes are left alone. With w, r and foo used and w declared, only r is added.
  const missing = Object.entries(OOXML_PREFIX_NAMESPACES)
    .filter(([prefix]) => used.has(prefix) && !declared.has(prefix))
    .map(([prefix, uri]) => ` xmlns:${prefix}="${uri}"`)
  // Each declaration brings its own blank before it, so the root's attributes can follow as they
  // were: `<w:p r:id="1"/>` becomes `<w:p xmlns:r="…" xmlns:w="…" r:id="1"/>`.
  return text.slice(0, nameEnd) + missing.join('') + text.slice(nameEnd)
}
