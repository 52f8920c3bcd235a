/*
 * Drives the document plugin with no editor on screen: each test opens a DOCX built in memory,
 * sends commands one at a time, and checks what a later read tells or what the exported XML holds.
 * `open` and `run` are the shared way in, and `run` stamps a command with the revision the
 * document has at that moment, so commands have to be awaited one after another. Ids are mostly
 * not known beforehand: tests read them with `document.text.get` or `context.get` and pass them on
 * to the next command. Tests share the plugin but no document.
 */
import { expect, test } from 'vitest'
import { body, fileOf, openDocument } from '@/kernels/docx/document.fixture'
import type { ArtifactCommand } from '@/core/artifacts'
import { OpenXmlPackage } from '@/ooxml'
import { createDocxFormatPlugin } from '../session'
import type { DocxArtifact } from '../session/format'
import { createWordAi } from './index'

const plugin = createDocxFormatPlugin({}, createWordAi)
/**
 * `more` is spread after the fixed fields, so a caller can add `sessionState` or replace the file
 * name.
 */
const open = async (source: Uint8Array | Blob, more: object = {}) =>
  (await plugin.open({ source, fileName: 'a.docx', ...more }, {})) as DocxArtifact

/**
 * The base revision is read right before the call, so tests needn't keep track of it while their
 * commands change the document. Two calls started without awaiting the first would carry the same
 * revision. The result is `any` because its shape depends on the command.
 */
async function run(document: DocxArtifact, command: ArtifactCommand) {
  const answer = await document.execute!({ commands: [command], baseRevision: document.getState().revision })
  return answer as typeof answer & { readonly result: any }
}

/**
 * The picture test expects this to measure 1 by 1 pixel.
 */
const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

test('a session without a screen is put aside and taken up again with its ids', async () => {
  const first = await open(openDocument(body('One', 'Two', 'Three')).save())
  const { result } = await run(first, { type: 'document.text.get' })
  const ids = result.values[0].blocks.map(({ blockId }: any) => blockId)
  // The caller picks the id `mine` itself, so the second session can be asked for it without
  // reading it first.
  await run(first, { type: 'paragraph.insert', id: 'mine', after: ids[1], text: 'Between' })
  // Goes through JSON text and back, as stored state would. Whatever JSON can't carry is lost
  // here, and the commands of the second session would show it.
  const state = JSON.parse(JSON.stringify(first.serializeState()))
  const file = await first.export()
  await first.close()

  // Only the file and the state carry over. `mine` and `ids[2]` are used below before the second
  // session has read anything, so they work only if the state ties the old ids to the paragraphs
  // of the new file.
  const second = await open(file, { sessionState: state })
  await run(second, { type: 'paragraph.setText', blockId: 'mine', text: 'In between' })
  await run(second, { type: 'paragraph.setText', blockId: ids[2], text: 'Last' })
  const read = await run(second, { type: 'document.text.get' })
  expect(read.result.values[0].blocks.map(({ text }: any) => text)).toEqual(['One', 'Two', 'In between', 'Last'])
  await second.close()
})

test('what references can lead to goes by short ids, too', async () => {
  const document = await open(openDocument(body('One')).save())
  const { result } = await run(document, { type: 'document.text.get' })
  const { blockId } = result.values[0].blocks[0]
  // Outline level 0 is enough to make this paragraph something references can lead to; no heading
  // style is set.
  await run(document, { type: 'paragraph.format', blockIds: [blockId], format: { outlineLevel: 0 } })
  const { values } = (await run(document, { type: 'context.get', include: ['references.sources'] })).result
  // The source's id holds the same block id that the text read gave, so a caller can tell which
  // paragraph is meant. Matching against an array of one also demands that there is no second
  // source.
  expect(values[0].references.sources.items).toMatchObject([{ id: `heading:${blockId}`, targetId: blockId }])
  await document.close()
})

