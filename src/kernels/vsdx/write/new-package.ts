import {
  createZipEntry,
  officeNamespace,
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  tag,
  writeZip,
} from '@/ooxml'

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const OFFICE = officeNamespace('r')
export const VISIO_RELATIONSHIPS = 'http://schemas.microsoft.com/visio/2010/relationships'
export const PICTURE = `${OFFICE}/image`
const HEAD = '<?xml version="1.0" encoding="utf-8"?>\n'

export interface NewPart {
  readonly path: string
  readonly type: string
  /** Pictures come as bytes. */
  readonly text: string | Uint8Array
  /** What this part refers to, as `rId1`, `rId2` and so on: the relationship or its last word, and the part's path. */
  readonly relations?: readonly (readonly [kind: string, path: string])[]
}

/** A drawing's or stencil's package; the first part is the main one. */
export function createDrawingPackage(parts: readonly NewPart[], title: string): Uint8Array {
  const relationships = (source: string | null, list: readonly (readonly [type: string, path: string])[]) =>
    tag(
      'Relationships',
      { xmlns: `${PACKAGE}/relationships` },
      list
        .map(([Type, path], i) =>
          tag('Relationship', { Id: `rId${i + 1}`, Type, Target: relationshipTargetForPart(source, path) }),
        )
        .join(''),
    )
  const properties: NewPart[] = [
    {
      path: 'docProps/core.xml',
      type: 'application/vnd.openxmlformats-package.core-properties+xml',
      text: tag(
        'cp:coreProperties',
        { 'xmlns:cp': `${PACKAGE}/metadata/core-properties`, 'xmlns:dc': 'http://purl.org/dc/elements/1.1/' },
        title && `<dc:title>${title}</dc:title>`,
      ),
    },
    {
      path: 'docProps/app.xml',
      type: 'application/vnd.openxmlformats-officedocument.extended-properties+xml',
      text: tag(
        'Properties',
        { xmlns: 'http://schemas.openxmlformats.org/officeDocument/2006/extended-properties' },
        '<Application>Microsoft Visio</Application>',
      ),
    },
  ]
  const all = [...parts, ...properties]
  const overrides = all.map(({ path, type }) => tag('Override', { PartName: `/${path}`, ContentType: type }))
  const texts: [string, string | Uint8Array][] = [
    [
      '[Content_Types].xml',
      tag(
        'Types',
        { xmlns: `${PACKAGE}/content-types` },
        tag('Default', {
          Extension: 'rels',
          ContentType: 'application/vnd.openxmlformats-package.relationships+xml',
        }) +
          tag('Default', { Extension: 'xml', ContentType: 'application/xml' }) +
          overrides.join(''),
      ),
    ],
    [
      '_rels/.rels',
      relationships(null, [
        [`${VISIO_RELATIONSHIPS}/document`, parts[0]!.path],
        [`${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml'],
        [`${OFFICE}/extended-properties`, 'docProps/app.xml'],
      ]),
    ],
    ...all.flatMap(({ path, text, relations }): [string, string | Uint8Array][] => [
      [path, text],
      ...(relations?.length
        ? [
            [
              relationshipPartPathForSourcePart(path),
              relationships(
                path,
                relations.map(([kind, target]) => [
                  kind.includes(':') ? kind : `${VISIO_RELATIONSHIPS}/${kind}`,
                  target,
                ]),
              ),
            ] as [string, string],
          ]
        : []),
    ]),
  ]
  const encoder = new TextEncoder()
  return writeZip(
    texts.map(([name, text]) => {
      const bytes = typeof text === 'string' ? encoder.encode(HEAD + text) : text
      return createZipEntry(name, bytes, { modified: FIRST_DAY })
    }),
  )
}

/** The first moment that archives can name. */
const FIRST_DAY = new Date(1980, 0, 1)
