const OFFICE = 'http://schemas.openxmlformats.org'
const STRICT = 'http://purl.oclc.org/ooxml'

/** What every office program means by these prefixes, in both dialects of the standard. */
const BY_PREFIX: Readonly<Record<string, readonly string[]>> = {
  a: [`${OFFICE}/drawingml/2006/main`, `${STRICT}/drawingml/main`],
  p: [`${OFFICE}/presentationml/2006/main`, `${STRICT}/presentationml/main`],
  r: [`${OFFICE}/officeDocument/2006/relationships`, `${STRICT}/officeDocument/relationships`],
  w: [`${OFFICE}/wordprocessingml/2006/main`, `${STRICT}/wordprocessingml/main`],
}
const SHEET = [`${OFFICE}/spreadsheetml/2006/main`, `${STRICT}/spreadsheetml/main`]
/** The same for elements that documents begin with and that have no prefix. */
const BY_ROOT: Readonly<Record<string, readonly string[]>> = {
  Relationships: [`${OFFICE}/package/2006/relationships`],
  Types: [`${OFFICE}/package/2006/content-types`],
  sst: SHEET,
  styleSheet: SHEET,
  workbook: SHEET,
  worksheet: SHEET,
}

/**
 * The tag that a part begins with, with the namespaces that it must mean: a single wrong letter in one hides everything
 * that belongs to it.
 */
export function withKnownNamespaces(tag: string): string {
  const [, root = ''] = /^<([^\s/>]+)/.exec(tag) ?? []
  return tag.replace(/(\sxmlns(?::([\w.-]+))?\s*=\s*)(["'])(.*?)\3/g, (whole, start, prefix, quote, uri) => {
    const meant = prefix === undefined ? BY_ROOT[root] : BY_PREFIX[prefix]
    return !meant || meant.includes(uri) ? whole : `${start}${quote}${meant[0]}${quote}`
  })
}
