import { expect, test } from 'vitest'
import { openDocument, run, texts } from '../document.fixture'

test.each([
  ['in a line', '<w:p><w:r><w:t xml:space="preserve">To </w:t></w:r>', '<w:r><w:t>Name?</w:t></w:r>', '</w:p>', 'To '],
  ['of its own', '', '<w:p><w:r><w:t>Name?</w:t></w:r></w:p>', '<w:p/>', ''],
])(
  'what is typed into an empty field %s is one tracked change; rejected, the field asks again',
  (_, from, asked, to, before) => {
    const field = `<w:sdt><w:sdtPr><w:showingPlcHdr/><w:text/></w:sdtPr><w:sdtContent>${asked}</w:sdtContent></w:sdt>`
    const kernel = openDocument(`${from}${field}${to}`)
    const { id } = kernel.document.contentControls[0]!
    run(kernel, [
      { type: 'tracking.set', enabled: true },
      { type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'O' }] },
    ])
    const blockId = kernel.document.blocks[0]!.id
    run(kernel, { type: 'text.insert', at: { blockId, offset: before.length + 1 }, text: 'ba' })
    expect(texts(kernel)[0]).toBe(`${before}Oba`)
    const revisionIds = kernel.document.revisions.map((one) => one.id)
    expect(revisionIds).toHaveLength(1)
    run(kernel, { type: 'revision.reject', revisionIds })
    expect(texts(kernel)[0]).toBe(`${before}Name?`)
    expect(kernel.document.contentControls[0]!.importedShowingPlaceholder).toBe(true)
  },
)