test('an equation of the file can be sent back as it was read, and parts of a drawing have names of their own', async () => {
  const sign = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`
  const fraction = `<m:f><m:num>${sign('a')}</m:num><m:den>${sign('b')}</m:den></m:f>`
  const document = await open(openDocument(body(`<w:p><m:oMath>${fraction}</m:oMath></w:p>`, '<w:p/>')).save())
  // Reads afresh at each call, because the commands in between change what is there.
  const context = async () => (await run(document, { type: 'context.get', include: ['equations', 'drawings'] })).result
  const [equation] = (await context()).values[0].equations.items
  expect(equation.linear).toContain('a')
  // The tree goes back exactly as it was read. The linear form must then be the same, and the
  // one-element array below fails if the equation was added a second time instead of replaced.
  await run(document, { type: 'math.replace', mathId: equation.id, input: { kind: 'ast', root: equation.ast } })
  expect((await context()).values[0].equations.items).toMatchObject([{ linear: equation.linear }])

  const { blockId } = (await run(document, { type: 'document.text.get' })).result.values[0].blocks[1]
  const box = { kind: 'shape', shapeType: 'rect', y: 0, width: 40, height: 20 }
  // The connector fills the gap between the boxes: the first ends at 0 + 40 = 40 and the second
  // begins at 80, hence x 40 and width 40. Its y of 10 is half the box height of 20. It names its
  // ends by the ids that the caller gives the boxes in the same command.
  const line = { kind: 'connector', x: 40, y: 10, width: 40, height: 1, fromElementId: 'e1', toElementId: 'e2' }
  const elements = [{ ...box, id: 'e1', x: 0 }, { ...box, id: 'e2', x: 80 }, line]
  const drawing = { widthPx: 120, heightPx: 20, elements }
  await run(document, { type: 'drawing.insert', at: { blockId, offset: 0 }, drawing })
  const [made] = (await context()).values[0].drawings.items
  // The caller's `e1` and `e2` need not survive the insertion. What must hold is that the
  // connector points to the ids which the first two elements have now.
  expect(made.elements[2]).toMatchObject({ fromElementId: made.elements[0].id, toElementId: made.elements[1].id })
  await expect(run(document, { type: 'drawing.element.delete', drawingId: made.id, elementId: 'e77' })).rejects.toThrow(
    'Unknown id handle: `e77`',
  )
  await document.close()
})

test('it takes pictures of its host', async () => {
  const document = await open(openDocument(body('One')).save())
  // `atob` gives one character for each byte, so the character codes are the bytes of the file.
  const png = new Blob([Uint8Array.from(atob(pixel), (one) => one.charCodeAt(0))], { type: 'image/png' })
  const picture = await document.registerMedia(png, { fileName: 'dot.png' })
  // The call passes only a type and a file name, so the size has to come from the picture itself.
  expect(picture).toMatchObject({ mime: 'image/png', fileName: 'dot.png', widthPx: 1, heightPx: 1 })
  const { result } = await run(document, { type: 'document.text.get' })
  // Offset 3 is the end of `One`.
  const at = { blockId: result.values[0].blocks[0].blockId, offset: 3 }
  await run(document, { type: 'picture.insert', at, assetId: picture.assetId })
  const { values } = (await run(document, { type: 'context.get', include: ['pictures'] })).result
  expect(values[0].pictures.items).toHaveLength(1)
  await document.close()
})

test('lists, days and check boxes of a form are told, and filled as they are meant', async () => {
  // Each control gets a paragraph of its own, so the text read below gives one block for each
  // control, in the order of the file.
  const control = (kind: string) =>
    `<w:p><w:sdt><w:sdtPr>${kind}</w:sdtPr><w:sdtContent><w:r><w:t>…</w:t></w:r></w:sdtContent></w:sdt></w:p>`
  // The stored values are `0` and `1`, unlike the texts on display. The test fills the list by the
  // text on display.
  const items = ['By post', 'By courier'].map((text, at) => `<w:listItem w:displayText="${text}" w:value="${at}"/>`)
  const document = await open(
    fileOf(
      control(`<w:tag w:val="post"/><w:dropDownList>${items.join('')}</w:dropDownList>`) +
        control('<w:date><w:dateFormat w:val="d MMMM yyyy"/><w:lid w:val="en-GB"/></w:date>') +
        control('<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"/>'),
    ),
  )
  const controls = async () =>
    (await run(document, { type: 'context.get', include: ['contentControls'] })).result.values[0].contentControls.items
  const [list, day, box] = await controls()
  expect([list, day, box]).toMatchObject([
    { choices: ['By post', 'By courier'] },
    { date: { format: 'd MMMM yyyy' } },
    { checked: false },
  ])
  const fill = ({ id }: any, text: string) =>
    run(document, { type: 'contentControl.data.set', id, values: [{ kind: 'text', text }] })
  // Three refusals, each of which tells the caller how to go on: a text that is no choice of the
  // list, the control's tag where its id belongs, and text for a check box.
  await expect(fill(list, 'Express')).rejects.toThrow('takes one of its choices: "By post", "By courier"')
  await expect(fill({ id: 'post' }, 'By post')).rejects.toThrow('Give the id, which context.get lists')
  await expect(fill(box, 'yes')).rejects.toThrow('checkBox.update')
  await fill(list, 'By courier')
  // The day goes in as ISO text. The control's own format `d MMMM yyyy` and its language turn it
  // into `4 May 2026` in the paragraph, while `date.value` still tells `2026-05-04`.
  await fill(day, '2026-05-04')
  const { result } = await run(document, { type: 'document.text.get' })
  expect(result.values[0].blocks.map(({ text }: any) => text)).toEqual(['By courier', '4 May 2026', '…'])
  expect(await controls()).toMatchObject([{}, { date: { value: '2026-05-04' } }, {}])
  await document.close()
})

test('text that an application writes over content controls fills them and leaves them whole', async () => {
  const control = (kind: string, text: string) =>
    `<w:sdt><w:sdtPr>${kind}</w:sdtPr><w:sdtContent><w:r><w:rPr><w:color w:val="808080"/></w:rPr><w:t>${text}</w:t></w:r></w:sdtContent></w:sdt>`
  const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const box = '<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"/>'
  // `showingPlcHdr` says that the content is a prompt and not an answer, so filling the control
  // has to remove it.
  const list = '<w:showingPlcHdr/><w:dropDownList><w:listItem w:displayText="Van" w:value="1"/></w:dropDownList>'
  const document = await open(
    fileOf(
      `<w:p>${words('Date: ')}${control('<w:showingPlcHdr/><w:date/>', 'Choose a day')}</w:p>` +
        `<w:p>${control(box, '☐')}${words(' Packing')}</w:p>` +
        `<w:p>${words('We come by ')}${control(list, 'Choose')}${words('.')}</w:p>`,
    ),
  )
  const read = async () => (await run(document, { type: 'document.text.get' })).result.values[0].blocks
  const ids = (await read()).map(({ blockId }: any) => blockId)
  const say = (at: number, text: string) => run(document, { type: 'paragraph.setText', blockId: ids[at], text })
  // The words before the control stay as they are, so `4 May` takes the place of the prompt inside
  // it.
  await say(0, 'Date: 4 May')
  // Now the text on both sides changes while `4 May` stays. The saved file must hold just `4 May`
  // in the control, with `Day: ` before it and `, early` behind it.
  await say(0, 'Day: 4 May, early')
  await say(1, '☒ Packing of all books')
  await say(2, 'Our men come by Van!')
  // This keeps none of the words that stood around or in the control, and is refused. The read
  // below shows that the paragraph stayed as it was.
  await expect(say(0, 'Tomorrow')).rejects.toThrow('Fill them with contentControl.data.set')
  const replaceAll = (query: string, replacement: string) =>
    run(document, { type: 'text.replaceAll', query, replacement })
  // The match begins in the check box's control and ends in the plain text behind it, so the
  // replacement has to be divided between the two.
  await replaceAll('☒ Packing', '☐ Wrapping')
  // Nothing matches this query. The call succeeds all the same and answers with one note.
  expect((await replaceAll('{{name}}', 'Ann')).result.notes).toHaveLength(1)
  expect((await read()).map(({ text }: any) => text)).toEqual([
    'Day: 4 May, early',
    '☐ Wrapping of all books',
    'Our men come by Van!',
  ])
  const saved = new Uint8Array(await (await document.export()).arrayBuffer())
  const file = new OpenXmlPackage(saved).load('word/document.xml')!
  // Stops at the first closing tag, which is enough because no control here stands inside another.
  // Removing the tags leaves the bare text that each control holds.
  const held = Array.from(file.matchAll(/<w:sdtContent>(.*?)<\/w:sdtContent>/g), ([, content]) =>
    content!.replaceAll(/<[^>]*>/g, ''),
  )
  expect([held, file.includes('showingPlcHdr')]).toEqual([['4 May', '☐', 'Van'], false])
  await document.close()
})

test('a table of fields is filled through them, and rows that are added look like answers', async () => {
  const ask = (text: string) =>
    `<w:tc><w:p><w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent><w:r><w:rPr><w:color w:val="808080"/></w:rPr><w:t>${text}</w:t></w:r></w:sdtContent></w:sdt></w:p></w:tc>`
  const title = (text: string) =>
    `<w:tc><w:tcPr><w:shd w:val="clear" w:fill="E2EFD9"/></w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
  const repeated = (kind: string, content: string) =>
    `<w:sdt xmlns:w15="http://schemas.microsoft.com/office/word/2012/wordml"><w:sdtPr><w15:${kind}/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  // Two controls stand around the row: the item here, and the section that is put around it when
  // the table is built.
  const row = repeated('repeatingSectionItem', `<w:tr>${ask('No.')}${ask('Object')}</w:tr>`)
  const head = `<w:tr><w:trPr><w:tblHeader/></w:trPr>${title('No.')}${title('Object')}</w:tr>`
  const document = await open(fileOf(`<w:tbl>${head}${repeated('repeatingSection', row)}</w:tbl><w:p/>`))
  const include = ['tables', 'contentControls']
  const { tables, contentControls } = (await run(document, { type: 'context.get', include })).result.values[0]
  const { id: tableId, rowIds } = tables.items[0]
  const values = [{ kind: 'text', text: 'A1' }]
  // The first control listed stands around rows, not around text, so plain text is refused and the
  // message names the command that fits.
  await expect(
    run(document, { type: 'contentControl.data.set', id: contentControls.items[0].id, values }),
  ).rejects.toThrow('table.row.insert adds rows')
  await run(document, { type: 'table.row.insert', tableId, afterRowId: rowIds[0], values: [['A1', 'Clock']] })
  const all = [
    ['A1', 'Clock'],
    ['B2', 'Dial'],
    ['C3', 'Bell'],
  ]
  // The title row is skipped. Two rows are left below it, the one of the file and the one just
  // inserted, so three rows of values make the table grow by one.
  await run(document, { type: 'table.fill', tableId, headerRows: 1, values: all })
  const saved = new Uint8Array(await (await document.export()).arrayBuffer())
  const file = new OpenXmlPackage(saved).load('word/document.xml')!
  // Each paragraph end becomes a space, so that the texts of neighbouring cells don't run
  // together. The exact string also proves that no row is doubled or out of order.
  expect(
    file
      .replaceAll(/<\/w:p>/g, ' ')
      .replaceAll(/<[^>]*>/g, '')
      .trim(),
  ).toBe('No. Object A1 Clock B2 Dial C3 Bell')
  const countOf = (mark: string) => file.split(mark).length - 1
  // The shading stays on the two title cells, and no prompt colour or prompt mark is left. The
  // four controls are those the file came with, 1 section + 1 item + 2 cells, so added rows bring
  // none of their own.
  expect(['E2EFD9', '808080', '<w:sdtPr', 'showingPlcHdr'].map(countOf)).toEqual([2, 0, 4, 0])
  await document.close()
})

test('what an application changes in filled content controls is marked while changes are tracked', async () => {
  // Used in both positions: around a whole paragraph, and around a few words within one.
  const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const inText = `<w:p>${words('We come ')}${control(words('on Monday'))}${words(' by car')}</w:p>`
  const document = await open(fileOf(control(`<w:p>${words('Two men load')}</w:p>`) + inText))
  const read = async () => (await run(document, { type: 'document.text.get' })).result.values[0].blocks
  const texts = async () => (await read()).map(({ text }: any) => text)
  // Taken before tracking begins, as this is what rejecting the changes has to bring back.
  const before = await texts()
  const [first, second] = await read()
  await run(document, { type: 'tracking.set', enabled: true })
  const after = ['Three men load', 'We come next Friday by car']
  await run(document, { type: 'paragraph.setText', blockId: first.blockId, text: after[0] })
  await run(document, { type: 'paragraph.setText', blockId: second.blockId, text: after[1] })
  // While changes are tracked, the text read tells the new words and leaves out the deleted ones.
  expect(await texts()).toEqual(after)
  const saved = new Uint8Array(await (await document.export()).arrayBuffer())
  const file = new OpenXmlPackage(saved).load('word/document.xml')!
  // The lookahead forbids a closing tag on the way, so `next Friday` must stand inside the control
  // and not behind it.
  expect(file).toMatch(/<w:sdtContent>((?!<\/w:sdtContent>).)*next Friday/)
  // Without ids, this has to take back the changes in both paragraphs.
  await run(document, { type: 'revision.reject' })
  expect(await texts()).toEqual(before)
  await document.close()
})
