/*
 * Checks that a file is refused when its content contradicts its ending, with the right name in
 * the failure, and that doubtful content passes. The samples are built in memory: packages and
 * older files by the names of their parts or streams, the rest by their first bytes.
 */
import { expect, test } from 'vitest'
import { createZipEntry, writeCompoundFile, writeZip } from '@/ooxml'
import { refuseWrongEnding } from './file-content'
import { createFormatTable } from './format-table'

/**
 * Twice as many bytes as namesIn reads from the end of an archive. Unless they pack to less than
 * half, the reader has to shift its offsets by what was skipped.
 */
const noise = Uint8Array.from({ length: 2 ** 21 }, (_, at) => (Math.imul(at, 2654435761) >>> 13) & 255)
const packageOf = (...names: string[]) => writeZip(names.map((name) => createZipEntry(name, noise)))
const workbook = packageOf('xl/workbook.xml')
const older = writeCompoundFile({ streams: [{ name: 'WordDocument', bytes: noise.slice(0, 5000) }] })

// No rightName means that the file is accepted. "seeds.xlsx.zip" just loses its last ending, as
// the one before it is right already. The older Word file is refused as "offer.docx" although its
// format is docx, because its own pattern admits only doc and dot. "both.pptx" has main parts of
// two formats, which settles nothing.
test.each<[name: string, content: Uint8Array | string, expected: string | undefined, rightName: string | undefined]>([
  ['seeds.docx', workbook, 'docx', 'seeds.xlsx'],
  ['seeds', workbook, undefined, 'seeds.xlsx'],
  ['seeds.xlsx.zip', workbook, undefined, 'seeds.xlsx'],
  ['seeds.xlsx', workbook, 'xlsx', undefined],
  ['plan.pptx', '%PDF-1.7', 'pptx', 'plan.pdf'],
  ['shed.pdf', Uint8Array.of(0xff, 0xd8, 0xff, 0xe0), 'pdf', 'shed.jpg'],
  ['shed.png', Uint8Array.of(0xff, 0xd8, 0xff, 0xe0), 'image', undefined],
  ['offer.docx', '\n<!DOCTYPE html><html>', 'docx', 'offer.html'],
  ['offer.doc', '{\\rtf1', 'docx', 'offer.rtf'],
  ['offer.rtf', '{\\rtf1', 'docx', undefined],
  ['offer.docx', older, 'docx', 'offer.doc'],
  ['offer.doc', older, 'docx', undefined],
  ['novel.docx', packageOf('mimetype', 'META-INF/container.xml'), 'docx', 'novel.epub'],
  ['novel.epub', packageOf('mimetype', 'META-INF/container.xml'), 'epub', undefined],
  ['lecture.zip', packageOf('notebook.json'), undefined, 'lecture.vornpad'],
  // What isn't certain is left to the editor.
  ['cut.docx', workbook.slice(0, -40), 'docx', undefined],
  ['photo.zip', packageOf('mimetype', 'Pictures/shed.png'), undefined, undefined],
  ['both.pptx', packageOf('xl/workbook.xml', 'word/document.xml'), 'pptx', undefined],
  ['old.xls', '<b>', 'xlsx', undefined],
])('%s is refused when it holds something else', async (name, content, expected, rightName) => {
  const refusal = refuseWrongEnding(
    new File([content as BlobPart], name),
    expected,
    createFormatTable({ mobile: false }),
  )
  if (rightName === undefined) await refusal
  else await expect(refusal).rejects.toMatchObject({ key: 'open.wrongEnding', parameters: { rightName } })
})

test.each(['post.zip', 'seeds.docx'])('%s with packed documents in it says so', async (name) => {
  const archive = new File([packageOf('read.me', 'spring/seeds.xlsx') as BlobPart], name)
  const refusal = refuseWrongEnding(archive, 'docx', createFormatTable({ mobile: false }))
  // Neither name is a main part or a typical package part, so the archive counts as a mere
  // container. "read.me" has no editor; "spring/seeds.xlsx" has one and is given without its
  // folder.
  await expect(refusal).rejects.toMatchObject({ key: 'open.packed', parameters: { name, packed: 'seeds.xlsx' } })
})
