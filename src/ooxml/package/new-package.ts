import { writeZip } from '../zip/writer'
import { createZipEntry } from '../zip/entry'

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** A part of XML, without the declaration that begins it. */
export interface NewPackagePart {
  readonly path: string
  readonly type: string
  readonly text: string
}

/** A part in the folder of the main one, which refers to it. */
export interface NewRelatedPart extends NewPackagePart {
  /** The relationship's type: the last word of an office one, such as "styles", else the whole address. */
  readonly kind: string
}

/** The package of a new document. The main part knows the others as `rId1`, `rId2` and so on, in their order. */
export function createOfficePackage(main: NewPackagePart, parts: readonly NewRelatedPart[]): Uint8Array<ArrayBuffer> {
  const slash = main.path.lastIndexOf('/') + 1
  const folder = main.path.slice(0, slash)
  const relationships = parts.map(({ path, kind }, index) => {
    const type = kind.includes(':') ? kind : `${OFFICE}/${kind}`
    return `<Relationship Id="rId${index + 1}" Type="${type}" Target="${path.replace(folder, '')}"/>`
  })
  const overrides = [main, ...parts].map(({ path, type }) => `<Override PartName="/${path}" ContentType="${type}"/>`)
  const texts = {
    '[Content_Types].xml':
      `<Types xmlns="${PACKAGE}/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      `<Default Extension="xml" ContentType="application/xml"/>${overrides.join('')}` +
      '<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>' +
      '</Types>',
    '_rels/.rels':
      `<Relationships xmlns="${PACKAGE}/relationships">` +
      `<Relationship Id="rId1" Type="${OFFICE}/officeDocument" Target="${main.path}"/>` +
      `<Relationship Id="rId2" Type="${PACKAGE}/relationships/metadata/core-properties" Target="docProps/core.xml"/>` +
      '</Relationships>',
    'docProps/core.xml':
      `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" ` +
      'xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"></cp:coreProperties>',
    [main.path]: main.text,
    [`${folder}_rels/${main.path.slice(slash)}.rels`]: `<Relationships xmlns="${PACKAGE}/relationships">${relationships.join('')}</Relationships>`,
    ...Object.fromEntries(parts.map(({ path, text }) => [path, text])),
  }
  const encoder = new TextEncoder()
  return writeZip(Object.entries(texts).map(([name, text]) => createZipEntry(name, encoder.encode(HEAD + text))))
}
