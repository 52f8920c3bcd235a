/*
 * Reads an office part into an element tree whose names don't depend on the prefixes or the
 * dialect of the file. Two tables list namespaces by our prefix, those with two dialects and those
 * with one. They are turned round for the scanner, which looks prefixes up by namespace, and read
 * directly by officeNamespaceOf to get back from prefix to namespace.
 */
import { readXmlElement, type XmlElement } from './element-tree'
import { XmlScanner } from './scanner'

const OFFICE = 'http://schemas.openxmlformats.org'
/**
 * Swapping the base isn't enough to get a strict name: the year goes too, and
 * `extended-properties` becomes `extendedProperties`. That is why the pairs are written out.
 */
const STRICT = 'http://purl.oclc.org/ooxml'
const MICROSOFT = 'http://schemas.microsoft.com/office'

/** Namespaces that both dialects of the standard have, by the prefix that we know them by. */
const DIALECTS: Readonly<Record<string, readonly [transitional: string, strict: string]>> = {
  p: [`${OFFICE}/presentationml/2006/main`, `${STRICT}/presentationml/main`],
  a: [`${OFFICE}/drawingml/2006/main`, `${STRICT}/drawingml/main`],
  r: [`${OFFICE}/officeDocument/2006/relationships`, `${STRICT}/officeDocument/relationships`],
  m: [`${OFFICE}/officeDocument/2006/math`, `${STRICT}/officeDocument/math`],
  c: [`${OFFICE}/drawingml/2006/chart`, `${STRICT}/drawingml/chart`],
  dgm: [`${OFFICE}/drawingml/2006/diagram`, `${STRICT}/drawingml/diagram`],
  ep: [`${OFFICE}/officeDocument/2006/extended-properties`, `${STRICT}/officeDocument/extendedProperties`],
  cp: [`${OFFICE}/officeDocument/2006/custom-properties`, `${STRICT}/officeDocument/customProperties`],
  vt: [`${OFFICE}/officeDocument/2006/docPropsVTypes`, `${STRICT}/officeDocument/docPropsVTypes`],
}

/**
 * The core properties are `core` here because `cp` above stands for the custom properties.
 * namespaces.ts uses `cp` for the core properties and `op` for the custom ones, so names from the
 * two can't be mixed.
 */
const SINGLE: Readonly<Record<string, string>> = {
  mc: `${OFFICE}/markup-compatibility/2006`,
  p14: `${MICROSOFT}/powerpoint/2010/main`,
  p15: `${MICROSOFT}/powerpoint/2012/main`,
  p159: `${MICROSOFT}/powerpoint/2015/09/main`,
  p188: `${MICROSOFT}/powerpoint/2018/8/main`,
  a14: `${MICROSOFT}/drawing/2010/main`,
  a16: `${MICROSOFT}/drawing/2014/main`,
  adec: `${MICROSOFT}/drawing/2017/decorative`,
  ahyp: `${MICROSOFT}/drawing/2018/hyperlinkcolor`,
  asvg: `${MICROSOFT}/drawing/2016/SVG/main`,
  dsp: `${MICROSOFT}/drawing/2008/diagram`,
  cx: `${MICROSOFT}/drawing/2014/chartex`,
  dc: 'http://purl.org/dc/elements/1.1/',
  dcterms: 'http://purl.org/dc/terms/',
  core: `${OFFICE}/package/2006/metadata/core-properties`,
}

/**
 * Both names of a pair lead to the same prefix: a slide's elements are `p:…` in either dialect.
 */
const PREFIXES: Readonly<Record<string, string>> = Object.fromEntries([
  ...Object.entries(DIALECTS).flatMap(([prefix, names]) => names.map((name) => [name, prefix])),
  ...Object.entries(SINGLE).map(([prefix, name]) => [name, prefix]),
])

/** The namespace that one of our prefixes stands for in a document's dialect. */
export const officeNamespaceOf = (prefix: string, isStrict: boolean): string | undefined =>
  DIALECTS[prefix]?.[isStrict ? 1 : 0] ?? SINGLE[prefix]

/** Nesting beyond this is an attack, not a document. */
const MAX_DEPTH = 1024

/** The root element of a part, with these prefixes whatever the file uses. */
export function parseOfficeElement(source: string): XmlElement {
  const xml = new XmlScanner(source, { prefixes: PREFIXES, maxDepth: MAX_DEPTH })
  // Whatever stands before the root, such as the declaration or comments, is passed over. The
  // scanner stands on the root's start when it is handed on.
  while (xml.next()) if (xml.kind === 'start') return readXmlElement(xml)
  // Reached when the scanner comes to its end without a start tag, as with a text that holds only
  // a comment.
  throw new Error('The XML part is empty')
}
