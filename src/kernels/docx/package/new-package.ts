import { createZipEntry, escapeXml10Attribute, writeZip } from '@/ooxml'
import type { WordDocument } from '@/word/model'

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** The namespaces that a part may need, with the newer ones marked as optional. */
export const NAMESPACES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" ' +
  `xmlns:r="${OFFICE}/relationships" xmlns:m="${OFFICE}/math" ` +
  'xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing" ' +
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" ' +
  'xmlns:pic="http://schemas.openxmlformats.org/drawingml/2006/picture" ' +
  'xmlns:wps="http://schemas.microsoft.com/office/word/2010/wordprocessingShape" ' +
  'xmlns:wpc="http://schemas.microsoft.com/office/word/2010/wordprocessingCanvas" ' +
  'xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml" ' +
  'xmlns:w15="http://schemas.microsoft.com/office/word/2012/wordml" ' +
  'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" mc:Ignorable="w14 w15"'

export interface NewPackageContent {
  /** What stands in the body, without the last section's properties. */
  readonly body?: string
  readonly section?: string
  readonly styles?: string
  readonly numbering?: string
  readonly settings?: string
  /** Colours and fonts of the theme; the format's usual ones where none are given. */
  readonly theme?: Pick<WordDocument, 'themeColors' | 'themeFonts'>
  /** Further parts: their relationship's kind, content type and text. */
  readonly parts?: readonly {
    readonly path: string
    readonly kind: string
    readonly type: string
    readonly text: string
  }[]
}

/** The package of a new document. */
export function createPackage({
  body = '<w:p/>',
  section = '<w:sectPr/>',
  styles = '',
  numbering = '',
  settings = '',
  theme,
  parts = [],
}: NewPackageContent = {}): Uint8Array<ArrayBuffer> {
  const main = [
    {
      path: 'word/styles.xml',
      kind: 'styles',
      type: `${TYPES}.styles+xml`,
      text: `<w:styles ${NAMESPACES}>${styles}</w:styles>`,
    },
    {
      path: 'word/numbering.xml',
      kind: 'numbering',
      type: `${TYPES}.numbering+xml`,
      text: `<w:numbering ${NAMESPACES}>${numbering}</w:numbering>`,
    },
    {
      path: 'word/settings.xml',
      kind: 'settings',
      type: `${TYPES}.settings+xml`,
      text: `<w:settings ${NAMESPACES}>${settings}</w:settings>`,
    },
    ...(theme
      ? [
          {
            path: 'word/theme/theme1.xml',
            kind: 'theme',
            type: 'application/vnd.openxmlformats-officedocument.theme+xml',
            text: writeTheme(theme),
          },
        ]
      : []),
    ...parts,
  ]
  const relationships = main
    .map(({ path, kind }, index) => {
      const type = kind.includes(':') ? kind : `${OFFICE}/relationships/${kind}`
      return `<Relationship Id="rId${index + 1}" Type="${type}" Target="${path.replace('word/', '')}"/>`
    })
    .join('')
  const texts: Record<string, string> = {
    '[Content_Types].xml':
      `<Types xmlns="${PACKAGE}/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      '<Default Extension="xml" ContentType="application/xml"/>' +
      `<Override PartName="/word/document.xml" ContentType="${TYPES}.document.main+xml"/>` +
      main.map(({ path, type }) => `<Override PartName="/${path}" ContentType="${type}"/>`).join('') +
      '<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>' +
      '</Types>',
    '_rels/.rels':
      `<Relationships xmlns="${PACKAGE}/relationships">` +
      `<Relationship Id="rId1" Type="${OFFICE}/relationships/officeDocument" Target="word/document.xml"/>` +
      `<Relationship Id="rId2" Type="${PACKAGE}/relationships/metadata/core-properties" Target="docProps/core.xml"/>` +
      '</Relationships>',
    'docProps/core.xml':
      `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" ` +
      'xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"></cp:coreProperties>',
    'word/document.xml': `<w:document ${NAMESPACES}><w:body>${body}${section}</w:body></w:document>`,
    'word/_rels/document.xml.rels': `<Relationships xmlns="${PACKAGE}/relationships">${relationships}</Relationships>`,
    ...Object.fromEntries(main.map(({ path, text }) => [path, text])),
  }
  const encoder = new TextEncoder()
  return writeZip(Object.entries(texts).map(([name, text]) => createZipEntry(name, encoder.encode(HEAD + text))))
}

const COLORS: Readonly<Record<string, string>> = {
  dk1: '000000',
  lt1: 'FFFFFF',
  dk2: '0E2841',
  lt2: 'E8E8E8',
  accent1: '156082',
  accent2: 'E97132',
  accent3: '196B24',
  accent4: '0F9ED5',
  accent5: 'A02B93',
  accent6: '4EA72E',
  hlink: '467886',
  folHlink: '96607D',
}

/** A theme with the plain styles of shapes that the format demands. */
function writeTheme({ themeColors, themeFonts }: Pick<WordDocument, 'themeColors' | 'themeFonts'>): string {
  const colors = Object.entries(COLORS).map(
    ([slot, color]) => `<a:${slot}><a:srgbClr val="${(themeColors?.[slot] ?? color).replace('#', '')}"/></a:${slot}>`,
  )
  const font = (name: string, face: string) =>
    `<a:${name}><a:latin typeface="${escapeXml10Attribute(face)}"/><a:ea typeface=""/><a:cs typeface=""/></a:${name}>`
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
  const line = (width: number) =>
    `<a:ln w="${width}" cap="flat" cmpd="sng" algn="ctr">${fill}<a:prstDash val="solid"/></a:ln>`
  const effect = '<a:effectStyle><a:effectLst/></a:effectStyle>'
  return (
    '<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="Office Theme"><a:themeElements>' +
    `<a:clrScheme name="Office">${colors.join('')}</a:clrScheme><a:fontScheme name="Office">` +
    `${font('majorFont', themeFonts?.major ?? 'Aptos Display')}${font('minorFont', themeFonts?.minor ?? 'Aptos')}</a:fontScheme>` +
    `<a:fmtScheme name="Office"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst>` +
    `<a:lnStyleLst>${line(12_700)}${line(19_050)}${line(25_400)}</a:lnStyleLst>` +
    `<a:effectStyleLst>${effect.repeat(3)}</a:effectStyleLst><a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst>` +
    '</a:fmtScheme></a:themeElements></a:theme>'
  )
}
