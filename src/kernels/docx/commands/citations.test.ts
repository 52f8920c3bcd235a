/*
 * Runs citation, bibliography and table of authorities commands on small documents and compares
 * the resulting paragraph texts. Several tests also save the document and open it in a new kernel,
 * which shows that lists and sources can be read back from the file and not just from memory.
 */
import { expect, test } from 'vitest'
import { readZip } from '@/ooxml'
import { collectGeneratedLists, type FieldNode, inlinePlainText, walkInlineNodes } from '@/word/model'
import { body, ids, openDocument, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

const source = (id: string, family: string, year: number) => ({
  id,
  type: 'book',
  author: [{ family, given: 'Ann Bea' }],
  title: `On ${id}`,
  publisher: 'Press',
  issued: { 'date-parts': [[year]] },
})

/**
 * Gives two paragraphs and two sources, citing A in the second paragraph before B in the first.
 * Order of insertion and order of text thus differ, which the numbering test relies on. Offset 4
 * is the end of "One " and "Two ".
 */
function cited() {
  const kernel = openDocument(body('One ', 'Two '))
  const [one, two] = ids(kernel)
  const cite = (blockId: string, sourceId: string) =>
    ({ type: 'citation.insert', at: { blockId, offset: 4 }, cluster: { items: [{ sourceId }] } }) as const
  run(kernel, [
    { type: 'citation.source.upsert', source: { ...source('A', 'Ash', 2001), keyword: 'trees' } },
    { type: 'citation.source.upsert', source: source('B', 'Birch', 2002) },
    cite(two!, 'A'),
    cite(one!, 'B'),
  ])
  return kernel
}

function saved(kernel: WordKernel): WordKernel {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}

test('citations follow their style, and numbers the order of the text', () => {
  const kernel = cited()
  expect(texts(kernel)).toEqual(['One (Birch, 2002)', 'Two (Ash, 2001)'])
  // Setting the style changes only the library; the texts follow with `citation.updateAll`. B
  // becomes [1] because it stands first in the text, though it was cited last.
  run(kernel, [{ type: 'citation.style.set', styleId: 'ieee' }, { type: 'citation.updateAll' }])
  expect(texts(kernel)).toEqual(['One [1]', 'Two [2]'])
  expect(() => run(kernel, { type: 'citation.source.delete', sourceId: 'A' })).toThrow(/cannot be deleted/)
})

test('a bibliography lists the works and is found again after saving', () => {
  const kernel = cited()
  const at = { blockId: ids(kernel)[1]!, offset: 0 }
  run(kernel, { type: 'bibliography.insert', at, title: 'References' })
  // The title comes first, then the entries by alphabet, then an empty paragraph behind the list.
  const list = ['References', 'Ash, A. B. (2001). On A. Press.', 'Birch, A. B. (2002). On B. Press.', '']
  expect(texts(kernel).slice(2)).toEqual(list)
  const again = saved(kernel)
  expect(texts(again).slice(2)).toEqual(list)
  expect(again.document.citationLibrary).toEqual(kernel.document.citationLibrary)
  // Index 3 is the first entry, after two body paragraphs and the title. The new author name shows
  // that the reopened list is still tied to its sources.
  run(again, [{ type: 'citation.source.upsert', source: source('A', 'Alder', 2001) }, { type: 'bibliography.update' }])
  expect(texts(again)[3]).toBe('Alder, A. B. (2001). On A. Press.')
})

test('a bibliography that is plain text stays as it is', () => {
  const kernel = cited()
  run(kernel, { type: 'bibliography.insert', at: { blockId: ids(kernel)[1]!, offset: 0 } })
  // Looked up anew at each call, so that the check after unlinking sees the current document.
  const listId = () => collectGeneratedLists(kernel.document)[0]?.id
  run(kernel, { type: 'field.unlink', fieldId: listId()! })
  expect(listId()).toBeUndefined()
  const again = saved(kernel)
  expect(texts(again)).toEqual(texts(kernel))
  expect(collectGeneratedLists(again.document)).toEqual([])
  // The raw XML is searched as well, since a leftover field instruction could be there without
  // showing in the texts.
  expect(new TextDecoder().decode(readZip(kernel.save()).get('word/document.xml')!.bytes())).not.toContain(
    'BIBLIOGRAPHY',
  )
})

test('what other programs know of a source stays when it is changed', () => {
  // The Guid has no counterpart in the library entry expected below, so after a change it can
  // survive only if the existing part is updated and not written from the library alone.
  const part =
    '<b:Sources SelectedStyle="\\MLASeventhEditionOfficeOnline.xsl" StyleName="MLA" ' +
    'xmlns:b="http://schemas.openxmlformats.org/officeDocument/2006/bibliography"><b:Source><b:Tag>X</b:Tag>' +
    '<b:SourceType>InternetSite</b:SourceType><b:Guid>{1}</b:Guid><b:Title>Old</b:Title><b:Author><b:Author>' +
    '<b:Corporate>WHO</b:Corporate></b:Author></b:Author><b:YearAccessed>2020</b:YearAccessed>' +
    '<b:MonthAccessed>March</b:MonthAccessed></b:Source></b:Sources>'
  const kernel = openDocument({
    body: body('Text'),
    parts: [{ path: 'word/sources.xml', kind: 'customXml', type: 'application/xml', text: part }],
  })
  const { citationLibrary } = kernel.document
  // What reading makes of the part: the tag becomes the id, "InternetSite" becomes "webpage", the
  // corporate author a literal name, and "March" the month 3.
  const known = {
    id: 'X',
    type: 'webpage',
    author: [{ literal: 'WHO' }],
    title: 'Old',
    accessed: { 'date-parts': [[2020, 3]] },
  }
  expect(citationLibrary).toEqual({ styleId: 'mla', sources: [known] })
  run(kernel, { type: 'citation.source.upsert', source: { ...known, title: 'New' } })
  const written = new TextDecoder().decode(readZip(kernel.save()).get('word/sources.xml')!.bytes())
  expect(written).toContain('<b:Guid>{1}</b:Guid>')
  expect(written).toContain('<b:Title>New</b:Title>')
})

test('tables of authorities list each category', () => {
  const kernel = openDocument(body('One', 'Two'))
  const [one] = ids(kernel)
  const mark = (longCitation: string, category: number) =>
    ({
      type: 'field.insert',
      at: { blockId: one!, offset: 0 },
      field: 'authorityEntry',
      longCitation,
      category,
    }) as const
  // All marks go to offset 0 of the same paragraph, and "B v. C" is inserted before "A v. B", so
  // the order in the table must come from sorting.
  run(kernel, [
    mark('B v. C', 1),
    mark('A v. B', 1),
    mark('Act 5', 2),
    { type: 'authorities.insert', afterBlockId: ids(kernel)[1]! },
  ])
  // No category is given, so categories 1 and 2 each get a list under their own heading.
  expect(texts(kernel).slice(2)).toEqual(['Cases', 'A v. B\t1', 'B v. C\t1', 'Statutes', 'Act 5\t1', ''])
  // The added work must turn up in the existing list after an update, and still be there after
  // saving.
  run(kernel, [mark('C v. D', 1), { type: 'field.updateAll', includeGeneratedLists: true, markDirty: true }])
  expect(texts(saved(kernel)).slice(2, 6)).toEqual(['Cases', 'A v. B\t1', 'B v. C\t1', 'C v. D\t1'])
  const fields: string[] = []
  walkInlineNodes(kernel.document.blocks, (node) => {
    if (node.type === 'field') fields.push(inlinePlainText((node as FieldNode).children))
  })
  // The four marks are the document's only field nodes, and none of them adds visible text.
  expect(fields).toEqual(['', '', '', ''])
})
