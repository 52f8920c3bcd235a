import { describe, expect, it, test } from 'vitest'
import { vbaProject } from '../compound/vba-project.fixture'
import { writeCompoundFile } from '../compound/writer'
import { createZipEntry } from '../zip/entry'
import { writeZip } from '../zip/writer'
import { inspectOfficePackageMacros, officePackageBytesMimeType } from './macros'
import { OpenXmlPackage } from './open-package'
import { PackageEditor } from './package-editor'
import { RelationshipTypes, STRICT_RELATIONSHIPS_NS } from './relationship-types'

const relationships = (...list: readonly (readonly [type: string, target: string, mode?: string])[]) =>
  `<r:Relationships xmlns:r="http://schemas.openxmlformats.org/package/2006/relationships">${list
    .map(([type, target, mode = 'Internal'], i) => {
      return `<r:Relationship Id="r${i + 1}" Type="${type}" Target="${target}" TargetMode="${mode}"/>`
    })
    .join('')}</r:Relationships>`

function packageOf(parts: Readonly<Record<string, string | Uint8Array>>): Uint8Array {
  return writeZip(
    Object.entries(parts).map(([name, content]) =>
      createZipEntry(name, typeof content === 'string' ? new TextEncoder().encode(content) : content),
    ),
  )
}

const macroEnabled = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml'
const workbook = {
  '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
    <Default Extension="XML" ContentType="application/xml"/>
    <Override PartName="/xl/Workbook.xml" ContentType='${macroEnabled}'/></Types>`,
  '_rels/.rels': relationships(
    ['http://purl.oclc.org/ooxml/officeDocument/relationships/officeDocument', 'xl/workbook.xml'],
    [RelationshipTypes.CoreProperties, 'docProps/core.xml'],
  ),
  'xl/workbook.xml': '\ufeff<workbook/>',
  'xl/_rels/workbook.xml.rels': relationships(
    [RelationshipTypes.Hyperlink, 'https://example.org/', 'External'],
    [RelationshipTypes.VbaProject, 'VBAProject.bin'],
    [RelationshipTypes.Theme, '../../theme.xml'],
  ),
  'xl\\vbaProject.bin': vbaProject([{ name: 'M', source: 'x = 1' }]),
}

describe('reading a package', () => {
  const file = new OpenXmlPackage(packageOf(workbook))

  it('finds parts as office programs do', () => {
    expect(file.load('/XL/workbook.xml')).toBe('<workbook/>')
    expect(file.get('xl/vbaProject.bin')?.name).toBe('xl/vbaProject.bin')
    expect(file.load('none')).toBeUndefined()
    expect(['xl/workbook.xml', 'a.xml', 'a.png'].map((path) => file.contentType(path))).toEqual([
      macroEnabled,
      'application/xml',
      '',
    ])
  })

  it('follows relationships', () => {
    expect(file.mainPart).toBe('xl/workbook.xml')
    expect(file.relatedPart(null, 'core-properties')).toBeUndefined()
    expect(file.loadRelationships('xl/none.xml')).toEqual([])
    expect(file.loadRelationships('xl/workbook.xml').map((one) => [one.id, one.kind, one.partPath])).toEqual([
      ['r1', 'hyperlink', undefined],
      ['r2', 'vbaProject', 'xl/vbaProject.bin'],
      ['r3', 'theme', undefined],
    ])
  })
})

test.each([
  ['encrypted', 'EncryptedPackage', 'The document is protected by a password'],
  ['foreign', 'Workbook', 'The document is in an older binary format'],
])('tells %s documents', (code, name, message) => {
  const bytes = writeCompoundFile({ streams: [{ name, bytes: new Uint8Array(9) }] })
  expect(() => new OpenXmlPackage(bytes)).toThrow(expect.objectContaining({ code, message }))
})

test.each([
  ['macros', {}, { hasVbaProject: true, extension: 'xlsm', project: { modules: [{ name: 'M', code: 'x = 1' }] } }],
  ['damaged macros', { 'xl\\vbaProject.bin': 'PK' }, { hasVbaProject: true, error: 'Not a compound file.' }],
  ['no macros', { 'xl/_rels/workbook.xml.rels': relationships() }, { hasVbaProject: false, extension: 'xlsm' }],
  ['no main part', { '_rels/.rels': relationships() }, { hasVbaProject: false }],
])('a package with %s', (_, parts, expected) => {
  expect(inspectOfficePackageMacros(packageOf({ ...workbook, ...parts }))).toMatchObject(expected)
})

test('MIME types of packages', () => {
  const types = [packageOf(workbook), packageOf({}), new Uint8Array(3)].map((bytes) =>
    officePackageBytesMimeType(bytes, 'other'),
  )
  expect(types).toEqual(['application/vnd.ms-excel.sheet.macroEnabled.12', 'other', 'other'])
})

test('a changed package loses the small picture of what it showed', () => {
  const thumbnail = 'http://schemas.openxmlformats.org/package/2006/relationships/metadata/thumbnail'
  const pictured = {
    ...workbook,
    '_rels/.rels': relationships([RelationshipTypes.OfficeDocument, 'xl/workbook.xml'], [thumbnail, 'docProps/a.jpeg']),
    'docProps/a.jpeg': 'picture',
  }
  const editor = new PackageEditor(new OpenXmlPackage(packageOf(pictured)), undefined)
  expect(new OpenXmlPackage(editor.finish()).get('docProps/a.jpeg')).toBeDefined()
  editor.write('xl/workbook.xml', '<workbook>changed</workbook>')
  const saved = new OpenXmlPackage(editor.finish())
  expect([saved.mainPart, saved.get('docProps/a.jpeg')]).toEqual(['xl/workbook.xml', undefined])
  expect(saved.load('_rels/.rels')).not.toContain('jpeg')
})

test('a part that takes the place of one that was removed has its type, too', () => {
  const table = { path: 'xl/table1.xml', contentType: 'application/table+xml', content: '<table/>' }
  const before = new PackageEditor(new OpenXmlPackage(packageOf(workbook)), undefined)
  before.add(table)
  const editor = new PackageEditor(new OpenXmlPackage(before.finish()), undefined)
  editor.remove(table.path)
  editor.add(table)
  expect(new OpenXmlPackage(editor.finish()).contentType(table.path)).toBe(table.contentType)
})

test('parts of other files take the dialect of the package that they come into; what their texts quote stays', () => {
  const drawing = 'http://schemas.openxmlformats.org/drawingml/2006'
  const strict = 'http://purl.oclc.org/ooxml/drawingml'
  const frame = (root: string, table: string) =>
    `<a:graphic xmlns:a="${root}"><a:graphicData uri="${table}"/><a:t>&lt;a xmlns="${drawing}/main"></a:t></a:graphic>`
  const usual = frame(`${drawing}/main`, `${drawing}/table`)
  const written = [RelationshipTypes.OfficeDocument, `${STRICT_RELATIONSHIPS_NS}/officeDocument`].map((type) => {
    const bytes = packageOf({ ...workbook, '_rels/.rels': relationships([type, 'xl/workbook.xml']) })
    const editor = new PackageEditor(new OpenXmlPackage(bytes), undefined)
    editor.add({ path: 'xl/a.xml', contentType: 'application/xml', content: usual })
    return new OpenXmlPackage(editor.finish()).load('xl/a.xml')
  })
  expect(written).toEqual([usual, frame(`${strict}/main`, `${strict}/table`)])
})
